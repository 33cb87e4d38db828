#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace test_support {

inline constexpr const char* kDejaVuSansPath = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";

/// The bytes of DejaVu Sans.
const std::string& DejaVuSans();
/// A copy from `malloc`, as a font takes it over.
void* MallocCopy(std::string_view bytes);

/// Coverage of 0 to 255, the lowest row first, from (left, bottom) on.
struct Coverage {
    int left = 0, bottom = 0, width = 0, height = 0;
    std::vector<uint8_t> pixels;

    /// 0 outside.
    int At(int x, int y) const {
        x -= left, y -= bottom;
        return x >= 0 && x < width && y >= 0 && y < height ? pixels[size_t(y) * width + x] : 0;
    }
};

/// DejaVu Sans drawn by FreeType alone: unhinted, with a fractional pen and the kerning table.
class PlainFreeType {
public:
    PlainFreeType();
    ~PlainFreeType();

    Coverage Render(std::string_view ascii, double size);

private:
    struct Face;
    const std::unique_ptr<Face> mFace;
};

} // namespace test_support
