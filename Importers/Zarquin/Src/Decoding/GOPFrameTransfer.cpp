/*
 * Carries pictures between the file, the decoders and the host. For a group it finds the position
 * where reading must start, walks the edit units, appends them to a buffer and tells which ones
 * other pictures refer to. It then borrows a pooled decoder that suits the codec, starts it on
 * that buffer and lets it write straight into the planes of a new host frame. Reads go through
 * ReadTwiceIfRefused, which turns library exceptions into plain failure and repeats a read only if
 * the disk refused it. Pictures that cannot be had are replaced by a filled one or reported to the
 * host.
 */
#include "Decoding/GOPFrameTransfer.h"

#include "Brastel/SegmentedMemoryBuffer.h"
#include "Codecs/EssenceDescriptor.h"
#include "Decoding/PictureReferences.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "FileModel/WideStringPair.h"
#include "HSX/ReadWatch.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "Module/StartTimecode.h"
#include "Sorvane/Sorvane.h"
#include "mxf/Exceptions.h"
#include "mxf/IndexTables.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Strings.h"
#include "zelmediatypes/PlaneLayout.h"

#include <algorithm>
#include <array>
#include <new>
#include <span>
#include <sstream>
#include <type_traits>
#include <utility>

namespace Zarquin {
namespace {

namespace Attribute = zelmediatypes::PixelAttribute;
using zelmediatypes::PixelFormat;

// The attributes are the upper 32 bits of the format.
uint32_t GetAttributes(PixelFormat format) { return static_cast<uint32_t>(format >> 32); }
uint32_t GetLayout(PixelFormat format) {
    return GetAttributes(format) >> Attribute::kLayoutShift & Attribute::kLayoutMask;
}

/// Packed or in planes, as long GOPs are always described.
bool IsWrittenByDecoders(PixelFormat format) {
    // TransferPicture turns other formats away, because it hands the decoder one pointer for each
    // plane of the layout.
    return (GetAttributes(format) & Attribute::kYCbCr) && GetLayout(format) != Attribute::kInterleaved;
}

// ---- Decoders

template <class Decoder>
std::shared_ptr<MainConceptDecoder> Borrow(MainConceptDecoder::Parameters& parameters) {
    DecoderPool& pool = MainConceptDecoder::sDecoderPool;
    const MainConceptDecoderPoolAllocPending pending(pool);
    // An instance is looked up and added under the same key, so it can be found again by a later
    // borrower with equal needs.
    std::shared_ptr<bufstream> stream = pool.BorrowInstance(parameters.mPoolKey);
    if (!stream) {
        stream = Decoder::CreateDecoder(parameters);
        if (!stream) return nullptr;
        pool.AddInstance(stream, parameters.mPoolKey);
    }
    // Running out of memory counts like a decoder that could not be created: the caller gets null.
    // Other exceptions pass through.
    try {
        auto decoder = std::make_shared<Decoder>(std::move(stream), parameters);
        // Compiled for HEVC alone, so the other decoder classes need no such member.
        if constexpr (std::is_same_v<Decoder, HEVCDecoder>) decoder->mFlag = true;
        return decoder;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

// Codes of the decoders for the chroma that they write, after those of the pictures.
constexpr int32_t kChroma420 = 1, kChroma422 = 2;

// Only the number of planes matters here, so the smallest picture of 2x2 will do. One plane means
// packed 4:2:2, several mean 4:2:0. The unused flag keeps the signature that the table below
// needs.
int32_t GetChroma(PixelFormat format, bool) {
    return zelmediatypes::GetPlaneLayout(GetAttributes(format), 2, 2).planes == 1 ? kChroma422 : kChroma420;
}
// H.264 has codes of its own for full range: a planar format gives 50 with it and 1 without, a
// packed one 100 and 2.
int32_t GetAVCChroma(PixelFormat format, bool fullRange) {
    constexpr int32_t kFullRange420 = 50, kFullRange422 = 100;
    const bool isPlanar = GetChroma(format, fullRange) == kChroma420;
    if (fullRange) return isPlanar ? kFullRange420 : kFullRange422;
    return isPlanar ? kChroma420 : kChroma422;
}
int32_t GetMPEG4Chroma(PixelFormat, bool) { return kChroma422; }

// What differs between codecs when a decoder is borrowed. BorrowMainConceptDecoder searches the
// table by codec, and one without a row gets no decoder.
struct DecoderKind {
    uint32_t codec;
    std::shared_ptr<MainConceptDecoder> (*borrow)(MainConceptDecoder::Parameters&);
    int32_t (*getChroma)(PixelFormat format, bool fullRange);
    bool usesFrameSpoofing;
};
constexpr DecoderKind kDecoderKinds[] = {
    {"avc "_codec, Borrow<H264Decoder>, GetAVCChroma, true},
    {"hevc"_codec, Borrow<HEVCDecoder>, GetChroma, false},
    {"mpg2"_codec, Borrow<MPEG2Decoder>, GetChroma, false},
    {"mpg4"_codec, Borrow<MPEG4Decoder>, GetMPEG4Chroma, true},
};

// ---- Pictures

/// In pixels as they are stored, whatever picture they make.
zelmediatypes::PixelAspectRatio GetPixelAspect(const EssenceDescriptor& essence, int32_t width, int32_t height) {
    // A missing or senseless ratio would lead to a division by zero or a negative width, so pixels
    // are then taken as square.
    const auto& aspect = essence.mAspectRatio;
    if (aspect.numerator() <= 0 || aspect.denominator() <= 0) return zelmediatypes::kPixelAspectRatio_Square;
    // In single precision, where 16:9 of 1080 rows are 1920 columns and not one less.
    const float columns =
        static_cast<float>(height) * static_cast<float>(static_cast<double>(aspect.numerator()) / aspect.denominator());
    // Columns as shown against columns as stored: 16:9 in 1440x1080 gives 1920:1440, which is 4:3.
    return {static_cast<uint32_t>(columns), static_cast<uint32_t>(width)};
}

/// A frame with the first rows of a taller one.
PX::VideoFrameRef CutOff(const EssenceDescriptor& essence, const PX::VideoFrameRef& frame, int32_t width,
                         int32_t height) {
    // When a sub frame can be made, no pixels need to be copied here.
    if (auto part = PX::CreateVideoSubFrame(frame, {0, 0, width, height})) return part;
    // Planes lie one behind the other: fewer rows move them.
    const PX::VideoFrameRef lower = MakeVideoFrame(essence, width, height);
    const auto source = frame.Query<PX::IVideoFrameMemoryAccess>(), target = lower.Query<PX::IVideoFrameMemoryAccess>();
    if (!source || !target) return {};
    const uint32_t attributes = GetAttributes(frame->GetPixelFormat());
    const auto from = zelmediatypes::GetPlaneLayout(attributes, width, frame->GetBounds().GetHeight());
    const auto to = zelmediatypes::GetPlaneLayout(attributes, width, height);
    // Each plane is copied in one block, which works because both layouts are made for the same
    // width. With 1920 bytes a row, the second plane starts at 2088960 below 1088 rows but at
    // 2073600 below 1080, so one copy across all planes would go wrong.
    for (int plane = 0; plane < to.planes; ++plane)
        SV_CopyMemory(static_cast<uint8_t*>(target->GetData()) + to.offset[plane],
                      static_cast<const uint8_t*>(source->GetData()) + from.offset[plane],
                      static_cast<size_t>(to.rows[plane]) * to.rowBytes[plane]);
    return lower;
}

// Format and pixel aspect follow the visible height, and only the memory follows bufferHeight.
// Extra rows at the bottom thus change neither of them.
PX::VideoFrameRef MakeFrame(const EssenceDescriptor& essence, int32_t width, int32_t height, int32_t bufferHeight) {
    PX::VideoFrameRef frame;
    PX::CreateVideoFrame(frame, essence.GetPictureFormat(height), width, bufferHeight,
                         GetPixelAspect(essence, width, height));
    return frame;
}

// ---- Reports

using Text = std::u16string;

// The order of the arguments is fixed for the localized texts: frame, time, path, substitute.
Text LocalizeWithArguments(const char* text, int64_t frame, const Text& time, const Text& path, int64_t substitute) {
    const auto write = [](int64_t number) { return zelcore::string::Std8ToUTF16String(std::to_string(number)); };
    return zelcore::string::ReplaceInString(zelcore::config::Localizer::Get().Lookup(text), write(frame), time, path,
                                            write(substitute));
}

/// As the host counts from the start that the clip's description names; empty when it names none.
Text GetTimecode(MediaFileDescriptor& file, int64_t frame) {
    const auto video = file.mVideoFormat.Get();
    // With 10 leading frames and a start position of 40, frame 100 lies 70 frames after the start.
    const int64_t framesBefore = video->mLeadingFrames + frame - file.mStartPosition;
    WideStringPair timecode;
    GetStartTimecode(timecode, file.GetPartitionMetadata(), video->mFrameRateNum, video->mFrameRateDen, framesBefore);
    return timecode.mTimecode;
}

/// Whether a large picture was never written to the file, which costs no space on the disk: a group may hold many.
bool IsUnwritten(std::span<const uint8_t> picture) {
    // Looks at the second half only, so a picture whose beginning was written but whose rest is
    // missing is found too. For one of 6 MiB the last 3 MiB have to be zero; one of exactly 4 MiB
    // is not examined.
    constexpr size_t kLarge = 4 << 20; // smaller ones of a constant size may be filled up with zeros
    return picture.size() > kLarge &&
           std::ranges::all_of(picture.subspan(picture.size() / 2), [](uint8_t byte) { return byte == 0; });
}

} // namespace

// Returns null for a codec without a row in the table and when no decoder can be borrowed or
// created. Size and field order come from the file's video format, chroma from the picture format
// and the range.
std::shared_ptr<MainConceptDecoder> BorrowMainConceptDecoder(const EssenceDescriptor& essence,
                                                             const MediaFileDescriptor& file, uint32_t poolKey,
                                                             bool decodeToFullRange) {
    const auto* kind = std::ranges::find(kDecoderKinds, essence.mCodec, &DecoderKind::codec);
    if (kind == std::end(kDecoderKinds)) return nullptr;
    const PixelFormat format = essence.GetPictureFormat();
    const auto video = file.mVideoFormat.Get();
    MainConceptDecoder::Parameters parameters;
    parameters.mPoolKey = static_cast<int32_t>(poolKey);
    parameters.mChromaFormat = kind->getChroma(format, decodeToFullRange);
    parameters.mVideoFormat = video->mFieldOrder;
    parameters.mFrameWidth = static_cast<int32_t>(video->mWidth);
    parameters.mFrameHeight = static_cast<int32_t>(video->mHeight);
    parameters.mRendererPixelFormat = SV_ZELPixelFormatToSVPixelFormat(format);
    const auto decoder = kind->borrow(parameters);
    if (!decoder) return nullptr;
    // Set on each borrow, whether the instance was in the pool or has just been created.
    decoder->SetChromaFormat(parameters.mChromaFormat);
    decoder->SetUseFrameSpoofing(kind->usesFrameSpoofing);
    return decoder;
}

bool StartMainConceptDecoder(MainConceptDecoder& decoder, SegmentedMemoryBuffer& group,
                             const EssenceDescriptor& essence, MediaFileDescriptor& file) {
    decoder.SetCompressedBuffer(&group);
    // Comes before the new setup data and header, so that nothing cached from an earlier group is
    // mixed with this one.
    decoder.FlushCache();
    uint8_t proxyStart[MediaFileDescriptor::kProxyHeaderSize];
    const auto parameters = essence.mDecoderSetupData.Get();
    // When the file has no such header for a proxy, the setup data of the essence serve instead.
    // Without either, the sequence header has to be found in the group itself.
    if (essence.mCodec == "mpg4"_codec && file.ReadSPSDataForProxy(proxyStart))
        decoder.SetSPSData(proxyStart);
    else if (parameters)
        decoder.SetSPSData({parameters->GetData(), parameters->GetSize()});
    return decoder.FindSequenceHeader() && decoder.ProcessSequenceHeader();
}

// The callback must be repeatable: whatever the first attempt left behind has to be reset or
// overwritten by the second. Exceptions from outside the MXF library's hierarchy are not caught.
bool ReadTwiceIfRefused(const std::function<bool()>& read) {
    const auto attempt = [&] {
        try {
            return read();
        } catch (const MSDK::Pro::Exceptions::BaseException& exception) {
            ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during ReadGOP(): " << exception.what());
            return false;
        }
    };
    // Has to exist before the first attempt to notice its failures. A read that returns false
    // without a refused one, as for a unit that is not there, is not repeated.
    const HSX::ReadWatch reads;
    return attempt() || (reads.HasSeenFailure() && attempt());
}

// Frames shown before their key frame may need the group before. Say the key frame stored at 12 is
// shown at 14 and frames 12 and 13 predict from the previous group: for frame 12 the earliest
// frame shown is 12, so the search goes on from 11 and finds the key frame of that group. Key
// frame 0 has nothing before it.
int64_t FindStartPosition(IndexTable& index, int64_t displayPosition, bool isOldMatroxFile) {
    const int64_t keyFrame = index.GetKeyFrameForPosition(displayPosition, false, isOldMatroxFile);
    // Not every index tells that a frame needs the group before.
    const bool needsGroupBefore =
        keyFrame > 0 && displayPosition < index.GetDisplayPosition(keyFrame) &&
        index.GetIndexEntryForPosition(index.GetStoredPosition(displayPosition)).forwardPrediction();
    if (!needsGroupBefore) return keyFrame;
    return index.GetKeyFrameForPosition(index.GetEarliestPresentationFrame(keyFrame) - 1, false, isOldMatroxFile);
}

// Reads on without a seek as long as the last read succeeded. After a failure, the position is
// sought again, so one bad unit does not shift those that follow.
MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit EditUnitWalk::Next() {
    MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit unit;
    const auto read = [&] {
        unit.reset();
        // Clearing mIsInPlace right away makes a second attempt seek, since the first may have
        // left the reader anywhere.
        if (std::exchange(mIsInPlace, false) || mReader.seekEditUnit(mPosition)) mReader.nextEditUnit(0, unit);
        return unit.packet != nullptr;
    };
    mIsInPlace = ReadTwiceIfRefused(read);
    const uint64_t start = mIsInPlace ? unit.packet->value().absoluteOffset() : 0;
    // A unit that begins before the end of the last one has been handed out already or overlaps
    // it. After one at 1000 with a length of 500, a start of 1000 is dropped and 1500 is accepted.
    if (!mIsInPlace || start < mEnd)
        unit.reset();
    else
        mEnd = start + unit.packet->length();
    // Moves on for an empty unit too, which keeps the walk in step with the caller's entries.
    ++mPosition;
    return unit;
}

std::string DescribeEditUnit(const MSDK::Pro::MXFIO::EssenceReader::ElementEditUnit& unit) {
    std::ostringstream text;
    // The conversions to int make byte-sized fields print as numbers and not as characters.
    text << "Edit Unit from start: " << unit.editUnitFromStart << ", temporal reference: " << unit.temporalReference
         << ", keyframe offset: " << int{unit.keyFrameOffset} << ", temporal offset: " << int{unit.temporalOffset}
         << ", flags: " << std::hex << int{unit.flags} << std::dec << ", preload: " << unit.preload
         << ", preEditUnits: " << unit.preEditUnits << ", postEditUnits: " << unit.postEditUnits
         << ", closed GOP: " << unit.closedGOP;
    return text.str();
}

int32_t AppendEditUnit(MSDK::Pro::KLV::Packet& packet, SegmentedMemoryBuffer& buffer) {
    constexpr uint64_t kLargestPicture = 64 << 20; // of any codec with groups
    const uint64_t length = packet.length();
    // The limit is checked before the cast, so the length fits into 32 bits. A larger one leaves
    // the buffer untouched.
    uint8_t* bytes = length <= kLargestPicture ? buffer.Allocate(static_cast<int32_t>(length)) : nullptr;
    if (!bytes) return host::kOperationFailed;
    // A short read is a failure as well, since the rest of the bytes would be undefined.
    const auto read = [&] { return packet.value().readValue(bytes, length) == length; };
    if (ReadTwiceIfRefused(read) && !IsUnwritten({bytes, length})) return host::kNoError;
    // Undoes the allocation, so the caller can put an empty unit in the same place.
    buffer.TakeBackLast();
    return host::kLibraryException;
}

bool IsReferredTo(const EssenceDescriptor& essence, uint8_t prediction, MSDK::Pro::KLV::Packet& packet) {
    // Pictures that are shown behind the next one need it. Others of H.264 say whether they are needed, those of HEVC
    // form pyramids.
    if (!(prediction & MSDK::Pro::IndexTables::IndexEntry::kBackwardPrediction) || essence.IsHEVC()) return true;
    // In the remaining codecs, pictures that predict backwards are not referred to by others.
    if (essence.mCodec != "avc "_codec) return false;
    // Before the first slice stand delimiter, parameter sets and messages.
    std::array<uint8_t, 4096> bytes;
    // Stays zero if both attempts fail, so the uninitialized bytes are not looked at.
    size_t size = 0;
    ReadTwiceIfRefused([&] {
        packet.value().rewind();
        size = packet.value().read(bytes.data(), bytes.size());
        return size > 0;
    });
    // AppendEditUnit may read the same value next and needs it from its beginning.
    packet.value().rewind();
    // Without a clear answer the picture counts as needed: reading one too many costs time,
    // leaving out a reference spoils others.
    return SaysItIsReference({bytes.data(), size}, essence.mCodec).value_or(true);
}

PX::VideoFrameRef MakeVideoFrame(const EssenceDescriptor& essence, int32_t width, int32_t height) {
    return MakeFrame(essence, width, height, height);
}

// The callback has to finish writing before it returns, because the decoder writes into a frame
// that is cut, wrapped or released right afterwards. Null stands for a format that decoders do not
// write, memory that cannot be reached or a failed write.
host::QPixReference TransferPicture(const EssenceDescriptor& essence, MainConceptDecoder& decoder, int32_t width,
                                    int32_t height, int32_t bufferHeight, const std::function<bool()>& write) {
    if (!IsWrittenByDecoders(essence.GetPictureFormat())) return nullptr;
    // A decoder may need more rows than are shown. With a height of 1080, a buffer height of 1088
    // gives a frame that is cut at the end, while 0 becomes 1080 and nothing is cut.
    bufferHeight = std::max(height, bufferHeight);
    const PX::VideoFrameRef frame = MakeFrame(essence, width, height, bufferHeight);
    const auto memory = frame.Query<PX::IVideoFrameMemoryAccess>();
    if (!memory) return nullptr;

    // Laid out for the buffer's height, as the planes behind the first one start only after its
    // extra rows.
    const auto layout = zelmediatypes::GetPlaneLayout(GetAttributes(frame->GetPixelFormat()), width, bufferHeight);
    void* planes[zelmediatypes::PlaneLayout::kMaximumPlanes] = {};
    for (int plane = 0; plane < layout.planes; ++plane)
        planes[plane] = static_cast<uint8_t*>(memory->GetData()) + layout.offset[plane];
    decoder.SetDestinationBuffer(planes, layout.rowBytes);
    decoder.SetDestinationWidthHeight(width, height);
    if (!write()) return nullptr;
    return host::QPixReference(
        PX::NewQPixFromVideoFrame(bufferHeight == height ? frame : CutOff(essence, frame, width, height)));
}

// Fills through the two-dimensional access, so the row length is that of the frame itself and
// padding is respected.
host::QPixReference MakeFilledPicture(const EssenceDescriptor& essence, int32_t width, int32_t height, uint32_t color) {
    const PX::VideoFrameRef frame = MakeVideoFrame(essence, width, height);
    const auto pixels = frame.Query<PX::IVideoFrame2DPixelMemoryAccess>();
    if (!pixels) return nullptr;
    SV_FillWithColor(pixels->GetPixels(), pixels->GetRowBytes(), width, height,
                     SV_ZELPixelFormatToSVPixelFormat(frame->GetPixelFormat()), &color, 12);
    return host::QPixReference(PX::NewQPixFromVideoFrame(frame));
}

// Needs a timecode to name the frame to the user. A clip without one leaves only a trace, and
// without the host's error suite nothing is reported.
void ReportMissingFrame(MediaFileDescriptor& file, int64_t frame, int64_t substitute, const char* text) {
    const Text time = GetTimecode(file, frame);
    if (time.empty()) {
        ZEL_TRACE("Zarquin", 5,
                  "Error retrieving timecode component while attempting to report a frame replacement error at frame "
                      << frame);
        return;
    }
    const auto* errors = GetHostSuite<host::ErrorSuite>();
    if (!errors) return;
    // A copy, because the prefix is stripped in place and the file still needs its full path.
    Text path = file.mFilePath;
    StripLongPathPrefix(path);
    constexpr uint32_t kFrameErrorEvent = 515;
    const Text message = LocalizeWithArguments(text, frame, time, path, substitute);
    errors->ReportEvent(kFrameErrorEvent, message.c_str(), message.c_str());
}

void ReportLostFrame(const EssenceDescriptor& essence, const Importer::HostFrames& frames, int64_t frame,
                     uint32_t width, uint32_t height) {
    // The host identifies the frame by time, so its number is multiplied by the ticks of one frame
    // at the edit rate.
    frames.ReportError(frame * GetTicksPerFrame(essence.mEditRate.numerator(), essence.mEditRate.denominator()),
                       {width, height, essence.mPixelFormat});
}

} // namespace Zarquin
