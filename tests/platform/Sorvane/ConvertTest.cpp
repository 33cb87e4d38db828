/*
 * Checks the pixel format conversions of Sorvane in several ways. Smooth pictures are compared
 * with libswscale, random ones with an exact formula for chroma, and pairs of related formats by a
 * round trip that must lose nothing. Further tests fill pictures with a colour, decode DV frames
 * made by ffmpeg and refuse formats that aren't pictures. Pictures live in host memory from Make,
 * and Convert and GetRendererFormat translate them into the arguments that SV_Convert takes.
 */
#include "Sorvane/Sorvane.h"

#include "Quorbit/Quorbit.h"
#include "host/QPix.h"
#include "zelcore/Trace.h"
#include "zelmediatypes/PlaneLayout.h"

#include <gtest/gtest.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <utility>
#include <vector>

namespace ConvertTest {
namespace {

using host::Picture;

zelmediatypes::PixelFormat GetFormat(const std::string& name) {
    // The array is zeroed and at most four characters are copied, so the name stays terminated.
    char characters[5] = {};
    name.copy(characters, 4);
    return QB::SDKToBEPixelFormat(MakePixelFormatName(characters));
}
int32_t GetRendererFormat(const Picture& picture) { return SV_ZELPixelFormatToSVPixelFormat(picture.pixelFormat); }

// Zeroes the whole buffer, so bytes that a conversion leaves alone are equal in any two pictures
// of the same format and size.
Picture Make(const std::string& format, int width, int height) {
    Picture picture = host::AllocatePicture(GetFormat(format), width, height);
    std::memset(picture.pixels.get(), 0, picture.byteSize);
    return picture;
}

// The size is taken from the target, so the source must be at least as large. The result is 0 on
// success and 2 where the formats or the data can't be converted.
int32_t Convert(const Picture& source, const Picture& target) {
    return SV_Convert(source.pixels.get(), source.rowBytes, GetRendererFormat(source), target.pixels.get(),
                      target.rowBytes, GetRendererFormat(target), target.bounds.right, target.bounds.bottom, 4);
}

/** Soft colours without large steps, on which all ways to place and filter chroma agree. */
Picture MakeSoftPicture(int width, int height) {
    Picture picture = Make("bgra", width, height);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            uint8_t* pixel = picture.pixels.get() + y * picture.rowBytes + 4 * x;
            // Blue rises by 100 over the width, green by 90 over the height, and red falls by 80
            // along the diagonal. At 98x54 neighbours differ by at most 2 codes, and no channel
            // comes near 0 or 255, where clipping would hide errors.
            pixel[0] = static_cast<uint8_t>(40 + 100 * x / width);
            pixel[1] = static_cast<uint8_t>(60 + 90 * y / height);
            pixel[2] = static_cast<uint8_t>(200 - 80 * (x + y) / (width + height));
            pixel[3] = 255;
        }
    }
    return picture;
}

