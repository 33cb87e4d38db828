#pragma once

#include "HSX/File.h"

#include <cstdint>
#include <string>
#include <vector>

namespace host {
struct CopyRecord;
}

namespace Zarquin {

class ParentMediaContainer;

/** Copies the clip with all its files into the card tree at the request's destination (`MakeP2VideoPath`), and makes
 *  the copied clips of a split recording name each other. A clip that keeps its name keeps those of all its files.
 *
 *  `progress` is called with the request while a media file is copied, and may stop the copy. `currentDuration` and
 *  `completedDuration` tell it, in edit units, how long that piece is and how much was copied before. Answers
 *  `host::kNoError`; `kCannotOpenFile` for a clip without video file or metadata; `kCopyFailed` when a target exists,
 *  which ends the copy, or when any file could not be copied; `kCopyStopped` when the host stopped the copy. */
int32_t CopyP2Clip(host::CopyRecord& request, const ParentMediaContainer& container, int64_t& currentDuration,
                   int64_t& completedDuration, HSX::File::ProgressCallback progress);

/** Appends the paths of all files of the clip; the sidecar and the icon are named whether they exist or not. Answers
 *  `host::kNoError`, or `kCannotOpenFile` for a clip without video file, metadata, picture and sound. */
int32_t GetP2ClipFileList(const ParentMediaContainer& container, std::vector<std::u16string>& files);

} // namespace Zarquin
