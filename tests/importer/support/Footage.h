#pragma once

#include "importer/support/HostedClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/FfmpegPictures.h"

#include <cstdint>
#include <string>
#include <vector>

namespace test_support {

/** The pictures of a test clip, to be wrapped anew in any shape, and what ffmpeg shows of them. */
struct Footage {
    /// At most so many pictures of a clip that `clips.txt` names.
    Footage(const std::string& clip, size_t most);

    std::vector<mxf_testing::AccessUnit> Cut(size_t first, size_t count) const;
    /// The picture is the one that ffmpeg shows at that place, without so many rows at its top.
    void ExpectPicture(const host::QPixReference& picture, int64_t place, int hiddenRows = 0) const;
    /// Frame 0 and those behind it show the places from `first` on: played backwards, and then each one alone.
    void ExpectPictures(const HostedClip& clip, int64_t first, int hiddenRows = 0) const;

    DecodedClip decoded;
    std::vector<mxf_testing::AccessUnit> units; ///< in stored order
    mxf_testing::ClipOptions options;           ///< that describe them
};

/// A channel of 16 bits in which sample n of a recording is n, from one of them on.
mxf_testing::SoundTrack CountSamples(int64_t first, int64_t count);
/// All of the clip's first channel counts so.
void ExpectCountedSamples(const HostedClip& clip, int64_t first);

} // namespace test_support
