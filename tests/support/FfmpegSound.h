#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace test_support {

/// The sound of a file as ffmpeg decodes it, its streams side by side.
struct DecodedSound {
    uint32_t channels = 0;
    std::vector<int32_t> samples; ///< interleaved, each in the upper bits
};

/// Empty for a file without sound. Throws when ffmpeg cannot read the file.
DecodedSound DecodeSoundWithFfmpeg(const std::string& path);

} // namespace test_support
