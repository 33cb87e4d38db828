/*
 * Loads uncompressed 24-bit and 32-bit true-colour TGA files into a frame buffer. The header is
 * read straight into a packed struct and checked against the length of the file before memory is
 * allocated. Rows are then read one by one into the place that the header's row direction gives
 * them.
 */
#include "frame_buffers/GxFrameBuffer.h"

#include "services/GxPosixFile.h"
#include "zelmediatypes/ColorSpace.h"

namespace {

// Mirrors the bytes in the file, so fields must not be reordered or resized. Packing keeps the
// 16-bit fields at their odd offsets.
struct [[gnu::packed]] TgaHeader {
    uint8_t idLength;
    uint8_t hasColorMap;
    uint8_t imageType;
    uint16_t firstMapEntry;
    uint16_t mapEntries;
    uint8_t mapEntryBits;
    uint16_t left;
    uint16_t bottom;
    uint16_t width;
    uint16_t height;
    uint8_t pixelBits;
    uint8_t descriptor;

    static constexpr uint8_t kUncompressedTrueColor = 2;
    static constexpr uint8_t kRightToLeft = 0x10;
    static constexpr uint8_t kTopRowFirst = 0x20;

    bool IsReadable() const {
        return imageType == kUncompressedTrueColor && (pixelBits == 24 || pixelBits == 32) &&
               !(descriptor & kRightToLeft);
    }
    int64_t PixelOffset() const {
        // A true-colour file may still carry a colour map, which is skipped. With 256 entries of
        // 24 bits and no ID, pixels start at 18 + 768 = 786.
        return sizeof(TgaHeader) + idLength + (hasColorMap ? mapEntries * ((mapEntryBits + 7) / 8) : 0);
    }
    size_t RowBytes() const { return size_t{width} * (pixelBits / 8); }
};
static_assert(sizeof(TgaHeader) == 18);

/// False when the file is too short for them, so that a header alone gets no memory.
bool SeekToPixels(FILE* stream, const TgaHeader& header) {
    const int64_t end = header.PixelOffset() + header.RowBytes() * header.height;
    return fseeko(stream, 0, SEEK_END) == 0 && ftello(stream) >= end &&
           fseeko(stream, header.PixelOffset(), SEEK_SET) == 0;
}

} // namespace

bool CGxFrameBuffer::bLoadTGA(const char* path) {
    CGxPosixFile file;
    if (!file.bOpen(path, "rb")) return false;
    FILE* const stream = file.pGetStream();

    TgaHeader header;
    if (fread(&header, sizeof header, 1, stream) != 1 || !header.IsReadable()) return false;
    if (header.width == 0 || header.height == 0 || !SeekToPixels(stream, header)) return false;

    const VmSDKGuid noColorSpace;
    if (!bAllocate(header.width, header.height, header.pixelBits / 8, false, 0, &noColorSpace)) return false;
    uint8_t* const* rows = ppGetWritableRows();
    if (!rows) return false;
    for (uint32_t i = 0; i < header.height; ++i) {
        // Rows are stored bottom first unless the flag is set: in a picture of 4 rows, the first
        // one read goes to row 3.
        const uint32_t row = header.descriptor & TgaHeader::kTopRowFirst ? i : header.height - 1 - i;
        // A failure here leaves the buffer allocated and partly filled, so callers must not use it
        // after false.
        if (fread(rows[row], header.RowBytes(), 1, stream) != 1) return false;
    }
    SetChannelOrder(GxFormat::kOrderBGR);
    return true;
}
