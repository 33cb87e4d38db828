/*
 * Checks that a transferred picture has only its visible rows, whatever height the decoder works
 * with. For several codecs and pixel formats, the first compressed picture of a clip goes through
 * a borrowed MainConcept decoder, and TransferPicture hands over the result, which must equal
 * FFmpeg's picture.
 */
#include "Decoding/GOPFrameTransfer.h"

#include "Brastel/SegmentedMemoryBuffer.h"
#include "Codecs/CodecFamilies.h"
#include "FileModel/MediaFileDescriptor.h"
#include "support/FfmpegPictures.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace GOPFrameTransferTest {
using namespace Zarquin;

TEST(GOPFrameTransfer, RowsThatADecoderNeedsBesideThePictureAreCutOff) {
    struct Case {
        const char* clip;
        uint32_t codec;
        VmPixelFormat format;
    };
    constexpr Case kCases[] = {{"mpeg2-open.mxf", "mpg2"_codec, "yuy3"_format},
                               {"mpeg2-closed.mxf", "mpg2"_codec, "yv17"_format},
                               {"h264-long.mxf", "avc "_codec, "nv12"_format},
                               {"hevc.hevc", "hevc"_codec, "y210"_format}};
    // Added to the picture's height as the decoder's height, so a picture of 180 rows would be
    // transferred from 188 and must still come out with 180.
    constexpr int32_t kMoreRows = 8;
    constexpr uint32_t kPoolKey = 4711;
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.clip);
        const auto clip = test_support::DecodeWithFfmpeg(test_support::Clip(test.clip), 1);
        const auto& [bytes, expected] = clip.units[0];
        MediaFileDescriptor file(u"", 0);
        VideoFormatInfo video;
        video.mWidth = expected.width;
        video.mHeight = expected.height;
        file.SetVideoFormatInfo(video);
        OmnivorousEssenceDescriptor essence;
        essence.mCodec = test.codec;
        essence.mPixelFormat = test.format;

        // Declared before the decoder, which is given a pointer to it, so that it is destroyed
        // after the decoder is let go.
        SegmentedMemoryBuffer buffer(0);
        std::ranges::copy(bytes, buffer.Allocate(static_cast<int32_t>(bytes.size())));
        const auto decoder = BorrowMainConceptDecoder(essence, file, kPoolKey, false);
        ASSERT_TRUE(decoder);
        decoder->SetCompressedBuffer(&buffer);
        decoder->FlushCache();
        int32_t temporalReference = 0, flag = 0;
        // The order matters: the sequence header is found, then processed, and only then can a
        // picture be queued. A failing step keeps the later ones from running.
        ASSERT_TRUE(decoder->FindSequenceHeader() && decoder->ProcessSequenceHeader() &&
                    decoder->QueueNextPicture(temporalReference, flag));
        // The same queued picture is transferred for both heights. The run without extra rows
        // shows that the plain case is unaffected.
        for (const int32_t more : {0, kMoreRows}) {
            const auto picture =
                TransferPicture(essence, *decoder, expected.width, expected.height, expected.height + more,
                                [&] { return decoder->TransferCurrentPicture(); });
            ASSERT_TRUE(picture);
            EXPECT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == expected) << more;
        }
    }
    // Runs after the loop, when no borrowed decoder is held here any more.
    MainConceptDecoder::PurgePoolByID(kPoolKey);
}
} // namespace GOPFrameTransferTest
