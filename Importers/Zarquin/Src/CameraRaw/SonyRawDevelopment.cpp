/*
 * Turns decoded Sony RAW sensor codes into finished pictures. A frame is decoded in one fixed
 * 16-bit format, then the colour settings are chosen under the file's lock, and the codes are
 * developed into the format that was asked for. Development tries the engine first and falls back
 * to a renderer that works through a float picture. The caller's handle is replaced only after
 * success, so ownership stays clear on each way out.
 */
#include "CameraRaw/SonyRawDevelopment.h"

#include "CameraRaw/RDControlColor.h"
#include "Codecs/DebugDatabaseFlag.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HostFrames.h"
#include "HostSuiteCache.h"
#include "Quorbit/LUTUtils.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/SonyRawUtils.h"
#include "Sorvane/Sorvane.h"
#include "host/HostReports.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/ResultCodes.h"

namespace Zarquin {
namespace {

/// What the decoder is asked for, although its words are sensor codes with red first.
constexpr VmPixelFormat kDecodedFormat = "Bgrx"_format;
// Four channels of 16 bits. A gapless row of 1920 pixels therefore has 15360 bytes.
constexpr int64_t kDecodedPixelBytes = 8;
constexpr VmPixelFormat kFloatFormat = "BGrx"_format;

struct Rows {
    void* pixels = nullptr;
    int32_t rowBytes = 0;
};

/// Without pixels when the host does not give them.
Rows GetRows(QPixHandle picture) {
    const auto* suite = GetQPixSuite();
    Rows rows;
    // Both calls must succeed. If only the row size is refused, the pointer already received is
    // dropped as well.
    const bool isGiven = suite && suite->GetPixels(picture, host::kReadWrite, &rows.pixels) == host::kNoError &&
                         suite->GetRowBytes(picture, &rows.rowBytes) == host::kNoError;
    return isGiven ? rows : Rows();
}

host::QPixReference MakeFloatPicture(int32_t width, int32_t height) {
    const auto* creator = GetHostSuite<host::QPixCreatorSuite>();
    const auto* sizes = GetHostSuite<host::QPix2Suite>();
    const host::HostRect bounds{0, 0, width, height};
    QPixHandle made = nullptr;
    if (!creator || !sizes || creator->NewFrame(&made, host::kReadWrite, kFloatFormat, &bounds) != host::kNoError)
        return nullptr;
    // The reference takes the new frame before the size is asked for, so the frame is released if
    // that call fails.
    host::QPixReference picture(made);
    uint64_t size = 0;
    return sizes->GetSize(made, &size) == host::kNoError ? std::move(picture) : nullptr;
}

// Each row is scaled from codes to floats by levels and gain, goes through the matrix if there is
// one, and then through the curve. The whole float picture is converted to the destination format
// at the end.
Development DevelopInRenderer(const SonyRawPixels& pixels, float gainValue, float gainBase,
                              const RDControlColor& color) {
    const host::QPixReference picture = MakeFloatPicture(pixels.width, pixels.height);
    const Rows floats = picture ? GetRows(picture.get()) : Rows();
    if (!floats.pixels) return Development::failed;
    // Row by row: the renderer knows no padding in the source, and a row stays in the processor's cache.
    for (ptrdiff_t y = 0; y < pixels.height; ++y) {
        // Row sizes are in bytes but the pointer moves in codes, hence the division: 15360 bytes
        // are 7680 codes. The type of y keeps the product from being computed in 32 bits on a
        // 64-bit platform.
        const uint16_t* codes = pixels.source + y * pixels.sourceRowBytes / sizeof(uint16_t);
        float* row = static_cast<float*>(floats.pixels) + y * floats.rowBytes / sizeof(float);
        SonyRawUtils::ConvertSony16uTo32f(codes, row, floats.rowBytes, pixels.width, 1,
                                          static_cast<float>(color.mBlackLevel), static_cast<float>(color.mWhiteLevel),
                                          gainValue, gainBase);
        // Has to come before the next call, which applies the curve and changes the order of the
        // channels the matrix works on.
        if (color.mMatrixEnabled) SonyRawUtils::ApplyMatrix(row, pixels.width, color.mMatrix.data());
        SonyRawUtils::ApplyLUTAndSwapChannels(row, floats.rowBytes, pixels.width, 1, color.mLevelMin, color.mLevelMax,
                                              color.mLut);
    }
    return ConvertDevelopedPixels(floats.pixels, floats.rowBytes, pixels);
}

// The pixel aspect ratio is carried over from the decoded picture; format and size are the ones
// asked for.
host::QPixReference MakeDestination(QPixHandle decoded, VmPixelFormat format, uint32_t width, uint32_t height) {
    const auto* creator = GetQPixCreator2Suite();
    const auto [aspectNum, aspectDen] = host::GetPicture(decoded).pixelAspectRatio;
    QPixHandle made = nullptr;
    if (!creator ||
        creator->NewFrame(&made, host::kReadWrite, format, width, height, false, 0, aspectNum, aspectDen) < 0)
        return nullptr;
    return host::QPixReference(made);
}

} // namespace

// Returns a copy, so the caller can go on without the lock while other threads change the file's
// settings. The file must have its mSonyRawColor, which is dereferenced here.
RDControlColor ChooseSonyRawColor(MediaFileDescriptor& file, std::span<const uint8_t> settings) {
    const zelcore::threads::ScopedLock lock(*file.mMutex, "ChooseSonyRawColor");
    const auto color = file.mSonyRawColor.Get();
    const uint32_t cameraMode = file.mSonyRawGammaMode;
    // If the settings apply no colour space, the camera's gamma mode is used, with gamut mode 1
    // from kSLog3 upwards and 0 below.
    if (!file.ApplySonyRawColorSpace(settings))
        color->SetGammaAndGamut(cameraMode, cameraMode >= RDControlColor::kSLog3);
    // Comes last so that the copy carries a scale that fits the current levels.
    return color->UpdateLevelScale();
}

// Expects floats in kFloatFormat with the width and height given in pixels. The source members of
// pixels are not used.
Development ConvertDevelopedPixels(const void* floats, int32_t rowBytes, const SonyRawPixels& pixels) {
    const auto translate = [](VmPixelFormat name) {
        return SV_ZELPixelFormatToSVPixelFormat(QB::SDKToBEPixelFormat(name));
    };
    const int32_t result =
        SV_Convert(floats, rowBytes, translate(kFloatFormat), pixels.destination, pixels.destinationRowBytes,
                   translate(pixels.destinationFormat), pixels.width, pixels.height, 4);
    return result == 0 ? Development::done : Development::failed;
}

// Only engineFailed leads to the renderer, and a missing engine is treated the same way. A plain
// failed from the engine is final.
Development DevelopSonyRawPixels(const SonyRawPixels& pixels, float gainValue, float gainBase,
                                 const RDControlColor& color) {
    if (!color.CanDevelop()) return Development::failed;
    const Development result = QB::LUTUtils::IsGANTRIXAvailable()
                                   ? DevelopSonyRawPixelsInEngine(pixels, gainValue, gainBase, color)
                                   : Development::engineFailed;
    return result == Development::engineFailed ? DevelopInRenderer(pixels, gainValue, gainBase, color) : result;
}

// The frame arrives already decoded and leaves as the finished picture. On failure the handle is
// unchanged and still has to be released by the caller.
int32_t DecodeSonyRawFrameOnCPU(QPixHandle& frame, const std::shared_ptr<MediaFileDescriptor>& file,
                                uint32_t pixelFormat, uint32_t width, uint32_t height,
                                std::span<const uint8_t> settings) {
    const bool isTimed = GetDebugDatabaseFlag(zelcore::debug::DebugDatabase::Instance(), "Pakrill.EnableTimer", false);
    zelcore::utility::Timer timer;
    if (isTimed) timer.Start();

    const Rows source = GetRows(frame);
    // The codes can be overwritten in place only if the asked format is the decoder's own and the
    // rows have no gaps. At a width of 1920, a row size of 15360 passes, while 15424 leads to a
    // new picture.
    const bool isInPlace = pixelFormat == kDecodedFormat && source.rowBytes == width * kDecodedPixelBytes;
    host::QPixReference made = isInPlace ? nullptr : MakeDestination(frame, pixelFormat, width, height);
    if (!isInPlace && !made) return host::kNoNewPicture;
    const Rows destination = made ? GetRows(made.get()) : source;
    if (!source.pixels || !destination.pixels) return host::kOperationFailed;

    // The colour is fixed once for the whole frame, so gain, levels and curve cannot change
    // halfway through.
    const RDControlColor color = ChooseSonyRawColor(*file, settings);
    const SonyRawPixels pixels{.source = static_cast<uint16_t*>(source.pixels),
                               .sourceRowBytes = source.rowBytes,
                               .destination = destination.pixels,
                               .destinationRowBytes = destination.rowBytes,
                               .destinationFormat = pixelFormat,
                               .width = static_cast<int32_t>(width),
                               .height = static_cast<int32_t>(height)};
    if (DevelopSonyRawPixels(pixels, color.GetGainValue(), color.GetGainBase(), color) != Development::done)
        return host::kOperationFailed;
    // The new handle goes to the caller and the decoded frame is disposed of. After work in place
    // there is no new handle, and the frame stays as it is.
    if (made) host::DisposeQPix(std::exchange(frame, made.release()));

    if (isTimed) {
        timer.Stop();
        ZEL_TRACE("Zarquin", 1, "Sony RAW frame conversion took " << timer.GetElapsedMilliseconds() << " ms");
    }
    return host::kNoError;
}

host::QPixReference DecodeAndDevelopSonyRawFrame(DecoderStateMXF& state,
                                                 const std::shared_ptr<MediaFileDescriptor>& file,
                                                 Pakrill::FrameToDecode wanted) {
    // The decoder is always asked for kDecodedFormat, and the caller's wish is kept aside for the
    // development step.
    const VmPixelFormat asked = std::exchange(wanted.mPixelFormat, kDecodedFormat);
    QPixHandle frame = nullptr;
    if (!state.DecodeFrame(frame, wanted) || !frame) return nullptr;
    // A caller that names no format, with kInvalidPixelFormat, gets the result in the decoder's
    // format.
    const int32_t result =
        DecodeSonyRawFrameOnCPU(frame, file, asked == kInvalidPixelFormat ? kDecodedFormat : asked, wanted.mSize.width,
                                wanted.mSize.height, Importer::ViewSettings(wanted.mSettings.mData));
    // Ownership is taken only now because the call above may have exchanged the handle. From here
    // on the picture is also released when the result is a failure.
    host::QPixReference picture(frame);
    if (result >= 0) return picture;

    ZEL_TRACE("Zarquin", 1, "ConvertSonyRawFrame() failed!");
    // CanDevelop decides the text: when it is false, DevelopSonyRawPixels has refused the clip's
    // levels and gain; otherwise the message names the pixel format.
    host::HostReports::Instance().AddRefusal(
        state.GetImporterID(), file->mSonyRawColor.Get()->CanDevelop()
                                   ? "Sony RAW pictures cannot be made in this pixel format"
                                   : "Sony RAW pictures cannot be developed with the levels and gain of this clip");
    return nullptr;
}

} // namespace Zarquin
