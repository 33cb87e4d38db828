/*
 * Finds compressed DV frames in one fixed table, by name or by attribute word. An entry's place in
 * the table goes into its attribute word, so reordering the entries changes those words.
 */
#include "zelmediatypes/DVFormats.h"

#include "zelmediatypes/PixelFormat.h"

#include <algorithm>
#include <iterator>

namespace zelmediatypes {
namespace {

constexpr DVFormat kFormats[] = {
    {"dvn2", 720, 480, 120000},   {"dvp2", 720, 576, 144000},   {"dvn5", 720, 480, 240000}, {"dvp5", 720, 576, 288000},
    {"dvn1", 1280, 1080, 480000}, {"dvp1", 1440, 1080, 576000}, {"dvn7", 960, 720, 240000}, {"dvp7", 960, 720, 288000},
};

template <class Condition>
const DVFormat* Find(Condition condition) {
    const DVFormat* found = std::find_if(std::begin(kFormats), std::end(kFormats), condition);
    return found == std::end(kFormats) ? nullptr : found;
}

} // namespace

const DVFormat* FindDVFormat(uint32_t name) {
    return Find([&](const DVFormat& format) { return MakePixelFormatName(format.name) == name; });
}

const DVFormat* FindDVFormatByProperties(uint32_t attributes) {
    return Find([&](const DVFormat& format) { return GetProperties(format) == attributes; });
}

// The argument must be an entry of kFormats itself, because its number is its distance from the
// start of the table plus 1. For dvp2 that is 2, and its 576 lines add kRec601. Numbers up to 15
// fit the planes field and leave the class at 0.
uint32_t GetProperties(const DVFormat& format) {
    const uint32_t number = static_cast<uint32_t>(&format - kFormats) + 1;
    const uint32_t matrix = format.height < 720 ? PixelAttribute::kRec601 : 0;
    return PixelAttribute::kYCbCr | PixelAttribute::kVideoRange | matrix | number << PixelAttribute::kPlanesShift;
}

} // namespace zelmediatypes
