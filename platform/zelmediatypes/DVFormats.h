#pragma once

#include <cstdint>

namespace zelmediatypes {

/** A compressed DV frame: its picture has one size, and so have its bytes. */
struct DVFormat {
    char name[5];
    int32_t width;
    int32_t height;
    uint32_t bytes;
};

/** Null for any other name. */
const DVFormat* FindDVFormat(uint32_t name);
/** The same by the attribute word, which no two DV formats share. */
const DVFormat* FindDVFormatByProperties(uint32_t attributes);
uint32_t GetProperties(const DVFormat& format);

} // namespace zelmediatypes
