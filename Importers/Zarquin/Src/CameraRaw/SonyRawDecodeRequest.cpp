/*
 * Decodes one Sony RAW frame for an asynchronous request and hands the picture to the host's
 * frames. DoCPUProcessing checks that file, colour settings and descriptor are present, then
 * chooses one of two paths. The GPU path packs the compressed frame and its colour settings into
 * parameters for a hardware-resident video frame, while the CPU path passes them to
 * DecodeAndDevelopSonyRawFrame. Both paths return an empty picture on failure, which is reported
 * in one place.
 */
#include "CameraRaw/SonyRawDecodeRequest.h"

#include "CameraRaw/RDControlColor.h"
#include "CameraRaw/SonyRawDevelopment.h"
#include "CameraRaw/SonyRawInstanceManager.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecoderStateMXF.h"
#include "FileModel/MediaFileDescriptor.h"
#include "Module/Zarquin.h"
#include "Pakrill/SonyRawDecode.h"
#include "Plexon/HardwareResidentVideoFrame.h"
#include "Quorbit/Quorbit.h"
#include "zelappsupport/Feature.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>

namespace Zarquin {

using zelcore::utility::Guid;

namespace {

constexpr const char* kCategory = "SonyRawDecodeRequest";

// The ids are made at the first call and then stay the same for the run, so they must not be
// stored for a later one. A gamma mode out of range gets the id of kRec709.
const Guid& GetDevelopmentID(uint32_t gammaMode) {
    static const Guid identifiers[RDControlColor::kGammaModes] = {Guid::CreateUnique(), Guid::CreateUnique(),
                                                                  Guid::CreateUnique(), Guid::CreateUnique()};
    return identifiers[gammaMode < RDControlColor::kGammaModes ? gammaMode : RDControlColor::kRec709];
}

std::shared_ptr<Pakrill::SonyRawDecodeParams> MakeDecodeParams(const zelcore::proplist::PropList& stream,
                                                               const RDControlColor& color,
                                                               std::span<const uint8_t> frame) {
    const auto get = [&stream](const char* name) {
        // Starts at 0, so a property that GetValue does not set counts as 0.
        int32_t value = 0;
        stream.GetValue(name, value);
        return static_cast<uint32_t>(value);
    };
    auto params = std::make_shared<Pakrill::SonyRawDecodeParams>(Pakrill::SonyRawDecodeParams{
        .mImageWidth = get("ImageWidth"),
        .mImageHeight = get("ImageHeight"),
        .mCameraType = get("SonyRawCameraType"),
        .mGammaMode = color.GetGammaMode(),
        .mDevelopmentID = GetDevelopmentID(color.GetGammaMode()),
        .mCompressedFrame = zelcore::allocator::RecycledMemory::Create(frame.size()),
        .mWhiteLevel = static_cast<float>(color.mWhiteLevel),
        .mBlackLevel = static_cast<float>(color.mBlackLevel),
        .mGainValue = static_cast<float>(color.GetGainValue()),
        .mGainBase = static_cast<float>(color.GetGainBase()),
        .mMatrixEnabled = color.mMatrixEnabled,
        .mMatrix = color.mMatrix,
        .mLut = color.mLut,
        .mReserved = color.mReserved,
        .mLevelMin = color.mLevelMin,
        .mLevelMax = color.mLevelMax,
    });
    // The parameters get their own copy of the compressed bytes and so do not depend on the
    // request's buffer.
    std::ranges::copy(frame, params->mCompressedFrame->GetData());
    return params;
}

} // namespace

int SonyRawDecodeRequest::DoCPUProcessing() {
    // Formats that are handed through need no development, so the base class deals with them
    // before the checks below.
    if (Zarquin::IsHandedThrough(mPixelFormat)) return FrameDecodeRequest::DoCPUProcessing();
    ZEL_TRACE(kCategory, 8, "DoCPUProcessing(): " << mFrame);
    const auto file = FindFile();
    const auto essence = mDecoderState->GetEssenceDescriptor();
    // The colour settings and the descriptor are dereferenced further down, so a missing one has
    // to end the request here, whichever path would be taken.
    if (!mRawQPix || !file || !file->mSonyRawColor || !essence) {
        ZEL_TRACE(kCategory, 9, "request=" << this << " null raw qpix??");
        return kNoRawFrame;
    }

    const bool isGPUWanted =
        QB::IsGPUAccelerationAvailable() && zelappsupport::feature::IsFeatureEnabled("EnableSonyRawGPUSupport");
    // The borrowing takes place even when the GPU is not wanted; its result counts only for the
    // choice of path.
    const bool hasDecoder = SonyRawInstanceManager::Instance().Borrow(
        static_cast<int32_t>(mDecodeWidth), static_cast<int32_t>(mDecodeHeight), file->mFilePath);
    // The CPU tells the user what is wrong with a clip's levels.
    const bool isForGPU = isGPUWanted && hasDecoder && file->mSonyRawColor.Get()->CanDevelop();
    // The path is chosen once. A frame that fails on the GPU is reported as an error and not tried
    // again on the CPU.
    const host::QPixReference picture = isForGPU ? DecodeOnGPU(*file, *essence) : DecodeOnCPU(file);
    if (!picture) {
        ReportDecodeError();
    } else if (QB::ColorSpaceUtils::IsPreNCMFeatureEnabled()) {
        GetHostFrames().Add(picture.get(), mFrame);
    } else {
        // Without the feature, the GPU path marks its frame as OR709 whatever mColorSpace says, so
        // the picture is filed for any colour.
        GetHostFrames().AddForAnyColor(picture.get(), mFrame);
    }
    // A failed decode also ends here: the error has been reported, and the result code does not
    // repeat it.
    return host::kNoError;
}

// Creates a video frame, has its hardware memory filled from the decode parameters and wraps it as
// a picture for the host. Returns null if the frame has no hardware-resident interface or if
// acquiring the memory gives a negative result.
host::QPixReference SonyRawDecodeRequest::DecodeOnGPU(MediaFileDescriptor& file,
                                                      const EssenceDescriptor& essence) const {
    ZEL_PROFILE("AsyncZarquin::SonyRawDecodeRequest::GPU", 6);
    const auto colorSpace = QB::ColorSpaceUtils::IsPreNCMFeatureEnabled()
                                ? QB::VmSDKColorSpaceIDtoZELColorSpace(mColorSpace)
                                : QB::ColorSpaces::OR709;
    PX::VideoFrameRef frame;
    Pakrill::CreateSonyRawVideoFrame(frame, QB::SDKToBEPixelFormat("Bgrx"_format), mDecodeWidth, mDecodeHeight, {1, 1},
                                     colorSpace);
    const auto resident = frame.Query<PX::IHardwareResidentVideoFrame>();
    if (!resident) return nullptr;
    // This is a copy taken under the file's lock, so the levels, table and matrix in the
    // parameters belong together even if the file's settings change meanwhile.
    const RDControlColor color = ChooseSonyRawColor(file, Importer::ViewSettings(mSampleData));
    if (resident->AcquireHardwareMemory(MakeDecodeParams(essence.mDecoderParameters, color, GetCompressedFrame())) < 0)
        return nullptr;
    return host::QPixReference(PX::NewQPixFromVideoFrame(frame));
}

host::QPixReference SonyRawDecodeRequest::DecodeOnCPU(const std::shared_ptr<MediaFileDescriptor>& file) const {
    ZEL_PROFILE("AsyncZarquin::SonyRawDecodeRequest::DecodeTime", 6);
    Pakrill::FrameToDecode wanted;
    wanted.mBytes = GetCompressedFrame();
    wanted.mFrame = mFrame;
    wanted.mSize = {static_cast<int32_t>(mDecodeWidth), static_cast<int32_t>(mDecodeHeight)};
    // This is the format of the finished picture. The called function keeps it for the conversion
    // and asks the decoder for its own format instead.
    wanted.mPixelFormat = mPixelFormat;
    wanted.mSettings.mData = mSampleData;
    wanted.mColorSpace = mColorSpace;
    // The decoder state is dereferenced without a check here because DoCPUProcessing has already
    // used it to get the descriptor.
    return DecodeAndDevelopSonyRawFrame(*mDecoderState, file, std::move(wanted));
}

} // namespace Zarquin
