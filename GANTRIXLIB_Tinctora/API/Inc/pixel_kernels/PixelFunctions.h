#pragma once

#include <cstdint>

/// Limits to 0 to 1; not-a-number becomes 0.
inline float fGxClampToUnit(float value) { return value > 0 ? (value < 1 ? value : 1) : 0; }

/// Of a colour that is first limited to 0 to 1. The hue is in degrees, below 360; a grey has hue and saturation 0.
void RGBToHSL(const float rgb[3], float* hue, float* lightness, float* saturation);
/// The way back. The hue may be any angle.
void HSLToRGB(float rgb[3], float hue, float lightness, float saturation);
/// One component of that: `q` within 60 degrees of a hue of 120, `p` from 240 to 360, and ramps between.
float HueToRGB(float p, float q, float hue);

/// Takes as much colour out of a pixel as a composite signal cannot carry. True, and nothing changes, when it was
/// legal.
bool bGxLimitToLegalGamut(float rgba[4]);

/// Copy `count` pixels of three or four bytes, exchanging the first and third byte when the two orders differ. Target
/// and source are the same run, or do not overlap; they may lie at any address.
void GxConvertChannelOrder24(void* target, uint32_t targetOrder, const void* source, uint32_t sourceOrder,
                             uint32_t count);
void GxConvertChannelOrder32(void* target, uint32_t targetOrder, const void* source, uint32_t sourceOrder,
                             uint32_t count);
/// The same for pixels of `components` floats. Between two runs, an exchange takes any number but 4 for 3.
void GxConvertChannelOrderFloat(float* target, uint32_t targetOrder, const float* source, uint32_t sourceOrder,
                                uint32_t count, uint32_t components);

/// Of one of the host's pixel formats (`zelmediatypes::PixelFormat`); 0 for planes and for what is no picture.
int32_t nGxBytesPerPixel(uint64_t descriptor);
