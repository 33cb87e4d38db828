#pragma once

#include <cstdint>

struct QPix;
using QPixHandle = QPix**;

namespace Pakrill {

/// The colours in which a high-dynamic-range stream was recorded. Its numbers travel in DecoderStateParameters.
enum class HDRConversion : int32_t { none = -1, pq = 0, rec2020 = 1, hlg = 2 };

/// Brings a picture of any format to Rec. 709, in place. `none` leaves it as it is.
void ConvertFrameToRec709(QPixHandle picture, HDRConversion from);

} // namespace Pakrill