/** In 8-bit codes. What lies behind a row's last pixels doesn't count. */
double GetLargestDifference(const Picture& a, const Picture& b) {
    // Both pictures must have the same format and size, because the layout of a is used for b as
    // well. The upper half of the pixel format holds the attributes that describe the layout.
    const auto attributes = static_cast<uint32_t>(a.pixelFormat >> 32);
    const auto layout = zelmediatypes::GetPlaneLayout(attributes, a.bounds.right, a.bounds.bottom);
    const zelmediatypes::PixelGroup group = zelmediatypes::GetPixelGroup(attributes);
    // Rounds up to whole pixel groups: with 6 pixels in 16 bytes, a width of 33 needs 6 groups, 96
    // bytes.
    const int usedBytes = (a.bounds.right + group.pixels - 1) / group.pixels * group.bytes;
    const bool hasWords = GetRendererFormat(a) & 0x1C0; // any depth but 8 bits
    double largest = 0;
    for (int plane = 0; plane < layout.planes; ++plane) {
        // With three planes each chroma plane has half the bytes of a luma row. With two planes Cb
        // and Cr share one, which makes its rows as long as those of luma.
        const int used = plane > 0 && layout.planes == 3 ? usedBytes / 2 : usedBytes;
        for (int row = 0; row < layout.rows[plane]; ++row) {
            const uint64_t start = layout.offset[plane] + static_cast<uint64_t>(row) * layout.rowBytes[plane];
            const uint8_t *rowA = a.pixels.get() + start, *rowB = b.pixels.get() + start;
            for (int i = 0; i + hasWords < used; i += 1 + hasWords) {
                const auto sample = [&](const uint8_t* bytes) {
                    // Words are little-endian. Dividing the low byte by 256 gives the value in
                    // 8-bit codes with a fraction, so one tolerance fits all depths.
                    return hasWords ? bytes[i] / 256.0 + bytes[i + 1] : bytes[i];
                };
                largest = std::max(largest, std::abs(sample(rowA) - sample(rowB)));
            }
        }
    }
    return largest;
}

void FillRandomly(const Picture& picture) {
    // The fixed seed gives the same bytes in every run, so a failure can be repeated. Padding and
    // unused bits get random values too.
    std::mt19937 random(1);
    for (uint64_t i = 0; i < picture.byteSize; ++i) picture.pixels.get()[i] = static_cast<uint8_t>(random());
}

// Ties one of our format names to the ffmpeg format with the same memory layout. Range and matrix
// stand beside it because ffmpeg's format doesn't tell them: uyvy and uyv7 differ only in the
// matrix, nv12 and nv10 only in the range.
struct Equivalent {
    const char* format;
    AVPixelFormat ffmpeg;
    bool isFullRange;
    int matrix;
};
constexpr Equivalent kEquivalents[] = {
    {"bgrx", AV_PIX_FMT_BGR0, true, SWS_CS_ITU709},        {"argb", AV_PIX_FMT_ARGB, true, SWS_CS_ITU709},
    {"uyvy", AV_PIX_FMT_UYVY422, false, SWS_CS_ITU601},    {"yuy2", AV_PIX_FMT_YUYV422, false, SWS_CS_ITU601},
    {"uyv7", AV_PIX_FMT_UYVY422, false, SWS_CS_ITU709},    {"yuy3", AV_PIX_FMT_YUYV422, false, SWS_CS_ITU709},
    {"y210", AV_PIX_FMT_Y210LE, false, SWS_CS_ITU709},     {"y21f", AV_PIX_FMT_Y210LE, true, SWS_CS_ITU709},
    {"nv12", AV_PIX_FMT_NV12, false, SWS_CS_ITU709},       {"nv10", AV_PIX_FMT_NV12, true, SWS_CS_ITU709},
    {"p010", AV_PIX_FMT_P010LE, false, SWS_CS_ITU709},     {"p01f", AV_PIX_FMT_P010LE, true, SWS_CS_ITU709},
    {"yv17", AV_PIX_FMT_YUV420P, false, SWS_CS_ITU709},    {"Yv17", AV_PIX_FMT_YUV420P16LE, false, SWS_CS_ITU709},
    {"Yv1F", AV_PIX_FMT_YUV420P16LE, true, SWS_CS_ITU709},
};

