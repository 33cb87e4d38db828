#pragma once

#include "HSX/File.h"

#include <cstdint>
#include <string>
#include <vector>

namespace host {
struct CopyRecord;
struct FileCopyRequest;
} // namespace host

/** Clips that lie on no card: a file with its sound files, or the pieces of a split recording with the camera's lists
 * of them. */
namespace Zarquin {

class ParentMediaContainer;

/// All that CopyPlainClip copies. Empty for a clip that is not open.
std::vector<std::u16string> GetPlainClipFiles(const ParentMediaContainer& container);
/** Where a copy must go. The pieces of a split recording keep their names, by which the camera's list knows them, and a
 *  clip index lists what lies in a folder of a certain name. */
std::u16string GetPlainCopyDestinationPath(const host::FileCopyRequest& request, const ParentMediaContainer& container);
/** Copies the clip into the destination's folder. Of the files that are there only the destination itself is replaced.
 *  The arguments and answers are those of `CopyP2Clip`. */
int32_t CopyPlainClip(host::CopyRecord& request, const ParentMediaContainer& container, int64_t& currentDuration,
                      int64_t& completedDuration, HSX::File::ProgressCallback progress);

} // namespace Zarquin
