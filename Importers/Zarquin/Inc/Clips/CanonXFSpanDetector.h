#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

namespace Zarquin {

class ParentMediaContainer;

/** Finds the files over which a Canon XF camera split a recording. The camera lists them in a small file beside the
 *  media: "<first six characters>.CIF", or "INDEX.MIF" in a folder CLIPS001 or HEVC_001. Made for one look-up. */
class CanonXFSpanDetector {
public:
    /** Appends a segment for each listed file, up to the first that is missing, and the list itself to the container's.
     *  Appends no segment when there is no list, or it does not name the file. */
    void Detect(const std::u16string& path, ParentMediaContainer& container);

private:
    /// False when there is no such file: then the clip index may list the clip.
    bool DetectByClipInformation(const std::u16string& path, ParentMediaContainer& container);
    void DetectByClipIndex(const std::u16string& path, ParentMediaContainer& container);
    /// One record of the clip index. A damaged one lowers `mClipCount`, so that no later record is read.
    void AddStreamsFromShortRecord(std::span<const uint8_t> record, ParentMediaContainer& container, uint32_t index,
                                   const std::u16string& path);
    void AddStreamsFromLongRecord(std::span<const uint8_t> record, ParentMediaContainer& container, uint32_t index,
                                  const std::u16string& path);
    struct EntryLayout;
    void AddStreams(const EntryLayout& layout, std::span<const uint8_t> record, ParentMediaContainer& container,
                    uint32_t index, const std::u16string& path);

    uint32_t mClipCount = 0;
};

/** Adds the clip to the INDEX.MIF of earlier copies, which came from another card or from this one when it had fewer
 *  clips. `host::kTargetExists` when it cannot. */
int32_t AddToCanonXFIndex(const std::u16string& source, const std::u16string& target, const std::u16string& mediaPath);

} // namespace Zarquin
