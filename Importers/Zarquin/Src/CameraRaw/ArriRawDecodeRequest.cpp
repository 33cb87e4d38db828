/*
 * Decodes one ARRIRAW frame of an MXF clip and places the picture in the host's frame cache.
 * Develop gathers the clip reader, metadata and source settings into members, then picks a route
 * by the host's render device: a software device goes through the host decoder, any other one
 * through a video frame resident in hardware memory. Both routes rely on those members, so neither
 * can run before Develop has filled them. Negative results mean failure; Fail traces a reason,
 * while Refuse also reports it to the host under the importer's ID.
 */
#include "CameraRaw/ArriRawDecodeRequest.h"

#include "CameraRaw/ArriDeviceRegistry.h"
#include "CameraRaw/ArriMxfClipReader.h"
#include "CameraRaw/ArriRawDecoderParameters.h"
#include "CameraRaw/ArriRawHdeCodings.h"
#include "CameraRaw/ArriRawInitialize.h"
#include "CameraRaw/HdeDecoder.h"
#include "CameraRaw/SourceSettings.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecodeStatistics.h"
#include "Decoding/DecoderStateMXF.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HostSuiteCache.h"
#include "Pakrill/ArriRawDecode.h"
#include "Plexon/HardwareResidentVideoFrame.h"
#include "Quorbit/Quorbit.h"
#include "host/HostReports.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

