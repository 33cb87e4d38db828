#pragma once

#include "foundation/GxIndex.h"
#include "foundation/GxMutex.h"
#include "shaders/GxChangeQueue.h"
#include "shaders/GxLayerEnvironment.h"
#include "shaders/GxOperandLUTs.h"
#include "zelcore/Guid.h"
#include "zelcore/InterfaceRef.h"

#include <array>
#include <deque>
#include <limits>
#include <memory>

class CGxScriptParser;
class IGxCompDataProvider;

namespace PX {
class CachedDeviceMemory;
}
namespace QB {
class IVideoFrame;
}
namespace ZV {
class Device;
class DeviceQueue;
struct Texture;
} // namespace ZV

namespace Tinctora {

class CGx3DLUT;
class CGxGradingParamStorage;
class CGxZVTexture;

/** Renders an operator string on frames that lie in a device's memory: on the calling thread, one render at a time.
 *  docs/the-gpu-engine.md lists the tokens, and where it differs from the CPU engine.
 *
 *  Between renders it keeps what it built for each grading and the LUT files that it loaded. Whoever edits a grading
 *  announces that through GxGetGradingDistributor(), on any thread; the next render then builds it anew. A grading must
 *  not change while it is being rendered. */
class CGxZVCompositingEngine : public CGxChangeQueue {
public:
    using VideoFrameRef = zelcore::classref::InterfaceRef<QB::IVideoFrame>;
    using MaskRef = std::shared_ptr<PX::CachedDeviceMemory>;

    static constexpr int32_t kNoSequence = std::numeric_limits<int32_t>::max();

    explicit CGxZVCompositingEngine(const zelmediatypes::color::ColorManagementSettings& settings = {});
    ~CGxZVCompositingEngine() override;

    /// Whether layers work in the colour space of the frame; else they take every frame for Rec. 709.
    void SetColorSpaceAware(bool aware) { mEnvironment.bColorSpaceAware = aware; }

    /** `*frame` gives the device, the size and the colour space, and afterwards refers to the frame at the bottom of
     *  the stack. No frame of the provider is written. Masks are placed in the host's sequence `sequenceId`, of whose
     *  pixels one of the frame is `pixelSize`.
     *
     *  `*frame` stays as it is after a failure, and when the list leaves nothing or a placeholder. */
    bool bRender(const CGxString& operatorList, const IGxCompDataProvider* provider, VideoFrameRef* frame,
                 int32_t sequenceId, double pixelSize, uint32_t algorithmVersion);

    /** While it lives, the engine works on the device of a frame and in its colour space. bRender makes its own; who
     *  calls bInvokeKernels from outside a render makes one first. */
    class CFrameScope {
    public:
        CFrameScope(CGxZVCompositingEngine& engine, const VideoFrameRef& frame);
        CFrameScope(const CFrameScope&) = delete;
        ~CFrameScope();

        /// False for a frame without a device, and when a colour-aware engine got no conversion for it.
        bool bIsReady() const { return mIsReady; }

    private:
        CGxZVCompositingEngine& mEngine;
        bool mIsReady = false;
    };

    /** Runs the named kernels one after the other over `*source`, which is not written, with the parameters of
     *  `parser`, and then mixes their result with the source as bRunFinalStep does.
     *
     *  `*destination` has the source's size and format, may be the source, and afterwards refers to the result: its own
     *  frame or a new one. After a failure it refers to what it did before, which may be partly written.
     *  `kernelFlag` and the two tables mean what each kernel makes of them; a kernel without its table fails. */
    bool bInvokeKernels(VideoFrameRef* destination, VideoFrameRef* source, const CGxString* kernelNames,
                        uint32_t kernelCount, const CGxScriptParser* parser, float opacity, MaskRef mask,
                        uint32_t blendMode, uint32_t maskMode, uint32_t kernelFlag, const ZV::Texture* lutTexture,
                        const ZV::Texture* lut3DTexture, bool = false);

