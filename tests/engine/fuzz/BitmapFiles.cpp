/*
 * Runs the bitmap reader on an input held in a memory buffer, and builds the small bitmaps that
 * the fuzzer starts from. The static object at the end ties both to the letter W, and the table
 * then calls Read for the inputs of that letter.
 */
#include "FuzzTarget.h"

#include "frame_buffers/BitmapHeader.h"
#include "frame_buffers/GxBMPFileIO.h"
#include "frame_buffers/GxComplexFrameBuffer.h"

namespace {

void Read(std::string_view bytes) {
    const auto file = Tinctora::CGxRef<Tinctora::CGxSharedBuffer>::Adopt(new Tinctora::CGxSharedBuffer(bytes.size()));
    file->nWrite(bytes.data(), bytes.size());
    Tinctora::CGxHeapBuffer* data = file.poGet();
    // The parity of the input's length sets the last argument, so the fuzzer reaches both settings
    // without spending a byte on them.
    CGxBMPFileIO().poRead(&data, 0, nullptr, bytes.size() % 2);
}

std::string Bitmap(uint16_t bits, uint32_t compression, const std::string& beforePixels, const std::string& pixels) {
    SGxBitmapHeader header;
    header.nPixelOffset = sizeof header + beforePixels.size();
    header.nWidth = 16;
    header.nHeight = 2;
    header.nBitsPerPixel = bits;
    header.nCompression = compression;
    header.nColorsUsed = 2;
    return std::string(reinterpret_cast<const char*>(&header), sizeof header) + beforePixels + pixels;
}

std::vector<std::string> Samples() {
    using namespace std::string_literals;
    const std::string palette = "bgr.BGR...", runs = "\5\1\0\3\1\0\1\0\0\0\2\20\0\1"s;
    std::vector<std::string> samples = {Bitmap(8, 1, palette, runs), Bitmap(4, 2, palette, runs),
                                        Bitmap(16, 3, "\0\370\0\0\340\7\0\0\37\0\0\0"s, std::string(64, 'x'))};
    // Two rows of 16 pixels take 4 * bits bytes. The 8 more cover the padding of 1-bit rows, which
    // need 4 bytes each: 12 are given, 8 are used.
    for (const uint16_t bits : {1, 4, 8, 24, 32})
        samples.push_back(Bitmap(bits, 0, palette, std::string(8 + 4 * bits, 1)));
    // Byte 22 starts the height in a BMP header, so 2 becomes 4, and 4 rows of 16 pixels at 4
    // bytes fill the 256 bytes.
    samples.push_back(Bitmap(32, 0, palette, std::string(256, 1)).replace(22, 1, "\4"));
    return samples;
}

const fuzz::Reader kBitmapFiles('W', Read, Samples);

} // namespace