/** The same conversion by libswscale, from the host's memory into the host's memory, with chroma where we place it. */
void ConvertByFfmpeg(const Picture& source, const Equivalent& from, const Picture& target, const Equivalent& to) {
    const int width = source.bounds.right, height = source.bounds.bottom;
    // Position 0 puts chroma on the left pixel of each pair. The flags ask for exact rounding and
    // full horizontal chroma resolution, since libswscale's faster paths would differ by more than
    // the tolerance allows.
    const std::pair<const char*, int> options[] = {
        {"srcw", width},
        {"srch", height},
        {"dstw", width},
        {"dsth", height},
        {"src_format", from.ffmpeg},
        {"dst_format", to.ffmpeg},
        {"src_h_chr_pos", 0},
        {"dst_h_chr_pos", 0},
        {"sws_flags", SWS_BILINEAR | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP | SWS_BITEXACT}};
    SwsContext* context = sws_alloc_context();
    // The options must be set before sws_init_context, which chooses the conversion by them. A
    // failed ASSERT leaves only this helper, not the test that called it.
    for (const auto& [name, value] : options) ASSERT_GE(av_opt_set_int(context, name, value, 0), 0) << name;
    ASSERT_GE(sws_init_context(context, nullptr, nullptr), 0);
    // Brightness 0 and 1 << 16 for contrast and saturation, which is 1.0 in 16.16 fixed point,
    // leave the colours as they are.
    sws_setColorspaceDetails(context, sws_getCoefficients(from.matrix), from.isFullRange,
                             sws_getCoefficients(to.matrix), to.isFullRange, 0, 1 << 16, 1 << 16);
    void *sourcePlanes[3], *planes[3];
    int32_t sourceStrides[3], strides[3];
    // The plane addresses come from Sorvane, so libswscale reads and writes exactly the layout
    // that is being tested.
    SV_GetPlanarBuffers(source.pixels.get(), GetRendererFormat(source), width, height, sourcePlanes, sourceStrides);
    SV_GetPlanarBuffers(target.pixels.get(), GetRendererFormat(target), width, height, planes, strides);
    sws_scale(context, reinterpret_cast<uint8_t**>(sourcePlanes), sourceStrides, 0, height,
              reinterpret_cast<uint8_t**>(planes), strides);
    sws_freeContext(context);
}

TEST(Convert, AgreesWithFfmpegWithinOneCode) {
    constexpr int kWidth = 98, kHeight = 54;
    constexpr Equivalent kBgra{"bgra", AV_PIX_FMT_BGRA, true, SWS_CS_ITU709};
    const Picture original = MakeSoftPicture(kWidth, kHeight);
    for (const Equivalent& format : kEquivalents) {
        // libswscale can read some formats that it can't write; without its output there is
        // nothing to compare with.
        if (!sws_isSupportedOutput(format.ffmpeg)) continue;
        const Picture theirs = Make(format.format, kWidth, kHeight), ours = Make(format.format, kWidth, kHeight);
        ConvertByFfmpeg(original, kBgra, theirs, format);
        ASSERT_EQ(Convert(original, ours), 0) << format.format;
        EXPECT_LE(GetLargestDifference(ours, theirs), 1) << format.format;

        const Picture theirsBack = Make("bgra", kWidth, kHeight), oursBack = Make("bgra", kWidth, kHeight);
        // Both ways back start from ffmpeg's picture, so that differences from the way there don't
        // add up.
        ConvertByFfmpeg(theirs, format, theirsBack, kBgra);
        ASSERT_EQ(Convert(theirs, oursBack), 0) << format.format;
        // libswscale itself is up to two codes off where it blends rows of chroma; the next test is exact there.
        const bool sharesChromaRows = av_pix_fmt_desc_get(format.ffmpeg)->log2_chroma_h > 0;
        EXPECT_LE(GetLargestDifference(oursBack, theirsBack), sharesChromaRows ? 3 : 1) << format.format;
    }
}

/** Chroma rows lie half a row below every second luma row; in interlaced pictures only those of the same field count.
 */
