#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "zelmediatypes/Time.h"

namespace zelcaptioning {

enum class StreamFormat : uint32_t {
    kByteStream = 42, ///< carried, but never converted
    kCEA608 = 608,
    kCEA708 = 708,
};

/// The caption bytes of one frame.
struct DataChunk {
    DataChunk(const zelmediatypes::TickTime& time, std::vector<uint8_t> bytes)
        : mTime(time), mBytes(std::move(bytes)) {}

    zelmediatypes::TickTime mTime;
    std::vector<uint8_t> mBytes;
};

/// One caption on the screen.
struct Cue {
    zelmediatypes::TickTime mStart;
    zelmediatypes::TickTime mEnd;
    std::string mText; ///< UTF-8, lines separated by '\n'
    int32_t mAnchorID = 0;
};

/// The captions of one track, in order of their start.
class CaptionList {
public:
    explicit CaptionList(std::vector<Cue> cues = {}) : mCues(std::move(cues)) {}

    bool IsEmpty() const { return mCues.empty(); }
    /// {"cues": [{"start": seconds, "end": seconds, "text": ..., "anchor": ...}, ...]}
    std::string ToJSON() const;

    std::vector<Cue>& GetCues() { return mCues; }
    const std::vector<Cue>& GetCues() const { return mCues; }

private:
    std::vector<Cue> mCues;
};

/// The tracks of one clip, at most one for each stream format.
class CaptionTrackList {
public:
    void GetCaptionTracks(std::map<StreamFormat, std::shared_ptr<CaptionList>>& tracks) const { tracks = mTracks; }
    void SetCaptionTrack(StreamFormat format, std::shared_ptr<CaptionList> track) {
        mTracks[format] = std::move(track);
    }

private:
    std::map<StreamFormat, std::shared_ptr<CaptionList>> mTracks;
};

/// Captions as a video stream carries them.
class EncodedStream {
public:
    void SetData(StreamFormat format, std::vector<std::shared_ptr<DataChunk>> chunks);

    /** Decodes the captions of CEA-608, which streams of both CEA formats carry; those that only CEA-708 has are left
     *  out. A byte stream gives no track. Throws std::runtime_error without a decoder. */
    std::shared_ptr<CaptionTrackList> ConvertToCaptioningDataModel() const;

private:
    StreamFormat mFormat = StreamFormat::kByteStream;
    std::vector<std::shared_ptr<DataChunk>> mChunks;
};

/// Numbers the anchors of a track from 1, in order.
void UpdateAnchorIDs(StreamFormat format, CaptionList& track);

/** Reads TTML text into `tracks`, as a CEA-608 track. The other arguments have no effect.
 *  Throws std::runtime_error when the text is no TTML, or declares a document type. */
void SerializeInFromString(const std::string& text, CaptionTrackList& tracks, const zelmediatypes::TimeDisplay& display,
                           int32_t width, int32_t height);

} // namespace zelcaptioning
