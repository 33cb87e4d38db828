#pragma once

#include <cstdint>

namespace zelmediatypes {

struct Point {
    int32_t x = 0;
    int32_t y = 0;

    bool operator==(const Point&) const = default;
};

/** A part of a picture in pixels; `right` and `bottom` lie just outside it. */
struct Rect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    int32_t GetWidth() const { return right - left; }
    int32_t GetHeight() const { return bottom - top; }

    bool operator==(const Rect&) const = default;
};

} // namespace zelmediatypes
