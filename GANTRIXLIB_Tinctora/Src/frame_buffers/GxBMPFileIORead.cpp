/*
 * Reads Windows bitmaps in one of three ways. poRead checks the header and the length of the file,
 * and the decoders index the bytes relying on that. 32-bit pixels that already lie like a plane
 * are used in the file's own memory, other plain 24- and 32-bit pixels are imported, and palette
 * indices, runs and 16-bit words are decoded into BGRA. The picture grows in a fast frame buffer,
 * is brought to the wanted precision and leaves as a complex one. Attach and Import move the data
 * start of the caller's buffer, so its offset and size may differ afterwards.
 */
#include "frame_buffers/GxBMPFileIO.h"

#include "frame_buffers/BitmapHeader.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxFastFrameBuffer.h"
#include "frame_buffers/GxRenderQuality.h"
#include "services/GxSharedBuffer.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>

using Tinctora::CGxHeapBuffer;

namespace {

using Bytes = std::span<const uint8_t>;
using Header = SGxBitmapHeader;
/// Pixels are B, G, R, A in memory.
using Palette = std::array<uint32_t, 256>;

constexpr uint32_t kOpaqueBlack = 0xFF000000;

// Copies the bytes because a value in the file need not be aligned for its type. The caller has to
// make sure that they exist.
template <class Value>
Value ReadAt(Bytes bytes, size_t nOffset) {
    Value value;
    std::memcpy(&value, bytes.data() + nOffset, sizeof value);
    return value;
}

// The recorded size is capped by the room of the memory, so the span does not reach past it.
Bytes BytesOf(const CGxHeapBuffer& buffer) {
    return {buffer.pGetData(), std::min(buffer.nGetSize(), buffer.nGetRoom())};
}

// Offset and size change together, which keeps the end of the data where it was. A negative count
// takes an earlier skip back.
void SkipBytes(CGxHeapBuffer& buffer, int64_t nCount) {
    buffer.SetDataOffset(buffer.nGetDataOffset() + nCount);
    buffer.SetSize(buffer.nGetSize() - nCount);
}

// A bitmap with a positive height stores its bottom row first. The last argument passes this on,
// so the rows can be filled in file order without flipping them.
bool InitFor(CGxFastFrameBuffer& picture, const Header& header, uint32_t nPrecision, uint32_t nOrder) {
    return picture.bInit(header.nWidth, header.nGetRowCount(), false, nPrecision, GxColorModel::kRGBA, nOrder,
                         header.nHeight > 0);
}

bool IsTrueColor(const Header& header) {
    return (header.nBitsPerPixel == 24 || header.nBitsPerPixel == 32) && header.nCompression == Header::kUncompressed;
}

bool HasRuns(const Header& header) {
    return (header.nBitsPerPixel == 4 || header.nBitsPerPixel == 8) && header.nCompression != Header::kUncompressed;
}

/// Whether the file has the bytes for the picture that its header promises.
bool HoldsItsPicture(const Header& header, uint64_t nFileSize) {
    // Runs may leave rows unfinished, so a small picture needs none of them.
    constexpr uint64_t kPixelsOnTrust = 1 << 24, kPixelsOfTwoBytes = 255;
    const uint64_t nRows = header.nGetRowCount();
    if (header.nWidth > CGxFastFrameBuffer::kMaxSide || nRows == 0 || header.nPixelOffset >= nFileSize) return false;

    const uint64_t nBytes = nFileSize - header.nPixelOffset;
    // Two bytes of a run make at most 255 pixels. A picture of 8192 x 4096 has 33554432 pixels,
    // more than the 16777216 taken on trust, so it needs 131587 pairs, or 263174 bytes.
    if (HasRuns(header)) return header.nWidth * nRows <= std::max(kPixelsOnTrust, nBytes / 2 * kPixelsOfTwoBytes);
    // The decoders for indices and words stop at the last pixel of a row, so the final padding may
    // be missing. With a stride of 8 and rows of 5 bytes, two rows need 8 + 5 = 13 bytes. True
    // colour is handed over by whole strides and needs 16.
    return header.nGetStride() * (nRows - 1) + (IsTrueColor(header) ? header.nGetStride() : header.nGetRowBytes()) <=
           nBytes;
}

// 24 and 32 bits

/// Makes the file's own memory the picture's plane.
bool Attach(CGxFastFrameBuffer& picture, const Header& header, CGxHeapBuffer& file) {
    auto* shared = poGxCast<Tinctora::CGxSharedBuffer>(&file);
    // A plane needs an aligned start and aligned rows. The writer puts its pixels at kGxAlignment,
    // so its 32-bit files meet the first condition; the second depends on the width.
    const bool bLiesAsPlane = header.nBitsPerPixel == 32 && header.nPixelOffset % kGxAlignment == 0 &&
                              header.nGetStride() % kGxAlignment == 0;
    if (!shared || !bLiesAsPlane || !InitFor(picture, header, GxPrecision::k8Bit, GxChannelOrder::kBGRA)) return false;
    SkipBytes(file, header.nPixelOffset);
    if (picture.bAttachPlanes(shared)) return true;
    // Import runs next on the same buffer and counts from the start of the file, so the skip has
    // to be undone.
    SkipBytes(file, -int64_t{header.nPixelOffset});
    return false;
}

bool Import(CGxFastFrameBuffer& picture, const Header& header, CGxHeapBuffer& file, uint32_t nPrecision,
            uint32_t nOrder) {
    constexpr uint32_t kLayoutOfThree = 2, kLayoutOfFour = 3;
    const bool bHasAlpha = header.nBitsPerPixel == 32;
    CGxFastFrameBuffer::SImportRecord record;
    record.nLayout = bHasAlpha ? kLayoutOfFour : kLayoutOfThree;
    record.nPrecision = GxPrecision::k8Bit;
    record.nChannelOrder = bHasAlpha ? GxChannelOrder::kBGRA : GxChannelOrder::kBGR;
    // Taken before the skip below, which moves the data start that this offset counts from.
    record.pvData = file.pGetData() + header.nPixelOffset;
    record.nStride = header.nGetStride();
    // Skips whole multiples of kGxAlignment, so an aligned data start stays aligned. A pixel
    // offset smaller than that skips nothing.
    SkipBytes(file, header.nPixelOffset / kGxAlignment * kGxAlignment);
    return InitFor(picture, header, nPrecision, nOrder) && picture.bAllocate() && picture.bImport(record);
}

// Palettes and 16 bits

uint32_t* RowOf(CGxFastFrameBuffer& picture, uint32_t y) { return reinterpret_cast<uint32_t*>(picture.pGetRow(0, y)); }

/// Entries that the file does not have are black. Nothing when it ends among those that it promises.
std::optional<Palette> ReadPalette(const Header& header, Bytes file) {
    const uint32_t nMost = 1u << header.nBitsPerPixel;
    // One-bit pictures take both entries whatever count the header gives. For the others a count
    // of zero means a full table, and a larger one is cut to what an index can reach.
    const bool bCounted = header.nColorsUsed != 0 && header.nBitsPerPixel != 1;
    const uint32_t nEntries = bCounted ? std::min(uint32_t{header.nColorsUsed}, nMost) : nMost;
    if (file.size() < sizeof header + nEntries * sizeof(uint32_t)) return std::nullopt;

    Palette palette;
    palette.fill(kOpaqueBlack);
    // The fourth byte of an entry is not used as alpha: the OR makes each colour opaque, so
    // 0x00123456 becomes 0xFF123456.
    for (uint32_t i = 0; i < nEntries; ++i) palette[i] |= ReadAt<uint32_t>(file, sizeof header + i * sizeof(uint32_t));
    return palette;
}

/// Index `i` of those that are packed into bytes, the leftmost in the highest bits.
template <uint32_t kBits>
uint32_t IndexAt(const uint8_t* pBytes, uint32_t i) {
    constexpr uint32_t kInByte = 8 / kBits;
    // With four bits, index 1 is shifted by 8 - 4 - 4 = 0 and is the low half of byte 0. With one
    // bit, index 10 is in byte 1, shifted by 8 - 1 - 2 = 5.
    return pBytes[i / kInByte] >> (8 - kBits - i % kInByte * kBits) & ((1 << kBits) - 1);
}

// Calls `pixelAt` with the rest of the file from the row's start on. HoldsItsPicture must have
// passed, since neither the span nor the index is checked here.
template <class PixelAt>
void DecodeRows(CGxFastFrameBuffer& picture, const Header& header, Bytes file, PixelAt pixelAt) {
    for (uint32_t y = 0; y < header.nGetRowCount(); ++y) {
        const Bytes row = file.subspan(header.nPixelOffset + y * header.nGetStride());
        uint32_t* pPixels = RowOf(picture, y);
        for (uint32_t x = 0, nWidth = header.nWidth; x < nWidth; ++x) pPixels[x] = pixelAt(row, x);
    }
}

/// What the runs leave out is black, and what passes the end of a row is dropped.
template <uint32_t kBits>
bool DecodeRuns(CGxFastFrameBuffer& picture, const Header& header, Bytes runs, const Palette& palette) {
    enum : uint32_t { kEndOfRow, kEndOfPicture, kJump };
    CGxFastFrameBuffer::Fill32(picture.pGetRow(0, 0), kOpaqueBlack, picture.GetFormat().nGetPlaneSize() / 4);

    for (uint32_t x = 0, y = 0; y < header.nGetRowCount();) {
        if (runs.size() < 2) return false;
        const uint8_t nRepeats = runs[0], nValue = runs[1];
        runs = runs.subspan(2);
        uint32_t* pPixels = RowOf(picture, y);
        if (nRepeats != 0) {
            // The value byte holds one index of eight bits or two of four, which take turns: five
            // repeats of 0x12 give 1, 2, 1, 2, 1. At the end of a row `x` stays there until an
            // end-of-row code, so a run does not spill into the next row.
            for (uint32_t i = 0; i < nRepeats && x < header.nWidth; ++i)
                pPixels[x++] = palette[IndexAt<kBits>(&nValue, i % (8 / kBits))];
        } else if (nValue == kEndOfRow) {
            x = 0;
            ++y;
        } else if (nValue == kEndOfPicture || nValue == kJump) {
            // A jump to another position is refused, which fails the whole read.
            return nValue == kEndOfPicture;
        } else {
            // Literal indices are padded to 16 bits. Five of four bits are 20 bits, and (20 + 15)
            // / 16 * 2 = 4 bytes. All of them are consumed below, even if the row was full, or the
            // next code would be read from the wrong place.
            const size_t nPaddedBytes = (nValue * kBits + 15) / 16 * 2;
            if (runs.size() < nPaddedBytes) return false;
            for (uint32_t i = 0; i < nValue && x < header.nWidth; ++i)
                pPixels[x++] = palette[IndexAt<kBits>(runs.data(), i)];
            runs = runs.subspan(nPaddedBytes);
        }
    }
    // The last row is complete, so a missing end-of-picture code does no harm.
    return true;
}

template <uint32_t kBits>
bool DecodeIndices(CGxFastFrameBuffer& picture, const Header& header, Bytes file) {
    const std::optional<Palette> palette = ReadPalette(header, file);
    if (!palette || !picture.bAllocate()) return false;
    if (HasRuns(header)) return DecodeRuns<kBits>(picture, header, file.subspan(header.nPixelOffset), *palette);
    DecodeRows(picture, header, file, [&](Bytes row, uint32_t x) { return (*palette)[IndexAt<kBits>(row.data(), x)]; });
    return true;
}

bool DecodeWords(CGxFastFrameBuffer& picture, const Header& header, Bytes file) {
    using Masks = std::array<uint32_t, 3>;
    constexpr Masks k555 = {0x7C00, 0x3E0, 0x1F}, k565 = {0xF800, 0x7E0, 0x1F};
    Masks masks = k555;
    if (header.nCompression != Header::kUncompressed) {
        if (header.nCompression != Header::kBitFields || file.size() < sizeof header + sizeof masks) return false;
        masks = ReadAt<Masks>(file, sizeof header);
    }
    if ((masks != k555 && masks != k565) || !picture.bAllocate()) return false;

    // Every channel keeps its upper five bits.
    const uint32_t nExtraGreenBits = masks == k565;
    DecodeRows(picture, header, file, [=](Bytes row, uint32_t x) {
        // For 5-6-5 words the extra shift drops the lowest green bit, so both layouts continue
        // alike. 0xFFE0 becomes 0x3FF, which gives red and green 0x1F each and the pixel
        // 0xFFF8F800. A full channel thus ends as 0xF8, not 0xFF.
        const uint32_t nWord = ReadAt<uint16_t>(row, 2 * x), nRedAndGreen = nWord >> (5 + nExtraGreenBits);
        return kOpaqueBlack | (nRedAndGreen >> 5 & 0x1F) << 19 | (nRedAndGreen & 0x1F) << 11 | (nWord & 0x1F) << 3;
    });
    return true;
}

bool Decode(CGxFastFrameBuffer& picture, const Header& header, Bytes file) {
    // RowOf and the decoders write whole 32-bit pixels, so the picture has to be eight-bit BGRA
    // here whatever precision is wanted in the end.
    if (!InitFor(picture, header, GxPrecision::k8Bit, GxChannelOrder::kBGRA)) return false;
    switch (header.nBitsPerPixel) {
    case 1:
        return DecodeIndices<1>(picture, header, file);
    case 4:
        return DecodeIndices<4>(picture, header, file);
    case 8:
        return DecodeIndices<8>(picture, header, file);
    case 16:
        return DecodeWords(picture, header, file);
    default:
        return false;
    }
}

} // namespace

