/*
 * Copies pictures of two planes, plain memory and blocks of sound. Both SV_CopyBiPlanar functions
 * go through CopyBiPlanar and differ in the bytes of a sample alone. SV_InterleaveAudioData has
 * three ways: one run when the target has no gaps, a copy of fixed size from kInterleave, or a
 * loop for the remaining block sizes.
 */
#include "Sorvane/Sorvane.h"

#include <cstring>
#include <iterator>

namespace {

void CopyBiPlanar(const void* const* sourcePlanes, const int32_t* sourceStrides, void* const* planes,
                  const int32_t* strides, int32_t width, int32_t height, int32_t sampleBytes) {
    // Chroma has half the size both ways, rounded up, with two samples at each place: a picture of
    // 5 x 5 has 3 rows of 6 chroma samples.
    const int32_t chromaWidth = (width + 1) / 2 * 2, chromaHeight = (height + 1) / 2;
    for (int plane = 0; plane < 2; ++plane) {
        const size_t rowBytes = static_cast<size_t>(plane == 0 ? width : chromaWidth) * sampleBytes;
        const auto* source = static_cast<const uint8_t*>(sourcePlanes[plane]);
        auto* target = static_cast<uint8_t*>(planes[plane]);
        for (int32_t row = plane == 0 ? height : chromaHeight; row > 0; --row) {
            std::memcpy(target, source, rowBytes);
            source += sourceStrides[plane];
            target += strides[plane];
        }
    }
}

using Interleave = void (*)(const uint8_t* source, uint8_t* target, size_t stride, size_t count);

/** A copy of known size is one instruction, and sound comes in a few sizes only. */
template <size_t kBytes>
void InterleaveBlocks(const uint8_t* source, uint8_t* target, size_t stride, size_t count) {
    for (; count > 0; --count, source += kBytes, target += stride) std::memcpy(target, source, kBytes);
}

// Indexed by the bytes of a block; sizes with nullptr, and those past the end, take the loop in
// SV_InterleaveAudioData.
constexpr Interleave kInterleave[] = {nullptr,
                                      InterleaveBlocks<1>,
                                      InterleaveBlocks<2>,
                                      InterleaveBlocks<3>,
                                      InterleaveBlocks<4>,
                                      nullptr,
                                      InterleaveBlocks<6>,
                                      nullptr,
                                      InterleaveBlocks<8>};

} // namespace

void SV_CopyBiPlanar_8u(const void* const* sourcePlanes, const int32_t* sourceStrides, void* const* planes,
                        const int32_t* strides, int32_t width, int32_t height) {
    CopyBiPlanar(sourcePlanes, sourceStrides, planes, strides, width, height, 1);
}

void SV_CopyBiPlanar_10u(const void* const* sourcePlanes, const int32_t* sourceStrides, void* const* planes,
                         const int32_t* strides, int32_t width, int32_t height) {
    CopyBiPlanar(sourcePlanes, sourceStrides, planes, strides, width, height, 2);
}

void SV_CopyMemory(void* destination, const void* source, size_t bytes) {
    // memcpy must not get null pointers even for 0 bytes, hence the test.
    if (bytes > 0) std::memcpy(destination, source, bytes);
}

// The source blocks follow each other without gaps. Blocks of 2 bytes with a stride of 4 go to
// bytes 0, 4, 8 and so on, and the bytes between them stay untouched, so that other channels can
// be written there.
void SV_InterleaveAudioData(const void* source, void* destination, size_t blockBytes, size_t destinationStride,
                            size_t count) {
    const auto* from = static_cast<const uint8_t*>(source);
    auto* to = static_cast<uint8_t*>(destination);
    if (blockBytes == destinationStride) return SV_CopyMemory(to, from, count * blockBytes);
    if (blockBytes < std::size(kInterleave) && kInterleave[blockBytes]) {
        return kInterleave[blockBytes](from, to, destinationStride, count);
    }
    for (; count > 0; --count, from += blockBytes, to += destinationStride) SV_CopyMemory(to, from, blockBytes);
}
