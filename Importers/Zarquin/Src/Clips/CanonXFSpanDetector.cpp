/*
 * Finds the files that make up one spanned recording and appends them to a container as segments,
 * where each starts at the sum of the durations before it. Detect first tries the clip's own .CIF
 * list, and turns to the folder's INDEX.MIF only when that list cannot be opened. Both ways end in
 * AppendSegment, which looks the media file up on disk and advances the shared start. The index is
 * read front to back, one record at a time, and mClipCount is both the loop's limit and the means
 * to end it early. AddToCanonXFIndex works apart from this: it carries one clip's record from one
 * index file into another.
 */
#include "Clips/CanonXFSpanDetector.h"

#include "Clips/ExistingFile.h"
#include "Clips/ParentMediaContainer.h"
#include "HSX/File.h"
#include "HSX/Paths.h"
#include "HSX/WholeFile.h"
#include "zelcore/FileUtils.h"
#include "zelcore/ResultCodes.h"
#include "zelcore/Strings.h"
#include "zelcore/Trace.h"

#include <algorithm>
#include <array>
#include <mutex>

namespace Zarquin {

using HSX::PathUtils;
using zelcore::utility::FileUtils;

namespace {

constexpr char kTraceCategory[] = "CanonXFSpanDetector";

/// How many characters of a file's name tell its clip.
constexpr size_t kClipNameLength = 6;
constexpr size_t kLongClipNameLength = 24;

// The clip information file. Entries are eight bytes: a number, three bytes that nobody reads, a duration.
constexpr size_t kInformationSize = 2560;
// Counted from the start of the file. With the most entries allowed the list ends at 60 + 99 * 8 =
// 852, well within the 2560 bytes read, so no entry needs a bounds check of its own.
constexpr size_t kInformationCount = 56;
constexpr size_t kInformationEntries = 60;
constexpr size_t kInformationEntrySize = 8;
constexpr size_t kInformationDuration = 4; ///< within an entry
constexpr uint32_t kMostInformationEntries = 99;

// The clip index file: a header and a record for each clip.
constexpr size_t kIndexHeaderSize = 256;
constexpr size_t kIndexVersion = 2;
constexpr uint8_t kFirstVersionWithLongNames = 3;
constexpr size_t kIndexClipCount = 12;
constexpr uint32_t kMostClips = 999;
constexpr size_t kShortRecordSize = 7120;
constexpr size_t kLongRecordSize = 10432;
constexpr size_t kRecordStreamCount = 32;
// Counted from the start of a record. At 99 streams the entries end at 48 + 99 * 48 = 4800 of 7120
// bytes in a short record, and at 48 + 99 * 80 = 7968 of 10432 in a long one. Raise kMostStreams
// only with these sums in mind.
constexpr size_t kRecordStreams = 48;
constexpr uint32_t kMostStreams = 99;

uint32_t ReadBigEndian(const uint8_t* bytes) {
    return uint32_t{bytes[0]} << 24 | uint32_t{bytes[1]} << 16 | uint32_t{bytes[2]} << 8 | bytes[3];
}
// Bytes 01 00 00 00 read as 0x01000000 first and become 1 after the swap. The swap gives the right
// result only on a little-endian or big-endian host alike because ReadBigEndian builds its number
// by shifts.
uint32_t ReadLittleEndian(const uint8_t* bytes) { return __builtin_bswap32(ReadBigEndian(bytes)); }

/// False at the end of the file. What the file lacks of the bytes stays zero.
bool ReadBlock(HSX::File& file, std::span<uint8_t> bytes) {
    // Buffers are reused from record to record, so without this a short read would leave the tail
    // of the previous record in place. A partial block still counts as read.
    std::ranges::fill(bytes, uint8_t{0});
    uint32_t read = 0;
    return file.Read(bytes.data(), static_cast<uint32_t>(bytes.size()), read) >= 0 && read > 0;
}

/// Appends one more file of the clip. False when it is not there.
bool AppendSegment(ParentMediaContainer& container, const std::u16string& folder, const std::u16string& name,
                   uint32_t duration, int64_t& start) {
    // On a missing file neither the container nor the start changes, so the caller can simply
    // stop.
    const std::u16string path = FindExistingFile(folder + name, u".MXF");
    if (path.empty()) return false;
    container.mSegments.push_back(std::make_shared<MediaSegment>(path, start, duration));
    start += duration;
    return true;
}

} // namespace

struct CanonXFSpanDetector::EntryLayout {
    size_t entrySize;
    size_t nameSize; ///< the duration follows the name
};

void CanonXFSpanDetector::Detect(const std::u16string& path, ParentMediaContainer& container) {
    if (PathUtils::GetFilePart(path).size() < kClipNameLength) return;
    if (!DetectByClipInformation(path, container)) DetectByClipIndex(path, container);
}

// True means that the list could be opened, not that it named a file that exists. Even an empty
// list therefore keeps the index from being tried.
bool CanonXFSpanDetector::DetectByClipInformation(const std::u16string& path, ParentMediaContainer& container) {
    constexpr uint8_t kMagic[] = {'C', 'I', 0x01, 0x00};
    const std::u16string folder = PathUtils::GetDirectoryPart(path);
    const std::u16string clip = PathUtils::GetFilePart(path).substr(0, kClipNameLength);
    const std::u16string list = FindExistingFile(folder + clip, u".CIF");
    HSX::File file;
    if (file.Open(list, HSX::kFileAccessRead, false) < 0) return false;
    container.mSegmentLists.push_back(list);

    std::array<uint8_t, kInformationSize> information;
    ReadBlock(file, information);
    // The first four bytes decide the byte order of the count and the durations: this exact
    // sequence means big-endian, and anything else is read as little-endian.
    const bool isBigEndian = std::ranges::equal(kMagic, std::span(information).first(std::size(kMagic)));
    const auto readNumber = isBigEndian ? ReadBigEndian : ReadLittleEndian;
    const uint32_t count = std::min(readNumber(&information[kInformationCount]), kMostInformationEntries);
    int64_t start = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* const entry = &information[kInformationEntries + i * kInformationEntrySize];
        const std::u16string number = zelcore::string::NumberToString(entry[0], 2, 0);
        // Durations of 100 and 250 give segments that start at 0 and 100. The list ends at the
        // first file that is not there, so the segments found have no gap between them.
        if (!AppendSegment(container, folder, clip + number, readNumber(entry + kInformationDuration), start)) break;
    }
    return true;
}

