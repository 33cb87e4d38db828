#include "Decoding/GOPDecoderManager.h"

#include "importer/support/LongGOPClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/FfmpegPictures.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

using namespace Zarquin;
using test_support::LongGOPClip;
using test_support::PictureCodes;

namespace {

/// Pictures of a clip as ffmpeg decodes them, in the order in which they are shown.
std::vector<PictureCodes> DecodeInOrder(const std::string& path, size_t count) {
    constexpr size_t kReorderDepth = 4;
    auto clip = test_support::DecodeWithFfmpeg(path, count + kReorderDepth);
    std::vector<PictureCodes> shown(clip.units.size() + kReorderDepth);
    for (size_t unit = 0; unit < clip.units.size(); ++unit)
        shown[clip.shown[unit]] = std::move(clip.units[unit].picture);
    shown.resize(count);
    return shown;
}

bool Shows(const host::QPixReference& picture, const PictureCodes& expected) {
    return picture && test_support::GetCodes(host::GetPicture(picture.get())) == expected;
}

// ---- Whole clips

struct Case {
    const char* name;
    const char* stream;
    uint32_t codec;
    VmPixelFormat format;
    int64_t startPosition = 0, trackOrigin = 0;
};
constexpr Case kCases[] = {
    {"OpenGroups", "h264-open.h264", "avc "_codec, "nv12"_format},
    {"ClosedGroups", "h264-closed.h264", "avc "_codec, "nv12"_format},
    {"KeyFramesOnly", "h264-intra.h264", "avc "_codec, "nv12"_format},
    {"HEVC", "hevc.hevc", "hevc"_codec, "y210"_format},
    {"MPEG2", "mpeg2-open.mxf", "mpg2"_codec, "uyv7"_format},
    {"LaterPieceThatStartsLate", "h264-open.h264", "avc "_codec, "nv12"_format, 100, 2},
};
class GOPDecoderManagerOfClip : public testing::TestWithParam<Case> {};

TEST_P(GOPDecoderManagerOfClip, EveryFrameEqualsTheOneThatFfmpegDecodes) {
    const Case& test = GetParam();
    constexpr size_t kFrames = 25;
    const test_support::TemporaryFolder folder;
    const std::string stream = test_support::Clip(test.stream);
    std::string path = stream;
    if (!stream.ends_with(".mxf")) {
        path = folder / "clip.mxf";
        mxf_testing::WriteOP1a(path, mxf_testing::SplitElementaryStream(stream));
    }
    const auto expected = DecodeInOrder(stream, kFrames);
    const int64_t count = std::ssize(expected) - test.trackOrigin;
    const auto open = [&] {
        auto clip = std::make_unique<LongGOPClip>(path,
                                                  LongGOPClip::Description{.codec = test.codec,
                                                                           .pixelFormat = test.format,
                                                                           .width = expected[0].width,
                                                                           .height = expected[0].height,
                                                                           .startPosition = test.startPosition},
                                                  count);
        clip->essence->mTrackOrigin = test.trackOrigin;
        return clip;
    };

    std::vector<int64_t> forwards(count);
    std::iota(forwards.begin(), forwards.end(), 0);
    const std::vector<int64_t> backwards(forwards.rbegin(), forwards.rend());
    std::vector<int64_t> random = forwards;
    std::ranges::shuffle(random, std::minstd_rand());
    const auto isRight = [&](int64_t frame, const host::QPixReference& picture) {
        return Shows(picture, expected[frame + test.trackOrigin]);
    };
    for (const auto& order : {forwards, backwards, random}) {
        const auto clip = open();
        for (const int64_t frame : order) ASSERT_TRUE(clip->RequestFrame(test.startPosition + frame));
        for (const int64_t frame : order)
            ASSERT_TRUE(isRight(frame, clip->WaitForFrame(test.startPosition + frame))) << frame;
    }
    const auto clip = open();
    for (const int64_t frame : random)
        ASSERT_TRUE(isRight(frame, clip->FetchFrame(test.startPosition + frame))) << frame;
}
INSTANTIATE_TEST_SUITE_P(, GOPDecoderManagerOfClip, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

} // namespace
