/*
 * Makes two host buffers that describe a clip in place of a picture. One is a fixed record on the
 * format of the first video file; the other is a header with JSON text in UTF-16 on the whole
 * stream, listing where each picture is stored and how far its key frame is. The list comes from
 * the index tables of the segments, in their order. When an index is missing or fails, the text is
 * still made, with an empty list and a size of 0.
 */
#include "Clips/StreamInformationFrames.h"

#include "Clips/ParentMediaContainer.h"
#include "Codecs/EssenceDescriptor.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "Quorbit/Quorbit.h"
#include "host/HostRecords.h"
#include "zelcore/ResultCodes.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <stdexcept>

namespace Zarquin {

using namespace zelcore::serialization;

namespace {

constexpr VmPixelFormat kFileInfo = "@NFO"_format;
constexpr VmPixelFormat kStreamInfo = "@MIX"_format;

/// A new buffer of the host with the two texts of bytes, one behind the other.
int32_t MakeBuffer(std::string_view header, std::string_view content, uint32_t alignment, QPixHandle& frame) {
    const auto* creator = GetQPixCreator2Suite();
    const auto* suite = GetQPixSuite();
    const size_t size = header.size() + content.size();
    QPixHandle buffer = nullptr;
    // The host takes the size as 32 bits, so a larger one is refused before the cast could cut it.
    // The caller's frame is set only on success.
    if (!creator || !suite || size > std::numeric_limits<uint32_t>::max() ||
        creator->NewRawBuffer(&buffer, host::kReadWrite, static_cast<uint32_t>(size), alignment) != 0)
        return host::kNoBuffer;
    void* bytes = nullptr;
    if (suite->GetPixels(buffer, host::kReadWrite, &bytes) != 0) {
        suite->Dispose(buffer);
        return host::kNoBuffer;
    }
    // The inner copy returns the length of the header, which is the offset at which the content
    // starts.
    content.copy(static_cast<char*>(bytes) + header.copy(static_cast<char*>(bytes), header.size()), content.size());
    frame = buffer;
    return host::kNoError;
}

template <class Record>
std::string_view GetBytes(const Record& record) {
    return {reinterpret_cast<const char*>(&record), sizeof(record)};
}

/// The first format on offer that passes the stream on as it is.
VmPixelFormat FindStreamFormat(const EssenceDescriptor& essence) {
    const auto isStreamFormat = [](const DecodeFormat& format) {
        // The character code is turned to big-endian order so that its first character can be
        // tested. The two information formats begin with @ as well and are left out by name;
        // without another match the stream information format is the answer.
        const auto firstCharacter = static_cast<char>(QB::SDKToBEPixelFormat(format.pixelFormat));
        return (firstCharacter == '@' || firstCharacter == '_') && format.pixelFormat != kFileInfo &&
               format.pixelFormat != kStreamInfo;
    };
    const auto found = std::ranges::find_if(essence.mDecodeFormats, isStreamFormat);
    return found == essence.mDecodeFormats.end() ? kStreamInfo : found->pixelFormat;
}

void AddStorageFrames(const MediaSegment& segment, IndexTable& index, int64_t count, StreamInfo& info) {
    constexpr int64_t kMostPictures = 24 * 60 * 60 * 60; // a day of 60 a second; a damaged file claims any number
    // The count is compared with the room left, so no sum can overflow. The limit of 5,184,000
    // holds for all segments together, and the exception ends in the overload below.
    if (count > kMostPictures - std::ssize(info.mStorageFrames)) throw std::length_error("too many pictures");
    // A negative count would become a huge size here; the loop below does nothing for it.
    info.mStorageFrames.reserve(info.mStorageFrames.size() + std::max<int64_t>(count, 0));
    for (int64_t i = 0; i < count; ++i) {
        const int64_t position = segment.mStart + i;
        const int64_t stored = index.GetStoredPosition(position);
        const int64_t keyFrame = index.GetKeyFrameForPosition(position, false, false);
        // With a start of 100, a stored position of 4 and a key frame at 0, the pair is 104 and
        // -4.
        info.mStorageFrames.emplace_back(segment.mStart + stored, keyFrame - stored);
    }
    info.mEstimatedStreamSize += index.GetMaxEditUnitSize(nullptr, nullptr);
}

/// False when the index of a file is missing or damaged.
bool AddStorageFrames(const std::vector<std::shared_ptr<MediaSegment>>& segments, StreamInfo& info) {
    // Pictures of earlier segments may already be listed when this fails, so the caller has to
    // empty the list.
    try {
        for (const auto& segment : segments) {
            const auto file = segment->GetVideoFileDescriptor();
            const auto index = file ? file->GetIndexTable() : nullptr;
            if (!index) return false;
            const int64_t duration = index->GetDuration();
            const bool isLast = segment == segments.back();
            // Pictures stored past the duration are listed for the last segment only; elsewhere
            // they would run into the next one.
            AddStorageFrames(*segment, *index, isLast ? std::max(duration, index->GetStoredDuration()) : duration,
                             info);
        }
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

} // namespace

Variant StreamInfoToJSONObject(const StreamInfo& info) {
    Variant object;
    // The host reads the format as a number of 64 bits that was one of 32 with a sign.
    AddToObject(object, "mPixelFormat", static_cast<uint64_t>(static_cast<int32_t>(info.mPixelFormat)));
    AddToObject(object, "mBitrate", int64_t{info.mBitrate});
    AddToObject(object, "mIFrameOnly", info.mIFrameOnly);
    // Left empty as the place where StreamInfoToJSONText puts the pictures.
    object["mStorageFrames"] = Variant::array();
    AddToObject(object, "mEstimatedStreamSize", info.mEstimatedStreamSize);
    AddToObject(object, "mOrigin", int64_t{info.mOrigin});
    return object;
}

std::u16string StreamInfoToJSONText(const StreamInfo& info) {
    std::string frames;
    for (const auto& [stored, toKeyFrame] : info.mStorageFrames) {
        if (!frames.empty()) frames += ',';
        frames += '[' + std::to_string(stored) + ',' + std::to_string(toKeyFrame) + ']';
    }
    std::u16string text = GetJSONString(StreamInfoToJSONObject(info), false);
    // Relies on this being the first empty array in the text and on its being written without a
    // space. The pairs 0, 0 and 1, -1 give [[0,0],[1,-1]], and no Variant is made for a picture.
    text.insert(text.find(u"[]") + 1, zelcore::string::Std8ToUTF16String(frames));
    return text;
}

int32_t ParentMediaContainer::MakeFileInfoFrame(QPixHandle& frame, uint64_t& size) const {
    const auto file = mSegments.empty() ? nullptr : mSegments.front()->GetVideoFileDescriptor();
    if (!file) return host::kOperationFailed;
    const auto format = file->mVideoFormat.Get();
    const host::FileInfoFrame info{.reserved0 = 0,
                                   .maxEditUnitSize = format->mMaxEditUnitSize,
                                   .avcBitstreamType = format->mAvcBitstreamType,
                                   .avcBitrateClass = format->mAvcBitrateClass,
                                   .width = static_cast<int32_t>(format->mWidth),
                                   .height = static_cast<int32_t>(format->mHeight)};
    size = sizeof(info);
    return MakeBuffer(GetBytes(info), {}, alignof(uint64_t), frame);
}

int32_t ParentMediaContainer::MakeStreamInfoFrame(QPixHandle& frame, uint64_t& size) const {
    StreamInfo info;
    if (const auto essence = mEssenceDescriptor.Get()) {
        info.mPixelFormat = FindStreamFormat(*essence);
        info.mBitrate = static_cast<int32_t>(essence->mBitRate);
        info.mOrigin = static_cast<int32_t>(essence->mTrackOrigin);
    }
    if (!AddStorageFrames(mSegments, info)) {
        info.mStorageFrames.clear();
        info.mEstimatedStreamSize = 0;
    }
    const std::u16string text = StreamInfoToJSONText(info);
    // Two bytes for each UTF-16 unit. The header states the size of the text alone, whereas the
    // size returned covers the header too.
    const std::string_view bytes(reinterpret_cast<const char*>(text.data()), 2 * text.size());
    const host::DataFrameHeader header{.size = bytes.size()};
    size = sizeof(header) + bytes.size();
    return MakeBuffer(GetBytes(header), bytes, 1, frame);
}

} // namespace Zarquin
