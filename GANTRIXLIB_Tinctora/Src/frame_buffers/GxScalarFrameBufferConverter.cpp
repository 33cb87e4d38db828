/*
 * Converts little-endian 16-bit intensity to 8-bit intensity and refuses every other pair of
 * formats. bConvert asks bCanConvert first, so bGxShuffleRows only sees rows of that pair, and its
 * result is the result of the conversion.
 */
#include "frame_buffers/ConverterRows.h"
#include "frame_buffers/GxFrameBufferConverter.h"

using namespace GxFormat;

namespace Tinctora {

bool CGxScalarFrameBufferConverter::bCanConvert(const SGxFrameBufferFormat& source,
                                                const SGxFrameBufferFormat& target) const {
    return source.nType == kIntensity && target.nType == kIntensity && source.nPrecision == k16Bit &&
           !source.bBigEndian && target.nPrecision == k8Bit;
}

bool CGxScalarFrameBufferConverter::bConvert(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) const {
    return bCanConvert(source.GetFormat(), target.GetFormat()) && bGxShuffleRows(source, target);
}

} // namespace Tinctora
