#pragma once

#include "zelmediatypes/PixelFormat.h"

#include <cstddef>
#include <cstdint>

extern "C" {

/** The host's image renderer: converts, copies and fills pictures in memory.
 *
 *  It names a pixel format by a 32-bit code of its own, here `format`, that holds the attributes of the host's format:
 *  bit 0 Y'CbCr; 4-5 layout; 6-8 depth; 9 a picture; 11 video range; 12 float; 13 blue first; 14 alpha or luma first;
 *  15 BT.601; 16-17 alpha; 18 linear light; 19 interlaced chroma; 20 BT.2020; 24-31 planes. */
int32_t SV_ZELPixelFormatToSVPixelFormat(zelmediatypes::PixelFormat format);

/** Bytes from one row to the next in the host's own frames, of the first plane; 0 for formats that are no picture.
 *  Interleaved and packed formats have no padding, except v210, v211 and v21f (multiples of 128); planes have rows of a
 *  multiple of 32. */
int32_t SV_GetRowBytes(int32_t format, int32_t width);

/** Where the planes of a picture begin and how long their rows are: three (Y, Cb, Cr) or two (Y, CbCr), one behind the
 *  other, in the layout that width and height alone decide. */
void SV_GetPlanarBuffers(void* pixels, int32_t format, int32_t width, int32_t height, void** planes, int32_t* strides);
void SV_GetBiPlanarBuffers(void* pixels, int32_t format, int32_t width, int32_t height, void** planes,
                           int32_t* strides);

/** Copies luma and interleaved chroma of a 4:2:0 picture in 8 bits or in 16-bit words. */
void SV_CopyBiPlanar_8u(const void* const* sourcePlanes, const int32_t* sourceStrides, void* const* planes,
                        const int32_t* strides, int32_t width, int32_t height);
void SV_CopyBiPlanar_10u(const void* const* sourcePlanes, const int32_t* sourceStrides, void* const* planes,
                         const int32_t* strides, int32_t width, int32_t height);

void SV_CopyMemory(void* destination, const void* source, size_t bytes);

/** Memory for the length of one operation, aligned to 64 bytes; null when there is none. Both `handle` and `ticket`
 *  are zero before the call. When `handle->block` is not null afterwards, it goes back together with the ticket. */
struct SvTransientBlock {
    void* block;
    uint64_t bytes;
};
void* SV_AllocateTransientMemoryBlock(size_t bytes, SvTransientBlock* handle, uint64_t* ticket);
void SV_FreeTransientMemoryBlock(void* block, uint64_t ticket);

/** Fills a picture of any format with the colour 0xAARRGGBB at `color`. The last argument, 12, changes nothing. */
void SV_FillWithColor(void* pixels, int32_t rowBytes, int32_t width, int32_t height, int32_t format,
                      const uint32_t* color, int32_t);

/** Converts a picture into another format at the same size: range, matrix, depth, chroma and alpha. The source may also
 *  be a DV frame, whose row bytes do not count. The last argument, 4, changes nothing. 0, or 2 when it does not know
 * one of the formats; then the destination is untouched. Source and destination may not overlap. */
int32_t SV_Convert(const void* source, int32_t sourceRowBytes, int32_t sourceFormat, void* destination,
                   int32_t destinationRowBytes, int32_t destinationFormat, int32_t width, int32_t height, int32_t);

/** Copies `count` blocks that lie one behind the other to places `destinationStride` bytes apart: one channel (or a
 *  few) into a frame of more. */
void SV_InterleaveAudioData(const void* source, void* destination, size_t blockBytes, size_t destinationStride,
                            size_t count);

/** ITU-T G.711 A-law to 16-bit samples. */
void SV_DecodeALawTo16Bit(const void* source, size_t count, int16_t* destination);

} // extern "C"
