// The pixels of a complex frame buffer as floats. A run goes in pieces that stay in the cache, in two steps: between
// the stored components and floats in the same order ("samples"), and between those and R, G, B, A.

#include "frame_buffers/GxComplexFrameBuffer.h"

#include "frame_buffers/ConverterRows.h"
#include "frame_buffers/FloatSampleKernels.h"
#include "pixel_kernels/ByteSwapKernels.h"
#include "pixel_kernels/PixelFunctions.h"

#include <algorithm>
#include <cstring>

using namespace GxFormat;

namespace Tinctora {
namespace {

constexpr uint32_t kPiecePixels = 256;
// Room for a piece with four channels. Buffers keep this size for fewer channels too, and
// MovePixels relies on the spare room.
constexpr uint32_t kPieceSamples = 4 * kPiecePixels;

using Pixel = float __attribute__((vector_size(16)));

/** A row of 32-bit words, each with up to three fields of ten bits and then, with `kPerWord` 4, one of two. */
template <uint32_t kPerWord>
struct TenBitWords {
    using Codes = int32_t __attribute__((vector_size(16)));
    // The first field has the highest ten bits, and the last the lowest two.
    static constexpr Codes kShifts = {22, 12, 2, 0};
    static constexpr Pixel kLargest = {1023, 1023, 1023, 3};

    uint8_t* row;
    bool isBigEndian;

    // Positions count samples from the start of the row, not pixels, so a run may begin in the
    // middle of a word.
    void Read(uint64_t firstSample, size_t count, float* samples) const {
        ForEachWord(firstSample, count, [=, *this](uint64_t word, size_t done, size_t firstField, size_t fields) {
            const uint32_t bits = Load(word);
            const Codes codes = Codes{int32_t(bits >> kShifts[0]), int32_t(bits >> kShifts[1]),
                                      int32_t(bits >> kShifts[2]), int32_t(bits)};
            // The mask removes the higher fields that the shifts leave in place. Code 1023 becomes
            // 1, and 512 becomes about 0.5005.
            const Pixel values = __builtin_convertvector(codes & Codes{1023, 1023, 1023, 3}, Pixel) / kLargest;
#pragma GCC unroll 4
            for (size_t i = 0; i < fields; ++i) samples[done + i] = values[firstField + i];
        });
    }

    // Clamps to 0 to 1 and writes whole words. With three fields to a word, the lowest two bits
    // become 0.
    void Write(uint64_t firstSample, size_t count, const float* samples) const {
        ForEachWord(firstSample, count, [=, *this](uint64_t word, size_t done, size_t firstField, size_t fields) {
            // The other fields of a word that is written in part belong to neighbours.
            Pixel values = {};
            // The neighbours go through floats and back. Rounding restores their ten-bit codes, as
            // code / 1023 * 1023 + 0.5 truncates to the same code.
            if (fields < kPerWord) {
                float old[4] = {};
                Read(word * kPerWord, kPerWord, old);
                std::memcpy(&values, old, sizeof old);
            }
#pragma GCC unroll 4
            for (size_t i = 0; i < fields; ++i) values[firstField + i] = samples[done + i];
            // NaN fails the comparison and becomes 0. The clamp is needed because a larger code
            // would spill into the next field.
            values = values > 0 ? values : 0;
            values = values < 1 ? values : 1;
            // The conversion truncates, so the added half rounds the ten-bit fields: 0.5 gives
            // 512. The two-bit field gets no half, so 0.9 gives 2 and only 1 gives 3.
            const Codes codes = __builtin_convertvector(values * kLargest + Pixel{0.5f, 0.5f, 0.5f, 0}, Codes);
            Store(word, uint32_t(codes[0]) << kShifts[0] | codes[1] << kShifts[1] | codes[2] << kShifts[2] | codes[3]);
        });
    }

    /// `work(word, samples before it, first field, fields)`. It is inlined, so that whole words need no loop.
    template <class Work>
    [[gnu::flatten]] static void ForEachWord(uint64_t firstSample, size_t count, Work work) {
        // With three fields to a word, 7 samples from sample 4 on go as fields 1 and 2 of word 1,
        // the whole of word 2, and fields 0 and 1 of word 3.
        uint64_t word = firstSample / kPerWord;
        size_t done = 0;
        if (const size_t firstField = firstSample % kPerWord) {
            // The minimum matters for a short run that also ends within its first word.
            done = std::min(kPerWord - firstField, count);
            work(word++, 0, firstField, done);
        }
        for (; done + kPerWord <= count; done += kPerWord) work(word++, done, 0, kPerWord);
        if (done < count) work(word, done, 0, count - done);
    }

