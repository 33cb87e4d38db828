/*
 * Carries one frame from the file to the host in two phases. InitiateIO fills mRawQPix, either at
 * once for information frames or through a queued read that ends in CompleteIO. DoCPUProcessing
 * then takes the raw bytes and either wraps them for a host that wants them compressed or decodes
 * them in software, and adds the result to the host's frames. mRawQPix is the only link between
 * the phases: if it is empty, the second phase gives up. Decode errors go to the host through
 * ReportDecodeError rather than through the return value.
 */
#include "Decoding/FrameDecodeRequest.h"

#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/DecodeStatistics.h"
#include "Decoding/DecoderStateMXF.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "Module/Zarquin.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/Profiler.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <cstring>

namespace Zarquin {

using zelcore::allocator::RecycledMemory;

namespace {

/// Streams whose frames are read as whole sectors, beside those with frames of one size.
constexpr uint32_t kSectorReadCodecs[] = {"aprn"_codec, "aprh"_codec, "apch"_codec, "apcn"_codec,
                                          "apco"_codec, "apcs"_codec, "ap4h"_codec, "ap4x"_codec};

/// Their frames begin with a delimiter and parameter sets, so the decoder must know that none were cut off.
constexpr uint32_t kNalUnitCodecs[] = {"avci"_codec, "avc "_codec, "hevc"_codec, "hvci"_codec};

// Taking the array by reference keeps its length, so std::end works on lists of different sizes.
template <size_t Count>
bool IsOneOf(uint32_t codec, const uint32_t (&codecs)[Count]) {
    return std::ranges::find(codecs, codec) != std::end(codecs);
}

zelcore::debug::TraceRecorderProvider gTraceRecorder("import.zarquin.FrameDecodeRequest");

/// Key frames of long groups are cached under the number at which they are shown, and read where they are stored.
int64_t GetShownFrame(int64_t frame, MediaFileDescriptor& file, const EssenceDescriptor& essence) {
    const auto index = essence.IsLongGop() ? file.GetIndexTable() : nullptr;
    const int64_t position = index ? index->GetDisplayPosition(frame - file.mStartPosition) : -1;
    const int64_t origin = file.GetPictureOrigin(essence);
    // With an origin of 2, a display position of 15 gives frame 13. A position below the origin,
    // including the -1 used when there is no index, leaves the number unchanged.
    return position < origin ? frame : position - origin;
}

host::AvcFrameHeader MakeAvcHeader(const VideoFormatInfo& format) {
    host::AvcFrameHeader header{};
    // Mode stays 0 without a bitstream type; otherwise it is 1 for edit units of varying size and
    // 2 for the rest.
    if (format.mAvcBitstreamType != 0) header.mode = format.mVariableEditUnits ? 1 : 2;
    header.bitstreamType = format.mAvcBitstreamType;
    header.bitrateClass = format.mAvcBitrateClass;
    return header;
}

} // namespace

FrameDecodeRequest::FrameDecodeRequest(std::shared_ptr<zelcore::threads::AsyncExecutor> executor,
                                       const zelcore::utility::Guid& identifier, int64_t frame, uint32_t decodeWidth,
                                       uint32_t decodeHeight, VmPixelFormat pixelFormat,
                                       std::shared_ptr<DecoderStateMXF> decoderState,
                                       std::shared_ptr<CustomPacketReader> packetReader,
                                       std::span<const uint8_t> settings, const VmSDKGuid& colorSpace,
                                       uint32_t cacheValue)
    : mIOExecutor(std::move(executor)),
      mIdentifier(identifier),
      mFrame(frame),
      mDecodeWidth(decodeWidth),
      mDecodeHeight(decodeHeight),
      mPixelFormat(pixelFormat),
      mDecoderState(std::move(decoderState)),
      mPacketReader(std::move(packetReader)),
      mSampleData(Importer::CopySettings(settings)),
      mColorSpace(colorSpace),
      mCacheValue(cacheValue) {}

FrameDecodeRequest::~FrameDecodeRequest() {
    if (mRawQPix)
        ZEL_TRACE("AsyncZarquinDecodeRequest", 9,
                  "request=" << this << " frame=" << mFrame << " toss raw qpix = " << mRawQPix.get());
}

int FrameDecodeRequest::InitiateIO(const std::function<void(int)>& completion) {
    ZEL_TRACE("FrameDecodeRequest", 8, "InitiateIO(): " << mFrame);
    const auto container = mDecoderState->GetParentMediaContainer();
    QPixHandle record = nullptr; // without one the computing phase fails
    switch (mPixelFormat) {
    case "@NFO"_format:
        container->MakeFileInfoFrame(record, mRawSize);
        mRawQPix.reset(record);
        // The data is already there, so the result is returned directly and the completion is
        // neither stored nor called.
        return host::kDataComplete;
    case "@MIX"_format:
        container->MakeStreamInfoFrame(record, mRawSize);
        mRawQPix.reset(record);
        return host::kDataComplete;
    case "@ANC"_format:
    case "@VBI"_format:
    case "@DVM"_format:
        return SerializeANCPacket(mFrame);
    }

    const auto file = FindFile();
    const auto essence = mDecoderState->GetEssenceDescriptor();
    // Returns before the completion is stored, so this failure reaches the host only as the return
    // value.
    if (!file || !essence) return host::kOperationFailed;
    // Must be stored before a read is queued, because the read may finish before this function
    // returns.
    mCompletion = completion;
    const bool isSectorRead = essence->mRawFrameIndex || IsOneOf(essence->mCodec, kSectorReadCodecs);
    // Sector reads are used only for essence inside the file itself. External essence goes the
    // other way even if its codec is in the list.
    if (isSectorRead && !file->HasExternalEssence()) return QueueAsyncIO(*file, essence);
    return PostRead(&FrameDecodeRequest::DoAsyncMOGRead) ? host::kNoError : RefuseIO(host::kOperationFailed);
}

std::shared_ptr<MediaFileDescriptor> FrameDecodeRequest::FindFile() const {
    const auto essence = mDecoderState->GetEssenceDescriptor();
    // A stored position counts the leading frames already.
    const bool isStored = essence && !mPacketReader;
    // Segments are looked up by numbers without the leading frames. With 2 of them, stored
    // position 12 belongs to the segment that holds frame 10; with a packet reader, 12 is looked
    // up as it is.
    return mDecoderState->FindFrame(mFrame - (isStored ? essence->mLeadingFrames : 0)).mFile;
}

void FrameDecodeRequest::RunRead(const std::function<void()>& read) {
    try {
        read();
    } catch (const std::exception& exception) { // such as a lack of memory; the host's queue would wait for ever
        zelcore::logging::LogException(exception, "FrameDecodeRequest");
        CompleteIO(host::kOperationFailed);
    }
}

void FrameDecodeRequest::CompleteIO(int result) {
    // The completion is taken out before it is called, so a second call does nothing. RunRead
    // relies on this when a read throws after it has already completed.
    if (const auto completion = std::exchange(mCompletion, nullptr)) completion(result);
}

int FrameDecodeRequest::DoCPUProcessing() {
    ZEL_TRACE("FrameDecodeRequest", 8, "DoCPUProcessing(): " << mFrame);
    const auto file = FindFile();
    const auto essence = mDecoderState->GetEssenceDescriptor();
    // The file and essence are looked up afresh, since the clip may have changed after the read
    // was started.
    if (!mRawQPix || !file || !essence) {
        ZEL_TRACE("AsyncZarquinDecodeRequest", 9, "request=" << this << " null raw qpix??");
        return kNoRawFrame;
    }

    ZEL_PROFILE("AsyncZarquin::FrameDecodeRequest::CPU", 6);
    mDecoderState->GetDecodeTimer().Restart();
    {
        zelcore::debug::TraceRecorderBlock block(gTraceRecorder, "DoCPUProcessing", mFrame);
        if (Zarquin::IsHandedThrough(mPixelFormat)) {
            HandThrough(*file, *essence);
        } else {
            // Only decoded frames are renumbered to the place where they are shown. Frames handed
            // through keep mFrame.
            Decode(GetShownFrame(mFrame, *file, *essence), *essence);
        }
    }
    mDecoderState->GetDecodeTimer().Stop();
    // Frames handed through are counted here as well, so they enter the software means although
    // nothing was decoded.
    RecordDecodeTime(DecodedBy::software, mDecoderState->GetDecodeTimer().GetElapsedMilliseconds());
    // Returned even when decoding failed, because that error has already been reported for the
    // frame.
    return host::kNoError;
}

void FrameDecodeRequest::HandThrough(MediaFileDescriptor& file, const EssenceDescriptor& essence) {
    // The reference owns the new picture and lets go of it at the end, after the host's frames
    // have been given it.
    const host::QPixReference frame(
        CreateRawQPix(GetCompressedFrame(), mPixelFormat, file, mFrame, essence.mDecoderSetupData.Get()));
    if (!frame) return ReportDecodeError();
    GetHostFrames().Add(frame.get(), mFrame);
}

void FrameDecodeRequest::Decode(int64_t frame, const EssenceDescriptor& essence) {
    ZEL_TRACE("AsyncZarquinDecodeRequest", 9,
              "request=" << this << " frame=" << mFrame << " decode raw qpix =" << mRawQPix.get());
    Pakrill::FrameToDecode wanted;
    // A view into mRawQPix, not a copy, so the raw picture must stay until DecodeFrame has
    // returned.
    wanted.mBytes = GetCompressedFrame();
    wanted.mFrame = frame;
    wanted.mSize = {static_cast<int32_t>(mDecodeWidth), static_cast<int32_t>(mDecodeHeight)};
    wanted.mPixelFormat = mPixelFormat;
    wanted.mSettings.mFlags = IsOneOf(essence.mCodec, kNalUnitCodecs);
    wanted.mColorSpace = mColorSpace;
    wanted.mKeepHDR = essence.IsColorManaged();
    QPixHandle decoded = nullptr;
    const bool succeeded = mDecoderState->DecodeFrame(decoded, wanted);
    // Takes ownership before the check, so that a picture returned along with a failure is
    // released too.
    const host::QPixReference picture(decoded);
    if (!succeeded || !picture) return ReportDecodeError(frame);
    GetHostFrames().Add(picture.get(), frame);
}

// Builds a custom picture from compressed bytes. AVC frames get a header in front and, if they do
// not bring their own, a block of parameter sets between header and data; other formats hold the
// bytes alone. Returns null if a suite is missing or the picture cannot be made, and otherwise a
// picture that the caller must release.
QPixHandle FrameDecodeRequest::CreateRawQPix(std::span<const uint8_t> bytes, VmPixelFormat pixelFormat,
                                             MediaFileDescriptor& file, int64_t frame,
                                             const std::shared_ptr<RecycledMemory>& parameterSets) {
    const auto format = file.mVideoFormat.Get();
    const bool isAvc = pixelFormat == "@AVC"_format;
    // A frame that already begins with a delimiter and parameter sets is not given them a second
    // time.
    const bool needsSets = isAvc && parameterSets && !HasLeadingAUDAndSPS(bytes);
    const uint64_t headerSize =
        (isAvc ? sizeof(host::AvcFrameHeader) : 0) + (needsSets ? host::kParameterSetBlockSize : 0);

    const auto* creator = GetQPixCreator2Suite();
    const auto* pixels = GetQPixSuite();
    QPixHandle made = nullptr;
    if (!creator || !pixels ||
        creator->NewCustomFrame(&made, host::kReadWrite, pixelFormat, format->mWidth, format->mHeight,
                                format->mPixelAspectNum, format->mPixelAspectDen, headerSize + bytes.size()) != 0)
        return nullptr;
    void* start = nullptr;
    pixels->GetPixels(made, host::kReadWrite, &start);
    auto* target = static_cast<uint8_t*>(start);
    if (isAvc) {
        const host::AvcFrameHeader header = MakeAvcHeader(*format);
        std::memcpy(target, &header, sizeof(header));
    }
    if (needsSets) {
        uint8_t* block = target + sizeof(host::AvcFrameHeader);
        const size_t size = std::min(parameterSets->GetSize(), host::kParameterSetBlockSize);
        if (size < parameterSets->GetSize())
            ZEL_TRACE("FrameDecodeRequest", 5, "Parameter sets of " << parameterSets->GetSize() << " bytes are cut");
        std::memcpy(block, parameterSets->GetData(), size);
        // The block has a fixed size, so the rest is zeroed rather than left with whatever the new
        // picture contained.
        std::memset(block + size, 0, host::kParameterSetBlockSize - size);
    }
    target += headerSize;
    std::ranges::copy(bytes, target);
    if (pixelFormat == "@M40"_format || pixelFormat == "@M42"_format)
        file.InsertTimeCodeIntoGOPHeader(frame, {target, bytes.size()});
    return made;
}

std::span<const uint8_t> FrameDecodeRequest::GetCompressedFrame() const {
    // The raw picture may hold mRawLeadIn bytes ahead of the frame, and mRawSize counts only the
    // frame itself. The span is valid only while mRawQPix holds the picture.
    return {host::GetPicture(mRawQPix.get()).pixels.get() + mRawLeadIn, mRawSize};
}

Importer::HostFrames FrameDecodeRequest::GetHostFrames() const {
    // Pictures and errors both go through this, so they are filed under the same importer,
    // settings and colour space.
    return {mDecoderState->GetImporterID(), mSampleData, mColorSpace, mCacheValue};
}

void FrameDecodeRequest::ReportDecodeError(int64_t frame) const {
    // The host wants a time, not a number: at 1000 ticks per frame, frame 5 is reported at 5000.
    GetHostFrames().ReportError(mDecoderState->GetTicksPerFrame() * frame, {mDecodeWidth, mDecodeHeight, mPixelFormat});
}

int FrameDecodeRequest::CancelDuringCPUProcessing() {
    ZEL_TRACE("FrameDecodeRequest", 8, "CancelDuringCPUProcessing(): " << mFrame);
    // Only answers the host; a decode under way runs to its end.
    return host::kCancelTaken;
}

int FrameDecodeRequest::CancelIO() {
    ZEL_TRACE("FrameDecodeRequest", 8, "CancelIO(): " << mFrame);
    // Just sets the flag. The completion stays stored and is not called from here.
    mCancelled = true;
    return host::kNoError;
}

} // namespace Zarquin
