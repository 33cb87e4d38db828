/*
 * Finds and reads single frames of a clip's picture and data tracks through MXF element readers.
 * GetFrameInfo gives the size and offset of a frame, and RawMediaRead turns such a pair back into
 * bytes: straight from the file or, when the essence lies in files of its own, by working out the
 * frame from the pair. ReadCompressedFrame does both steps at once, into a host buffer. Methods
 * that seek a reader hold mMutex, because the seek and the read after it depend on one shared
 * position. The reads turn exceptions of the MXF library into result codes, false or null.
 */
#include "Codecs/EssenceDescriptor.h"
#include "CustomFileDataSource.h"
#include "FileModel/MXFSupport.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/Timecode.h"
#include "HostSuiteCache.h"
#include "MetadataLookups.h"
#include "Readers/BufferDataSource.h"
#include "Readers/ClipWrappedReaders.h"
#include "mxf/EssenceReaders.h"
#include "mxf/Exceptions.h"
#include "mxf/StructuralMetadata.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"
#include "zelmediatypes/Time.h"

#include <algorithm>

namespace Zarquin {

using namespace MSDK::Pro;
using Exceptions::BaseException;
using ElementEditUnit = MXFIO::EssenceReader::ElementEditUnit;
using zelcore::threads::ScopedLock;

namespace {

/// More than the data of any frame.
constexpr uint64_t kLongestDataPacket = 4 << 20;

// The packet is moved out of the local unit, so the caller owns it. It can be null, which callers
// have to check.
std::unique_ptr<KLV::Packet> ReadNextEditUnit(MXFIO::ElementReader& reader) {
    ElementEditUnit unit;
    reader.nextEditUnit(0, unit);
    return std::move(unit.packet);
}

/// Null when the reader does not reach the edit unit.
std::unique_ptr<KLV::Packet> ReadEditUnit(MXFIO::ElementReader* reader, uint64_t editUnit) {
    // The seek has to come first, as nextEditUnit continues from wherever the reader stands.
    return reader && reader->seekEditUnit(editUnit) ? ReadNextEditUnit(*reader) : nullptr;
}

/// The packet with its value in memory.
std::unique_ptr<KLV::Packet> Detach(KLV::Packet& packet) {
    // The new packet takes its length from the bytes that were really read, and keeps the absolute
    // offset of the old value. The view of the bytes is handed over together with the shared
    // vector that owns them.
    KLV::Value& value = packet.value();
    const uint64_t offset = value.absoluteOffset();
    const auto bytes = std::make_shared<const std::vector<uint8_t>>(DataIO::readBytes(value, value.totalLength()));
    return std::make_unique<KLV::Packet>(packet.key(), packet.berLength(), bytes->size(),
                                         std::make_shared<BufferDataSource>(bytes, *bytes, offset));
}

// The header of an MPEG-2 group of pictures, ISO/IEC 13818-2: a start code, then 25 bits of timecode and two flags.
constexpr uint8_t kGroupStartCode = 0xB8;
constexpr uint8_t kPictureStartCode = 0x00;
// Start code plus the four bytes that WriteTimecode touches. A header that FindGroupHeader returns
// can therefore be written without another bounds check.
constexpr size_t kGroupHeaderSize = 8;
constexpr size_t kGroupSearch = 4096;

/// The four bytes behind the start code; null when pictures begin before any group.
uint8_t* FindGroupHeader(std::span<uint8_t> bytes) {
    // Written as a sum because size() minus the header size would wrap for a span of fewer than
    // eight bytes. The limit counts start positions, so a header that begins at byte 4095 is still
    // found.
    for (size_t i = 0; i < kGroupSearch && i + kGroupHeaderSize <= bytes.size(); ++i) {
        if (bytes[i] != 0 || bytes[i + 1] != 0 || bytes[i + 2] != 1) continue;
        // The prefix 00 00 01 begins other start codes too, such as that of a sequence header.
        // Those match neither test and are stepped over.
        if (bytes[i + 3] == kGroupStartCode) return &bytes[i + 4];
        if (bytes[i + 3] == kPictureStartCode) return nullptr;
    }
    return nullptr;
}

void WriteTimecode(uint8_t* header, const HSX::Timecode& time) {
    const uint32_t marker = 1 << 12;
    // Each mask is as wide as its field, so a value too large cannot spill into its neighbour. The
    // marker bit between minutes and seconds has to be one by the standard. For 01:02:03:04 the
    // sum is 0x850C4, which puts 04 28 62 into the first three bytes and a zero into the top bit
    // of the fourth.
    const uint32_t bits = (time.GetHours() & 0x1F) << 19 | (time.GetMinutes() & 0x3F) << 13 | marker |
                          (time.GetSeconds() & 0x3F) << 6 | (time.GetFrames() & 0x3F);
    // 25 bits, the first of which says drop frame; what follows them stays.
    header[0] = static_cast<uint8_t>(bits >> 17);
    header[1] = static_cast<uint8_t>(bits >> 9);
    header[2] = static_cast<uint8_t>(bits >> 1);
    header[3] = static_cast<uint8_t>((bits & 1) << 7 | (header[3] & 0x7F));
}

} // namespace

// Both results are zero unless kNoError is returned. The result of OpenFile is not looked at,
// since a missing reader is caught below.
int32_t MediaFileDescriptor::GetFrameInfo(int64_t frame, uint64_t& size, uint64_t& offset) {
    ScopedLock lock(*mMutex, "GetFrameInfo");
    OpenFile(false); // requests that run on when the clip is quieted come to their end
    size = offset = 0;
    try {
        TraceCheckpoint("FrameInfo", 1);
        // A negative frame is turned away here, before seekEditUnit gets to see it.
        MXFIO::ElementReader* const reader = frame < 0 ? nullptr : GetVideoElementReader();
        TraceCheckpoint("FrameInfo", 2);
        if (!reader || !reader->seekEditUnit(frame)) return host::kNoFramePosition;
        TraceCheckpoint("FrameInfo", 3);
        const auto packet = ReadNextEditUnit(*reader);
        TraceCheckpoint("FrameInfo", 4);
        // A whole packet cannot be shorter than its own value. One that says so is damaged and
        // counts as no frame.
        if (!packet || packet->klvLength() < packet->length()) return host::kNoFramePosition;
        // For external essence the offset is made up so that dividing it by the size gives the
        // frame again: frame 10 of 500000 bytes gets offset 5000000, and RawMediaRead divides that
        // back to 10.
        size = packet->length();
        // Essence in a file of its own has no place in this one: RawMediaRead takes it by its frame.
        offset = mHasExternalEssence ? frame * size : packet->value().absoluteOffset();
        TraceCheckpoint("FrameInfo", 8);
        // Measured while the file was shorter, so the next call measures again.
        if (!mIsComplete && !mHasRIP && dynamic_cast<CustomClipWrappedVideoElementReader*>(mVideoElementReader.get()))
            mVideoElementReader.reset();
        return host::kNoError;
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 5,
                  "Zarquin caught the following exception during GetMOGFrameInfo(): " << exception.what());
        // The exception may have come after these were set.
        size = offset = 0;
        return host::kNoFramePosition;
    }
}

