/*
 * Checks frames of plain 16-bit four-channel codes, then copies or halves them into host pictures;
 * apart from that, it keeps a replaceable function that makes frames for a graphics processor.
 * `Open` must come first: it notes the size, the importer and whether a camera type was given, and
 * `Decode` tests its input against these before it writes a pixel. Refusals with a reason go to
 * the host's reports under the importer's ID. The rows of a picture are shared among workers,
 * which write separate rows. The graphics path shares no state with the decompressor.
 */
#include "Pakrill/SonyRawDecode.h"

#include "Pakrill/CodecParams.h"
#include "host/HostReports.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/SharedWork.h"

#include <cstring>
#include <mutex>

namespace Pakrill {
namespace {

// 8 bytes, so that a pixel fills exactly one uint64_t in `HalveRows`.
constexpr size_t kChannels = 4, kPixelBytes = kChannels * sizeof(uint16_t);

/// Each pixel of `half` becomes the mean of two in `upper` and two in `lower`, which may lie at any address.
void HalveRows(const uint8_t* upper, const uint8_t* lower, uint8_t* half, size_t width) {
    // Every other word of a pixel, so that sums have room to carry.
    constexpr uint64_t kEvenWords = 0x0000FFFF0000FFFF, kRounding = 0x0000000200000002;
    for (size_t x = 0; x < width; ++x) {
        // Each sum has 32 bits for four 16-bit words and the rounding: at most 4 * 65535 + 2 =
        // 262142. Words 1, 2, 3 and 4 give 12, and 12 >> 2 is 3, so a half rounds up.
        uint64_t even = kRounding, odd = kRounding;
        for (const uint8_t* row : {upper, lower}) {
            for (size_t column : {2 * x, 2 * x + 1}) {
                uint64_t pixel;
                std::memcpy(&pixel, row + column * kPixelBytes, kPixelBytes);
                even += pixel & kEvenWords;
                odd += pixel >> 16 & kEvenWords;
            }
        }
        // The shift pushes the two lowest bits of the upper sum into the lower one's half; the
        // mask drops them before the words are joined again.
        const uint64_t mean = (even >> 2 & kEvenWords) | (odd >> 2 & kEvenWords) << 16;
        std::memcpy(half + x * kPixelBytes, &mean, kPixelBytes);
    }
}

class SonyRawDecompressor final : public DecompressorBase {
public:
    CodecErrorType Open(uint32_t width, uint32_t height, zelmediatypes::PixelFormat, const std::vector<uint8_t>& params,
                        const zelcore::proplist::PropList& properties) override {
        int32_t cameraType = 0;
        mWidth = width;
        mHeight = height;
        mImporterID = GetSonyRawImporterID(params);
        // What counts is that the property is there; its value is not kept.
        mIsDeveloped = properties.GetValue("SonyRawCameraType", cameraType);
        return kCodecNoError;
    }

    CodecErrorType Decode(const void* data, uint64_t size, uint32_t width, uint32_t height,
                          zelmediatypes::PixelFormat format, QPixHandle* holder, const DecoderFrameBlock*) override {
        if (mWidth == 0 || mHeight == 0) return kCodecNotOpen;
        // Null data counts as length 0, which never matches, since both sides are above zero here.
        if (const char* reason = FindRefusal(data ? size : 0)) return Refuse(reason, kCodecFailed);
        if (!holder) return kCodecBadDestination;
        host::Picture picture =
            *holder ? host::GetPicture(*holder)
                    : host::AllocatePicture(format, static_cast<int32_t>(width), static_cast<int32_t>(height));
        if (!picture.pixels || static_cast<VmPixelFormat>(picture.pixelFormat) != MakePixelFormatName("Bgrx"))
            return kCodecBadDestination;
        // Both sides must shrink by the same factor. Halves round down: a width of 1921 goes with
        // 960, and the last column is left out.
        if (!IsReducedBy(1, picture.bounds) && !IsReducedBy(2, picture.bounds))
            return Refuse("Sony RAW pictures come only at full and at half size", kCodecBadDestination);
        Fill(picture, static_cast<const uint8_t*>(data));
        // A new picture is handed over after it is filled, so `*holder` stays empty on every
        // failure.
        if (!*holder) *holder = host::NewQPix(std::move(picture));
        return kCodecNoError;
    }

private:
    const char* FindRefusal(uint64_t size) const {
        if (!zelcore::debug::DebugDatabase::Instance().GetFlag("Pakrill.SonyRawUncompressed"))
            return "Sony X-OCN pictures cannot be decoded here";
        if (!mIsDeveloped) return "Sony RAW pictures cannot be developed without the camera's colour metadata";
        // The length must match exactly: 1920 x 1080 needs 16,588,800 bytes.
        if (size != mWidth * mHeight * kPixelBytes) return "A Sony RAW frame has not the length of its picture";
        return nullptr;
    }

