/*
 * Holds what the GPU compositing engine needs during a render and keeps between renders. A
 * `CFrameScope` takes device, queue and colour parameters from the frame and gives up device and
 * queue at its end, so the work on operators and frames belongs inside it. Operators are looked up
 * by name, built on demand and dropped when what they were built from changes. Colour samples wait
 * in one queue until a frame can serve them, then in another until the caller fetches them.
 */
#include "gpu_compositing/GxZVCompositingEngine.h"

#include "gpu_compositing/DeviceFrame.h"
#include "gpu_compositing/GxVideoFrameBuffer.h"
#include "gpu_compositing/Operator.h"
#include "grading/GxEngineSetup.h"
#include "host/HostSuites.h"
#include "shaders/GxCompDataProvider.h"
#include "shaders/GxReplaceInIndex.h"
#include "shaders/GxWorkingColorSpace.h"
#include "zelcore/TopLevel.h"

#include <cmath>
#include <optional>

namespace Tinctora {
namespace {

struct SSequence {
    host::HostRect bounds;
    double fPixelAspect;
};

// Empty when there are no suites, no sequence was named, a query fails or the aspect ratio has a
// zero denominator.
std::optional<SSequence> FindSequence(int32_t id) {
    using Suite = host::SequenceInfoSuite;
    const host::BasicSuite* const suites = pGetHostSuites();
    const void* functions = nullptr;
    if (!suites || id == CGxZVCompositingEngine::kNoSequence ||
        suites->AcquireSuite(Suite::kName, Suite::kVersion, &functions) != 0)
        return std::nullopt;

    const auto& suite = *static_cast<const Suite*>(functions);
    host::HostRect bounds{};
    uint32_t numerator = 0, denominator = 0;
    // The answer is stored rather than returned at once, so that the suite is released whether or
    // not the queries succeed.
    const bool isKnown = suite.GetFrameRect(id, &bounds) >= 0 &&
                         suite.GetPixelAspectRatio(id, &numerator, &denominator) >= 0 && denominator != 0;
    suites->ReleaseSuite(Suite::kName, Suite::kVersion);
    return isKnown ? std::optional(SSequence{bounds, double(numerator) / denominator}) : std::nullopt;
}

} // namespace

using Engine = CGxZVCompositingEngine;

// Null when there is no memory for the engine object. What its constructor throws still reaches
// the caller.
std::unique_ptr<Engine> poGxCreateZVCompositingEngine(const zelmediatypes::color::ColorManagementSettings& settings) {
    return std::unique_ptr<Engine>(new (std::nothrow) Engine(settings));
}

Engine::CGxZVCompositingEngine(const zelmediatypes::color::ColorManagementSettings& settings) {
    mEnvironment.settings = settings;
    // These two exist from the start, so `GetOperator` finds them without any grading storage.
    // Entries that aren't of the grading kind are passed over by `DropStaleOperators`.
    GxReplaceInIndex(mOperators, "*lut", std::make_unique<COperator>(*this, COperator::EKind::kLUT));
    GxReplaceInIndex(mOperators, "*fade", std::make_unique<COperator>(*this, COperator::EKind::kFade));
}

Engine::~CGxZVCompositingEngine() = default;

// The frame of a render

Engine::CFrameScope::CFrameScope(Engine& engine, const VideoFrameRef& frame) : mEngine(engine) {
    const auto resident = frame.Query<PX::ICompletionEventVideoFrame>();
    engine.mDevice = resident ? resident->GetDevice() : nullptr;
    // Without a device the scope ends its setup here, before the colour parameters are touched.
    if (!engine.mDevice) return;
    engine.mQueue = engine.mDevice->GetQueue();
    if (const auto access = frame.Query<PX::IHardwareResidentBufferAccessVideoFrame>())
        engine.mIsHardwareResident = access->IsHardwareResident();

    SGxLayerEnvironment& color = engine.mEnvironment;
    color.frameColorSpace = frame->GetColorSpace();
    // Cleared first, so that the parameters of an earlier frame can't pass for this one's in the
    // test below.
    color.poConvertParams.reset();
    GxGetColorConvertParams(color.frameColorSpace, color.bColorSpaceAware, color.settings, color.poConvertParams,
                            engine.mColorConverterId);
    // Parameters are required just when the environment is colour space aware.
    mIsReady = !color.bColorSpaceAware || color.poConvertParams;
    if (!mIsReady) ZEL_TRACE("GANTRIX", 7, "Color convert parameters for GPU are NULL in color space aware mode");
}

Engine::CFrameScope::~CFrameScope() {
    const zelcore::detail::TaskStatistic statistic(true, false);
    zelcore::config::ExecuteTopLevelFunction([this] {
        // The queue came from the device and is let go before it.
        mEngine.mQueue.reset();
        mEngine.mDevice.reset();
    });
}

void Engine::SetRenderGeometry(const VideoFrameRef& frame, int32_t sequenceId, double pixelSize) {
    const std::optional<SSequence> sequence = FindSequence(sequenceId);
    mSequencePixelWidth = 1;
    // Without a known sequence the frame's own size is the geometry and its pixels count as
    // square.
    if (!sequence) {
        mGeometry = {double(frame->GetBounds().GetWidth()), double(frame->GetBounds().GetHeight())};
        return;
    }
    // Converted before the subtraction, which could overflow in integers. `pixelSize` must not be
    // 0: at 2, a sequence 1920 wide counts as 960.
    const double width = (double(sequence->bounds.right) - sequence->bounds.left) / pixelSize;
    const double height = (double(sequence->bounds.bottom) - sequence->bounds.top) / pixelSize;
    const double frameAspect = frame->GetPixelAspectRatio().ToDouble();
    const zelmediatypes::Point origin = frame->GetOrigin();
    const double aspect = sequence->fPixelAspect / frameAspect;
    mSequencePixelWidth = aspect;
    // The widening is kept centred. A width of 1920 with an aspect of 4/3 becomes 2560, and the
    // shift is (1 - 4/3) * 1920 / 2 = -320, half of what was added.
    mGeometry = {aspect * width, height, (1 - aspect) * width / 2 + origin.x, double(origin.y)};
}

Engine::VideoFrameRef Engine::CreateFrameLike(const VideoFrameRef& model) const {
    return GxCreateFrameLike(mDevice, model, mIsHardwareResident);
}

// What it keeps from render to render

void Engine::DropStaleOperators(double pixelSize, uint32_t algorithmVersion) {
    // Set before the comparison, so the environment is compared and stored with the new pixel
    // size.
    mEnvironment.fPixelSize = pixelSize;
    // Must be settled before the three members below are overwritten, as it compares against the
    // values of the previous call. It needs the device, so a frame scope must be open.
    const bool isAllStale = !mEnvironment.bGivesSameLayers(mBuiltFor) || algorithmVersion != mAlgorithmVersion ||
                            mDevice->GetContextHandle() != mBuiltForContext;
    mBuiltFor = mEnvironment;
    mAlgorithmVersion = algorithmVersion;
    mBuiltForContext = mDevice->GetContextHandle();
    mOperandLUTs.DropReplaced();

    const Objects changed = TakeChanged();
    GxDeleteFromIndexIf(mOperators, [&](const COperator& op) {
        return op.eGetKind() == COperator::EKind::kGrading && (isAllStale || op.bDependsOnAny(changed));
    });
}

void Engine::DropUnusedOperators() {
    GxDeleteFromIndexIf(mOperators, [](COperator& op) { return !op.bIsWorthKeeping(); });
}

// A cached operator is kept unless the provider has a grading storage of that name which replaces
// it. A name that is neither cached nor known to the provider throws. The index owns the result,
// so the reference ends when the operator is replaced or dropped.
Engine::COperator& Engine::GetOperator(const CGxString& name, const IGxCompDataProvider& provider) {
    COperator* const cached = mOperators.poFind(name);
    CGxGradingParamStorage* const grading = provider.poGetGradingStorage(name);
    if (cached && !(grading && cached->bIsReplacedBy(*grading))) return *cached;
    if (!grading) throw CGxRenderFailure("unknown operator " + name);
    return GxReplaceInIndex(mOperators, name,
                            std::make_unique<COperator>(*this, *grading, name.bStartsWith("*grading", false)));
}

const CGx3DLUT& Engine::GetOperandLUT(const CGxString& path) {
    bool exists;
    if (const CGx3DLUT* const lut = mOperandLUTs.poGet(path, exists)) return *lut;
    // `exists` tells a table that was found but can't be loaded from a name that leads nowhere.
    throw CGxRenderFailure((exists ? "cannot load the LUT " : "no frame, LUT or file is called ") + path);
}

// Colour-ID samples

void Engine::SetColorIDSource(const CGxGradingParamStorage* grading, uint32_t firstLayer) {
    // The pointer is kept without ownership.
    mColorIDGrading = grading;
    mColorIDFirstLayer = firstLayer;
}

void Engine::AddVecColorID(SPosition position, const CGxString& name) {
    mPendingColorIDs.push_back({position, {}, name});
}

// Without a frame the samples stay pending for a later call. If a read fails, the sample is still
// at the front when the exception leaves, because it is removed after it has been served.
void Engine::ServeColorIDs(const VideoFrameRef& frame) {
    if (mPendingColorIDs.empty() || !frame) return;
    const CGxVideoFrameBuffer pixels(frame);
    const zelmediatypes::Rect bounds = frame->GetBounds();
    // Rounds to the nearest pixel edge: 0.5 of 1920 gives 960. A fraction of 1 gives 1920, one
    // past the last column, which `bReadPixel` moves back inside.
    const auto toPixel = [](double fraction, int32_t size) { return int(std::floor(fraction * size + 0.5)); };
    for (; !mPendingColorIDs.empty(); mPendingColorIDs.pop_front()) {
        SVecColorID& sample = mPendingColorIDs.front();
        const auto [x, y] = sample.position;
        // Written as a negation so that NaN fails it too. Such a sample is dropped without a
        // result.
        if (!(x >= 0 && x <= 1 && y >= 0 && y <= 1)) continue;
        // Sample positions count y from the bottom, rows from the top: y = 0.25 at a height of
        // 1080 reads row 810.
        if (!pixels.bReadPixel(toPixel(x, bounds.GetWidth()), toPixel(1 - y, bounds.GetHeight()), sample.color.data()))
            throw CGxRenderFailure("cannot read the colour sample " + sample.sName);
        mServedColorIDs.push_back(std::move(sample));
    }
}

// Hands out the served samples in the order they were added, one per call. When none is left, the
// outputs stay untouched.
bool Engine::bGetVecColorID(std::array<float, 4>& color, CGxString& name) {
    if (mServedColorIDs.empty()) return false;
    color = mServedColorIDs.front().color;
    name = std::move(mServedColorIDs.front().sName);
    mServedColorIDs.pop_front();
    return true;
}

} // namespace Tinctora