// A negative edit unit is returned without the picture origin, so that it stays invalid for
// GetFrameInfo. A scaled frame of 5 with a start position of 8 gives -3; adding an origin of 4
// would make it 1, the edit unit of another picture.
int64_t MediaFileDescriptor::GetEditUnitForFrame(const EssenceDescriptor& essence, int64_t frame) const {
    const int64_t editUnit = static_cast<int64_t>(essence.ScaleFrameCount(frame)) - mStartPosition;
    return essence.IsLongGop() || editUnit < 0 ? editUnit : editUnit + GetPictureOrigin(essence);
}

int32_t MediaFileDescriptor::GetFrameInfoAtPosition(const std::shared_ptr<EssenceDescriptor>& essence,
                                                    int64_t clipPosition, uint64_t& size, uint64_t& offset) {
    // Without a descriptor there is neither a scale nor a picture origin to apply, only the start
    // position.
    const int64_t frame = essence ? GetEditUnitForFrame(*essence, clipPosition) : clipPosition - mStartPosition;
    const auto rawFrames = mVideoFormat->mRawFrameIndex;
    // When the format has an index of raw frames, that index answers and the element readers are
    // left alone.
    if (!rawFrames) return GetFrameInfo(frame, size, offset);
    size = offset = 0;
    uint32_t flags = 0;
    return rawFrames->GetFrame(frame, size, offset, flags) ? host::kNoError : host::kNoFramePosition;
}

// For external essence, size and offset have to be the pair that GetFrameInfo gave, because the
// frame is derived from both. Otherwise any range of the file can be read.
int32_t MediaFileDescriptor::RawMediaRead(void* buffer, uint64_t size, int64_t offset) {
    ScopedLock lock(*mMutex, "RawMediaRead");
    if (offset < 0 || !OpenFile(false)) return host::kFailed;
    try {
        if (mHasExternalEssence) {
            // The test of size also keeps the division from dividing by zero.
            const auto packet = size ? ReadEditUnit(GetVideoElementReader(), offset / size) : nullptr;
            if (!packet) return host::kNoFramePosition;
            // A packet of another length means that the offset was not made from this size, so the
            // frame may be the wrong one.
            return packet->length() == size && packet->value().readValue(buffer, size) == size ? host::kNoError
                                                                                               : host::kFailed;
        }
        return ReadFromFile(buffer, size, offset) ? host::kNoError : host::kFailed;
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 5, "Zarquin caught the following exception during RawMediaRead(): " << exception.what());
        return host::kFailed;
    }
}

// Callers hold mMutex, as another thread's seek between the two calls would move the position. A
// short read counts as failure.
bool MediaFileDescriptor::ReadFromFile(void* buffer, uint64_t size, uint64_t offset) {
    if (!mDataSource) return false;
    mDataSource->seek(offset);
    return mDataSource->read(buffer, size) == size;
}

