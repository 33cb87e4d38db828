/*
 * Describes a conversion between pixel layouts as a table that names a source byte, or a fill
 * byte, for each target byte of one step. The constructor works out the table, and Apply hands it
 * to the dispatched kernel.
 */
#include "pixel_kernels/PixelShuffle.h"

#include <algorithm>

SGxPixelShuffle::SGxPixelShuffle(Layout to, Layout from, bool bExchange, uint32_t nFill)
    : nToBytes(to.nChannels * to.nComponentBytes),
      nFromBytes(from.nChannels * from.nComponentBytes),
      nStepPixels(kGxUnitBytes / std::max(nToBytes, nFromBytes)) {
    const uint32_t nDroppedBytes = from.nComponentBytes - to.nComponentBytes;
    for (uint32_t at = 0; at < nStepPixels * nToBytes; ++at) {
        const uint32_t nPixel = at / nToBytes, nByte = at % to.nComponentBytes;
        uint32_t nChannel = at % nToBytes / to.nComponentBytes;
        // Exchanges channels 0 and 2, while 1 and 3 stay.
        if (bExchange && nChannel % 2 == 0) nChannel = 2 - nChannel;

        if (nChannel < from.nChannels) {
            // From three to four one-byte channels with exchange, target byte 4 is channel 0 of
            // pixel 1 and takes source byte 1 * 3 + 2 = 5. When components get narrower,
            // nDroppedBytes skips their leading bytes, the low ones in little-endian order.
            aPlaces[at] = uint8_t(nPixel * nFromBytes + nChannel * from.nComponentBytes + nDroppedBytes + nByte);
        } else {
            aPlaces[at] = kFilled;
            aFill[at] = uint8_t(nFill >> 8 * nByte);
        }
    }
}

void SGxPixelShuffle::Apply(void* pDst, const void* pSrc, size_t nPixels) const {
    constexpr GxDispatchEntry<GxShufflePixelsKernel> shuffle;
    shuffle(pDst, pSrc, nPixels, this);
}
