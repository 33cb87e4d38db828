/*
 * Converts colour pictures from one component precision to another, mostly by looking each stored
 * code up in a table. bConvert turns down pairs without a table, then tries two ways that need
 * none: a byte shuffle from 16 to 8 bits, and a cut of ten-bit words to bytes. What remains goes
 * in pieces through TableConversion, which first makes plain little-endian codes, then looks them
 * up while it puts the channels in order, and last packs or swaps the results for the target.
 */
#include "frame_buffers/ConverterKernels.h"
#include "frame_buffers/ConverterRows.h"
#include "frame_buffers/GxFrameBufferConverter.h"

#include <cstring>

using namespace GxFormat;

namespace Tinctora {
namespace {

bool IsTenBit(const SGxFrameBufferFormat& format) { return format.nGetBitsPerComponent() == 10; }

bool HasTable(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target) {
    const auto isColour = [](const SGxFrameBufferFormat& f) { return f.bIsKnown() && f.nGetChannelCount() > 1; };
    // Two ten-bit formats count as no change, even when their packing differs.
    const bool changes = source.nPrecision != target.nPrecision && !(IsTenBit(source) && IsTenBit(target));
    // The limit at kHalf keeps out 32-bit integers and floats, which have far too many codes for a
    // table.
    return isColour(source) && isColour(target) && changes && source.nPrecision <= kHalf &&
           target.nPrecision != k10Plus2Bit;
}

// Only little-endian sources qualify, and both strides must be whole numbers of units: two bytes
// in the source, four in the target.
bool TakesHighBytes(const CGxComplexFrameBuffer& source, const CGxComplexFrameBuffer& target) {
    const SGxFrameBufferFormat &from = source.GetFormat(), &to = target.GetFormat();
    return from.nPrecision == k16Bit && !from.bBigEndian && to.nPrecision == k8Bit && to.nGetChannelCount() == 4 &&
           source.nGetLineStride() % 2 == 0 && target.nGetLineStride() % 4 == 0;
}

// When both sides have four channels, the source's alpha has to survive, and that is left to the
// table.
bool TakesHighBitsOfWords(const SGxFrameBufferFormat& from, const SGxFrameBufferFormat& to) {
    const bool keepsAlpha = from.nGetChannelCount() == 4 && to.nGetChannelCount() == 4;
    return IsTenBit(from) && !from.bIsSampleStream() && !keepsAlpha && to.nPrecision == k8Bit;
}

bool TruncateWords(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) {
    const SGxFrameBufferFormat& format = source.GetFormat();
    const bool exchange = bGxExchangesChannels(format, target.GetFormat());
    const bool hasAlpha = target.GetFormat().nGetChannelCount() == 4;
    const SGxPixelShuffle dropAlpha({3, 1}, {4, 1}, false);
    return bGxForEachPiece(source, target, [&](uint8_t* to, const void* from, uint32_t pixels) {
        uint32_t swapped[kGxPiecePixels], opaque[kGxPiecePixels];
        // The swapped words go into a local buffer, since the source is const.
        if (format.bBigEndian) {
            GxSwapPixelBytes(format, swapped, from, pixels);
            from = swapped;
        }
        if (hasAlpha) return GxWordsToPixels(to, from, pixels, exchange);
        // A three-channel target has no room for four-byte pixels, so they are made in `opaque`
        // and then lose their fourth byte.
        GxWordsToPixels(opaque, from, pixels, exchange);
        dropAlpha.Apply(to, opaque, pixels);
    });
}

/// Sends pieces of pixels through a table.
class TableConversion {
public:
    // The source fixes the width of a code: one byte for 8 bits, otherwise two, since ten-bit
    // codes are unpacked to 16 bits. The table is only pointed to and must outlive this object.
    TableConversion(const SGxFrameBufferFormat& source, const SGxFrameBufferFormat& target, const void* table)
        : mSource(source),
          mTarget(target),
          mTable(table),
          mLookUp(source.nPrecision == k8Bit ? ChooseLookUp<uint8_t>(target) : ChooseLookUp<uint16_t>(target)) {}

    // Takes at most kGxPiecePixels pixels, the size of its stack buffers.
    void operator()(uint8_t* to, const uint8_t* from, uint32_t pixels) const {
        uint16_t codes[kGxPieceSamples + 2], results[kGxPieceSamples];
        const void* const plain = PlainCodes(codes, from, pixels);
        // Ten-bit fields do not start on byte boundaries, so the results are collected as 16-bit
        // numbers and packed afterwards.
        if (IsTenBit(mTarget)) {
            (this->*mLookUp)(results, plain, pixels);
            return GxPackTenBits(mTarget, to, results, pixels);
        }
        (this->*mLookUp)(to, plain, pixels);
        // The table's entries are in native order, so a big-endian target is swapped in place
        // after the lookup.
        if (mTarget.bBigEndian && mTarget.nPrecision != k8Bit) GxSwapPixelBytes(mTarget, to, to, pixels);
    }

private:
    using LookUpFunction = void (TableConversion::*)(void* to, const void* from, uint32_t pixels) const;