// On success the caller owns the buffer. On failure the handle is null and the size zero.
int32_t MediaFileDescriptor::ReadCompressedFrame(int64_t frame, QPixHandle& buffer, uint64_t& size) {
    ScopedLock lock(*mMutex, "ReadCompressedFrame");
    OpenFile(false); // as in GetFrameInfo
    buffer = nullptr;
    size = 0;
    const host::QPixSuite* pixels = GetQPixSuite();
    const host::QPixCreator2Suite* creator = GetQPixCreator2Suite();
    if (!pixels || !creator) return host::kNoBuffer;
    try {
        const auto packet = frame < 0 ? nullptr : ReadEditUnit(GetVideoElementReader(), frame);
        // A damaged length must not cost its size in memory.
        const uint64_t length = packet ? packet->length() : 0;
        const auto format = mVideoFormat.Get();
        if (!packet || length > GetLargestFrameSize(format->mWidth, format->mHeight)) return host::kNoFramePosition;
        if (creator->NewRawBuffer(&buffer, host::kReadWrite, static_cast<uint32_t>(length), 1) != 0)
            return host::kNoBuffer;
        void* bytes = nullptr;
        // The size stays zero when the pixels cannot be reached, so a frame with data then fails
        // the comparison below.
        if (pixels->GetPixels(buffer, host::kReadWrite, &bytes) == 0) size = packet->value().readValue(bytes, length);
        if (size == length) return host::kNoError;
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 5,
                  "Zarquin caught the following exception during ReadCompressedFrame(): " << exception.what());
    }
    // Reached after a short read or an exception, when the buffer may already exist and nobody
    // else would dispose of it.
    if (buffer) pixels->Dispose(buffer);
    buffer = nullptr;
    size = 0;
    return host::kNoFramePosition;
}

bool MediaFileDescriptor::ReadSPSDataForProxy(uint8_t (&bytes)[kProxyHeaderSize]) {
    if (!IsOpen()) OpenFile(false);
    ScopedLock lock(*mMutex, "ReadSPSDataForProxy");
    try {
        // A file with fewer than kProxyHeaderSize bytes gives false.
        return ReadFromFile(bytes, kProxyHeaderSize, 0);
    } catch (const BaseException&) {
        return false;
    }
}

// The reader lives only as long as this call, so the packet is returned with its bytes in memory.
std::unique_ptr<KLV::Packet> MediaFileDescriptor::ReadDataTrackPacket(int64_t editUnit) {
    ScopedLock lock(*mMutex, "ReadDataTrackPacket");
    try {
        const auto package = GetFirstLinkedPackage();
        const auto* track = MXFUtils::FindDataTrack(package.get());
        const uint32_t container = MXFUtils::GetFirstEssenceContainerIndex(GetPreface().get());
        const auto storage =
            track && track->trackNumber() && editUnit >= 0 ? GetContentStorageReader(container) : nullptr;
        if (!storage) return nullptr;
        const Types::Rational rate = track->editRate() ? *track->editRate() : Types::Rational();
        const auto reader = storage->elementReader(GetTrackName(*track), 0, -1, {rate.numerator(), rate.denominator()});
        const auto packet = ReadEditUnit(reader.get(), editUnit);
        // The length is checked before Detach, which allocates as much as the packet claims to
        // hold.
        return packet && packet->length() <= kLongestDataPacket ? Detach(*packet) : nullptr;
    } catch (const BaseException& exception) {
        ZEL_TRACE("Zarquin", 6,
                  "Zarquin caught the following exception during FetchDataTrackPacket(): " << exception.what());
        return nullptr;
    }
}

// Overwrites the timecode in place. The bytes stay as they are when they hold no group header
// before the first picture, or when the track has no positive edit rate.
void MediaFileDescriptor::InsertTimeCodeIntoGOPHeader(int64_t frame, std::span<uint8_t> bytes) {
    uint8_t* header = FindGroupHeader(bytes);
    const auto track = header ? GetPictureTrack() : nullptr;
    const Types::Rational* editRate = track ? track->editRate() : nullptr;
    if (!editRate || editRate->numerator() <= 0 || editRate->denominator() <= 0) return;

    // The length of one frame in ticks. Multiplying first matters: for 30000/1001 the integer
    // division 1001 / 30000 alone would be zero.
    const zelmediatypes::FrameRate rate{zelmediatypes::kTicksPerSecond * editRate->denominator() /
                                        editRate->numerator()};
    Types::Rational timecodeRate(30000, 1001);
    const auto* start = MXFUtils::FindClipTimecodeComponent(GetPartitionMetadata(), timecodeRate);
    // Moves the frame from the clip's count to that of the timecode track: with a start timecode
    // of 90000 and a start position of 100, frame 110 becomes 90010. Without a timecode component
    // the frame number itself is used.
    if (start && start->startTimecode()) frame += start->startTimecode()->value() - mStartPosition;

    constexpr int32_t kDropFrameDisplay = 102;
    const zelmediatypes::TimeDisplay display =
        zelmediatypes::GetTimeDisplayForFrameRate(rate, false, true, kDropFrameDisplay, false);
    WriteTimecode(header, HSX::Timecode(zelmediatypes::TickTime::FromFrame(frame, rate), display));
}

} // namespace Zarquin
