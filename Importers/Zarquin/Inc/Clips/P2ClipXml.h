#pragma once

#include <cstdint>
#include <string>

namespace Zarquin {

/// How a P2 clip belongs to a recording that the camera split. Texts are empty and numbers 0 where the clip is silent.
struct P2ClipRecord {
    std::u16string mGlobalClipID;
    std::u16string mNextGlobalClipID; ///< empty for the last clip
    std::u16string mTopGlobalClipID;  ///< of the first clip
    std::u16string mTopClipName;
    std::u16string mNextClipName;
    uint32_t mOffsetInShot = 0; ///< frames
    uint32_t mDuration = 0;     ///< frames
};

P2ClipRecord ReadP2ClipXml(const std::u16string& clipXmlPath);
/** The record of the clip that a media file belongs to. It is read from the clip's XML file and remembered while the
 *  media file does not change. Any thread may call. */
P2ClipRecord GetP2ClipRecord(const std::u16string& mediaPath);
/// The media file whose clip had this identifier when it was last read; empty when there is none. It may be gone since.
std::u16string FindP2ClipPath(const std::u16string& globalClipID);

/** The clip's metadata as lines for the user; empty without a clip XML. `clipName` becomes the name that the user gave
 *  the clip, or else the clip's own. */
std::u16string GetP2MetadataDetails(const std::u16string& mediaPath, std::u16string& clipName);

} // namespace Zarquin
