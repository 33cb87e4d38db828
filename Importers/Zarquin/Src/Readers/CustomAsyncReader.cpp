/*
 * Reads pictures and sound through asynchronous requests at places computed beforehand. The
 * constructor takes the edit unit size from the index table in the header partition, and the
 * offsets of the elements from the first edit units of the body. GetPlace turns these into file
 * positions, and FindValue checks that the expected packet really stands there. The video reader
 * fetches one picture per call, while the audio reader queues several edit units together and
 * interleaves their sound elements.
 */
#include "Readers/CustomAsyncReader.h"

#include "FileModel/CustomReader.h"
#include "FileModel/MXFSupport.h"
#include "HSX/AsyncFileReader.h"
#include "Readers/BodyPackets.h"
#include "Readers/BufferDataSource.h"
#include "Sorvane/Sorvane.h"
#include "mxf/Exceptions.h"
#include "mxf/IndexTables.h"
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"

#include <algorithm>

namespace Zarquin {

using namespace MSDK::Pro;
using KLV::Key;
using KLV::Packet;

namespace {

constexpr char kSourceFile[] = "CustomAsyncReader";
/// A damaged size must not make every read as long.
constexpr uint64_t kLargestEditUnit = 128 << 20;
/// At once, for one request of sound.
constexpr uint64_t kMostReads = 256;

/// Of the file's edit units; the first one may differ. Throws InvalidIndexSegment when they have no common one.
uint32_t GetEditUnitByteCount(MXFIO::Partition& header) {
    // A segment that covers just edit unit 0 is kept apart from the others, whose counts must
    // agree. 1000512 for the first and 1000000 twice for the rest give 1000000, but a further
    // 999000 ends the loop and throws. The count of the first is used only when there is no other.
    header.rewind();
    uint32_t common = 0, ofFirst = 0;
    bool isCommon = true;
    while (const auto packet = isCommon ? header.nextIndexTableSegmentsKLV() : nullptr) {
        const IndexTables::IndexTableSegment segment(*packet);
        if (segment.indexSID()) ZEL_TRACE("CustomAsyncReader", 6, "IndexSID: " << segment.indexSID()->value());
        const Types::UInt32* count = segment.editUnitByteCount();
        uint32_t& known = segment.start() == 0 && segment.duration() == 1 ? ofFirst : common;
        isCommon = count && *count != 0 && segment.deltaEntryCount() != 0 && (known == 0 || known == *count);
        if (isCommon) known = *count;
    }
    if (isCommon && (common != 0 || ofFirst != 0)) return common != 0 ? common : ofFirst;
    throw Exceptions::InvalidIndexSegment("Either no edit unit byte count or missing delta entries in the index table "
                                          "in the header partition",
                                          kSourceFile, __LINE__);
}

} // namespace

CustomAsyncReader::CustomAsyncReader(std::shared_ptr<CustomReader> reader,
                                     std::shared_ptr<HSX::AsyncFileReader> fileReader)
    : CustomElementReader(std::move(reader)), mFileReader(std::move(fileReader)) {
    // May throw InvalidIndexSegment, and then no reader comes into being.
    MeasureEditUnit();
}

void CustomAsyncReader::MeasureEditUnit() {
    MXFIO::Partition* const header = mReader->headerPartition();
    if (!header) return;
    mEditUnitByteCount = Zarquin::GetEditUnitByteCount(*header);
    // The partition comes back rewound, so the loop below starts at its first packet. When there
    // is none, mPicture and mSounds stay empty and the readers deliver nothing.
    MXFIO::Partition* const body = FindEssencePartition(*mReader);
    if (!body || mEditUnitByteCount > kLargestEditUnit) return;
    mBodyOffset = body->bodyAbsoluteOffset();

    std::vector<Element> elements;
    for (auto packet = body->nextBodyKLV(); packet; packet = body->nextBodyKLV()) {
        const uint64_t offset = packet->keyAbsoluteOffset() - mBodyOffset;
        // Nothing of the first two edit units lies so far behind, or is as long: this is the whole clip.
        if (std::max(offset, packet->length()) >= 2 * mEditUnitByteCount) break;
        if (KLV::isFill(packet->key())) continue;
        // The casts keep the whole value: the check above holds offset and length below twice
        // kLargestEditUnit, which is 256 MiB.
        const Element element{packet->key(), packet->berLength(), static_cast<uint32_t>(offset),
                              static_cast<uint32_t>(packet->length())};
        // A key that is met again behind the edit unit size marks the second edit unit. If the
        // picture stood at 0, the size is 1000 and it comes again at 1512, the first edit unit is
        // longer by 512. An element behind the size whose key is new still belongs to a longer
        // first edit unit.
        const auto inFirst = std::ranges::find(elements, element.key, &Element::key);
        if (offset >= mEditUnitByteCount && inFirst != elements.end()) {
            // The second edit unit, which begins behind its place when the first one has the parameter sets.
            mFirstIsLongerBy = offset - std::min(offset, inFirst->offset + mEditUnitByteCount);
            break;
        }
        elements.push_back(element);
        uint32_t number;
        if (IsPictureElementKey(packet.get()) && !mPicture) mPicture = element;
        if (GetSoundElementNumber(packet.get(), number)) mSounds.push_back(element);
    }
}

uint64_t CustomAsyncReader::GetPlace(uint64_t editUnit, const Element& element) const {
    // Offsets are those of the first edit unit, so an element behind its picture already contains
    // the surplus, and one at or before the picture does not. Take a surplus of 512, a picture at
    // 100, sound at 900 and 1000 bytes before edit unit 1. Its picture is then at 1612 and its
    // sound at 1900, counted from the body.
    const bool isMoved = editUnit > 0 && mPicture && element.offset <= mPicture->offset;
    return mBodyOffset + GetBytesBefore(editUnit, mEditUnitByteCount) + element.offset +
           (isMoved ? mFirstIsLongerBy : 0);
}

// The result points into the buffer of the read and is valid only as long as that is held. It is
// empty when another key stands there, the header cannot be read or the value goes beyond the
// bytes that arrived. The offset must not lie before that of the read.
std::span<const uint8_t> CustomAsyncReader::FindValue(const FileBytes& read, uint64_t offset, const Element& element) {
    const auto bytes = read.bytes.subspan(std::min<uint64_t>(offset - read.offset, read.bytes.size()));
    DataIO::Memory::MemoryDataSource source(bytes.data(), bytes.size());
    try {
        const KLV::Header header = KLV::readHeader(source);
        if (header.key != element.key || header.valueLength > source.remaining()) return {};
        return bytes.subspan(source.absoluteOffset(), header.valueLength);
    } catch (const Exceptions::BaseException&) {
        return {};
    }
}

// Reads nothing by itself: the video reader overrides it, and sound is fetched through FetchAudio.
void CustomAsyncReader::nextEditUnit(uint64_t, ElementEditUnit&) {
    zelcore::debug::ReportFailedCondition(kSourceFile, __LINE__, "Zarquin::CustomAsyncReader::nextEditUnit", "false",
                                          "");
}

void CustomAsyncVideoReader::nextEditUnit(uint64_t, ElementEditUnit& out) {
    out.reset();
    if (!mPicture) return;
    const uint64_t place = GetPlace(mNextEditUnit++, *mPicture);
    AsyncReads reads(*mFileReader);
    reads.Queue(place, mPicture->GetEnd() - mPicture->offset);
    ZEL_TRACE("CustomAsyncVideoReader", 9, "Queuing video read at location: " << std::hex << place);
    const auto pieces = reads.Wait();
    if (!pieces) return;
    const FileBytes& read = pieces->front();
    const auto value = FindValue(read, place, *mPicture);
    if (value.empty()) return;
    // The position of the value in the file, behind the key and length of its packet.
    const uint64_t valueOffset = place + (value.data() - read.bytes.data());
    // The buffer goes along with the value, because the local reads and pieces end with this
    // method.
    out.packet = std::make_unique<Packet>(mPicture->key, mPicture->lengthFieldSize, value.size(),
                                          std::make_shared<BufferDataSource>(read.buffer, value, valueOffset));
}

// Needs at least one sound element, which FetchAudio makes sure of. Each request spans all from
// the first to the last of them, with whatever lies between. mNextEditUnit moves past each queued
// edit unit, even when only some of its samples are used later.
std::optional<std::vector<FileBytes>> CustomAsyncAudioReader::ReadEditUnits(uint64_t count) {
    const Element &first = mSounds.front(), &last = mSounds.back();
    AsyncReads reads(*mFileReader);
    for (; count > 0; --count) {
        const uint64_t place = GetPlace(mNextEditUnit++, first);
        const uint32_t size = last.GetEnd() - first.offset;
        reads.Queue(place, size);
        ZEL_TRACE("CustomAsyncAudioReader", 9,
                  "Queuing audio read at location: " << std::hex << place << "for " << size << " bytes");
    }
    return reads.Wait();
}

std::optional<uint32_t> CustomAsyncAudioReader::CopyEditUnit(const FileBytes& read, uint32_t blockSize, uint64_t& skip,
                                                             uint32_t limit, uint8_t* destination) const {
    std::vector<std::span<const uint8_t>> sounds;
    uint64_t length = UINT64_MAX;
    for (const Element& element : mSounds) {
        sounds.push_back(FindValue(read, read.offset + element.offset - mSounds.front().offset, element));
        // The shortest element limits the others, so none is read beyond its end. One missing
        // value makes the length 0, which ends the sound.
        length = std::min<uint64_t>(length, sounds.back().size() / blockSize);
    }
    if (length == 0) return std::nullopt;
    // With 2000 samples to skip and 1920 in the edit unit, nothing is copied and 80 are left to
    // skip in the next one. That returns 0 and not nullopt, so the caller goes on.
    const uint64_t first = std::min(skip, length);
    const uint64_t count = std::min<uint64_t>(length - first, limit);
    // Two elements with blocks of 3 bytes are written to 0, 6, 12 and to 3, 9, 15.
    for (size_t i = 0; i < sounds.size(); ++i)
        SV_InterleaveAudioData(sounds[i].data() + first * blockSize, destination + i * blockSize, blockSize,
                               sounds.size() * blockSize, count);
    skip -= first;
    return static_cast<uint32_t>(count);
}

// A failed read gives -1 and no samples, even if earlier rounds had copied some. When the sound
// ends early the result is still 0, so the caller has to look at samplesRead.
int32_t CustomAsyncAudioReader::FetchAudio(uint32_t sampleCount, uint32_t blockSize, uint64_t sampleOffset,
                                           uint8_t* destination, uint32_t& samplesRead) {
    ZEL_PROFILE("Zarquin::CustomAsyncAudioReader::TotalTime", 5);
    samplesRead = 0;
    // This is 0 without sound elements or with a block size of 0. The loop is then not entered,
    // which also keeps the divisions in it from dividing by 0.
    const size_t frameSize = mSounds.size() * blockSize;
    for (bool hasEnded = frameSize == 0; samplesRead < sampleCount && !hasEnded;) {
        // The first edit unit tells how many are needed. When others are shorter, there is another round.
        const uint64_t editUnitLength = std::max<uint64_t>(mSounds.front().length / blockSize, 1);
        // At most one edit unit is added for samples to skip, so a large offset takes more rounds
        // and not a huge request. 100 to skip and 4800 wanted, at 1920 per edit unit, make 4900
        // and so 3 edit units.
        const uint64_t wanted = std::min(sampleOffset, editUnitLength) + sampleCount - samplesRead;
        const auto reads = ReadEditUnits(std::min((wanted + editUnitLength - 1) / editUnitLength, kMostReads));
        if (!reads) {
            samplesRead = 0;
            return -1;
        }
        ZEL_PROFILE("Zarquin::CustomAsyncAudioReader::Interleaving", 8);
        for (const FileBytes& read : *reads) {
            const auto copied = CopyEditUnit(read, blockSize, sampleOffset, sampleCount - samplesRead,
                                             destination + samplesRead * frameSize);
            hasEnded = !copied;
            if (hasEnded) break;
            samplesRead += *copied;
        }
    }
    if (samplesRead != sampleCount)
        zelcore::debug::ReportFailedCondition(kSourceFile, __LINE__, "Zarquin::CustomAsyncAudioReader::FetchAudio",
                                              "samplesRead == inNumSamples", "");
    return 0;
}

} // namespace Zarquin
