/*
 * Holds what the CPU compositing engine carries from one render to the next: cached operators,
 * mask buffers and LUTs, the colour environment, readout buffers and colour probes. Built-in
 * operators are made once, while gradings are fetched from the current provider by name and cached
 * in the same index. The environment and the sets of changed objects decide which cached entries
 * are dropped. Lookups of operators and operand LUTs report failure by throwing an error code, so
 * their callers get a valid reference.
 */
#include "cpu_compositing/GxCPUCompositingEngine.h"

#include "cpu_compositing/GxCPUKernelSupport.h"
#include "cpu_compositing/MaskBuffer.h"
#include "cpu_compositing/Operator.h"
#include "shaders/GxColorSpaceConstants.h"
#include "shaders/GxCompDataProvider.h"
#include "shaders/GxReplaceInIndex.h"
#include "zelcore/Guid.h"
#include "zelcore/Trace.h"

#include <algorithm>
#include <cmath>

namespace Tinctora {

using Engine = CGxCPUCompositingEngine;

// Gives null when there is no memory for the engine object.
std::unique_ptr<Engine> poGxCreateCPUCompositingEngine(const zelmediatypes::color::ColorManagementSettings& settings) {
    return std::unique_ptr<Engine>(new (std::nothrow) Engine(settings));
}

Engine::CGxCPUCompositingEngine(const zelmediatypes::color::ColorManagementSettings& settings) {
    mEnvironment.settings = settings;
    // Each slot gets its buffer up front, so poGetReadoutBuffer only has to match a thread.
    for (ReadoutBank& bank : mReadouts)
        for (SReadout& readout : bank) readout.poBuffer = std::make_unique<CGxComplexFrameBuffer>();

    using enum COperator::EKind;
    constexpr std::pair<const char*, COperator::EKind> kBuiltIns[] = {
        {"*noop", kNoOp}, {"*over", kOver}, {"*overp", kOverPremultiplied},
        {"*fade", kFade}, {"*lut", kLUT},   {"*readout", kReadout},
    };
    for (const auto& [name, kind] : kBuiltIns)
        GxReplaceInIndex(mOperators, name, std::make_unique<COperator>(*this, kind));
}

Engine::~CGxCPUCompositingEngine() = default;

void Engine::SetColorManagementSettings(const zelmediatypes::color::ColorManagementSettings& settings) {
    // Takes effect with the next bPrepareEnvironment, which derives the conversion parameters anew
    // and drops gradings built for other settings.
    mEnvironment.settings = settings;
}

// The scale must not be 0. At scale 0.5 the pixel size becomes 2.
bool Engine::bPrepareEnvironment(const CGxFrameBuffer& output, double scale) {
    mScale = scale;
    mEnvironment.fPixelSize = 1 / scale;
    mEnvironment.frameColorSpace = GxGetCPUFrameColorSpace(output);
    // Emptied first, so that a failed lookup shows as null below and parameters of an earlier
    // frame are not used again.
    mEnvironment.poConvertParams.reset();
    zelcore::utility::Guid conversion;
    GxGetColorConvertParams(mEnvironment.frameColorSpace, mEnvironment.bColorSpaceAware, mEnvironment.settings,
                            mEnvironment.poConvertParams, conversion);
    if (mEnvironment.bColorSpaceAware && !mEnvironment.poConvertParams) {
        ZEL_TRACE("GANTRIX", 7, "Color convert parameters for CPU rendering path are NULL for color space aware path");
        return false;
    }

    // Only gradings are dropped. The built-ins are created in the constructor alone, and
    // GetOperator could not make them again.
    if (!mEnvironment.bGivesSameLayers(mBuiltFor))
        GxDeleteFromIndexIf(mOperators,
                            [](const COperator& op) { return op.eGetKind() == COperator::EKind::kGrading; });
    // Reached only on success. After a failure the old value stays, so the next call still
    // compares with the environment the cached gradings were built for.
    mBuiltFor = mEnvironment;
    return true;
}

// Replaced LUTs are dropped on each call, even when no changed object is reported.
void Engine::DropChangedObjects() {
    mOperandLUTs.DropReplaced();
    const Objects changed = TakeChanged();
    if (changed.empty()) return;
    const auto hasChanged = [&](const auto& cached) { return cached.bDependsOnAny(changed); };
    GxDeleteFromIndexIf(mOperators, hasChanged);
    GxDeleteFromIndexIf(mMaskBuffers, hasChanged);
}

void Engine::DropUnusedMaskBuffers() {
    GxDeleteFromIndexIf(mMaskBuffers, [](CMaskBuffer& buffer) { return !buffer.bIsWorthKeeping(); });
}

void Engine::InvalidateShader(const CGxString& shaderName) {
    GxDeleteFromIndexIf(mOperators, [&](const COperator& op) { return op.bUsesShader(shaderName); });
}

// Needs mProvider to be set. A cached operator is used unless the provider holds a grading that
// replaces it, so built-ins and gradings the provider no longer lists are still found. The
// reference lasts until the entry is dropped or replaced.
Engine::COperator& Engine::GetOperator(const CGxString& name) {
    COperator* const cached = mOperators.poFind(name);
    CGxGradingParamStorage* const grading = mProvider->poGetGradingStorage(name);
    if (cached && !(grading && cached->bIsReplacedBy(*grading))) return *cached;
    if (!grading) throw kUnknownOperator;
    return GxReplaceInIndex(mOperators, name, std::make_unique<COperator>(*this, *grading));
}

const CGx3DLUT& Engine::GetOperandLUT(const CGxString& path) {
    bool exists;
    if (const CGx3DLUT* const lut = mOperandLUTs.poGet(path, exists)) return *lut;
    // Tells a file that is there but gives no LUT from one that is not there.
    throw exists ? kBadLUTFile : kMissingOperand;
}

void Engine::SetReadoutThread(CGxThread* thread, uint32_t level, uint8_t bank) {
    // A level or bank out of range is ignored. A null thread frees the slot.
    if (level < kReadoutLevels && bank < kReadoutBanks) mReadouts[bank][level].poThread = thread;
}

CGxComplexFrameBuffer* Engine::poGetReadoutBuffer(const CGxThread* thread, uint32_t level) {
    // Free slots hold a null thread, so a null argument would otherwise match one of them.
    if (!thread || level >= kReadoutLevels) return nullptr;
    for (const ReadoutBank& bank : mReadouts)
        if (bank[level].poThread == thread) return bank[level].poBuffer.get();
    return nullptr;
}

bool Engine::bHasReadoutThread() const {
    for (const ReadoutBank& bank : mReadouts)
        for (const SReadout& readout : bank)
            if (readout.poThread) return true;
    return false;
}

// The place is given as fractions of width and height from 0 to 1. The request waits until
// AnswerProbes is handed a picture.
void Engine::AddColorProbe(double x, double y, const CGxString& id) { mProbeRequests.push_back({x, y, {}, id}); }

void Engine::AnswerProbes(const CGxComplexFrameBuffer& picture) {
    const auto toPixel = [](double fraction, uint32_t size) {
        // Rounds, then keeps the index inside the picture: with size 100, 0.5 gives 50, while 1
        // gives 100 and is cut to 99.
        return std::min(static_cast<uint32_t>(std::floor(fraction * size + 0.5)), size - 1);
    };
    for (SVecColorID& probe : mProbeRequests) {
        // Written as a negated range check so that NaN is refused as well. Such a probe is dropped
        // without a result.
        if (!(probe.x >= 0 && probe.x <= 1 && probe.y >= 0 && probe.y <= 1)) continue;
        picture.GetPixelFloat(toPixel(probe.x, picture.nGetWidth()), toPixel(probe.y, picture.nGetHeight()),
                              probe.color.data());
        mProbeResults.push_back(std::move(probe));
    }
    mProbeRequests.clear();
}

// Hands out the oldest result first. With none left, both outputs stay as they were.
bool Engine::bPopColorProbeResult(float rgba[4], CGxString& id) {
    if (mProbeResults.empty()) return false;
    std::copy_n(mProbeResults.front().color.begin(), 4, rgba);
    id = std::move(mProbeResults.front().id);
    mProbeResults.pop_front();
    return true;
}

} // namespace Tinctora
