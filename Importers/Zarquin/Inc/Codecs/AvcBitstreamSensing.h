#pragma once

#include <cstdint>
#include <string>

namespace Zarquin {

/// What one H.264 access unit tells of the camera that wrote it, and of its pictures.
struct AvcBitstreamInfo {
    uint64_t type = 0;         ///< `EssenceDescriptor::AvcBitstreamType`
    uint32_t bitrateClass = 0; ///< megabits a second by which the format is named; 0 for none
    uint32_t width = 0;
    uint32_t height = 0;
    bool interlaced = false;
    uint32_t bitDepth = 0; ///< 0 when luma and chroma differ
    uint32_t frameRateNumerator = 0;
    uint32_t frameRateDenominator = 1;
    bool videoFullRange = false;
    uint32_t matrix = 2; ///< a code of ITU-T H.273; this one: unspecified
};

/** Tells the camera family by the number of slices, or with `byBitRate` by the stream's buffer model. Answers the type.
 *  `info` may be null; it is not touched when the data is too short to hold a picture. */
uint64_t SenseAvcBitstream(const uint8_t* data, int32_t size, bool byBitRate, AvcBitstreamInfo* info);

/// The lines of the analysis text that name family and class. `type` and `info` as above.
std::u16string DescribeAvcBitstream(uint64_t& type, const uint8_t* data, int32_t size, bool byBitRate,
                                    AvcBitstreamInfo* info);

} // namespace Zarquin