double GetChroma(const uint8_t* plane, int stride, int chromaWidth, int chromaHeight, bool isInterlaced, int x, int y) {
    // Rows of one field are two apart, and an odd y starts from chroma row 1, the first of the
    // lower field.
    const int step = isInterlaced ? 2 : 1;
    int above = isInterlaced ? y % 2 : 0;
    while (2 * (above + step) + 0.5 <= y) above += step;
    // For y = 3 in a progressive picture, above is 1, which lies at 2.5, so the share of row 2 is
    // 0.5 / 2 = 0.25. For y = 5 in an interlaced one, above is 1 and below 3, with a share of 2.5
    // / 4 = 0.625. At the top the difference is negative, and the first row counts alone.
    const double share = std::max(0.0, (y - (2 * above + 0.5)) / (2 * step));
    // Below the last chroma row of a field there is nothing to blend with, so that row is
    // repeated.
    const int below = above + step < chromaHeight ? above + step : above;
    // Even pixels sit on a chroma sample, so left and right are the same; odd ones take the mean
    // of two, except at the right edge, where the last sample counts alone.
    const int left = x / 2, right = std::min(left + x % 2, chromaWidth - 1);
    const auto blend = [&](int row) { return (plane[row * stride + left] + plane[row * stride + right]) / 2.0; };
    return blend(above) * (1 - share) + blend(below) * share - 128;
}

TEST(Convert, BlendsChromaRowsWhereTheyLie) {
    constexpr int kWidth = 517, kHeight = 520; // large enough for several threads
    for (const char* format : {"yv17", "yvi7"}) {
        const Picture source = Make(format, kWidth, kHeight), target = Make("bgra", kWidth, kHeight);
        FillRandomly(source);
        ASSERT_EQ(Convert(source, target), 0);
        void* planes[3];
        int32_t strides[3];
        SV_GetPlanarBuffers(source.pixels.get(), GetRendererFormat(source), kWidth, kHeight, planes, strides);
        double largest = 0;
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                // Dividing by 224 brings video range chroma to -0.5 to 0.5, as the division by 219
                // brings luma to 0 to 1.
                const auto chroma = [&](int plane) {
                    return GetChroma(static_cast<uint8_t*>(planes[plane]), strides[plane], (kWidth + 1) / 2,
                                     kHeight / 2, format[2] == 'i', x, y) /
                           224;
                };
                const double luma = (static_cast<uint8_t*>(planes[0])[y * strides[0] + x] - 16) / 219.0;
                // The factors are those of BT.709: 2 * (1 - 0.0722) for blue and 2 * (1 - 0.2126)
                // for red. Random codes often leave the RGB range, so the reference clips like the
                // converter.
                const double blue = std::clamp(luma + 1.8556 * chroma(1), 0.0, 1.0) * 255;
                const double red = std::clamp(luma + 1.5748 * chroma(2), 0.0, 1.0) * 255;
                const uint8_t* pixel = target.pixels.get() + y * target.rowBytes + 4 * x;
                largest = std::max({largest, std::abs(pixel[0] - blue), std::abs(pixel[2] - red)});
            }
        }
        // Correct rounding is off by at most half a code; the rest is room for the precision of
        // the arithmetic.
        EXPECT_LT(largest, 0.51) << format;
    }
}

