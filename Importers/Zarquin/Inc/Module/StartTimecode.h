#pragma once

#include "mxf/Forward.h"

#include <cstdint>
#include <memory>
#include <string>

namespace Zarquin {

struct WideStringPair;

/** Finds the timecode of a file's first frame and the tape that it came from. The rate is that of the picture, or of
 * the sound of a file without one. False when the file names no start; a rate without a sound denominator changes
 *  nothing. `leadingFrames`: those at the start that cannot be shown. */
bool GetStartTimecode(WideStringPair& startTimecode,
                      const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata, uint32_t rateNumerator,
                      int32_t rateDenominator, int64_t leadingFrames = 0);
bool GetSourceTapeName(const std::shared_ptr<MSDK::Pro::Metadata::PartitionMetadata>& metadata, std::u16string& name);

/// Both empty when the file has no clip name of its own.
void GetMaterialPackageNameAndUID(const MSDK::Pro::Metadata::Structural::Preface* preface, std::u16string& name,
                                  std::u16string& uid);

} // namespace Zarquin
