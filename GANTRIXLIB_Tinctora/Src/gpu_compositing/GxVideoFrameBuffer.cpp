/*
 * Presents either a video frame or a set of segments as a frame buffer. With a frame, size, layout
 * and pixels come from that frame; with segments there is a size and an aspect ratio but no data.
 * Pixels reach the CPU as a full copy or one at a time, and both ways depend on one table of known
 * formats. A frame whose host side is newer is uploaded before its device memory is read.
 */
#include "gpu_compositing/GxVideoFrameBuffer.h"

#include "Plexon/GPUVideoFrames.h"
#include "gpu_compositing/GxDeviceMemory.h"

#include <algorithm>
#include <cstring>

using Tinctora::CGxComplexFrameBuffer;

namespace {

constexpr int kHostWhite = 32767; ///< of 16-bit samples

template <class Sample, int kWhite>
void ToFloats(const void* pPixel, float* pfValues) {
    // Copied out first, because the pixel's bytes need not be aligned for `Sample`. White becomes
    // 1: 255 of 8 bits, 32767 of 16. Nothing is clamped, so a 16-bit 65535 gives about 2. The
    // channels stay in their stored order.
    Sample samples[4];
    std::memcpy(samples, pPixel, sizeof(samples));
    for (int i = 0; i < 4; ++i) pfValues[i] = float(samples[i]) / kWhite;
}

/// The engine has the white of 16 bits at 65535, so nothing is brighter there.
void WidenSamples(uint8_t* pRow, size_t nBytes) {
    auto* const pnSamples = reinterpret_cast<uint16_t*>(pRow);
    // Adding half the divisor rounds to nearest: 32767 becomes 65535, 16384 becomes 32769. The
    // clamp also keeps the product within an `int`, since 32767 * 65535 + 16383 is still below its
    // limit.
    for (size_t i = 0; i < nBytes / sizeof(uint16_t); ++i)
        pnSamples[i] = (std::min<int>(pnSamples[i], kHostWhite) * UINT16_MAX + kHostWhite / 2) / kHostWhite;
}

// Ties a pixel format to the precision and channel order of its CPU copy and to the function that
// reads one pixel of it.
struct SKnownFormat {
    zelmediatypes::PixelFormat nFormat;
    uint32_t nPrecision;
    uint32_t nChannelOrder;
    void (*toFloats)(const void* pPixel, float* pfValues);
};

// The attributes take the bits from 32 up, the four-letter name those below.
constexpr zelmediatypes::PixelFormat Format(const char (&name)[5], uint64_t nAttributes) {
    return nAttributes << 32 | MakePixelFormatName(name);
}

using namespace GxFormat;
// A format that isn't listed can be neither copied nor read. `ToFloats` takes four samples, so a
// new row needs four channels of its sample type.
constexpr SKnownFormat kFormats[] = {
    {Format("bgra", 0x80120), k8Bit, kOrderBGR, ToFloats<uint8_t, 255>},
    {Format("Bgra", 0x80124), k16Bit, kOrderBGR, ToFloats<uint16_t, kHostWhite>},
    {Format("BGra", 0x8013A), kFloat, kOrderBGR, ToFloats<float, 1>},
    {Format("BGpL", 0x8423A), kFloat, kOrderBGR, ToFloats<float, 1>},
    {ZV::kHalfPixels, kHalf, kOrderRGB, ToFloats<_Float16, 1>},
    {ZV::kOpaqueHalfPixels, kHalf, kOrderRGB, ToFloats<_Float16, 1>},
    {ZV::kFloatPixels, kFloat, kOrderRGB, ToFloats<float, 1>},
    {ZV::kOpaqueFloatPixels, kFloat, kOrderRGB, ToFloats<float, 1>},
};

// Null for a missing frame as well as for an unknown format, so callers need one test for both.
const SKnownFormat* poFindFormat(const PX::VideoFrameRef& frame) {
    if (!frame) return nullptr;
    const SKnownFormat* format = std::ranges::find(kFormats, frame->GetPixelFormat(), &SKnownFormat::nFormat);
    return format == std::end(kFormats) ? nullptr : format;
}

ZV::DeviceRef GetDevice(const PX::VideoFrameRef& frame) {
    return frame.Query<PX::ICompletionEventVideoFrame>()->GetDevice();
}

// True also for a frame without a host side and for one that needs no upload. It is false just
// when an upload was needed and failed.
bool bBringToDevice(const PX::VideoFrameRef& frame) {
    const auto onHost = frame.Query<PX::IHostVideoFrame>();
    return !onHost || !onHost->NeedsUpload() || onHost->UploadToDevice() >= 0;
}

} // namespace

