/*
 * Wraps a host::Picture, which is pixels plus their description, into frame objects and reads such
 * a picture back out of a frame. CreateVideoFrame allocates the bytes, and GetPicture goes the
 * other way, giving a picture whose pixel pointer keeps its source frame alive. Sub-frames,
 * hardware-resident frames and QPix handles are all built from that picture, so they refer to the
 * same bytes and may outlive the frame reference they were made from. Refusals travel as null
 * pixels or an empty frame, which each step tests before going on.
 */
#include "Plexon/VideoFrames.h"

#include "Plexon/HardwareResidentVideoFrame.h"
#include "Sorvane/Sorvane.h"
#include "zelcore/ResultCodes.h"
#include "zelmediatypes/PlaneLayout.h"

#include <algorithm>

namespace PX {
namespace {

// A format carries its attribute word in the upper 32 bits and its name in the lower 32, as
// QB::SDKToBEPixelFormat composes it.
uint32_t GetAttributes(zelmediatypes::PixelFormat format) { return static_cast<uint32_t>(format >> 32); }

// Answers every frame interface from one picture. The description is fixed at construction, while
// the bytes behind it stay writable, also through a const frame.
class MemoryVideoFrame : public QB::IVideoFrame,
                         public QB::IVideoFrameClearable,
                         public IVideoFrameMemoryAccess,
                         public IVideoFrame2DPixelMemoryAccess {
public:
    explicit MemoryVideoFrame(host::Picture picture) : mPicture(std::move(picture)) {}

    zelmediatypes::Rect GetBounds() const override { return mPicture.bounds; }
    zelmediatypes::PixelAspectRatio GetPixelAspectRatio() const override { return mPicture.pixelAspectRatio; }
    zelmediatypes::PixelFormat GetPixelFormat() const override { return mPicture.pixelFormat; }
    zelmediatypes::Point GetOrigin() const override { return {}; }
    zelmediatypes::color::ColorSpace GetColorSpace() const override { return mPicture.colorSpace; }
    QB::FieldType GetFieldType() const override { return QB::FieldType::progressive; }

    // The result code can be dropped because a failed CreateVideoFrame leaves `frame` empty, which
    // is how this method reports failure.
    VideoFrameRef CreateSimilar() const override {
        VideoFrameRef frame;
        CreateVideoFrame(frame, mPicture.pixelFormat, mPicture.bounds.GetWidth(), mPicture.bounds.GetHeight(),
                         mPicture.pixelAspectRatio, mPicture.colorSpace);
        return frame;
    }

    void Clear() override {
        constexpr uint32_t kTransparentBlack = 0;
        // Width and height are this frame's own, but the row length is that of the memory it lies
        // in, so a sub-frame hands over only its own area.
        SV_FillWithColor(GetPixels(), GetRowBytes(), mPicture.bounds.GetWidth(), mPicture.bounds.GetHeight(),
                         SV_ZELPixelFormatToSVPixelFormat(mPicture.pixelFormat), &kTransparentBlack, 12);
    }

    void* GetData() const override { return mPicture.pixels.get(); }
    uint64_t GetImageSize() const override { return mPicture.byteSize; }
    uint64_t GetBufferSize() const override { return mPicture.byteSize; }

    void* GetPixels() const override { return mPicture.pixels.get(); }
    int32_t GetBytesPerPixel() const override {
        const zelmediatypes::PixelGroup group = zelmediatypes::GetPixelGroup(GetAttributes(mPicture.pixelFormat));
        // A group of two pixels in four bytes gives 2. For larger groups no single pixel has a
        // byte count of its own, hence 0.
        return group.pixels == 1 || group.pixels == 2 ? group.bytes / group.pixels : 0;
    }
    int32_t GetRowBytes() const override { return mPicture.rowBytes; }

protected:
    const host::Picture mPicture;
};

// Has ordinary host memory like its base, but its content comes from a callback that runs when the
// hardware memory is asked for.
class SelfFillingVideoFrame final : public MemoryVideoFrame, public IHardwareResidentVideoFrame {
public:
    SelfFillingVideoFrame(host::Picture picture, FillPicture fill)
        : MemoryVideoFrame(std::move(picture)), mFill(std::move(fill)) {}