    /// An opacity within 0.001 of 1 is 1.
    static bool bNeedsFinalStep(float opacity, uint32_t blendMode, uint32_t maskMode);
    /** Writes into `target`, which is neither of the others, the mix of `input` and `processed`: by the opacity, by the
     *  input's alpha (`blendMode` 1, or 2 for its inverse) and by `mask` (`maskMode` 1, or more for its inverse). The
     *  mask has a float for each pixel; null, or one without memory, is no mask. */
    bool bRunFinalStep(const VideoFrameRef& target, const VideoFrameRef& input, const VideoFrameRef& processed,
                       float opacity, const MaskRef& mask, uint32_t blendMode, uint32_t maskMode);
    /// A frame on the engine's device with the size, format, aspect and colour space of `model`. Empty on failure.
    VideoFrameRef CreateFrameLike(const VideoFrameRef& model) const;

    // Colour-ID samples

    /// Samples read the picture of this grading (null: none) as it comes to the layer `firstLayer`, or at its end.
    void SetColorIDSource(const CGxGradingParamStorage* grading, uint32_t firstLayer);
    struct SPosition {
        double x, y; ///< from (0, 0) at the bottom left to (1, 1)
    };
    /// A sample outside the picture gets no answer.
    void AddVecColorID(SPosition position, const CGxString& name);
    /// The oldest answer, as R, G, B, A; false when there is none.
    bool bGetVecColorID(std::array<float, 4>& color, CGxString& name);

    /// The sequence, in pixels of the frame, and where it lies there.
    struct SRenderGeometry {
        double fWidth = 0, fHeight = 0;
        double fOffsetX = 0, fOffsetY = 0;
    };
    /// Of the last render.
    const SRenderGeometry& GetRenderGeometry() const { return mGeometry; }

    /// How much it has prepared since it was made. What stays the same from render to render adds nothing.
    struct SWorkCounts {
        uint32_t nLayersBuilt = 0;
        uint32_t nMasksRasterized = 0;
    };
    const SWorkCounts& GetWorkCounts() const { return mWorkCounts; }

    // Only its own sources know these.
    class COperand;
    class COperandInstance;
    class COperator;
    class CRenderPass;

private:
    struct SVecColorID {
        SPosition position;
        std::array<float, 4> color;
        CGxString sName;
    };

    void SetRenderGeometry(const VideoFrameRef& frame, int32_t sequenceId, double pixelSize);
    void DropStaleOperators(double pixelSize, uint32_t algorithmVersion);
    void DropUnusedOperators();
    /// These three throw their failure.
    COperator& GetOperator(const CGxString& name, const IGxCompDataProvider& provider);
    const CGx3DLUT& GetOperandLUT(const CGxString& path);
    void ResolveDeferredOperators(COperandInstance& instance, const IGxCompDataProvider* provider, double pixelSize);
    void ServeColorIDs(const VideoFrameRef& frame);

    // Of the render under way. The device and its queue are empty between renders.
    uint32_t mAlgorithmVersion = 0;
    std::shared_ptr<ZV::Device> mDevice;
    std::shared_ptr<ZV::DeviceQueue> mQueue;
    SRenderGeometry mGeometry;
    double mSequencePixelWidth = 1; ///< in pixels of the frame
    bool mIsHardwareResident = false;
    SGxLayerEnvironment mEnvironment;         ///< has the settings, the awareness and the colour converter
    zelcore::utility::Guid mColorConverterId; ///< of `mEnvironment.poConvertParams`

    const CGxGradingParamStorage* mColorIDGrading = nullptr;
    uint32_t mColorIDFirstLayer = 0;
    std::deque<SVecColorID> mPendingColorIDs;
    std::deque<SVecColorID> mServedColorIDs;

    CGxMutex mTexturesMutex;
    CGxIndex<CGxZVTexture, 0> mTextures; ///< layers own them, and they leave it when they go
    CGxOperandLUTs mOperandLUTs;
    CGxDeletingIndex<COperator, 0> mOperators;
    // What the layers of `mOperators` were built for, beside `mAlgorithmVersion`
    SGxLayerEnvironment mBuiltFor;
    uint64_t mBuiltForContext = 0;
    SWorkCounts mWorkCounts;
};

/// Null when memory runs out.
std::unique_ptr<CGxZVCompositingEngine>
poGxCreateZVCompositingEngine(const zelmediatypes::color::ColorManagementSettings& settings);

} // namespace Tinctora