CGxVideoFrameBuffer::CGxVideoFrameBuffer(const PX::VideoFrameRef& frame) : mFrame(frame) {
    AddClassId<CGxVideoFrameBuffer>();
    if (mFrame) SetPixelAspectRatio(mFrame->GetPixelAspectRatio());
}

CGxVideoFrameBuffer::CGxVideoFrameBuffer(std::shared_ptr<void> source, const uint64_t& nValue, SegmentsRef segments,
                                         const SGxRenderQuality& quality)
    : mSegmentSource(std::move(source)), mSegmentValue(nValue), mSegments(std::move(segments)), mQuality(quality) {
    AddClassId<CGxVideoFrameBuffer>();
    if (!mSegments) return;
    // The reported sides shrink with the scale level, so the full size is kept here.
    if (mQuality.nScaleLevel != 0) {
        oRenderSize.nWidth = mSegments->GetBounds().GetWidth();
        oRenderSize.nHeight = mSegments->GetBounds().GetHeight();
    }
    SetPixelAspectRatio(mSegments->GetPixelAspectRatio());
}

void CGxVideoFrameBuffer::SetPixelAspectRatio(zelmediatypes::PixelAspectRatio ratio) {
    // A square ratio leaves the correction as it was.
    if (ratio != zelmediatypes::kPixelAspectRatio_Square) oAspectRatioCorrection = {ratio.ToDouble(), 1.0, true};
}

// Each scale level halves a segment side: 1920 at level 2 gives 480. A side that would shrink to 0
// stays at 1. A frame's side is not scaled, and without frame or segments the side is 0.
uint32_t CGxVideoFrameBuffer::nGetSide(int32_t (zelmediatypes::Rect::*side)() const) const {
    if (mFrame) return (mFrame->GetBounds().*side)();
    return mSegments ? std::max((mSegments->GetBounds().*side)() >> mQuality.nScaleLevel, 1) : 0;
}

uint32_t CGxVideoFrameBuffer::nGetWidth() const { return nGetSide(&zelmediatypes::Rect::GetWidth); }
uint32_t CGxVideoFrameBuffer::nGetHeight() const { return nGetSide(&zelmediatypes::Rect::GetHeight); }

const void* CGxVideoFrameBuffer::pvGetData() const {
    return mFrame ? mFrame.Query<PX::IVideoFrameMemoryAccess>()->GetData() : nullptr;
}

uint32_t CGxVideoFrameBuffer::nGetBytesPerPixel() const {
    return mFrame ? mFrame.Query<PX::IVideoFrame2DPixelMemoryAccess>()->GetBytesPerPixel() : 0;
}

uint32_t CGxVideoFrameBuffer::nGetLineStride() const {
    return mFrame ? mFrame.Query<PX::IVideoFrame2DPixelMemoryAccess>()->GetRowBytes() : 0;
}

uint32_t CGxVideoFrameBuffer::nGetImageSize() const {
    return mFrame ? uint32_t(mFrame.Query<PX::IVideoFrameMemoryAccess>()->GetImageSize()) : 0;
}

uint64_t CGxVideoFrameBuffer::nGetBufferSize() const {
    return mFrame ? mFrame.Query<PX::IVideoFrameMemoryAccess>()->GetBufferSize() : 0;
}

// A buffer without a frame counts as being on the GPU.
bool CGxVideoFrameBuffer::bIsOnGPU() const { return !mFrame || mFrame.Query<PX::IGPUVideoFrame>(); }

