#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace host {
struct FileCopyRequest;
}
namespace zelcore::threads {
class RecursiveMutex;
}

/** Paths on a P2 card. The files of one clip lie in sub-folders of ROOT/CONTENTS:
 *
 *      VIDEO/name.MXF   the picture
 *      AUDIO/nameNN.MXF one file for each channel, NN from 00
 *      CLIP/name.XML    the clip's description, and its sidecar name.XMP
 *      ICON/name.BMP
 *      PROXY, VOICE
 *
 *  Names are compared exactly, letter case included. A missing file or folder gives "no" or an empty answer, never an
 *  exception. Any thread may call. */
namespace Zarquin {

/// Files of sound channels that a clip can have.
constexpr uint32_t kMaximumP2Channels = 16;

/** How the place of a clip's file is found from its media file. */
enum class P2Place {
    sameFolder, ///< beside the media file
    existing,   ///< beside the media file when it is there, else in its folder of the card
    newCard,    ///< in its folder of the card, which is created; beside a media file that lies on no card
};

/// The path up to CONTENTS and the separator behind it; empty when the path does not lead through such a folder.
std::u16string GetP2ContentsFolder(const std::u16string& path);
/// Name of the folder that holds CONTENTS, with a separator behind it; empty when there is none.
std::u16string GetP2CardFolderName(const std::u16string& path);
/// The same place on another card.
std::u16string RebaseP2Path(const std::u16string& path, const std::u16string& cardRoot);

/// `extension` is "XML" or "XMP".
std::u16string MakeP2ClipFilePath(const std::u16string& mediaPath, P2Place place, const std::u16string& extension);
std::u16string MakeP2IconPath(const std::u16string& mediaPath, P2Place place);
std::u16string MakeP2AudioPath(const std::u16string& mediaPath, uint32_t channel, P2Place place);
/** The media path under which the clip's files are found when all that is known is the file of one of its channels,
 *  whose name ends in the channel's number. There need not be such a file. */
std::u16string GetP2ClipMediaPath(const std::u16string& channelPath);
/** Where the copied picture goes: into the tree of a card of the same name below the requested folder. A new name is
 * made one that is free. The file of a sound channel goes to the others, and its new name gets its number. */
std::u16string MakeP2VideoPath(const host::FileCopyRequest& request);
/// True when all sub-folders of the path's CONTENTS folder exist afterwards.
bool CreateP2CardFolders(const std::u16string& path);

bool IsP2ContentsFolder(const std::u16string& folder);
bool IsP2CardRoot(const std::u16string& folder);
bool IsP2CardPath(const std::u16string& path);
/// Whether the path lies on a mounted file system other than its parent folder's.
bool IsVolumeMounted(const std::u16string& path);

/// Appends the folders beside the clip's card, on which the rest of its recording may lie. Its own card is among them.
void GetP2CardRoots(const std::u16string& mediaPath, std::vector<std::u16string>& roots);

/// Guards what is remembered of cards and clips, for the whole process.
zelcore::threads::RecursiveMutex& P2CacheMutex();

} // namespace Zarquin
