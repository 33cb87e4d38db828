/*
 * Fills the context's table of operation handlers to suit the processor. A whole base set is
 * copied first, then a list of replacements overwrites chosen slots in the order it is written, so
 * the later of two chosen rows wins a slot. The same flags then settle the rounding that CRowGuard
 * sets and the row functions that the kernel lookup returns.
 */
#include "cpu_context/GxCPUShaderContext.h"

#include "cpu_ops/OpHandlers.h"
#include "foundation/GxCPUInfo.h"

#include <algorithm>

void CGxCPUShaderContext::InitOpTable(const CGxCPUInfo& cpu) {
    using enum GxOp;
    using Slots = std::initializer_list<GxOp>;
    const Slots fetches = {TXRECT, TXRECT_P, TXRECT_L, TXSPANC, TXRECTC};
    const Slots dotProducts = {DP3, DP3C, DP4C, DPHC};
    const Slots floors = {FLR, FRC, FLRC, FRCC, FLR_L, FLR_A, FLRC_S};
    const Slots fused = {TEX1D, MAD, LRP, LRPS, MADC, LG2C, MAD_S, MAD_L, MAD_A, MADC_S, MADC_L, MADC_A};
    const Slots fusedLater = {TEX2D, TEX3D, POWC};

    const auto& has = cpu.abEnabled;
    const bool bAVX = has[cpu.kAVX] && !cpu.bAmdPiledriver;
    // The SSE flags build on each other and are all false once bAVX holds. A processor with
    // bAmdPiledriver set goes through this chain even if it has AVX.
    const bool bSSE3 = !bAVX && has[cpu.kSSE3];
    const bool bSSSE3 = bSSE3 && has[cpu.kSSSE3];
    const bool bSSE41 = bSSSE3 && has[cpu.kSSE41];
    const bool bFMA = bAVX && has[cpu.kFMA], bFMA4 = bAVX && has[cpu.kFMA4];
    // The AVX2 handlers fuse, whatever the settings say of FMA.
    const bool bAVX2 = bAVX && has[cpu.kAVX2] && cpu.abDetected[cpu.kFMA];
    const bool bSlowDotProduct = cpu.bXopFma4OrRdrandWithoutAvx;

    // The order matters: with SSE4.1, TXRECT is written from kGxOpsSSE3 and then again from
    // kGxOpsSSE41, which stays.
    const struct {
        bool bChosen;
        const SGxOpHandlers& set;
        Slots slots;
    } replacements[] = {
        {bSSE3, kGxOpsSSE3, fetches},
        {bSSE3 && !cpu.bSSSE3WithoutSSE41, kGxOpsSSE3, dotProducts},
        {bSSSE3, kGxOpsSSSE3, {SWZ}},
        {bSSE41, kGxOpsSSE41, fetches},
        {bSSE41, kGxOpsSSE41, floors},
        {bSSE41, kGxOpsSSE41, {TEX1D, TEX2D, TEX3D, MOVWM, LG2C}},
        {bSSE41 && !bSlowDotProduct, kGxOpsSSE41, dotProducts},
        {bAVX && bSlowDotProduct, kGxOpsSSE2, {DP3C, DP4C}},
        {bFMA, kGxOpsFMA, fused},
        {bFMA4, kGxOpsFMA4, fused},
        {bFMA4, kGxOpsFMA4, fusedLater},
        {bAVX2, kGxOpsAVX2FMA, fusedLater},
    };

    std::copy_n((bAVX ? kGxOpsAVX : kGxOpsSSE2).apfnOps, kGxOpCount, apfnOps);
    for (const auto& replacement : replacements)
        for (const GxOp eOp : replacement.slots)
            if (const auto nSlot = static_cast<size_t>(eOp); replacement.bChosen)
                apfnOps[nSlot] = replacement.set.apfnOps[nSlot];
    // Before SSE4.1 no packed instruction carries a rounding direction of its own, so it has to
    // come from MXCSR.
    bRoundDown = !bAVX && !bSSE41;
    // Here the enabled FMA counts too, so disabling it keeps the AVX2 handlers but gives up the
    // wide rows.
    bWideRows = bAVX2 && bFMA;
}