// Serves no bytes: it clears the outputs and reports failure for each position. `bReadPixel` reads
// a pixel as floats.
bool CGxVideoFrameBuffer::bGetPixel(uint32_t, uint32_t, uint8_t* r, uint8_t* g, uint8_t* b, uint8_t* a) const {
    *r = *g = *b = *a = 0;
    return false;
}

// Host memory is copied directly, device memory through a staging block, and both end in
// `copyFrom`. The result is null for an unknown format or when a step fails.
std::unique_ptr<CGxComplexFrameBuffer> CGxVideoFrameBuffer::poCreateCPUCopy() const {
    const SKnownFormat* const format = poFindFormat(mFrame);
    if (!format) return nullptr;
    const size_t nStride = nGetLineStride(), nRowBytes = size_t(nGetWidth()) * nGetBytesPerPixel();
    const auto copyFrom = [&](const void* pPixels) -> std::unique_ptr<CGxComplexFrameBuffer> {
        if (!pPixels) return nullptr;
        auto copy = CGxComplexFrameBuffer::poCreate(nGetWidth(), nGetHeight(),
                                                    {kRGBA, format->nPrecision, format->nChannelOrder, false, true});
        if (!copy) return nullptr;
        uint8_t* const* const ppRows = copy->ppGetWritableRows();
        for (uint32_t y = 0; y < nGetHeight(); ++y) {
            // Source rows lie a stride apart, but just the pixels are copied, so padding at a
            // row's end stays behind.
            std::memcpy(ppRows[y], static_cast<const uint8_t*>(pPixels) + y * nStride, nRowBytes);
            if (format->nPrecision == k16Bit) WidenSamples(ppRows[y], nRowBytes);
        }
        return copy;
    };
    if (!mFrame.Query<PX::IGPUVideoFrameMemoryAccess>()) return copyFrom(pvGetData());

    const ZV::DeviceRef device = GetDevice(mFrame);
    // Taken before the upload and held until the function returns, so it covers the upload, the
    // copy and the reading of the staging block.
    const ZV::ExclusiveAccess access(device, "Gx::VideoFrameBuffer");
    if (!bBringToDevice(mFrame)) return nullptr;
    // Whole strides are copied, padding included, so `copyFrom` can step through the staging block
    // as it does through host memory.
    const uint64_t nBytes = nStride * nGetHeight();
    Tinctora::CGxDeviceMemoryBlock staging(device, nBytes, false);
    if (!staging.pvGetAllocation() || device->GetQueue()->Copy(Tinctora::GetGPUVideoFrameMemoryAccess(mFrame),
                                                               staging.pvGetAllocation(), nBytes, nullptr, false) < 0)
        return nullptr;
    return copyFrom(staging.Map());
}

bool CGxVideoFrameBuffer::bReadPixel(int x, int y, float* pfRGBA) const {
    const SKnownFormat* const format = poFindFormat(mFrame);
    if (!format) return false;
    const uint32_t nBytes = nGetBytesPerPixel();
    // A position outside is moved to the nearest edge: x = 1920 in a frame 1920 wide reads column
    // 1919. The frame must have at least one pixel. The factors are widened before the product, so
    // large frames don't overflow.
    const uint64_t nOffset = uint64_t(std::clamp<int>(y, 0, nGetHeight() - 1)) * nGetLineStride() +
                             uint64_t(std::clamp<int>(x, 0, nGetWidth() - 1)) * nBytes;
    // Room for four floats, the largest pixel in the table of formats.
    uint8_t pixel[4 * sizeof(float)];
    if (!bIsOnGPU())
        std::memcpy(pixel, static_cast<const uint8_t*>(pvGetData()) + nOffset, nBytes);
    else if (!bBringToDevice(mFrame) || GetDevice(mFrame)->GetQueue()->Read(
                                            Tinctora::GetGPUVideoFrameMemoryAccess(mFrame), nOffset, pixel, nBytes) < 0)
        return false;
    format->toFloats(pixel, pfRGBA);
    // `toFloats` keeps the stored order, so blue and red change places here to give RGBA.
    if (format->nChannelOrder == kOrderBGR) std::swap(pfRGBA[0], pfRGBA[2]);
    return true;
}
