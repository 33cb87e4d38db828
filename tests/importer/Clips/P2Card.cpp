/*
 * Writes P2 cards with real media for other tests and opens clips from them. AddP2Clip makes the
 * folders and files of one clip; AddP2Shot calls it for each part of a split recording, after
 * building the XML that links the parts. OpenClip returns the segments of an opened clip, in a
 * form that can be compared directly with the paths from AddP2Shot.
 */
#include "importer/Clips/P2Card.h"

#include "Clips/ParentMediaContainer.h"
#include "HSX/File.h"
#include "mxf/testing/MxfTestWriter.h"

#include <gtest/gtest.h>

#include <fstream>

namespace test_support {

namespace {

constexpr int kFrames = 10;

std::string Tag(const std::string& name, const std::string& content) {
    return "<" + name + ">" + content + "</" + name + ">";
}

std::string Link(const std::string& name, const P2Clip& clip) {
    return Tag(name, Tag("GlobalClipID", clip.id) + Tag("ClipName", clip.name));
}

} // namespace

std::u16string AddP2Clip(const P2Clip& clip) {
    const std::filesystem::path contents = clip.card / "CONTENTS";
    for (const char* folder : {"AUDIO", "CLIP", "ICON", "PROXY", "VIDEO"})
        std::filesystem::create_directories(contents / folder);

    const mxf_testing::ClipOptions options{.company = u"Panasonic", .product = u"P2"};
    const std::filesystem::path video = contents / "VIDEO" / (clip.name + ".MXF");
    // The first byte tells the clips of a test apart.
    const mxf_testing::AccessUnit picture(mxf_testing::Bytes(1000, static_cast<uint8_t>(clip.name.back())));
    mxf_testing::WriteOPAtom(video, std::vector(kFrames, picture), options);
    // The channel number is appended to the clip name, so 0001 gets 000100.MXF and 000101.MXF.
    for (const char* channel : {"00", "01"})
        mxf_testing::WriteOPAtom(contents / "AUDIO" / (clip.name + channel + ".MXF"), mxf_testing::SoundTrack{},
                                 options);
    // The content is inserted as it is and has to be well-formed XML. The unnamed stream closes at
    // the end of the statement, so the file is complete before the function returns.
    std::ofstream(contents / "CLIP" / (clip.name + ".XML"))
        << Tag("P2Main", Tag("ClipContent", Tag("ClipName", clip.name) + Tag("GlobalClipID", clip.id) + clip.content));
    std::ofstream(contents / "ICON" / (clip.name + ".BMP")) << "BM";
    return HSX::FromSystemPath(video.string());
}

std::vector<std::u16string> AddP2Shot(const std::vector<P2Clip>& clips) {
    std::vector<std::u16string> paths;
    for (size_t i = 0; i < clips.size(); ++i) {
        // Every part names the first one as Top, the first itself included. The first has no
        // Previous and the last no Next; of three parts only the middle one has all three links.
        const std::string links = Link("Top", clips.front()) + (i > 0 ? Link("Previous", clips[i - 1]) : "") +
                                  (i + 1 < clips.size() ? Link("Next", clips[i + 1]) : "");
        P2Clip clip = clips[i];
        // Each part starts where the one before it ends: three parts have the offsets 0, 10 and
        // 20.
        clip.content = Tag("Duration", std::to_string(kFrames)) +
                       Tag("Relation", Tag("OffsetInShot", std::to_string(kFrames * i)) + Tag("Connection", links));
        paths.push_back(AddP2Clip(clip));
    }
    return paths;
}

std::vector<std::u16string> OpenClip(const std::u16string& path) {
    Zarquin::ParentMediaContainer container;
    EXPECT_TRUE(container.Initialize(path));
    std::vector<std::u16string> paths;
    for (const auto& segment : container.mSegments) paths.push_back(segment->mPath);
    return paths;
}

} // namespace test_support