    template <class Code>
    static LookUpFunction ChooseLookUp(const SGxFrameBufferFormat& target) {
        switch (target.nGetBitsPerComponent()) {
        case 8:
            return &TableConversion::LookUp<Code, uint8_t>;
        case 10:
            // Ten-bit tables have 32-bit entries, which are narrowed to the 16 bits that the
            // packing takes.
            return &TableConversion::LookUp<Code, uint32_t, uint16_t>;
        case 16:
            return &TableConversion::LookUp<Code, uint16_t>;
        default:
            return &TableConversion::LookUp<Code, uint32_t>;
        }
    }

    /// A little-endian number for each component: the pixels themselves, or `room`.
    const void* PlainCodes(uint16_t* room, const uint8_t* from, uint32_t pixels) const {
        if (IsTenBit(mSource))
            GxUnpackTenBits(mSource, room, from, pixels);
        else if (mSource.bBigEndian && mSource.nPrecision != k8Bit)
            GxSwapPixelBytes(mSource, room, from, pixels);
        else
            return from;
        return room;
    }

    // The source's code for 1, because a missing alpha goes through the table like any other
    // component: 255 for 8 bits, 1023 for ten, 0x3C00 for half.
    uint32_t OpaqueCode() const {
        constexpr uint32_t kHalfOne = 0x3C00;
        return mSource.nPrecision == kHalf ? kHalfOne : (1u << mSource.nGetBitsPerComponent()) - 1;
    }

    template <class Code, class Entry, class Result = Entry>
    void LookUp(void* target, const void* source, uint32_t pixels) const {
        const size_t fromChannels = mSource.nGetChannelCount(), toChannels = mTarget.nGetChannelCount();
        // With an exchange, target channels 0, 1, 2 take source channels 2, 1, 0; without one,
        // they take 0, 1, 2.
        const size_t first = bGxExchangesChannels(mSource, mTarget) ? 2 : 0, opaque = OpaqueCode();
        const auto* const table = static_cast<const char*>(mTable);
        const auto* from = static_cast<const char*>(source);
        auto* to = static_cast<char*>(target);

        const auto code = [&](size_t channel) {
            Code value;
            // Copied bytewise because PlainCodes may hand over the picture's own memory, which
            // need not be aligned for Code.
            std::memcpy(&value, from + channel * sizeof value, sizeof value);
            return size_t{value};
        };
        const auto put = [&](size_t channel, size_t index) {
            Entry entry;
            std::memcpy(&entry, table + index * sizeof entry, sizeof entry);
            const auto result = Result(entry);
            std::memcpy(to + channel * sizeof result, &result, sizeof result);
        };
        for (; pixels > 0; --pixels, from += fromChannels * sizeof(Code), to += toChannels * sizeof(Result)) {
            put(0, code(first));
            put(1, code(1));
            put(2, code(2 - first));
            // A three-channel source gives an opaque pixel. For a three-channel target, the
            // source's alpha is stepped over.
            if (toChannels == 4) put(3, fromChannels == 4 ? code(3) : opaque);
        }
    }

    const SGxFrameBufferFormat mSource, mTarget;
    const void* const mTable;
    const LookUpFunction mLookUp;
};

} // namespace

// Stricter than bConvert: big-endian sources with 16-bit components, half among them, are declined
// here.
bool CGxDefaultChannelConverter::bCanConvert(const SGxFrameBufferFormat& source,
                                             const SGxFrameBufferFormat& target) const {
    return HasTable(source, target) && !(source.bBigEndian && source.nGetBitsPerComponent() == 16);
}

bool CGxDefaultChannelConverter::bConvert(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) const {
    const SGxFrameBufferFormat &from = source.GetFormat(), &to = target.GetFormat();
    if (!HasTable(from, to)) return false;
    // Both shortcuts must be tried before the tables are fetched, as they work without them.
    if (TakesHighBytes(source, target)) return bGxShuffleRows(source, target);
    if (TakesHighBitsOfWords(from, to)) return TruncateWords(source, target);

    const void* tables[4];
    // Four tables are filled in, but the first serves all channels, alpha included. Without tables
    // the conversion fails before the target is touched.
    return bGetLookupTables(from.nPrecision, to.nPrecision, false, &tables[0], &tables[1], &tables[2], &tables[3]) &&
           bGxForEachPiece(source, target, TableConversion(from, to, tables[0]));
}

} // namespace Tinctora
