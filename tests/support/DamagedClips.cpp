/*
 * Writes a copy of a clip in which part of one frame is zeros. The frame is found by its own
 * bytes, so no index is needed, and the first match is the one that is damaged. The file keeps its
 * length.
 */
#include "support/DamagedClips.h"

#include <filesystem>
#include <fstream>
#include <stdexcept>

namespace test_support {

void CopyWithDamage(const std::string& source, const std::string& copy, std::span<const uint8_t> frame, Damage damage) {
    std::string bytes(std::filesystem::file_size(source), '\0');
    std::ifstream(source, std::ios::binary).read(bytes.data(), std::ssize(bytes));
    const size_t size = frame.size(), start = bytes.find(reinterpret_cast<const char*>(frame.data()), 0, size);
    if (start == bytes.npos) throw std::runtime_error("no such frame in " + source);

    constexpr size_t kKeyAndLength = 20;
    // In the order of Damage. For 1000 bytes at 5000, lostMiddle clears 5500 to 5749 and lostKey
    // 4980 to 4999.
    const std::pair<size_t, size_t> places[] = {{start + size / 2, size / 4},
                                                {start + size / 2, size - size / 2},
                                                {start, size},
                                                {start - kKeyAndLength, kKeyAndLength}};
    const auto [first, count] = places[static_cast<int>(damage)];
    std::ofstream(copy, std::ios::binary) << bytes.replace(first, count, count, '\0');
}

} // namespace test_support