void CanonXFSpanDetector::DetectByClipIndex(const std::u16string& path, ParentMediaContainer& container) {
    const std::u16string folder = PathUtils::GetDirectoryPart(path);
    const std::u16string folderName = PathUtils::GetFullFilePart(FileUtils::StripTrailingSlash(folder));
    // The comparison is exact, including case. In a folder of another name the index is not even
    // opened.
    if (folderName != u"CLIPS001" && folderName != u"HEVC_001") return;
    HSX::File file;
    if (file.Open(folder + u"INDEX.MIF", HSX::kFileAccessRead, false) < 0) return;
    container.mSegmentLists.push_back(folder + u"INDEX.MIF");

    std::array<uint8_t, kIndexHeaderSize> header;
    ReadBlock(file, header);
    mClipCount = ReadBigEndian(&header[kIndexClipCount]);
    // A count of 999 is still accepted; a larger one is taken for damage and leaves no clips to
    // read.
    if (mClipCount > kMostClips) {
        ZEL_TRACE(kTraceCategory, 5, "Illegal number of clips found: " << mClipCount);
        mClipCount = 0;
    }
    // The version byte settles the record size and the entry layout together. They must change
    // together, or the reading would slip out of step with the records.
    const bool isLong = header[kIndexVersion] >= kFirstVersionWithLongNames;
    const auto addStreams =
        isLong ? &CanonXFSpanDetector::AddStreamsFromLongRecord : &CanonXFSpanDetector::AddStreamsFromShortRecord;
    std::vector<uint8_t> record(isLong ? kLongRecordSize : kShortRecordSize);
    // The limit is read anew in each round because AddStreams may lower mClipCount to the current
    // index, which ends the loop after that record. The reads continue from where the header
    // ended.
    for (uint32_t i = 0; i < mClipCount && ReadBlock(file, record); ++i)
        (this->*addStreams)(record, container, i, path);
}

void CanonXFSpanDetector::AddStreamsFromShortRecord(std::span<const uint8_t> record, ParentMediaContainer& container,
                                                    uint32_t index, const std::u16string& path) {
    AddStreams({.entrySize = 48, .nameSize = 32}, record, container, index, path);
}

void CanonXFSpanDetector::AddStreamsFromLongRecord(std::span<const uint8_t> record, ParentMediaContainer& container,
                                                   uint32_t index, const std::u16string& path) {
    AddStreams({.entrySize = 80, .nameSize = 64}, record, container, index, path);
}

