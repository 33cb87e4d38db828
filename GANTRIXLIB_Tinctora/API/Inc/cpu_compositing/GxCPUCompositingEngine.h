#pragma once

#include "cpu_compositing/GxCompositingEngine.h"
#include "foundation/GxIndex.h"
#include "shaders/GxChangeQueue.h"
#include "shaders/GxLayerEnvironment.h"
#include "shaders/GxOperandLUTs.h"

#include <array>
#include <atomic>
#include <deque>
#include <memory>

namespace Tinctora {

class CGx3DLUT;
class CGxCPUTexture;
class CGxGradingParamStorage;

/** Renders on the calling thread, one render at a time.
 *
 *  Between renders it keeps what it built for each grading, the LUT files that it loaded, and the masks that the last
 *  render used. Whoever edits a grading announces that through GxGetGradingDistributor(), on any thread; the next
 *  render then builds it anew. A grading must not change while it is being rendered. */
class CGxCPUCompositingEngine : public IGxCompositingEngine, public CGxChangeQueue {
public:
    static constexpr uint32_t kEngineKind = 3;

    explicit CGxCPUCompositingEngine(const zelmediatypes::color::ColorManagementSettings& settings = {});
    /// The readout threads must have ended.
    ~CGxCPUCompositingEngine() override;

    bool bIsAvailable() const override { return true; }
    void HookA() override {}
    uint32_t nGetEngineKind() const override { return kEngineKind; }
    void HookB() override {}
    bool bRender(const CGxString& operators, const IGxCompDataProvider* provider, const GxPoint& renderSize,
                 const GxPoint& frameSize, const GxPoint* origin, CGxFrameBuffer* output, uint64_t reserved,
                 double neutralGray, uint8_t eye, uint8_t bank, bool useReadout, double scale, uint32_t pass) override;
    ERenderError eGetLastError() const override { return mLastError; }
    uint32_t nGetLastErrorDetail() const override { return 0; }
    bool bQueryA() const override { return false; }
    bool bQueryB() const override { return false; }
    const CGxString& psGetName() const override { return CGxString::sEmpty(); }
    uint32_t nQueryC() const override { return 0; }
    uint32_t nGetKernelPassCount() const override { return mKernelPassCount; }
    void InvalidateShader(const CGxString& shaderName) override;
    void SetReadoutThread(CGxThread* thread, uint32_t level, uint8_t bank) override;
    CGxComplexFrameBuffer* poGetReadoutBuffer(const CGxThread* thread, uint32_t level) override;

    zelmediatypes::color::ColorManagementSettings GetColorManagementSettings() const { return mEnvironment.settings; }
    void SetColorManagementSettings(const zelmediatypes::color::ColorManagementSettings& settings);
    /// Whether layers work in the colour space of the output frame; else they take every frame for Rec. 709.
    void SetColorSpaceAware(bool aware) { mEnvironment.bColorSpaceAware = aware; }
    bool bIsColorSpaceAware() const { return mEnvironment.bColorSpaceAware; }

    /// For any thread: the render under way fails with kCancelled. The next one starts afresh.
    void Cancel() { mCancel = true; }

    // Colour probes

    /// Probes read the picture of this grading (null: none), behind the first rendered layer from `layer` on.
    void SetProbeGrading(const CGxGradingParamStorage* grading) { mProbeGrading = grading; }
    void SetProbeLayer(uint32_t layer) { mProbeLayer = layer; }
    /// From (0, 0) at the top left to (1, 1). A probe outside the picture gets no answer.
    void AddColorProbe(double x, double y, const CGxString& id);
    /// The oldest answer; false when there is none.
    bool bPopColorProbeResult(float rgba[4], CGxString& id);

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
    class CMaskBuffer;
    class CRenderPass;

private:
    struct SVecColorID {
        double x, y;
        std::array<float, 4> color;
        CGxString id;
    };

    struct SReadout {
        CGxThread* poThread = nullptr;
        std::unique_ptr<CGxComplexFrameBuffer> poBuffer;
    };
    using ReadoutBank = std::array<SReadout, kReadoutLevels>;

    /// The colour state for this output. False when that needs a conversion and there is none.
    bool bPrepareEnvironment(const CGxFrameBuffer& output, double scale);
    void DropChangedObjects();
    void DropUnusedMaskBuffers();
    /// These two throw the ERenderError of their failure.
    COperator& GetOperator(const CGxString& name);
    const CGx3DLUT& GetOperandLUT(const CGxString& path);
    bool bHasReadoutThread() const;
    void AnswerProbes(const CGxComplexFrameBuffer& picture);

    // Of the render under way, or the last
    const IGxCompDataProvider* mProvider = nullptr;
    GxPoint mRenderSize{};
    double mScale = 1;    ///< 0.5 for a proxy of half the size
    GxPoint mInputSize{}; ///< of the clip that the host cut the frame from, or 0
    ReadoutBank* mActiveReadouts = nullptr;
    SGxLayerEnvironment mEnvironment;
    ERenderError mLastError = kNoError;
    uint32_t mKernelPassCount = 0;
    std::atomic<bool> mCancel = false;

    std::array<ReadoutBank, kReadoutBanks> mReadouts;

    const CGxGradingParamStorage* mProbeGrading = nullptr;
    uint32_t mProbeLayer = 0;
    std::deque<SVecColorID> mProbeRequests;
    std::deque<SVecColorID> mProbeResults;

    CGxIndex<CGxCPUTexture, 0> mTextures; ///< layers own them, and they leave it when they go
    CGxOperandLUTs mOperandLUTs;
    CGxDeletingIndex<COperator, 0> mOperators;
    SGxLayerEnvironment mBuiltFor; ///< what the layers of `mOperators` were built in
    CGxDeletingIndex<CMaskBuffer, 1> mMaskBuffers;
    /// Memory that the last render had left over. New memory costs as much as a simple kernel does.
    std::unique_ptr<CGxComplexFrameBuffer> mSparePicture;
    SWorkCounts mWorkCounts;
};

/// Null when memory runs out.
std::unique_ptr<CGxCPUCompositingEngine>
poGxCreateCPUCompositingEngine(const zelmediatypes::color::ColorManagementSettings& settings);

} // namespace Tinctora