    // Runs the callback on each call, since no earlier fill is remembered, and passes its result
    // code on unchanged.
    int32_t AcquireHardwareMemory(const std::shared_ptr<void>& parameters) override {
        return mFill(parameters, mPicture);
    }

private:
    const FillPicture mFill;
};

// Needs a frame that is not empty, which the callers check first. A frame that lacks either memory
// interface yields a picture without pixels, and callers take that as the refusal.
host::Picture GetPicture(const VideoFrameRef& frame) {
    host::Picture picture;
    const auto memory = frame.Query<IVideoFrameMemoryAccess>();
    const auto pixels = frame.Query<IVideoFrame2DPixelMemoryAccess>();
    if (!memory || !pixels) return picture;
    // The pixels live as long as the frame, so whoever shares them owns the frame too.
    picture.pixels = {std::make_shared<VideoFrameRef>(frame), static_cast<uint8_t*>(memory->GetData())};
    picture.byteSize = memory->GetImageSize();
    picture.rowBytes = pixels->GetRowBytes();
    picture.bounds = frame->GetBounds();
    picture.pixelFormat = frame->GetPixelFormat();
    picture.pixelAspectRatio = frame->GetPixelAspectRatio();
    picture.colorSpace = frame->GetColorSpace();
    return picture;
}

} // namespace

// Under the Itanium C++ ABI a virtual function defined out of line decides where the vtable and
// type information go, so these definitions keep them in one place.
IVideoFrameMemoryAccess::~IVideoFrameMemoryAccess() = default;
IVideoFrame2DPixelMemoryAccess::~IVideoFrame2DPixelMemoryAccess() = default;
IHardwareResidentVideoFrame::~IHardwareResidentVideoFrame() = default;

int32_t CreateVideoFrame(VideoFrameRef& out, zelmediatypes::PixelFormat format, int32_t width, int32_t height,
                         zelmediatypes::PixelAspectRatio pixelAspectRatio,
                         const zelmediatypes::color::ColorSpace& colorSpace, bool, bool) {
    // Cleared before anything can fail, so that an old frame is not taken for the result;
    // CreateHardwareResidentVideoFrame tests only `out`.
    out = {};
    host::Picture picture = host::AllocatePicture(format, width, height);
    if (!picture.pixels) return host::kOperationFailed;
    // The allocation knows format and size only. The rest must be set now, because the picture is
    // constant once the frame holds it.
    picture.pixelAspectRatio = pixelAspectRatio;
    picture.colorSpace = colorSpace;
    out = std::make_shared<MemoryVideoFrame>(std::move(picture));
    return host::kNoError;
}

int32_t CreateHardwareResidentVideoFrame(VideoFrameRef& out, zelmediatypes::PixelFormat format, int32_t width,
                                         int32_t height, zelmediatypes::PixelAspectRatio pixelAspectRatio,
                                         const zelmediatypes::color::ColorSpace& colorSpace, FillPicture fill) {
    const int32_t result = CreateVideoFrame(out, format, width, height, pixelAspectRatio, colorSpace);
    // GetPicture copies the reference in `out` before the assignment replaces it, so the plain
    // frame lives on beneath the new one as owner of the bytes.
    if (out) out = std::make_shared<SelfFillingVideoFrame>(GetPicture(out), std::move(fill));
    return result;
}

// `area` counts from the frame's top left pixel, whatever the origin of its bounds, because it is
// compared with width and height.
VideoFrameRef CreateVideoSubFrame(const VideoFrameRef& frame, const zelmediatypes::Rect& area) {
    host::Picture picture = frame ? GetPicture(frame) : host::Picture();
    if (!picture.pixels) return {};
    const zelmediatypes::Rect& whole = picture.bounds;
    // Right and bottom are exclusive, so an area may end exactly at the width or height, and an
    // empty one is refused.
    const bool isInside = area.left >= 0 && area.top >= 0 && area.left < area.right && area.top < area.bottom &&
                          area.right <= whole.GetWidth() && area.bottom <= whole.GetHeight();
    const uint32_t attributes = GetAttributes(picture.pixelFormat);
    const zelmediatypes::PixelGroup group = zelmediatypes::GetPixelGroup(attributes);
    // Only the number of planes is read from the layout, so a size of 1 by 1 will do.
    const bool isOnePlane = zelmediatypes::GetPlaneLayout(attributes, 1, 1).planes == 1;
    if (!isInside || !isOnePlane || area.left % group.pixels != 0) return {};

    // With rows of 3840 bytes and groups of two pixels in four bytes, left 4 and top 3 give 3 *
    // 3840 + 4 / 2 * 4 = 11528. The cast makes the product 64 bits wide.
    const uint64_t start = static_cast<uint64_t>(area.top) * picture.rowBytes + area.left / group.pixels * group.bytes;
    picture.pixels = {picture.pixels, picture.pixels.get() + start};
    // An area that touches the bottom has less than whole rows left. In a picture of 10 rows of
    // 3840 bytes, an area of the last two rows that begins 8 bytes in starts at 30728; 7672 bytes
    // remain, not 7680.
    picture.byteSize = std::min(picture.byteSize - start, static_cast<uint64_t>(area.GetHeight()) * picture.rowBytes);
    picture.bounds = {0, 0, area.GetWidth(), area.GetHeight()};
    return std::make_shared<MemoryVideoFrame>(std::move(picture));
}

QPixHandle NewQPixFromVideoFrame(const VideoFrameRef& frame) {
    host::Picture picture = frame ? GetPicture(frame) : host::Picture();
    return picture.pixels ? host::NewQPix(std::move(picture)) : nullptr;
}

QPixHandle NewQPixWithVideoFrame(const zelmediatypes::Rect& bounds, zelmediatypes::PixelFormat format,
                                 const zelmediatypes::color::ColorSpace& colorSpace, bool, int,
                                 zelmediatypes::PixelAspectRatio pixelAspectRatio, int, int, int) {
    VideoFrameRef frame;
    // A refusal needs no test here, since the empty frame turns into a null handle in the next
    // call.
    CreateVideoFrame(frame, format, bounds.GetWidth(), bounds.GetHeight(), pixelAspectRatio, colorSpace);
    return NewQPixFromVideoFrame(frame);
}

void DisposeQPixFromVideoFrame(QPixHandle handle) { host::DisposeQPix(handle); }

} // namespace PX
