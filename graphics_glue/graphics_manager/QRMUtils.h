#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/QRMColorSpace.h"
#include "tables/QRMUtilsInterface.h"

namespace KUB_T_MT {

/// The graphics manager's global services. Without the interface each gives 0, null or false, unless it says otherwise.
class CQRMUtils {
    using I = QRMUtilsInterface;

public:
    // Gradients

    static Word QRMGradientNew(U32 k1, U16 w2, U32 k3) { return CallIfAvailable(I::QRMGradientNew, k1, w2, k3); }
    static bool QRMGradientSetColorStop(Word gradient, U16 stop, double d3, double d4, HandleArgument colorSpace,
                                        Word x6) {
        return CallIfAvailable(I::QRMGradientSetColorStop, gradient, stop, d3, d4, colorSpace, x6);
    }
    static bool QRMGradientAddRef(Word gradient) { return CallIfAvailable(I::QRMGradientAddRef, gradient); }
    static bool QRMGradientRelease(Word gradient) { return CallIfAvailable(I::QRMGradientRelease, gradient); }
    static bool QRMGradientGetInfo(Word gradient, Word x2, Word x3, Word x4) {
        return CallIfAvailable(I::QRMGradientGetInfo, gradient, x2, x3, x4);
    }
    /// With false, `colorSpace` is as before.
    static bool QRMGradientGetColorStop(Word gradient, U16 stop, Word x3, Word x4, CQRMColorSpace& colorSpace, Word x6);

    // Caches and switches

    static Word GetXFormCacheSizeMax() { return CallIfAvailable(I::GetXFormCacheSizeMax); }
    static Word SetXFormCacheSizeMax(U32 size) { return CallIfAvailable(I::SetXFormCacheSizeMax, size); }
    static Word GetXFormCacheSizeUsed() { return CallIfAvailable(I::GetXFormCacheSizeUsed); }
    static Word FlushXFormCache() { return CallIfAvailable(I::FlushXFormCache); }
    static Word FlushGlobalCaches(U32 which) { return CallIfAvailable(I::FlushGlobalCaches, which); }
    static bool FNEnableTags(bool enable) { return CallIfAvailable(I::FNEnableTags, enable); }
    static bool FNEnableWarningBroadcast(Word x1) { return CallIfAvailable(I::FNEnableWarningBroadcast, x1); }
    static bool FNPythonCallback(Word x1) { return CallIfAvailable(I::FNPythonCallback, x1); }
    static U32 GetBoundingBoxPrecision() { return CallIfAvailable(I::GetBoundingBoxPrecision, kOut); }
    static void SetBoundingBoxPrecision(U32 precision) { CallIfAvailable(I::SetBoundingBoxPrecision, precision); }
    static Word SetClientOptions(U32 options) { return CallIfAvailable(I::SetClientOptions, options); }
    static Word DisableSimplifyMatrix() { return CallIfAvailable(I::DisableSimplifyMatrix); }

    // Counters and memory statistics

    static Word GetQRMCounter(Word x1) { return CallIfAvailable(I::GetQRMCounter, x1); }
    static Word GetQRMCounterCount(Word counter) { return CallIfAvailable(I::GetQRMCounterCount, counter); }
    static Word GetQRMCounterAccumulator(Word counter) { return CallIfAvailable(I::GetQRMCounterAccumulator, counter); }
    static Word GetQRMCounterNum() { return CallIfAvailable(I::GetQRMCounterNum); }
    static Text GetQRMCounterName(U32 index) { return CallIfAvailable(I::GetQRMCounterName, index); }
    static Word GetQRMMemStats(Word x1) { return CallIfAvailable(I::GetQRMMemStats, x1); }
    static Word GetQRMMemStatsNumAllocs(Word entry) { return CallIfAvailable(I::GetQRMMemStatsNumAllocs, entry); }
    static Word GetQRMMemStatsCurAlloc(Word entry) { return CallIfAvailable(I::GetQRMMemStatsCurAlloc, entry); }
    static Word GetQRMMemStatsNum() { return CallIfAvailable(I::GetQRMMemStatsNum); }
    static Text GetQRMMemStatsName(U32 index) { return CallIfAvailable(I::GetQRMMemStatsName, index); }
    static Word QRMMemStatsWrite(Word x1, Word x2, U32 k3) { return CallIfAvailable(I::QRMMemStatsWrite, x1, x2, k3); }

    // The GPU. `status` may be null. Without the interface it is 1, and `mode` is left alone; an error leaves both
    // alone.

    static U32 CheckGPUCompatibility(Word a, U32 b, U32& mode, Word c, Word d, Word e, U32* status);
    /// Whether the status is 0.
    static bool GetGPUInfo(Word a, U32 b, U32& mode, Word c, Word d, U32* status);
    static void GenerateGPUFailures(U32 k1, U32 k2, U32 k3, Word x4, U32 k5) {
        CallIfAvailable(I::GenerateGPUFailures, k1, k2, k3, x4, k5);
    }

    // Monitors, windows and colour

    static bool RegisterMonitorProc(Word proc) { return CallIfAvailable(I::RegisterMonitorProc, proc); }
    static bool UnregisterMonitorProc(Word proc) { return CallIfAvailable(I::UnregisterMonitorProc, proc); }
    static bool PaintImage(HandleArgument h1, HandleArgument h2, Word x3, U32 k4, U32 k5, U32 k6, Word x7, Word x8,
                           Word x9, Word x10) {
        return CallIfAvailable(I::PaintImage, h1, h2, x3, k4, k5, k6, x7, x8, x9, x10);
    }
    static bool WinInitImage(Word a, Word b, Word c) { return CallIfAvailable(I::WinInitImage, a, b, c); }
    static Word ResetDrawWindow(HandleArgument h1, Word x2) { return CallIfAvailable(I::ResetDrawWindow, h1, x2); }
    /// Whether `*palette` is not zero afterwards.
    static bool GetGlobalPalette(U32* palette, U32 k2) {
        if (!StaticTable<I>::Init()) return false;
        Call(I::GetGlobalPalette, palette, k2);
        return *palette;
    }
    static bool SetUncalProfile(U32 k1, HandleArgument profile) {
        return CallIfAvailable(I::SetUncalProfile, k1, profile);
    }
    /// What `SetUncalProfilePolicy` gives without the interface.
    static constexpr U32 kNoProfilePolicy = 0x40000000;
    static U32 SetUncalProfilePolicy(U32 policy) { return CallOr(kNoProfilePolicy, I::SetUncalProfilePolicy, policy); }
    static bool GetTalvikSpotPolicy() { return CallIfAvailable(I::GetTalvikSpotPolicy, kOut); }
    static void SetTalvikSpotPolicy(bool policy) { CallIfAvailable(I::SetTalvikSpotPolicy, policy); }
};

} // namespace KUB_T_MT