TEST(Convert, KeepsCodeValuesBetweenRelatedFormats) {
    constexpr const char* kPairs[][2] = {{"uyv7", "v211"}, {"uyvy", "UYvy"}, {"yuy3", "y210"}, {"v21f", "y21f"},
                                         {"nv12", "yv17"}, {"nvi2", "p0i0"}, {"nv10", "Yv1F"}, {"VUYA", "vUYa"},
                                         {"bgra", "Argb"}, {"argb", "BGra"}, {"yv17", "yv17"}};
    for (const auto& [narrow, wide] : kPairs) {
        // 48 fills all pixel groups, while 33 ends inside a pair and inside a group of six.
        for (const int width : {48, 33}) {
            const Picture source = Make(narrow, width, 9), between = Make(wide, width, 9),
                          back = Make(narrow, width, 9);
            FillRandomly(source);
            // Through the format once, so that unused bits and the second half of an odd last pair are what we write.
            ASSERT_EQ(Convert(source, between), 0);
            ASSERT_EQ(Convert(between, source), 0);
            // The source now holds only what the other format can carry, so this second round trip
            // must give back each used byte.
            ASSERT_EQ(Convert(source, between), 0);
            ASSERT_EQ(Convert(between, back), 0);
            EXPECT_EQ(GetLargestDifference(source, back), 0) << narrow << " " << wide << " " << width;
        }
    }
    const Picture source = Make("yuy3", 4, 1), target = Make("y210", 4, 1);
    constexpr uint8_t kCodes[8] = {0, 1, 16, 128, 235, 240, 254, 255};
    std::copy(std::begin(kCodes), std::end(kCodes), source.pixels.get());
    Convert(source, target);
    // Eight bits become ten by a factor of 4 and sit in the top bits of the word: 235 becomes 940,
    // stored as 940 << 6 = 60160. 255 becomes 1020, not 1023, since codes are shifted and not
    // stretched.
    for (int i = 0; i < 8; ++i) EXPECT_EQ(reinterpret_cast<uint16_t*>(target.pixels.get())[i], kCodes[i] * 4 << 6);
}

TEST(Convert, FillsEveryFormat) {
    // The codes of red at full level in ITU-R BT.601 and BT.709.
    struct Case {
        const char* format;
        // The first bytes of the picture. For v211 they form the word 0x3C03E999, which holds Cb
        // 409, Y 250 and Cr 960 from the lowest bits up.
        std::vector<uint8_t> start;
    };
    const Case kCases[] = {
        {"uyvy", {90, 81, 240, 81}},
        {"uyv7", {102, 63, 240, 63}},
        {"yuy3", {63, 102, 63, 240}},
        {"VUYA", {240, 102, 63, 128}},
        {"vuyx", {240, 90, 81, 255}},
        {"bgra", {0, 0, 255, 128}},
        {"xrgb", {255, 255, 0, 0}},
        {"RGB1", {0, 0, 0xF0, 0x3F}},
        {"Bgrx", {0, 0, 0, 0, 0xFF, 0x7F, 0xFF, 0x7F}},
        {"BGrx", {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x80, 0x3F}},
        {"v211", {0x99, 0xE9, 0x03, 0x3C}},
        {"nvi2", {63, 63, 63}},
        {"Yvi7", {0x8F, 0x3E, 0x8F, 0x3E}},
    };
    // Alpha, red, green, blue from the top byte down: red at alpha 128. Formats with an alpha
    // channel must keep the 128.
    constexpr uint32_t kColor = 0x80FF0000;
    for (const Case& test : kCases) {
        const Picture picture = Make(test.format, 5, 3);
        SV_FillWithColor(picture.pixels.get(), picture.rowBytes, 5, 3, GetRendererFormat(picture), &kColor, 12);
        EXPECT_EQ(std::vector(picture.pixels.get(), picture.pixels.get() + test.start.size()), test.start)
            << test.format;
        // The start covers just one corner, so the picture is also read back through Convert and
        // all 15 pixels are checked. Indexing by 4 * i relies on rows of 20 bytes without padding.
        const Picture seen = Make("bgrx", 5, 3);
        Convert(picture, seen);
        for (int i = 0; i < 15; ++i) {
            EXPECT_GE(seen.pixels.get()[4 * i + 2], 253) << test.format;
            EXPECT_LE(seen.pixels.get()[4 * i + 1], 2) << test.format;
        }
    }
}

