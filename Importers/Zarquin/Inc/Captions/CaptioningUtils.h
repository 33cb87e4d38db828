#pragma once

#include "host/HostRecords.h"
#include "zelcaptioning/Captioning.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

/** Between the captions of a clip and the host's captioning. */
namespace CaptioningUtils {

/** Answers the host's request for caption data: with `text` when the host asks for the format that it is in, else with
 *  nothing. Without a buffer only the size is told. Always 0. */
int32_t GetCaptionData(host::CaptionDataRecord& record, const std::string& text);

/// Caption bytes by the kind of stream that they belong to, in order of time.
using ChunkMap = std::map<zelcaptioning::StreamFormat, std::vector<std::shared_ptr<zelcaptioning::DataChunk>>>;

/// Size of the picture, for texts that place captions on it.
struct PictureSize {
    int32_t width;
    int32_t height;
};

/** Converts the best of the streams given, CEA-708 before 608 before the TTML text, to one JSON text for each track
 *  that has captions. All three kinds of stream must have an entry in `chunks`. Throws what the conversion throws, but
 *  for CEA-708, which then gives no track. */
std::vector<std::string> ConvertRawCaptionData(const PictureSize& size, const ChunkMap& chunks,
                                               const std::string& ttml);

/// What names the source of captions to its callbacks.
struct RawCaptionSourceState {
    uint64_t values[3];
};

/// Where captions come from. `open` and `read` answer 0 for success and `host::kNoMoreCaptions` at the end.
struct RawCaptionSource {
    std::function<uint32_t(RawCaptionSourceState&)> open;
    std::function<uint32_t(host::CaptionPacketRecord&)> read;
    std::function<void(const RawCaptionSourceState&, bool isComplete)> finish;
};

/// Reads all packets of a source and converts them as above. `settings` begin the state of the source.
std::vector<std::string> CollectRawCaptionData(const PictureSize& size, const uint64_t (&settings)[2],
                                               const RawCaptionSource& source);

} // namespace CaptioningUtils
