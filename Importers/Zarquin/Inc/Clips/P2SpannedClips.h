#pragma once

#include "mxf/Forward.h"

#include <memory>
#include <string>
#include <vector>

/** Recordings that a P2 camera split over several clips, and perhaps cards. Each clip names the first one of the
 *  recording and the one behind it by their identifiers. */
namespace Zarquin {

class MediaSegment;
class ParentMediaContainer;

bool IsP2File(const MSDK::Pro::Metadata::Structural::Preface& preface);
/** Appends a segment for each clip of the recording that the file belongs to. Appends none when the file names no first
 *  clip, or that one's recording does not lead to the file. */
void AddP2SpannedSegments(const std::u16string& path, ParentMediaContainer& container);

/** Reads the clip's XML file: `topClipPath` becomes the media file of the recording's first clip, `globalClipID` the
 *  identifier of the clip itself. Both stay as they are when the file does not tell. */
void GetP2TopClip(const std::u16string& clipXmlPath, const std::u16string& mediaPath,
                  const std::vector<std::u16string>& cardRoots, std::u16string& topClipPath,
                  std::u16string& globalClipID);
/** The media file of the clip with this identifier: in the folder of `mediaPath` or at the same place on another card,
 *  under `clipName` or, when that is empty, under any name. Empty when there is none. */
std::u16string FindP2ClipByGlobalClipID(const std::u16string& mediaPath, const std::u16string& clipName,
                                        const std::u16string& globalClipID,
                                        const std::vector<std::u16string>& cardRoots);
/** Walks the recording from its first clip. False, with both lists empty, when the walk does not meet the clip
 *  `globalClipID`. */
bool BuildP2SpannedSegments(const std::u16string& topClipPath, const std::u16string& globalClipID,
                            std::vector<std::shared_ptr<MediaSegment>>& segments,
                            std::vector<std::u16string>& cardRoots);

} // namespace Zarquin