void CanonXFSpanDetector::AddStreams(const EntryLayout& layout, std::span<const uint8_t> record,
                                     ParentMediaContainer& container, uint32_t index, const std::u16string& path) {
    // A record without this signature is passed over, and the loop goes on with the next one.
    if (record[0] != 'C' || record[1] != 'I' || (record[2] != 2 && record[2] != 3) || record[3] != 0) return;
    const uint32_t count = ReadBigEndian(&record[kRecordStreamCount]);
    if (count > kMostStreams) {
        ZEL_TRACE(kTraceCategory, 5, "Illegal number of streams found for clip " << index << ": " << count);
        mClipCount = index;
        return;
    }
    const std::u16string clip = PathUtils::GetFilePart(path).substr(0, kLongClipNameLength);
    int64_t start = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* const entry = &record[kRecordStreams + i * layout.entrySize];
        const std::string_view field(reinterpret_cast<const char*>(entry), layout.nameSize);
        // The name ends at the first zero byte. Without one, find gives npos and the whole field
        // is the name.
        const std::u16string name = zelcore::string::Std8ToUTF16String(field.substr(0, field.find('\0')));
        // Streams of other clips are skipped without advancing the start. Both sides are cut to 24
        // characters, so files that differ only after that belong to one clip.
        if (name.substr(0, kLongClipNameLength) != clip) continue;
        // A name from a file must not lead out of the folder.
        if (name.find(PathUtils::kPathSeparator) != name.npos ||
            !AppendSegment(container, PathUtils::GetDirectoryPart(path), name, ReadBigEndian(entry + layout.nameSize),
                           start))
            return;
    }
}

int32_t AddToCanonXFIndex(const std::u16string& source, const std::u16string& target, const std::u16string& mediaPath) {
    constexpr uint32_t kLargestIndex = 64 * 1024 * 1024;
    static std::mutex mutex; // several clips may be copied at a time
    // The lock spans reading, changing and writing. Two copies that both started from the old
    // index would otherwise each write back a version without the other's record.
    const std::scoped_lock lock(mutex);
    std::vector<uint8_t> from, to;
    // The size test must come before the version bytes are compared, since it ensures that they
    // exist. Equal versions mean equal record sizes, so a record fits into the other file
    // unchanged.
    if (HSX::ReadWholeFile(source, kLargestIndex, from) < 0 || HSX::ReadWholeFile(target, kLargestIndex, to) < 0 ||
        std::min(from.size(), to.size()) < kIndexHeaderSize || from[kIndexVersion] != to[kIndexVersion])
        return host::kTargetExists;

    const size_t recordSize = from[kIndexVersion] >= kFirstVersionWithLongNames ? kLongRecordSize : kShortRecordSize;
    const std::string clip =
        zelcore::string::UTF16ToUTF8String(PathUtils::GetFilePart(mediaPath).substr(0, kLongClipNameLength));
    // Looks for the clip's name anywhere within a record, not in a certain field. The search ends
    // at the stated count or where less than a whole record is left, and gives an empty span when
    // nothing matched.
    const auto findRecord = [&](std::span<const uint8_t> index) {
        const uint32_t count = std::min(ReadBigEndian(&index[kIndexClipCount]), kMostClips);
        index = index.subspan(kIndexHeaderSize);
        for (uint32_t i = 0; i < count && index.size() >= recordSize; ++i, index = index.subspan(recordSize))
            if (!std::ranges::search(index.first(recordSize), clip).empty()) return index.first(recordSize);
        return std::span<const uint8_t>();
    };
    if (!findRecord(to).empty()) return host::kNoError;
    const std::span<const uint8_t> record = findRecord(from);
    const uint32_t count = ReadBigEndian(&to[kIndexClipCount]);
    // Where the counted records end: with two short ones, 256 + 2 * 7120 = 14496.
    const size_t end = kIndexHeaderSize + count * recordSize;
    // One more than 999 clips would make DetectByClipIndex reject the whole index, so a full one
    // is left alone, as is one that is shorter than its count claims.
    if (record.empty() || count >= kMostClips || end > to.size()) return host::kTargetExists;
    // The record points into the source's buffer, so it stays valid when the target's buffer
    // grows. Anything behind the counted records moves back and is kept.
    to.insert(to.begin() + static_cast<ptrdiff_t>(end), record.begin(), record.end());
    // Highest byte first, as ReadBigEndian expects: 259 is stored as 0, 0, 1, 3.
    for (int i = 0; i < 4; ++i) to[kIndexClipCount + i] = static_cast<uint8_t>((count + 1) >> (24 - 8 * i));
    return HSX::WriteWholeFile(target, to.data(), to.size());
}

} // namespace Zarquin
