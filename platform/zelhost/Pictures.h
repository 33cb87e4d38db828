#pragma once

#include "host/QPix.h"

#include <cstdint>
#include <string>
#include <vector>

/// A picture as rows of blue, green, red and alpha in 8 bits, without padding.
struct PlainPicture {
    int32_t width, height;
    std::vector<uint8_t> bgra;
};

PlainPicture ToPlainPicture(QPixHandle picture);
PlainPicture MakeBlackPicture(uint32_t width, uint32_t height);

void WritePNG(const PlainPicture& picture, const std::string& path);
