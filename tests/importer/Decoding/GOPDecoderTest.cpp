#include "Decoding/GOPDecoder.h"

#include "importer/Index/LongGOP.h"
#include "importer/support/LongGOPClip.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace Zarquin;
using test_support::LongGOPClip;

namespace {

struct Bounds {
    int64_t first, last;
    bool operator==(const Bounds&) const = default;
};

/// The frames that come with one, as the types and times of the pictures tell.
Bounds FindBounds(const LongGOP& clip, int64_t frame) {
    const auto& stored = clip.stored;
    const auto start = stored.begin() + clip.GetKeyFrame(frame);
    const auto next = std::find_if(start + 1, stored.end(), [](const auto& picture) { return picture.isIFrame; });
    Bounds bounds{start->display, start->display};
    for (auto picture = start; picture != stored.end(); ++picture) {
        // Some pictures behind the next key frame are shown before it and need both.
        const bool isOfThisGroup = picture < next || (next != stored.end() && picture->display < next->display);
        if (!isOfThisGroup || (picture->display < start->display && start != stored.begin())) continue;
        bounds.last = std::max(bounds.last, picture->display);
        if (picture > next) bounds.last = std::max(bounds.last, next->display);
    }
    return bounds;
}

} // namespace

TEST(GOPDecoder, AGroupBeginsAndEndsWhereItsReferencesDo) {
    const test_support::TemporaryFolder folder;
    for (const char* name : {"h264-open.h264", "h264-closed.h264", "hevc.hevc"}) {
        SCOPED_TRACE(name);
        const auto pictures = mxf_testing::SplitElementaryStream(test_support::Clip(name));
        const std::string path = folder / (name + std::string(".mxf"));
        mxf_testing::WriteOP1a(path, pictures);
        const LongGOP expected(pictures);
        const LongGOPClip clip(path, {"avc "_codec, "nv12"_format, 320, 180}, std::ssize(pictures));
        for (int64_t frame = 0; frame < std::ssize(pictures); ++frame) {
            GOPDecoder decoder(clip.essence, clip.file, clip.GetHostFrames(), false);
            ASSERT_TRUE(decoder.FindGOP(frame));
            EXPECT_TRUE((Bounds{decoder.GetFirstDeliverableFrame(), decoder.GetLastDeliverableFrame()} ==
                         FindBounds(expected, frame)))
                << frame << ": " << decoder.GetFirstDeliverableFrame() << "-" << decoder.GetLastDeliverableFrame()
                << " instead of " << FindBounds(expected, frame).first << "-" << FindBounds(expected, frame).last;
        }
    }
}