/** One frame of DV by ffmpeg, its upper field black and its lower field white. */
std::vector<uint8_t> EncodeDV(int width, int height, AVPixelFormat format) {
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_encoder(AV_CODEC_ID_DVVIDEO));
    AVFrame* frame = av_frame_alloc();
    AVPacket* packet = av_packet_alloc();
    context->width = frame->width = width;
    context->height = frame->height = height;
    context->pix_fmt = format;
    frame->format = format;
    context->time_base = {1, 25};
    std::vector<uint8_t> bytes;
    // On failure the result stays empty, so callers have to check the size before they rely on the
    // frame.
    if (avcodec_open2(context, nullptr, nullptr) >= 0 && av_frame_get_buffer(frame, 0) >= 0) {
        // Only luma differs between the fields; chroma is neutral at 128, so the picture is free
        // of colour.
        for (int y = 0; y < height; ++y) std::memset(frame->data[0] + y * frame->linesize[0], y % 2 ? 235 : 16, width);
        for (const int plane : {1, 2}) std::memset(frame->data[plane], 128, frame->linesize[plane] * height / 2);
        avcodec_send_frame(context, frame);
        // A null frame tells the encoder that no more will come, so that it hands out what it
        // holds.
        avcodec_send_frame(context, nullptr);
        if (avcodec_receive_packet(context, packet) >= 0) bytes.assign(packet->data, packet->data + packet->size);
    }
    av_packet_free(&packet);
    av_frame_free(&frame);
    avcodec_free_context(&context);
    return bytes;
}

TEST(Convert, ComplaintsAboutDVFramesGoToTheTrace) {
    const Picture source = Make("dvp2", 720, 576), target = Make("bgra", 720, 576);
    int lines = 0;
    // The sink refers to a local variable, so it has to be removed before the test ends.
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view) { ++lines; });
    zelcore::debug::SetTraceLevel("ffmpeg", 2);
    std::vector<uint8_t> frame = EncodeDV(720, 576, AV_PIX_FMT_YUV420P);
    // Noise replaces only the second half. The start stays intact, so that the data still passes
    // for DV and the decoder gets far enough to complain.
    std::generate(frame.begin() + frame.size() / 2, frame.end(),
                  [noise = std::minstd_rand()]() mutable { return noise() >> 8; });
    std::ranges::copy(frame, source.pixels.get());
    Convert(source, target);
    zelcore::debug::SetTraceLevel("ffmpeg", 0);
    zelcore::debug::SetTraceSink({});
    // How many messages come is up to ffmpeg's decoder, so one is enough.
    EXPECT_GT(lines, 0);
}

TEST(Convert, ShowsDVFrames) {
    const Picture source = Make("dvp2", 720, 576), target = Make("bgra", 720, 576);
    // Make leaves zeros, which hold no DV header.
    EXPECT_EQ(Convert(source, target), 2); // no DV at all
    const std::vector<uint8_t> frame = EncodeDV(720, 576, AV_PIX_FMT_YUV420P);
    ASSERT_EQ(frame.size(), source.byteSize);
    std::copy(frame.begin(), frame.end(), source.pixels.get());
    ASSERT_EQ(Convert(source, target), 0);
    // Neighbouring rows belong to different fields. If the conversion blended or swapped them,
    // these rows would turn grey or trade black and white.
    for (const int row : {100, 101}) {
        const uint8_t* pixel = target.pixels.get() + row * target.rowBytes + 400;
        for (int channel = 0; channel < 3; ++channel) EXPECT_NEAR(pixel[channel], row % 2 ? 255 : 0, 3);
    }
}

TEST(Convert, RefusesWhatIsNoPicture) {
    const Picture picture = Make("bgra", 4, 4);
    const int32_t bgra = GetRendererFormat(picture);
    // Neither format 0 nor what @MIX translates to is a picture, and each is tried both as source
    // and as target.
    for (const int32_t format : {0, SV_ZELPixelFormatToSVPixelFormat(GetFormat("@MIX"))}) {
        EXPECT_EQ(SV_Convert(picture.pixels.get(), 16, format, picture.pixels.get(), 16, bgra, 4, 4, 4), 2);
        EXPECT_EQ(SV_Convert(picture.pixels.get(), 16, bgra, picture.pixels.get(), 16, format, 4, 4, 4), 2);
    }
}

} // namespace
} // namespace ConvertTest