namespace Zarquin {

using QB::ColorSpaceUtils::IsArriRawColorManaged;
using zelcore::allocator::RecycledMemory;
using zelcore::utility::Guid;

namespace {

// Used both to create the hardware frame and to look it up in the cache. The two must agree, or a
// developed frame would not be found again.
constexpr VmPixelFormat kDevelopedFormat = "BGrx"_format;
constexpr uint32_t kNoImporter = 0xFFFFFFFF;

int Fail(std::string_view why, int result = host::kOperationFailed) {
    ZEL_TRACE("ArriRawDecodeRequest", 7, why);
    return result;
}

int FailToRead(int64_t editUnit) { return Fail("Failed in reading Arri sample " + std::to_string(editUnit)); }

/// Empty, like the nil GUID, when the host does not tell.
std::string GetRenderDeviceType() {
    // GUID text takes 36 characters plus the terminating zero. Zeroing the buffer keeps it a valid
    // empty string when the suite is not available.
    char text[37] = {};
    if (const auto* suite = GetHostSuite<host::RenderInvocationSuite>()) suite->GetRenderDevice(text);
    return text;
}

// Settings sent with the request win if their header matches the expected code and size; otherwise
// the ones stored with the file apply. A null blob becomes an empty span and is put to the same
// test.
ArriRawSourceSettings ChooseSettings(const std::shared_ptr<RecycledMemory>& blob, MediaFileDescriptor& file) {
    const auto bytes = blob ? std::span<const uint8_t>(blob->GetData(), blob->GetSize()) : std::span<const uint8_t>();
    return IsSourceSettingsFor(bytes, host::kArriRawSettingsCode, host::kArriRawSettingsSize)
               ? ReadArriRawSourceSettings(bytes.subspan(host::kSourceSettingsHeaderSize))
               : file.GetArriRawSourceSettings();
}

/// The record travels as plain bytes; its handle of the metadata is let go with them.
std::shared_ptr<RecycledMemory> Pack(Pakrill::ArriRawFrameSettings settings) {
    const auto memory = RecycledMemory::Create(sizeof(settings));
    auto* record = new (memory->GetData()) Pakrill::ArriRawFrameSettings(std::move(settings));
    // The returned pointer addresses the buffer but has its own deleter. That deleter runs the
    // record's destructor, which a plain byte buffer would never do, and its captured copy of
    // memory keeps the storage alive until the destructor is done.
    return {memory.get(), [memory, record](RecycledMemory*) { std::destroy_at(record); }};
}

} // namespace

// There is nothing to wait for at this stage, as the sample is read during DoCPUProcessing. The
// callback runs synchronously, before this method returns.
int ArriRawDecodeRequest::InitiateIO(const std::function<void(int)>& completion) {
    ZEL_TRACE("ArriRawDecodeRequest", 8, "InitiateIO(): " << mFrame);
    completion(host::kNoError);
    return host::kNoError;
}

int ArriRawDecodeRequest::DoCPUProcessing() {
    ZEL_TRACE("ArriRawDecodeRequest", 8, "DoCPUProcessing(): " << mFrame);
    mDecoderState->GetDecodeTimer().Restart();
    int result = host::kOperationFailed;
    try {
        result = Develop();
    } catch (...) {
        // The exception is reported here and then passed on, so the caller still has to handle it.
        ReportDecodeError();
        throw;
    }
    if (result < 0) ReportDecodeError();
    mDecoderState->GetDecodeTimer().Stop();
    RecordDecodeTime(DecodedBy::software, mDecoderState->GetDecodeTimer().GetElapsedMilliseconds());
    return result;
}

// Prepares the state shared by both decode routes and chooses between them. Missing metadata or
// unusable settings end in a refusal before any sample is read.
int ArriRawDecodeRequest::Develop() {
    const auto file = mDecoderState->FindFrame(mFrame).mFile;
    const auto essence = mDecoderState->GetEssenceDescriptor();
    mClipReader = file ? file->mArriClipReader.Get() : nullptr;
    mClipMetadata = mClipReader ? mClipReader->GetClipMetadata() : nullptr;
    if (!essence || !mClipMetadata) return Refuse("ARRIRAW pictures without their metadata cannot be decoded");
    // Has to be known before the settings are judged, because the check below takes it into
    // account.
    mNoColorFilterArray = ArriRaw::HasNoColorFilterArray(*mClipMetadata);
    mSourceSettings = ChooseSettings(mSampleData, *file);
    if (!Pakrill::AreArriRawSettingsUsable(mSourceSettings, mNoColorFilterArray))
        return Refuse("ARRIRAW pictures cannot be decoded without an exposure index and a white balance");
    ZEL_TRACE("ArriRawDecodeRequest", 9, "request=" << reinterpret_cast<uintptr_t>(this) << " frame=" << mFrame);

    // The clip reader is addressed by edit unit, not by mFrame, so the frame number is translated
    // through the essence descriptor first.
    const int64_t editUnit = file->GetEditUnitForFrame(*essence, mFrame);
    const std::string deviceType = GetRenderDeviceType();
    return ArriRaw::IsSoftwareRenderDeviceType(deviceType) ? DecodeWithHostDecoder(editUnit)
                                                           : DecodeToVideoFrame(editUnit, *file, Guid(deviceType));
}

// Software route: reads the packed frame into CPU memory and lets the decoder state's decoder
// develop it in the requested pixel format and color space.
int ArriRawDecodeRequest::DecodeWithHostDecoder(int64_t editUnit) {
    ArriRaw::ComputeDevicePtr device;
    if (!ArriImageSdk::deviceManager().device(ArriImageSdk::Platform::Cpu::platformId(), 0, device))
        return Fail("Failed to create ArriRaw Processing Device.");
    const auto allocator = ArriRaw::MakeSampleAllocator(*device);
    if (!allocator) return Fail("Failed to create ArriRaw Memory Allocator");
    ArriImageSdk::SharedPtr<ArriImageSdk::Platform::IMemoryBlock> block;
    if (!mClipReader->ReadFrameBuffer(editUnit, allocator, block)) return FailToRead(editUnit);

    Pakrill::FrameToDecode wanted;
    // Refers to the block's memory without copying, so block must stay alive until DecodeFrame has
    // returned.
    wanted.mBytes = {block->data(), block->size()};
    wanted.mFrame = mFrame;
    wanted.mSize = {static_cast<int32_t>(mDecodeWidth), static_cast<int32_t>(mDecodeHeight)};
    wanted.mPixelFormat = mPixelFormat;
    // The record holds the address of mSourceSettings, not a copy, so this request must outlive
    // every use of the record.
    wanted.mSettings.mData = Pack(
        {mClipMetadata, static_cast<uint32_t>(mFrame), static_cast<uint32_t>(mClipReader->GetSampleDurationNumerator()),
         static_cast<uint32_t>(mClipReader->GetSampleDurationDenominator()), mDecoderState->GetImporterID(),
         &mSourceSettings, sizeof(mSourceSettings), mNoColorFilterArray});
    wanted.mColorSpace = mColorSpace;
    QPixHandle decoded = nullptr;
    const bool succeeded = mDecoderState->DecodeFrame(decoded, wanted);
    const host::QPixReference picture(decoded);
    // A picture that cannot be added to the cache counts as a failure here, whereas
    // DecodeToVideoFrame does not look at the answer of AddToCache.
    return succeeded && picture && AddToCache(picture.get()) ? host::kNoError : host::kOperationFailed;
}

int ArriRawDecodeRequest::DecodeToVideoFrame(int64_t editUnit, MediaFileDescriptor& file, const Guid& deviceType) {
    // A frame of the same number, size and format that is already cached saves the whole decode.
    if (FindDevelopedFrame()) return host::kNoError;
    const auto colorSpace =
        IsArriRawColorManaged() ? QB::VmSDKColorSpaceIDtoZELColorSpace(mColorSpace) : QB::ColorSpaces::OR709;
    const auto format = file.mVideoFormat.Get();
    PX::VideoFrameRef frame;
    int result =
        Pakrill::CreateArriRawVideoFrame(frame, QB::SDKToBEPixelFormat(kDevelopedFormat), mDecodeWidth, mDecodeHeight,
                                         {format->mPixelAspectNum, format->mPixelAspectDen}, colorSpace, deviceType);
    if (result < 0) return Fail("Failed to create ArriRawVideoFrame.", result);

    const auto params = std::make_shared<Pakrill::ArriRawDecodeParams>();
    if (const int filled = FillDecodeParams(*params, editUnit, file, deviceType); filled < 0) return filled;
    const auto resident = frame.Query<PX::IHardwareResidentVideoFrame>();
    // A frame without the hardware interface takes the same failure path as a failed acquisition.
    result = resident ? resident->AcquireHardwareMemory(params) : host::kOperationFailed;
    if (result < 0) return Fail("Failed to Acquire Hardware Memory.", result);

    const host::QPixReference picture(PX::NewQPixFromVideoFrame(frame));
    if (!picture) return Fail("Failed to get QPixHand from IVideoFrameRef.");
    AddToCache(picture.get());
    return result;
}

// Collects what the hardware frame needs to develop the picture. The order matters: the sample
// allocator must be set before ReadSample uses it, and the buffer can be sized only once the
// sample is there.
int ArriRawDecodeRequest::FillDecodeParams(Pakrill::ArriRawDecodeParams& params, int64_t editUnit,
                                           MediaFileDescriptor& file, const Guid& deviceType) {
    // Comes before the two members are read. Either may still be null afterwards, which gives
    // record -1 and ends in the failure below.
    file.CreateArriRawContext();
    const auto devices = file.mArriRawAllocator.Get();
    const auto chain = file.mArriRawInitialize.Get();
    const int32_t record = devices && chain ? devices->SelectArriDeviceForGpu(deviceType) : -1;
    if (record < 0) return Fail("Failed in Initializing ARRI SDK.");

    const Guid platform = ArriRaw::HostDeviceTypeToArriPlatform(deviceType);
    params.mTransforms =
        chain->SetupProcessingChain(mClipMetadata, mSourceSettings, mDecodeWidth, mDecodeHeight, platform);
    const std::string coding =
        mClipMetadata->get<std::string>(ArriImageSdk::Metadata::Structural::Properties::pictureEssenceCoding())
            .value_or("");
    const bool isHde = ArriRaw::PictureEssenceCoding::IsHde(coding);
    // An empty transform list is a reason to refuse HDE pictures only; uncompressed ones go on
    // without transforms.
    if (isHde && params.mTransforms.empty()) return Refuse("Pictures in " + coding + " cannot be decoded here");

    params.mWidth = mDecodeWidth;
    params.mHeight = mDecodeHeight;
    params.mFrame = mFrame;
    params.mSampleAllocator = devices->GetSampleAllocator(record);
    params.mDeviceAllocator = devices->GetDeviceAllocator(record);
    params.mDevice = devices->GetComputeDevice(record);
    params.mDeviceIndex = devices->GetDeviceIndex(record);
    params.mImporterID = mDecoderState->GetImporterID();
    params.mNoColorFilterArray = mNoColorFilterArray;
    params.mIsHdeContainer = mDecoderState->GetEssenceDescriptor()->mArriRawContainerFlag;
    if (!mClipReader->ReadSample(editUnit, params.mSampleAllocator, params.mSample)) return FailToRead(editUnit);
    // Sized by the sample as read, before a possible HDE step at the end.
    params.mBuffer = RecycledMemory::Create(params.mSample->block->size());

    // The extra step is needed only when HDE is to be unpacked on the CPU and the pictures are in
    // fact HDE coded. Its result becomes the result of this method.
    const bool cpuHde = ArriRaw::UseCpuHdeDecoding(params.mIsHdeContainer, ArriRaw::IsMetalOrCuda(platform));
    if (!cpuHde || !isHde) return host::kNoError;
    return ArriRaw::PushFrameForHdeDecoding(params.mTransforms, params.mSample, params.mSample, *devices, record);
}

// Must mirror AddToCache: frames stored for any color have to be searched in any color, and color
// managed ones with Find. Without a valid importer ID there is no lookup.
host::QPixReference ArriRawDecodeRequest::FindDevelopedFrame() const {
    if (mDecoderState->GetImporterID() == kNoImporter) return nullptr;
    const host::FrameFormat format{mDecodeWidth, mDecodeHeight, kDevelopedFormat};
    return IsArriRawColorManaged() ? GetHostFrames().Find(mFrame, format)
                                   : GetHostFrames().FindInAnyColor(mFrame, format);
}

bool ArriRawDecodeRequest::AddToCache(QPixHandle picture) const {
    if (mDecoderState->GetImporterID() == kNoImporter) {
        ZEL_TRACE("ArriRawDecodeRequest", 7, "Importer Id not valid " << mFrame);
        return false;
    }
    if (IsArriRawColorManaged()) {
        GetHostFrames().Add(picture, mFrame);
    } else {
        GetHostFrames().AddForAnyColor(picture, mFrame);
    }
    return true;
}

int ArriRawDecodeRequest::Refuse(const std::string& reason) const {
    host::HostReports::Instance().AddRefusal(mDecoderState->GetImporterID(), reason);
    return Fail(reason);
}

} // namespace Zarquin