bool CGxBMPFileIO::bCanRead(const CGxHeapBuffer& data, uint64_t, const SGxRenderQuality*) const {
    const Bytes file = BytesOf(data);
    if (file.size() < sizeof(Header)) return false;
    const auto header = ReadAt<Header>(file, 0);
    return header.nSignature == Header::kSignature && header.nInfoSize == Header::kInfoSize &&
           header.nCompression <= Header::kBitFields && header.nPlanes == 1;
}

std::unique_ptr<Tinctora::CGxComplexFrameBuffer>
CGxBMPFileIO::poRead(CGxHeapBuffer** data, uint64_t hint, const SGxRenderQuality* quality, bool keepAlpha) const {
    if (!data || !*data || !bCanRead(**data, hint, quality)) return nullptr;
    const Bytes file = BytesOf(**data);
    const auto header = ReadAt<Header>(file, 0);
    if (!HoldsItsPicture(header, file.size())) return nullptr;

    const uint32_t nPrecision = quality ? quality->nGetFastPrecision(GxPrecision::k8Bit) : GxPrecision::k8Bit;
    const uint32_t nOrder = keepAlpha ? GxChannelOrder::kBGRA : GxChannelOrder::kRGBA;
    CGxFastFrameBuffer picture;
    const bool bRead = IsTrueColor(header)
                           ? Attach(picture, header, **data) || Import(picture, header, **data, nPrecision, nOrder)
                           : Decode(picture, header, file);
    // Import has used the wanted precision already. Attach and Decode leave eight bits, which are
    // converted here.
    return bRead && picture.bConvertPrecision(nPrecision) ? picture.poCreateComplexFrameBuffer() : nullptr;
}
