/*
 * Decodes the first unit of several clips with decompressors from CodecFactory and compares the
 * sample codes with those that ffmpeg gets from the same unit. All codecs take the same path:
 * make, Open, Decode into a requested format, then GetCodes, which makes pictures of different
 * layouts comparable.
 */
#include "Pakrill/CodecFactory.h"

#include "Quorbit/Quorbit.h"
#include "support/FfmpegPictures.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace Pakrill;
using test_support::DecodedClip;
using zelcore::allocator::RecycledMemory;

namespace {

zelmediatypes::PixelFormat Format(const char (&name)[5]) { return QB::SDKToBEPixelFormat(MakePixelFormatName(name)); }

// The pointer starts out null, so the test's assertion catches a factory that makes nothing.
std::shared_ptr<DecompressorBase> Make(const char (&codec)[5]) {
    std::shared_ptr<DecompressorBase> decompressor;
    CodecFactory::MakeDecompressor(MakeCodecType(codec), decompressor, 5);
    return decompressor;
}

} // namespace

TEST(Decompressor, PicturesHoldTheCodesThatFfmpegDecodes) {
    struct Case {
        const char* clip;
        char codec[5], format[5];
    };
    // Two clips come twice with different target formats, because the codes must not depend on the
    // layout they are written to.
    constexpr Case kCases[] = {
        {"dnxhd.mxf", "dnhd", "uyv7"},        {"dnxhr-hq.mxf", "dnhd", "yuy3"}, {"prores.mxf", "apch", "v211"},
        {"prores.mxf", "apch", "y210"},       {"avci100.mxf", "avci", "v211"},  {"mpeg2-closed.mxf", "mp2i", "yv17"},
        {"mpeg2-closed.mxf", "mp2i", "nv12"}, {"jpeg2000.mxf", "kaka", "uyv7"},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(std::string(c.clip) + " " + c.format);
        const DecodedClip clip = test_support::DecodeWithFfmpeg(test_support::Clip(c.clip), 1);
        const auto decompressor = Make(c.codec);
        ASSERT_TRUE(decompressor);
        ASSERT_EQ(decompressor->Open(0, 0, 0, MakeDNxHDCodecParams(0, 0, 4, 0), {}), 0);
        const auto& unit = clip.units[0];
        QPixHandle picture = nullptr;
        // The size is that of ffmpeg's picture, so both sides describe the same area.
        ASSERT_EQ(decompressor->Decode(unit.bytes.data(), unit.bytes.size(), unit.picture.width, unit.picture.height,
                                       Format(c.format), &picture, nullptr),
                  0);
        const host::QPixReference reference(picture);
        EXPECT_TRUE(test_support::GetCodes(host::GetPicture(picture)) == unit.picture);
    }
}
