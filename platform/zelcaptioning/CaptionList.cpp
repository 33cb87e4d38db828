/*
 * Writes captions as JSON and numbers their anchors. ToJSON takes the anchor IDs as they stand, so
 * UpdateAnchorIDs has to run first where numbered cues are wanted.
 */
#include "zelcaptioning/Captioning.h"

#include "zelcore/Json.h"

namespace zelcaptioning {
namespace {

double GetSeconds(const zelmediatypes::TickTime& time) {
    // The cast comes before the division to keep fractions of a second.
    return static_cast<double>(time.ticks) / zelmediatypes::kTicksPerSecond;
}

} // namespace

std::string CaptionList::ToJSON() const {
    using zelcore::serialization::Variant;
    Variant cues = Variant::array();
    for (const Cue& cue : mCues) {
        cues.push_back({{"start", GetSeconds(cue.mStart)},
                        {"end", GetSeconds(cue.mEnd)},
                        {"text", cue.mText},
                        {"anchor", cue.mAnchorID}});
    }
    return zelcore::serialization::GetJSONUTF8String({{"cues", std::move(cues)}}, false);
}

// Overwrites IDs that cues already have.
void UpdateAnchorIDs(StreamFormat, CaptionList& track) {
    int32_t next = 1;
    for (Cue& cue : track.GetCues()) cue.mAnchorID = next++;
}

} // namespace zelcaptioning