    CodecErrorType Refuse(const char* reason, CodecErrorType error) const {
        host::HostReports::Instance().AddRefusal(mImporterID, reason);
        return error;
    }

    bool IsReducedBy(size_t factor, const zelmediatypes::Rect& bounds) const {
        return static_cast<size_t>(bounds.GetWidth()) == mWidth / factor &&
               static_cast<size_t>(bounds.GetHeight()) == mHeight / factor;
    }

    void Fill(const host::Picture& picture, const uint8_t* codes) const {
        constexpr int kMostWorkers = 4; // memory is not faster for more
        const size_t rowBytes = mWidth * kPixelBytes;
        const bool isFullSize = IsReducedBy(1, picture.bounds);
        // The lambda refers to locals of `Fill`, so the workers must be done before ShareWork
        // returns.
        zelcore::threads::ShareWork(picture.bounds.GetHeight(), kMostWorkers, [&](int first, int end, int) {
            for (ptrdiff_t y = first; y < end; ++y) {
                uint8_t* const row = picture.pixels.get() + y * picture.rowBytes;
                if (isFullSize) {
                    std::memcpy(row, codes + y * rowBytes, rowBytes);
                } else {
                    // Row 3 of the half picture comes from rows 6 and 7. The codes have no gaps
                    // between rows, while the picture has its own `rowBytes`.
                    HalveRows(codes + 2 * y * rowBytes, codes + (2 * y + 1) * rowBytes, row, mWidth / 2);
                }
            }
        });
    }

    size_t mWidth = 0, mHeight = 0;
    uint32_t mImporterID = 0;
    bool mIsDeveloped = false;
};

class FrameMaker {
public:
    static FrameMaker& Instance() {
        static FrameMaker& maker = *new FrameMaker; // frames are decoded until the process ends
        return maker;
    }
    void Set(SonyRawVideoFrameMaker make) {
        const std::lock_guard lock(mMutex);
        mMake = std::move(make);
    }
    // Gives a copy, so that the maker runs outside the lock and a `Set` meanwhile cannot destroy
    // it.
    SonyRawVideoFrameMaker Get() {
        const std::lock_guard lock(mMutex);
        return mMake;
    }

private:
    std::mutex mMutex;
    SonyRawVideoFrameMaker mMake;
};

} // namespace

std::shared_ptr<DecompressorBase> MakeSonyRawDecompressor() { return std::make_shared<SonyRawDecompressor>(); }

bool IsSonyRawGPUDecodeAvailable(const zelcore::utility::Guid&) { return FrameMaker::Instance().Get() != nullptr; }

int32_t CreateSonyRawVideoFrame(PX::VideoFrameRef& out, zelmediatypes::PixelFormat format, uint32_t width,
                                uint32_t height, zelmediatypes::PixelAspectRatio pixelAspectRatio,
                                const zelmediatypes::color::ColorSpace& colorSpace) {
    // Fetched once, so that the test and the call concern the same maker, even if it was replaced
    // after IsSonyRawGPUDecodeAvailable answered.
    const SonyRawVideoFrameMaker make = FrameMaker::Instance().Get();
    out = make ? make(format, width, height, pixelAspectRatio, colorSpace) : nullptr;
    return out ? host::kNoError : host::kNoDecoder;
}

void SetSonyRawVideoFrameMaker(SonyRawVideoFrameMaker make) { FrameMaker::Instance().Set(std::move(make)); }

} // namespace Pakrill
