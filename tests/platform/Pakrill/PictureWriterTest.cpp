/*
 * Writes ffmpeg frames into host pictures through PictureWriter and checks codes, colours, alpha
 * and interlaced scaling. Each test builds a frame with MakeFrame, gives every plane its samples
 * with Fill, allocates the target with Make and calls Write. Where the target keeps the source's
 * kind of samples, codes must survive exactly; where it is RGB, known colours must come out within
 * a small tolerance.
 */
#include "Pakrill/PictureWriter.h"

#include "Quorbit/Quorbit.h"
#include "support/FfmpegPictures.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <cstring>
#include <random>
#include <string>

namespace PictureWriterTest {
using namespace Pakrill;

namespace {

host::Picture Make(const char (&format)[5], int width, int height) {
    return host::AllocatePicture(QB::SDKToBEPixelFormat(MakePixelFormatName(format)), width, height);
}

// Format and size must be set before av_frame_get_buffer, which derives the planes from them. The
// samples are not initialised, so a test has to fill each plane that it uses.
ffmpeg::Owned<AVFrame> MakeFrame(AVPixelFormat format, int width, int height) {
    ffmpeg::Owned<AVFrame> frame(av_frame_alloc());
    frame->format = format;
    frame->width = width;
    frame->height = height;
    av_frame_get_buffer(frame.get(), 0);
    return frame;
}

// Calls getCode once for each sample, row by row from the top, so a generator with a counter can
// draw shapes. It expects planar formats with one component in each plane.
void Fill(AVFrame& frame, int plane, const std::function<uint16_t()>& getCode) {
    const auto format = static_cast<AVPixelFormat>(frame.format);
    const AVPixFmtDescriptor& description = *av_pix_fmt_desc_get(format);
    const bool isChroma = plane > 0;
    // Chroma sizes round up: 7 rows of 4:2:0 have 4 rows of chroma. In 4:4:4 the shifts are 0, so
    // an alpha plane gets its full size too.
    for (int row = 0; row < AV_CEIL_RSHIFT(frame.height, isChroma ? description.log2_chroma_h : 0); ++row) {
        uint8_t* samples = frame.data[plane] + ptrdiff_t{row} * frame.linesize[plane];
        for (int i = 0; i < AV_CEIL_RSHIFT(frame.width, isChroma ? description.log2_chroma_w : 0); ++i) {
            const uint16_t code = getCode();
            if (description.comp[0].depth > 8) {
                // Deeper samples take two bytes each, hence the doubled offset.
                std::memcpy(samples + 2 * i, &code, sizeof(code));
            } else {
                samples[i] = static_cast<uint8_t>(code);
            }
        }
    }
}

} // namespace

TEST(PictureWriter, CodesStayWhatTheyAreAtAnyWidth) {
    struct Case {
        AVPixelFormat source;
        char target[5];
    };
    constexpr Case kCases[] = {
        {AV_PIX_FMT_YUV422P10LE, "v211"}, {AV_PIX_FMT_YUV422P10LE, "v21f"}, {AV_PIX_FMT_YUV422P10LE, "y210"},
        {AV_PIX_FMT_YUV422P, "uyv7"},     {AV_PIX_FMT_YUV422P, "yuy3"},     {AV_PIX_FMT_YUV420P, "nv12"},
        {AV_PIX_FMT_YUV420P, "yvi7"},     {AV_PIX_FMT_YUV420P10LE, "p010"}, {AV_PIX_FMT_YUV420P10LE, "Yv17"},
    };
    std::mt19937 random(1);
    // One writer serves all cases, so it also has to cope with a format and width that change
    // between calls.
    PictureWriter writer;
    for (const Case& c : kCases) {
        // 256 or 1024, so the random codes include those outside the video range, which must not
        // be clipped.
        const int codes = 1 << av_pix_fmt_desc_get(c.source)->comp[0].depth;
        // Odd widths end in half a chroma pair, and v211 packs 6 pixels into 16 bytes, so 5, 8, 13
        // and 67 end inside such a group while 6 and 48 fill theirs.
        for (const int width : {1, 2, 5, 6, 8, 13, 14, 48, 67}) {
            SCOPED_TRACE(std::string(c.target) + " " + std::to_string(width));
            const auto frame = MakeFrame(c.source, width, 7);
            // The range that the stream claims doesn't count either.
            frame->color_range = width % 2 ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
            for (const int plane : {0, 1, 2}) Fill(*frame, plane, [&] { return random() % codes; });
            const host::Picture picture = Make(c.target, width, 7);
            ASSERT_TRUE(writer.Write(*frame, GetPictureTarget(picture), {}));
            EXPECT_TRUE(test_support::GetCodes(picture) == test_support::GetCodes(*frame));
        }
    }
}

TEST(PictureWriter, ColoursFollowMatrixAndRange) {
    struct Case {
        const char* name;
        AVColorSpace matrix;
        AVColorRange range;
        ColorRules rules;
        int height;
        // For BT.709 in video range Y is 16 + 219 * 0.2126 = 62.6, so 63; in full range it is 255
        // * 0.2126 = 54.2, so 54.
        uint8_t red[3]; // Y, Cb and Cr of pure red
    };
    constexpr auto kVideo = AVCOL_RANGE_MPEG, kFull = AVCOL_RANGE_JPEG;
    // Without a matrix the height decides: up to 576 rows BT.601 applies, above that BT.709. The
    // first rule forces full range, the second ignores a claim of it, and the third describes the
    // colours for a frame that doesn't do so itself. A matrix in the frame wins over that
    // description, as the last case shows.
    constexpr Case kCases[] = {
        {"BT.709", AVCOL_SPC_BT709, kVideo, {}, 64, {63, 102, 240}},
        {"BT.601", AVCOL_SPC_SMPTE170M, kVideo, {}, 64, {81, 90, 240}},
        {"BT.2020", AVCOL_SPC_BT2020_NCL, kVideo, {}, 64, {74, 97, 240}},
        {"no matrix, small", AVCOL_SPC_UNSPECIFIED, kVideo, {}, 576, {81, 90, 240}},
        {"no matrix, large", AVCOL_SPC_UNSPECIFIED, kVideo, {}, 578, {63, 102, 240}},
        {"full range", AVCOL_SPC_BT709, kFull, {}, 64, {54, 99, 255}},
        {"full range in name only", AVCOL_SPC_BT709, kFull, {false, true}, 64, {63, 102, 240}},
        {"full range by request", AVCOL_SPC_BT709, kVideo, {true, false}, 64, {54, 99, 255}},
        {"described", AVCOL_SPC_UNSPECIFIED, AVCOL_RANGE_UNSPECIFIED, {false, false, 0}, 64, {54, 99, 255}},
        {"described otherwise", AVCOL_SPC_BT2020_NCL, kVideo, {false, false, 0}, 64, {74, 97, 240}},
    };
    for (const Case& c : kCases) {
        const auto frame = MakeFrame(AV_PIX_FMT_YUV420P, 16, c.height);
        frame->colorspace = c.matrix;
        frame->color_range = c.range;
        for (const int plane : {0, 1, 2}) Fill(*frame, plane, [&] { return c.red[plane]; });
        const host::Picture picture = Make("bgra", 16, c.height);
        ASSERT_TRUE(PictureWriter().Write(*frame, GetPictureTarget(picture), c.rules));
        // The frame has a single colour, so the first pixel stands for the picture. Its bytes are
        // blue, green, red, alpha.
        const uint8_t* pixel = picture.pixels.get();
        EXPECT_NEAR(pixel[0], 0, 2) << c.name;
        EXPECT_NEAR(pixel[1], 0, 2) << c.name;
        EXPECT_NEAR(pixel[2], 255, 2) << c.name;
        EXPECT_EQ(pixel[3], 255) << c.name;
    }
}

TEST(PictureWriter, AlphaComesAlongWhereBothHaveIt) {
    struct Case {
        AVPixelFormat source;
        char target[5];
        uint8_t alpha;
    };
    constexpr Case kCases[] = {{AV_PIX_FMT_YUVA444P12LE, "VUYA", 100},
                               {AV_PIX_FMT_YUVA444P12LE, "vux7", 255},
                               {AV_PIX_FMT_YUV444P12LE, "VUYA", 255}};
    for (const Case& c : kCases) {
        const auto frame = MakeFrame(c.source, 8, 2);
        for (int plane = 0; plane < av_pix_fmt_count_planes(c.source); ++plane) {
            // Colour codes are 8-bit codes times 16, but alpha uses the whole 12-bit range: 4095 *
            // 100 / 255 is 1605, which comes back as 100.
            constexpr int kCodes[] = {50 << 4, 60 << 4, 70 << 4, 4095 * 100 / 255}; // Y, Cb, Cr, alpha
            Fill(*frame, plane, [&] { return static_cast<uint16_t>(kCodes[plane]); });
        }
        const host::Picture picture = Make(c.target, 8, 2);
        ASSERT_TRUE(PictureWriter().Write(*frame, GetPictureTarget(picture), {}));
        // The target stores Cr, Cb, Y, alpha. Where either side lacks alpha, the last byte has to
        // be 255, opaque.
        const uint8_t expected[] = {70, 60, 50, c.alpha};
        EXPECT_EQ(std::memcmp(picture.pixels.get(), expected, sizeof(expected)), 0) << c.target;
    }
}

TEST(PictureWriter, AnEdgeBetweenColoursStaysOneEdgeWhenFieldsAreMadeSmaller) {
    constexpr int kHeight = 32;
    const auto frame = MakeFrame(AV_PIX_FMT_YUV420P, 16, kHeight);
    ffmpeg::MarkInterlaced(*frame);
    Fill(*frame, 0, [] { return 100; });
    Fill(*frame, 1, [] { return 128; });
    // Chroma is 8 samples wide and 16 rows high, so the first 64 samples are the upper 8 rows. Cr
    // then jumps from 90 to 170, and red rises once on the way down.
    Fill(*frame, 2, [sample = 0]() mutable { return sample++ < 8 * kHeight / 4 ? 90 : 170; });
    const host::Picture picture = Make("bgra", 8, kHeight / 2);
    ASSERT_TRUE(PictureWriter().Write(*frame, GetPictureTarget(picture), {}));
    constexpr int kOvershoot = 8;
    for (int row = 1; row < kHeight / 2; ++row) {
        const uint8_t* red = picture.pixels.get() + row * picture.rowBytes + 2;
        // Red may fall by less than 8 from one row to the next, which leaves room for a filter's
        // overshoot. If the two fields put the edge at different heights, rows would alternate
        // around it and fall by more.
        EXPECT_GT(red[0] + kOvershoot, red[-picture.rowBytes]) << row;
    }
}
} // namespace PictureWriterTest
