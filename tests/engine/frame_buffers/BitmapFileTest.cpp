/*
 * Checks the reader and writer of bitmap files against ffmpeg's codec. Files come from ffmpeg or
 * are put together by hand, and both decoders' results are brought to the same list of colours
 * from 0 to 255, starting at the top left, so that they can be compared directly. For the writer
 * it goes the other way: random images are saved and ffmpeg has to find the same pixels. Damaged
 * files must give null, and the last tests check when pixels are shared with the file's memory and
 * what a failed save leaves behind.
 */
#include "frame_buffers/GxBMPFileIO.h"

#include "../support/FastPictures.h"
#include "../support/KernelTesting.h"
#include "frame_buffers/GxComplexFrameBuffer.h"
#include "frame_buffers/GxRenderQuality.h"
#include "services/GxStorageXMLFile.h"
#include "support/FullDisk.h"
#include "support/TemporaryFolder.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>

namespace BitmapFileTest {
using namespace test_support;
using Tinctora::CGxComplexFrameBuffer;
using Tinctora::CGxHeapBuffer;

namespace {

/// R, G, B, A of each pixel, from the top left.
using Colours = std::vector<std::array<int, 4>>;

/// One of ffmpeg's codecs with a frame and a packet.
struct Codec {
    explicit Codec(const AVCodec* codec) : context(avcodec_alloc_context3(codec)) {}
    // The struct owns all three, so they are also freed when one of the functions below throws
    // halfway.
    ~Codec() {
        avcodec_free_context(&context);
        av_frame_free(&frame);
        av_packet_free(&packet);
    }
    AVCodecContext* context;
    AVFrame* frame = av_frame_alloc();
    AVPacket* packet = av_packet_alloc();
};

/// Of random pixels, 13 x 5.
Bytes EncodeWithFfmpeg(AVPixelFormat format) {
    Codec c(avcodec_find_encoder(AV_CODEC_ID_BMP));
    // Neither size fills its rows evenly: 13 pixels take 39 bytes at 24 bits, padded to 40, and
    // end within a byte at 1 bit. A reader that miscounts the padding goes astray from the second
    // row on.
    c.frame->width = c.context->width = 13;
    c.frame->height = c.context->height = 5;
    c.frame->format = c.context->pix_fmt = format;
    // An encoder for pictures does not open without a time base, though a single bitmap has no use
    // for one.
    c.context->time_base = {1, 1};
    // The buffer is sized from the width, height and format, so these must be set first.
    av_frame_get_buffer(c.frame, 0);
    std::memcpy(c.frame->buf[0]->data, RandomBytes(c.frame->buf[0]->size).data(), c.frame->buf[0]->size);
    // The calls return 0 when they succeed, so the chain stops at the first that fails.
    if (avcodec_open2(c.context, nullptr, nullptr) || avcodec_send_frame(c.context, c.frame) ||
        avcodec_receive_packet(c.context, c.packet))
        throw std::runtime_error("ffmpeg writes no such bitmap");
    return {c.packet->data, c.packet->data + c.packet->size};
}

/// Of channels with fewer than 8 bits, the upper five.
Colours DecodeWithFfmpeg(const Bytes& file) {
    Codec c(avcodec_find_decoder(AV_CODEC_ID_BMP));
    // Allocates the packet with the extra zeroed bytes that ffmpeg's decoders may read past the
    // end of the data.
    av_new_packet(c.packet, file.size());
    std::memcpy(c.packet->data, file.data(), file.size());
    if (avcodec_open2(c.context, nullptr, nullptr) || avcodec_send_packet(c.context, c.packet) ||
        avcodec_receive_frame(c.context, c.frame))
        throw std::runtime_error("ffmpeg cannot read the bitmap");

    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(c.context->pix_fmt);
    Colours colours;
    for (int i = 0; i < c.frame->width * c.frame->height; ++i) {
        const auto component = [&](int k) {
            uint16_t value;
            av_read_image_line(&value, const_cast<const uint8_t**>(c.frame->data), c.frame->linesize, format,
                               i % c.frame->width, i / c.frame->width, k, 1, 0);
            // Cuts to five bits and moves them to the top of the byte. A six-bit green of 45
            // becomes 22 and then 176; a five-bit value is just multiplied by 8.
            return format->comp[k].depth < 8 ? value >> (format->comp[k].depth - 5) << 3 : value;
        };
        if (format->flags & AV_PIX_FMT_FLAG_PAL) {
            // With a palette the component is an index, and the second plane holds four bytes for
            // each entry with blue first. The fourth byte is passed over and the pixel counted as
            // opaque.
            const uint8_t* entry = c.frame->data[1] + 4 * component(0);
            colours.push_back({entry[2], entry[1], entry[0], 255});
        } else {
            colours.push_back(
                {component(0), component(1), component(2), format->nb_components == 4 ? component(3) : 255});
        }
    }
    return colours;
}

Colours ColoursOf(const CGxComplexFrameBuffer* image) {
    Colours colours;
    // A null image gives an empty list, so a failed read shows up as a difference instead of a
    // crash.
    for (uint32_t i = 0; image && i < image->nGetWidth() * image->nGetHeight(); ++i) {
        float rgba[4];
        image->GetPixelFloat(i % image->nGetWidth(), i / image->nGetWidth(), rgba);
        std::transform(rgba, rgba + 4, colours.emplace_back().begin(), [](float v) { return std::lround(v * 255); });
    }
    return colours;
}

std::unique_ptr<CGxComplexFrameBuffer> Read(const Bytes& file, bool keepAlpha = true,
                                            const SGxRenderQuality* quality = nullptr) {
    const GuardedBytes memory(file);
    // Both the bytes and this buffer end with the function, while the picture is returned. It
    // therefore must not point into them.
    CGxHeapBuffer buffer(memory.data(), memory.size(), memory.size()), *data = &buffer;
    return CGxBMPFileIO().poRead(&data, 0, quality, keepAlpha);
}

Bytes Write(const CGxComplexFrameBuffer& image, const CGxStorage* options = nullptr) {
    CGxHeapBuffer sink;
    EXPECT_TRUE(CGxBMPFileIO().bWrite(sink, &image, options));
    return {sink.pGetData(), sink.pGetData() + sink.nGetSize()};
}

// Works on its own copy, so a good file can serve for many damaged ones and calls can be nested.
// Copying the four bytes allows offsets that are not multiples of 4, as most header fields have.
Bytes With(Bytes file, size_t offset, uint32_t value) {
    std::memcpy(&file[offset], &value, sizeof value);
    return file;
}

/// With a palette of four colours.
Bytes HandMade(uint32_t width, int32_t height, uint32_t bits, uint32_t compression, const Bytes& pixels) {
    // 70 is the 14 bytes of the file header, the 40 of the picture header and 16 for the palette.
    const auto size = static_cast<uint32_t>(70 + pixels.size());
    Bytes file = BytesOf<uint32_t>({size, 0, 70, 40, width, static_cast<uint32_t>(height), bits << 16 | 1, compression,
                                    0, 0, 0, 4, 0, 0x000000, 0x102030, 0xC08040, 0x01FF7F});
    // The two letters go in last. In front of the list they would shift the 32-bit fields, which
    // could then not be written as whole numbers.
    file.insert(file.begin(), {'B', 'M'});
    file.insert(file.end(), pixels.begin(), pixels.end());
    return file;
}

std::vector<std::pair<const char*, Bytes>> GoodFiles() {
    // In the runs a count of 0 begins an escape: 0 0 ends a row, 0 1 the picture, and a larger
    // number announces that many single pixels, padded to an even number of bytes. So 2 1, 0 3 2 3
    // 1 0 and 1 2 fill a row of 2 + 3 + 1 = 6 pixels. A negative height means that rows start at
    // the top.
    return {{"1 bit", EncodeWithFfmpeg(AV_PIX_FMT_MONOBLACK)},
            {"8 bits", EncodeWithFfmpeg(AV_PIX_FMT_PAL8)},
            {"5-5-5", EncodeWithFfmpeg(AV_PIX_FMT_RGB555LE)},
            {"5-6-5", EncodeWithFfmpeg(AV_PIX_FMT_RGB565LE)},
            {"24 bits", EncodeWithFfmpeg(AV_PIX_FMT_BGR24)},
            {"32 bits", EncodeWithFfmpeg(AV_PIX_FMT_BGRA)},
            {"24 bits from the top", With(EncodeWithFfmpeg(AV_PIX_FMT_BGR24), 22, -5)},
            {"4 bits from the top, an entry missing", HandMade(3, -2, 4, 0, {0x12, 0x30, 0, 0, 0x39, 0x10, 0, 0})},
            {"runs of 8 bits", HandMade(6, 2, 8, 1, {2, 1, 0, 3, 2, 3, 1, 0, 1, 2, 0, 0, 6, 3, 0, 1})},
            {"runs of 4 bits", HandMade(8, 2, 4, 2, {3, 0x12, 0, 5, 0x32, 0x13, 0x20, 0, 0, 0, 8, 0x31, 0, 1})}};
}

TEST(BitmapFiles, ReadAsFfmpegReadsThem) {
    SGxRenderQuality inFloats;
    inFloats.nFormat = SGxRenderQuality::kFloat;
    for (const auto& [name, file] : GoodFiles()) {
        SCOPED_TRACE(name);
        EXPECT_EQ(ColoursOf(Read(file).get()), DecodeWithFfmpeg(file));
        // Reads the same file again as floats, which must round back to the same bytes.
        const auto floats = Read(file, false, &inFloats);
        ASSERT_EQ(ColoursOf(floats.get()), DecodeWithFfmpeg(file));
        EXPECT_EQ(floats->GetFormat().nPrecision, GxFormat::kFloat);
    }
}

TEST(BitmapFiles, RunsEndWithTheirRowAndLeaveTheRestBlack) {
    const std::array<int, 4> black = {0, 0, 0, 255}, first = {0x10, 0x20, 0x30, 255}, second = {0xC0, 0x80, 0x40, 255};
    // The run of 255 is cut to the row's two pixels, and the four single ones behind it are
    // dropped, not carried into the next row. After one pixel of the second row the picture ends,
    // so three stay black.
    const Bytes runs = {255, 1, 0, 4, 2, 2, 2, 2, 0, 0, 1, 2, 0, 1};
    EXPECT_EQ(ColoursOf(Read(HandMade(2, -3, 8, 1, runs)).get()), (Colours{first, first, second, black, black, black}));
}

TEST(BitmapFiles, BadOnesGiveNull) {
    const Bytes good = EncodeWithFfmpeg(AV_PIX_FMT_BGR24);
    // The offsets are those of header fields: 10 for the start of the pixels, 14 for the header's
    // length, 18 and 22 for width and height, 30 for the compression, 46 for the number of
    // colours. The lowest height has no positive counterpart in 32 bits, so it cannot be turned
    // around like other negative ones.
    const std::pair<const char*, Bytes> kCases[] = {
        {"a longer header", With(good, 14, 108)},
        {"pixels behind the end", With(good, 10, 0xFFFFFFF0)},
        {"no width", With(good, 18, 0)},
        {"a negative width", With(good, 18, -13)},
        {"the lowest height", With(good, 22, 0x80000000)},
        {"runs of 24 bits", With(good, 30, 1)},
        {"2 bits", HandMade(1, 1, 2, 0, {0, 0, 0, 0})},
        {"4-4-4", EncodeWithFfmpeg(AV_PIX_FMT_RGB444LE)},
        {"a palette behind the end", With(HandMade(1, 1, 8, 0, {0, 0, 0, 0}), 46, 0xFFFFFFFF)},
        {"a jump", HandMade(4, 2, 8, 1, {0, 2, 1, 1, 0, 1})},
        {"too few runs for so large a picture", HandMade(5000, 5000, 8, 1, {0, 1})},
    };
    for (const auto& [name, file] : kCases) EXPECT_FALSE(Read(file)) << name;

    // Only the padding of the last row may be missing.
    for (const auto& [name, file] : GoodFiles())
        for (size_t size = 1; size + 3 < file.size(); ++size)
            ASSERT_FALSE(Read({file.begin(), file.begin() + size})) << name << " cut to " << size;
}

TEST(BitmapFiles, FfmpegReadsOursToTheSamePixels) {
    using namespace GxFormat;
    CGxString text;
    CGxStorageXMLFile stripAlpha(&text, "Preset", false);
    stripAlpha.SetBool("StripAlpha", true);
    // Rows are padded to a multiple of 4. Five pixels take 20 bytes with alpha, but 15 and so 16
    // without it, which is also what a grey image gets.
    const struct {
        SGxFrameBufferFormat format;
        const CGxStorage* options;
        uint32_t rowBytes;
    } kCases[] = {{{kRGBA, k8Bit, kOrderRGB, false, true}, nullptr, 20},
                  {{kRGBA, k8Bit, kOrderBGR}, &stripAlpha, 16},
                  {{kRGB, k8Bit, kOrderBGR, false, false, 0, 64}, nullptr, 16},
                  {{kIntensity, k8Bit, kOrderNone}, nullptr, 16}};
    for (const auto& c : kCases) {
        const auto image = CGxComplexFrameBuffer::poCreate(5, 3, c.format);
        std::memcpy(image->pvGetWritableData(), RandomBytes(image->nGetImageSize()).data(), image->nGetImageSize());
        // The colours are taken from the image itself. Where the option drops alpha, ffmpeg
        // reports 255 instead.
        Colours expected = ColoursOf(image.get());
        if (c.options)
            for (auto& colour : expected) colour[3] = 255;
        const Bytes file = Write(*image, c.options);
        EXPECT_EQ(DecodeWithFfmpeg(file), expected);
        // The pixels start at byte 64, which the next test relies on for alignment.
        ASSERT_EQ(file.size(), 64 + 3 * c.rowBytes);
        // Writing the right sizes into the fields at 2 and 34 must change nothing, which proves
        // that they were there already.
        EXPECT_EQ(file, With(With(file, 2, file.size()), 34, 3 * c.rowBytes));
    }
}

TEST(BitmapFiles, AlignedPixelsOf32BitsAreNotCopied) {
    // A single row is too small a part of its file to be a plane.
    for (const uint32_t height : {9, 1}) {
        const auto image = MakeBuffer(16, height, GxPrecision::k8Bit)->poCreateComplexFrameBuffer();
        const Bytes file = Write(*image);
        // Unlike the plain buffer in Read, this one is counted, so the picture may hold on to it
        // and use its memory.
        const auto shared =
            Tinctora::CGxRef<Tinctora::CGxSharedBuffer>::Adopt(new Tinctora::CGxSharedBuffer(file.size()));
        shared->nWrite(file.data(), file.size());
        CGxHeapBuffer* data = shared.poGet();
        const auto read = CGxBMPFileIO().poRead(&data, 0, nullptr, true);
        ASSERT_EQ(ColoursOf(read.get()), ColoursOf(image.get()));
        // Equal addresses mean that the pixels were not copied. With nine rows they take up 576 of
        // 640 bytes, with one row just half of the file.
        EXPECT_EQ(read->pvGetData() == shared->pGetAllocation() + 64, height == 9);
    }
}

TEST(BitmapFiles, AFastBufferSavesItsPendingPictureWholeOrNotAtAll) {
    const TemporaryFolder folder;
    const CGxString path = FromSystemPath(folder / "picture.bmp");
    const auto saved = [&] {
        // Opens the file anew on each call, so it shows what is on the disk at that moment.
        std::ifstream file(folder / "picture.bmp", std::ios::binary);
        return DecodeWithFfmpeg({std::istreambuf_iterator<char>(file), {}});
    };
    const auto buffer = MakeBuffer(17, 4, GxPrecision::k16Bit, GxChannelOrder::kARGB);
    Colours expected;
    // Taken before the conversion, so the expected colours are the upper 8 bits of the 16.
    const Picture picture = ReadPicture(*buffer);
    for (const auto& p : picture.pixels)
        expected.push_back({int(p[0]) >> 8, int(p[1]) >> 8, int(p[2]) >> 8, int(p[3]) >> 8});

    // The conversion is still pending when the save begins, so the save has to carry it out first
    // and write 8-bit pixels.
    buffer->SetDeferred(true);
    ASSERT_TRUE(buffer->bConvertPrecision(GxPrecision::k8Bit) && buffer->bSaveBMP(path));
    EXPECT_EQ(saved(), expected);

    buffer->SetDeferred(false);
    {
        // The disk is full only within this block, so the checks after it read the folder
        // normally.
        const FullDisk full(100);
        EXPECT_FALSE(buffer->bSaveBMP(path));
    }
    EXPECT_TRUE(Shows(*buffer, picture));
    // The failed save must leave the earlier file whole. The single entry in the folder shows that
    // no partly written one stays beside it.
    EXPECT_EQ(saved(), expected);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 1);
    EXPECT_FALSE(Fast(4, 4, false, 1, 1, 1).bSaveBMP(path));
}

} // namespace
} // namespace BitmapFileTest
