#pragma once

#include "Hollin/VideoSegments.h"
#include "Plexon/VideoFrames.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxRenderQuality.h"

/** A frame of the host's, or segments that are not rendered yet, where the engine expects a frame buffer.
 *
 *  It is a view that keeps its frame alive and never changes it: whatever would write or reshape is refused, or does
 *  nothing. Without a frame there are no bytes. A frame that lacks the interface for a question makes it throw the
 *  host's null-pointer exception; a device's frame has no `pvGetData`, `nGetImageSize` and `nGetBufferSize`. */
class CGxVideoFrameBuffer final : public CGxFrameBuffer {
public:
    using SegmentsRef = zelcore::classref::InterfaceRef<HL::IVideoSegments>;

    explicit CGxVideoFrameBuffer(const PX::VideoFrameRef& frame);
    /// Its size is that of the segments at the quality's scale level. `source` and `nValue` are only kept.
    CGxVideoFrameBuffer(std::shared_ptr<void> source, const uint64_t& nValue, SegmentsRef segments,
                        const SGxRenderQuality& quality);

    static uint32_t nClassId() { return nGetClassIdOf<CGxVideoFrameBuffer>(); }

    /// With the frame's channel order and precision, the top row first. Null for a format that is not one of "bgra",
    /// "Bgra", "BGra", "BGpL" and a device's four, and when the device fails.
    std::unique_ptr<Tinctora::CGxComplexFrameBuffer> poCreateCPUCopy() const;
    /// R, G, B, A of the frame's nearest pixel; y counts from the top. Fails as the copy does, and writes nothing then.
    bool bReadPixel(int x, int y, float* pfRGBA) const;

    const void* pvGetData() const override;
    uint32_t nGetWidth() const override;
    uint32_t nGetHeight() const override;
    uint32_t nGetBytesPerPixel() const override;
    uint32_t nGetLineStride() const override;
    uint32_t nGetImageSize() const override;
    uint64_t nGetBufferSize() const override;
    /// Also without a frame.
    bool bIsOnGPU() const override;
    /// Does not read the frame: all four are 0, and the answer is false.
    bool bGetPixel(uint32_t, uint32_t, uint8_t* r, uint8_t* g, uint8_t* b, uint8_t* a) const override;

    uint64_t nGetDataOffset() const override { return 0; }
    const uint8_t* const* ppGetRows() const override { return nullptr; }
    bool bIsBottomUp() const override { return false; }
    uint32_t nGetChannelOrder() const override { return GxFormat::kOrderBGR; }
    bool bHasAlpha() const override { return true; }

    bool bAllocate(uint32_t, uint32_t, uint32_t, bool, uint64_t, const VmSDKGuid*) override { return false; }
    void* pvGetWritableData() override { return nullptr; }
    void SetDataOffset(uint64_t) override {}
    uint8_t* const* ppGetWritableRows() override { return nullptr; }
    std::unique_ptr<CGxFrameBuffer> poClone() const override { return nullptr; }
    bool bCrop(const CGxRect&) override { return false; }
    void FlipVertically() override {}
    void FillTestPattern() override {}
    std::unique_ptr<CGxFrameBuffer> poCreateCompatible(uint32_t, uint32_t, uint32_t, bool) const override {
        return nullptr;
    }
    void SetChannelOrder(uint32_t) override {}
    void ConvertChannelOrder(uint32_t) override {}
    void ConvertToRGBOrder() override {}
    void StripAlpha() override {}
    bool bLimitToLegalGamut() override { return false; }

private:
    void SetPixelAspectRatio(zelmediatypes::PixelAspectRatio ratio);
    uint32_t nGetSide(int32_t (zelmediatypes::Rect::*side)() const) const;

    const PX::VideoFrameRef mFrame;
    const std::shared_ptr<void> mSegmentSource;
    const uint64_t mSegmentValue = 0;
    const SegmentsRef mSegments;
    const SGxRenderQuality mQuality;
};
