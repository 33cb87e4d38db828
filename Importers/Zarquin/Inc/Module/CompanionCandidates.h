#pragma once

#include <string>
#include <vector>

/** The files among which the sound of an OP-Atom clip is looked for. Names only tell where to look first: users rename
 *  files, and folders hold many clips. What belongs to a clip is told by the packages. */
namespace Zarquin {

/// "0001AB00.MXF", "0001AB01.MXF" and so on for "0001AB.MXF", in the card's folder for sound.
std::vector<std::u16string> ListNumberedSoundFiles(const std::u16string& videoPath);
/// All that may hold sound of the clip, the opened file too; first those that are named most like it.
std::vector<std::u16string> ListSoundCandidates(const std::u16string& videoPath, bool isOnP2Card);
/// A text that differs after a file came, went, got another name or was written to.
std::u16string GetStateOfFiles(std::vector<std::u16string> files);

/** False when the header of a file names other packages than these. It is read once, as long as the file stays what it
 *  is, because a folder may hold thousands that are all asked for each clip. */
bool MayHoldPackage(const std::u16string& path, const std::vector<std::u16string>& packages);

} // namespace Zarquin