    uint32_t Load(uint64_t word) const {
        uint32_t bits;
        // A copy rather than a cast, as the row need not be aligned for 32-bit access.
        std::memcpy(&bits, row + word * sizeof bits, sizeof bits);
        return isBigEndian ? __builtin_bswap32(bits) : bits;
    }
    void Store(uint64_t word, uint32_t bits) const {
        if (isBigEndian) bits = __builtin_bswap32(bits);
        std::memcpy(row + word * sizeof bits, &bits, sizeof bits);
    }
};

/// Calls `work` with the `TenBitWords` of a row.
template <class Work>
void WithTenBitWords(const SGxFrameBufferFormat& format, uint8_t* row, Work work) {
    // k10Bit packs three samples to a word whatever the channels, so a pixel of one or four
    // channels does not match a word. The other format has one word for each pixel. Other counts
    // do no work.
    const int32_t perWord = format.nPrecision == k10Bit ? 3 : format.nGetChannelCount();
    if (perWord == 1) work(TenBitWords<1>{row, format.bBigEndian});
    if (perWord == 3) work(TenBitWords<3>{row, format.bBigEndian});
    if (perWord == 4) work(TenBitWords<4>{row, format.bBigEndian});
}

bool IsTenBit(const SGxFrameBufferFormat& format) {
    return format.nPrecision == k10Bit || format.nPrecision == k10Plus2Bit;
}

/// Whether the samples are R, G, B, A already.
bool IsInOrder(const SGxFrameBufferFormat& format) {
    return format.nGetChannelCount() == 4 && format.nChannelOrder == kOrderRGB;
}

// The table relies on the four precisions from k16Bit on being consecutive and in this order.
// Ten-bit formats have no entry, so callers must turn them aside first, as ReadSamples and
// WriteSamples do.
GxSampleKind KindOf(const SGxFrameBufferFormat& format) {
    constexpr GxSampleKind kFrom16Bit[] = {GxSampleKind::Integer16, GxSampleKind::Half, GxSampleKind::Integer32,
                                           GxSampleKind::Float};
    if (format.nPrecision != k8Bit) return kFrom16Bit[format.nPrecision - k16Bit];
    return format.nGetChannelCount() == 1 ? GxSampleKind::Rounded8 : GxSampleKind::Truncated8;
}

bool NeedsByteSwap(const SGxFrameBufferFormat& format) { return format.bBigEndian && format.nPrecision != k8Bit; }

void SwapBytes(const SGxFrameBufferFormat& format, void* to, const void* from, size_t samples) {
    (format.nGetBitsPerComponent() == 16 ? GxByteSwap16 : GxByteSwap32)(to, from, samples);
}

// `x` and `count` are in pixels, and the result keeps the stored channel order. For formats that
// need a byte swap, the samples must fit kPieceSamples.
void ReadSamples(const SGxFrameBufferFormat& format, uint8_t* row, uint64_t x, uint32_t count, float* samples) {
    const size_t channels = format.nGetChannelCount(), sampleCount = count * channels;
    if (IsTenBit(format))
        return WithTenBitWords(format, row, [=](auto words) { words.Read(x * channels, sampleCount, samples); });

    const void* components = row + x * format.nGetBytesPerPixel();
    uint32_t swapped[kPieceSamples];
    if (NeedsByteSwap(format)) {
        // Swaps into a local copy, because reading must not change the row.
        SwapBytes(format, swapped, components, sampleCount);
        components = swapped;
    }
    GxSamplesToFloats(samples, components, sampleCount, KindOf(format));
}

void WriteSamples(const SGxFrameBufferFormat& format, uint8_t* row, uint64_t x, uint32_t count, const float* samples) {
    const size_t channels = format.nGetChannelCount(), sampleCount = count * channels;
    if (IsTenBit(format))
        return WithTenBitWords(format, row, [=](auto words) { words.Write(x * channels, sampleCount, samples); });

    void* components = row + x * format.nGetBytesPerPixel();
    // Converts into the row first and then swaps there, so no second buffer is needed.
    GxFloatsToSamples(components, samples, sampleCount, KindOf(format));
    if (NeedsByteSwap(format)) SwapBytes(format, components, components, sampleCount);
}

/// Moves four floats for every pixel, also where pixels have three: both sides need room for that.
template <class Change>
void MovePixels(float* to, size_t toStep, const float* from, size_t fromStep, uint32_t count, Change change) {
    // With a target step of 1 or 3, each store spills into the following pixels, and the next
    // store overwrites that. The order must therefore stay ascending. Each pixel is loaded before
    // its store, so equal steps also work in place.
    for (uint32_t i = 0; i < count; ++i) {
        Pixel pixel;
        std::memcpy(&pixel, from + i * fromStep, sizeof pixel);
        pixel = change(pixel);
        std::memcpy(to + i * toStep, &pixel, sizeof pixel);
    }
}

constexpr auto kUnchanged = [](Pixel p) { return p; };
constexpr auto kExchanged = [](Pixel p) { return __builtin_shufflevector(p, p, 2, 1, 0, 3); };
// Index 7 is the last element of the second vector, so alpha becomes 1 whatever was loaded there.
constexpr auto kOpaque = [](Pixel p) { return __builtin_shufflevector(p, Pixel{1, 1, 1, 1}, 0, 1, 2, 7); };
constexpr auto kExchangedOpaque = [](Pixel p) { return kOpaque(kExchanged(p)); };

// Four channels are taken to be in exchanged order, because ReadPixelsFloat reads R, G, B, A
// formats directly and does not come here with them.
void SamplesToRGBA(const SGxFrameBufferFormat& format, const float* samples, uint32_t count, float* rgba) {
    if (format.nGetChannelCount() == 1)
        MovePixels(rgba, 4, samples, 1, count, [](Pixel p) { return Pixel{p[0], p[0], p[0], 1}; });
    else if (format.nGetChannelCount() == 4)
        MovePixels(rgba, 4, samples, 4, count, kExchanged);
    else if (format.nChannelOrder == kOrderRGB)
        MovePixels(rgba, 4, samples, 3, count, kOpaque);
    else
        MovePixels(rgba, 4, samples, 3, count, kExchangedOpaque);
}

/// Of one pixel, or of four side by side.
template <class Value>
Value Luma(Value r, Value g, Value b, bool clamp) {
    // Clamps each component before the weights: a red of 2 alone gives 0.2989, not 0.5978. NaN
    // becomes 0 when clamped. The weights add up to 0.9999, so white comes out just below 1.
    const auto take = [=](Value v) { return !clamp ? v : v > 0 ? (v < 1 ? v : 1) : 0; };
    return 0.2989f * take(r) + 0.5866f * take(g) + 0.1144f * take(b);
}

bool IsInteger(const SGxFrameBufferFormat& format) { return format.nPrecision != kHalf && format.nPrecision != kFloat; }

enum class Grey { Luma, Red };

// Runs written to a grey float format in native byte order keep red as it is; other grey formats
// get the weighted sum.
Grey GreyOfRuns(const SGxFrameBufferFormat& format) {
    return format.nPrecision == kFloat && !format.bBigEndian ? Grey::Red : Grey::Luma;
}

// `grey` matters only for one channel. The red case can use MovePixels, as the first float of each
// pixel is the one that survives.
void RGBAToSamples(const SGxFrameBufferFormat& format, const float* rgba, uint32_t count, Grey grey, float* samples) {
    const size_t channels = format.nGetChannelCount();
    if (channels == 1 && grey == Grey::Luma) {
        const bool clamp = IsInteger(format);
        for (uint32_t i = 0; i < count; ++i, rgba += 4) samples[i] = Luma(rgba[0], rgba[1], rgba[2], clamp);
    } else if (channels == 1 || format.nChannelOrder == kOrderRGB) {
        MovePixels(samples, channels, rgba, 4, count, kUnchanged);
    } else {
        MovePixels(samples, channels, rgba, 4, count, kExchanged);
    }
}

/// Calls `work(first, count)` for every piece of a run.
template <class Work>
void InPieces(uint32_t count, Work work) {
    // A run of 600 pixels goes as 256, 256 and 88; an empty one does no work.
    for (size_t first = 0; first < count; first += kPiecePixels)
        work(first, uint32_t(std::min<size_t>(kPiecePixels, count - first)));
}

void WriteRun(const SGxFrameBufferFormat& format, uint8_t* row, uint32_t x, uint32_t count, const float* rgba,
              Grey grey) {
    InPieces(count, [&](size_t first, uint32_t pixels) {
        // Samples already in R, G, B, A order come straight from the caller's floats, without the
        // local buffer.
        if (IsInOrder(format)) return WriteSamples(format, row, x + first, pixels, rgba + 4 * first);
        float samples[kPieceSamples];
        RGBAToSamples(format, rgba + 4 * first, pixels, grey, samples);
        WriteSamples(format, row, x + first, pixels, samples);
    });
}

} // namespace

// Converts one grey format to another without widening to R, G, B, A. The weighted sum is still
// applied where WritePixelsFloat would apply it, so that both ways agree.
bool bGxConvertGreys(const CGxComplexFrameBuffer& source, CGxComplexFrameBuffer& target) {
    // A piece must fit the buffers of ReadSamples. The multiple of four lets the last group be
    // rounded up without leaving `samples`.
    static_assert(kGxPiecePixels <= kPieceSamples && kGxPiecePixels % 4 == 0);
    const SGxFrameBufferFormat& format = target.GetFormat();
    const auto toLuma = [clamp = IsInteger(format)](Pixel greys) { return Luma(greys, greys, greys, clamp); };
    // Zeroed because the last group of four may reach floats that no pixel has filled.
    float samples[kGxPiecePixels] = {};
    return bGxForEachPiece(source, target, [&](uint8_t* to, const uint8_t* from, uint32_t pixels) {
        ReadSamples(source.GetFormat(), const_cast<uint8_t*>(from), 0, pixels, samples);
        // Four greys at a time, rounded up: 10 pixels take 3 groups.
        if (GreyOfRuns(format) == Grey::Luma) MovePixels(samples, 4, samples, 4, (pixels + 3) / 4, toLuma);
        WriteSamples(format, to, 0, pixels, samples);
    });
}

// Leaves `rgba` untouched when there is no memory or the format is unknown. The run must lie
// within the row.
void CGxComplexFrameBuffer::ReadPixelsFloat(uint32_t row, uint32_t x, uint32_t count, float* rgba) const {
    const SGxFrameBufferFormat& format = mPixels.format;
    if (!mPixels.memory || !format.bIsKnown()) return;
    InPieces(count, [&](size_t first, uint32_t pixels) {
        if (IsInOrder(format)) return ReadSamples(format, mPixels.rows[row], x + first, pixels, rgba + 4 * first);
        float samples[kPieceSamples];
        ReadSamples(format, mPixels.rows[row], x + first, pixels, samples);
        SamplesToRGBA(format, samples, pixels, rgba + 4 * first);
    });
}

void CGxComplexFrameBuffer::GetPixelFloat(uint32_t x, uint32_t y, float rgba[4]) const {
    ReadPixelsFloat(y, x, 1, rgba);
}

void CGxComplexFrameBuffer::ReadIntensityRowFloat(uint32_t row, uint32_t x, uint32_t count, float* out) const {
    const SGxFrameBufferFormat& format = mPixels.format;
    const bool isTaken = format.nPrecision == k8Bit || format.nPrecision == kHalf || format.nPrecision == kFloat;
    // ReadSamples gets the whole run here, not pieces. Formats that need a byte swap are refused,
    // since its swap buffer holds one piece only.
    if (!mPixels.memory || format.nGetChannelCount() != 1 || !isTaken || NeedsByteSwap(format)) return;
    ReadSamples(format, mPixels.rows[row], x, count, out);
}

bool CGxComplexFrameBuffer::bGetPixel(uint32_t x, uint32_t y, uint8_t* r, uint8_t* g, uint8_t* b, uint8_t* a) const {
    // The zeros remain as the result when ReadPixelsFloat returns without reading.
    float rgba[4] = {};
    GetPixelFloat(x, y, rgba);
    uint8_t* const bytes[] = {r, g, b, a};
    // Truncates after the clamp, so 0.5 gives 127.
    for (int channel = 0; channel < 4; ++channel) *bytes[channel] = uint8_t(255 * fGxClampToUnit(rgba[channel]));
    return true;
}

// With skipMakeUnique the caller vouches that the pixels are not shared, as BlendFloats does.
// Otherwise other holders of the same memory would see the change.
void CGxComplexFrameBuffer::WritePixelsFloat(uint32_t row, uint32_t x, uint32_t count, const float* rgba,
                                             bool skipMakeUnique) {
    const SGxFrameBufferFormat& format = mPixels.format;
    if (!mPixels.memory || !format.bIsKnown() || (!skipMakeUnique && !MakeUnique())) return;
    WriteRun(format, mPixels.rows[row], x, count, rgba, GreyOfRuns(format));
}

void CGxComplexFrameBuffer::SetPixelFloat(uint32_t x, uint32_t y, const float rgba[4]) {
    if (!mPixels.memory || !mPixels.format.bIsKnown() || !MakeUnique()) return;
    // Asks for the weighted sum in every grey format, unlike WritePixelsFloat: pure red stored in
    // a native grey float gives 0.2989 here and 1 there.
    WriteRun(mPixels.format, mPixels.rows[y], x, 1, rgba, Grey::Luma);
}

} // namespace Tinctora
