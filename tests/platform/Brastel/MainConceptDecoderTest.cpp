#include "Brastel/MainConceptDecoder.h"

#include "Brastel/SegmentedMemoryBuffer.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "support/FfmpegPictures.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>

using test_support::DecodedClip;

namespace {

zelmediatypes::PixelFormat Format(const char (&name)[5]) { return QB::SDKToBEPixelFormat(MakePixelFormatName(name)); }

MainConceptDecoder::Parameters MakeParameters(zelmediatypes::PixelFormat format, const DecodedClip& clip, int key) {
    MainConceptDecoder::Parameters parameters;
    parameters.mPoolKey = key;
    parameters.mFrameWidth = clip.units[0].picture.width;
    parameters.mFrameHeight = clip.units[0].picture.height;
    parameters.mRendererPixelFormat = SV_ZELPixelFormatToSVPixelFormat(format);
    return parameters;
}

void Fill(SegmentedMemoryBuffer& buffer, const DecodedClip& clip, size_t first, size_t end) {
    buffer.SetBlockSize(16 << 20);
    for (size_t unit = first; unit < std::min(end, clip.units.size()); ++unit) {
        const auto& bytes = clip.units[unit].bytes;
        std::ranges::copy(bytes, buffer.Allocate(static_cast<int32_t>(bytes.size())));
    }
}

host::Picture Transfer(MainConceptDecoder& decoder, zelmediatypes::PixelFormat format, int width, int height) {
    host::Picture picture = host::AllocatePicture(format, width, height);
    void* planes[3] = {picture.pixels.get()};
    int32_t strides[3] = {picture.rowBytes};
    const int32_t code = SV_ZELPixelFormatToSVPixelFormat(format);
    if (code >> 24 == 13) SV_GetBiPlanarBuffers(planes[0], code, width, height, planes, strides);
    if (code >> 24 == 9) SV_GetPlanarBuffers(planes[0], code, width, height, planes, strides);
    decoder.SetDestinationBuffer(planes, strides);
    decoder.SetDestinationWidthHeight(width, height);
    EXPECT_TRUE(decoder.TransferCurrentPicture());
    return picture;
}

bool Start(MainConceptDecoder& decoder, SegmentedMemoryBuffer& buffer) {
    decoder.SetCompressedBuffer(&buffer);
    decoder.FlushCache();
    return decoder.FindSequenceHeader() && decoder.ProcessSequenceHeader();
}

} // namespace

TEST(MainConceptDecoder, EveryUnitGivesItsPicture) {
    struct Case {
        const char* clip;
        char format[5];
    };
    constexpr Case kCases[] = {{"h264-long.mxf", "nv12"}, {"mpeg2-closed.mxf", "yv17"}, {"mpeg2-ntsc.mxf", "yuy3"}};
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.clip);
        const DecodedClip clip = test_support::DecodeWithFfmpeg(test_support::Clip(c.clip), 15);
        const auto format = Format(c.format);
        auto parameters = MakeParameters(format, clip, 1);
        SegmentedMemoryBuffer buffer(0);
        Fill(buffer, clip, 0, clip.units.size());

        std::unique_ptr<MainConceptDecoder> decoder;
        if (std::string_view(c.clip).starts_with("h264")) {
            decoder = std::make_unique<H264Decoder>(H264Decoder::CreateDecoder(parameters), parameters);
        } else {
            decoder = std::make_unique<MPEG2Decoder>(MPEG2Decoder::CreateDecoder(parameters), parameters);
        }
        ASSERT_TRUE(Start(*decoder, buffer));
        for (size_t unit = 0; unit < clip.units.size(); ++unit) {
            SCOPED_TRACE(unit);
            int32_t temporalReference = -1, flag = -1;
            ASSERT_TRUE(decoder->QueueNextPicture(temporalReference, flag));
            const auto& expected = clip.units[unit].picture;
            EXPECT_TRUE(test_support::GetCodes(Transfer(*decoder, format, expected.width, expected.height)) ==
                        expected);
        }
    }
}
