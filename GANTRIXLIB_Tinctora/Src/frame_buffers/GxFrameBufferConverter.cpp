/*
 * Provides what converters have in common, conversion within a buffer's own memory and conversion
 * after a check, together with the process-wide list from which a converter is picked. The list is
 * searched from its head and the first converter that accepts the formats wins. In-place
 * conversion wraps the buffer's memory in the new format, converts into that view, and then makes
 * the buffer adopt the result.
 */
#include "frame_buffers/GxFrameBufferConverter.h"

#include "frame_buffers/ConverterRows.h"

namespace Tinctora {

bool CGxFrameBufferConverter::bCanConvertInPlace(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target,
                                                 uint32_t width) const {
    // A much smaller picture is worth new memory: it would keep all of the old.
    constexpr double kMostShrinking = 1.3;
    // bLineFits comes first because nGetLineSize cuts the target's size to 32 bits.
    if (!target.bLineFits(width) || source.bTopToBottom != target.bTopToBottom) return false;
    const uint32_t before = source.nGetLineSize(width), after = target.nGetLineSize(width);
    // Lines may not grow, as the result must fit the old memory. A line of 4000 bytes may shrink
    // to 3076 (4000 / 1.3) but not to 3000.
    return after <= before && after >= uint32_t(before / kMostShrinking) && bCanConvert(source, target);
}

bool CGxFrameBufferConverter::bConvertIfSupported(const CGxComplexFrameBuffer& source,
                                                  CGxComplexFrameBuffer& target) const {
    return bCanConvert(source.GetFormat(), target.GetFormat()) && bConvert(source, target);
}

bool CGxFrameBufferConverter::bConvertInPlace(CGxComplexFrameBuffer& buffer, const SGxFrameBufferFormat& format) const {
    if (!bCanConvertInPlace(buffer.GetFormat(), format, buffer.nGetWidth()) || !buffer.bMayChangeInPlace(format))
        return false;
    // Pixels shared with other buffers are detached only if the conversion will change bytes; a
    // matching format leaves them shared.
    const bool writes = !SGxFrameBufferFormat::bFormatsMatch(buffer.GetFormat(), format);
    if (writes && !buffer.MakeUnique()) return false;

    CGxComplexFrameBuffer converted(buffer, format, CGxInPlace{});
    CGxComplexFrameBuffer view = GxViewOf(converted);
    // Until the conversion has succeeded, the buffer keeps its old format; only SharePixelsOf
    // below switches it.
    if (view.nGetHeight() != buffer.nGetHeight() || !bConvert(buffer, view)) return false;
    buffer.SharePixelsOf(converted);
    return true;
}

CGxChannelConverterList::CGxChannelConverterList() {
    // The order is the priority, since both searches return the first match. The fallback
    // converter stands last so that the others are asked before it.
    AddTail(new CGxDefaultChannelConverter);
    AddTail(new CGxScalarFrameBufferConverter);
    AddTail(new CGxFallbackFrameBufferConverter);
}

const CGxChannelConverterList& CGxChannelConverterList::Get() {
    static const auto& list = *new CGxChannelConverterList; // threads may render while the process ends
    return list;
}

const CGxFrameBufferConverter* CGxChannelConverterList::poFind(const SGxFrameBufferFormat& source,
                                                               const SGxFrameBufferFormat& target) const {
    for (const CGxFrameBufferConverter* converter : *this)
        if (converter->bCanConvert(source, target)) return converter;
    // Null means that no converter takes this pair, and callers must check for it.
    return nullptr;
}

const CGxFrameBufferConverter* CGxChannelConverterList::poFindInPlace(const SGxFrameBufferFormat& source,
                                                                      const SGxFrameBufferFormat& target,
                                                                      uint32_t width) const {
    for (const CGxFrameBufferConverter* converter : *this)
        if (converter->bCanConvertInPlace(source, target, width)) return converter;
    return nullptr;
}

} // namespace Tinctora
