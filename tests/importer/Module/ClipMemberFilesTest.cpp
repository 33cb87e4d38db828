/*
 * Calls the importer through its one entry point, as a host does, to check which files make up a
 * clip, where their copies go and when the clip's content state changes. An OpenClip opens its
 * file when constructed and closes it when destroyed; in between, its methods ask about that one
 * instance. Copying takes two calls: the importer first turns the requested path into the real
 * destination, and that result is then passed to the copying selector. The content state is asked
 * by path alone and needs no open clip. Files are made in temporary folders, so a test may
 * overwrite, link or remove them.
 */
#include "Module/Zarquin.h"

#include "Clips/ParentMediaContainer.h"
#include "FileModel/MediaFileDescriptor.h"
#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "host/HostApplication.h"
#include "importer/Clips/P2Card.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Trace.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>

namespace ClipMemberFilesTest {
using Importer = Zarquin::Zarquin;

namespace fs = std::filesystem;

namespace {

std::u16string ToPath(const fs::path& path) { return HSX::FromSystemPath(path.string()); }

std::string Read(const fs::path& path) {
    // A file that can't be opened reads as an empty string, so two missing files would compare
    // equal.
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// What the two parameters mean depends on the selector: 39 takes the handle and a record, 9 takes
// nothing and the instance, the others used here take just their record.
int32_t Call(int32_t selector, void* parameter1, void* parameter2 = nullptr) {
    return Importer::ImportEntry(selector, host::GetStandardParameters(), parameter1, parameter2);
}

/// A clip as the host has it open.
struct OpenClip {
    // The suites are registered before the first call. The record gets a pointer into the member
    // path, which lives as long as the clip does. The result is checked with EXPECT because ASSERT
    // returns from the function and can't be used in a constructor; after a failure the test goes
    // on with whatever instance the record holds.
    explicit OpenClip(const fs::path& file) : path(ToPath(file)) {
        Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
        host::OpenFileRecord record{};
        record.path = path.c_str();
        uint64_t handle = 0;
        EXPECT_EQ(Call(39, &handle, &record), host::kNoError);
        instance = record.instance;
    }
    // Closes the instance that the constructor got, so there must be one OpenClip for each opening
    // and no copies of it.
    ~OpenClip() { Call(9, nullptr, instance); }

    /// For both copying selectors.
    template <class Record>
    Record MakeRequest(const std::u16string& destination) const {
        // The record holds bare pointers to both paths. The caller must therefore keep the
        // destination in a named string until its call has returned.
        Record record{};
        record.instance = instance;
        record.source = path.c_str();
        record.destination = destination.c_str();
        return record;
    }
    std::u16string GetDestination(const fs::path& requested) const {
        const std::u16string destination = ToPath(requested);
        auto record = MakeRequest<host::DestinationPathRecord>(destination);
        EXPECT_EQ(Call(56, &record), host::kNoError);
        // The importer hands over a path in memory of the host's suite. It is copied into a string
        // first and then given back through the same suite.
        const std::u16string result = record.path;
        host::GetStandardParameters()->suites->memory->Release(record.path);
        return result;
    }
    // Asks for the destination first and copies to that, as the importer may change name and
    // folder. Progress runs up to 1000, so the default stopAt of 2000 is never reached, while 0
    // stops the copy at the first report.
    int32_t Copy(const fs::path& requested, std::vector<int32_t>* progress = nullptr, int32_t stopAt = 2000) const {
        const std::u16string destination = GetDestination(requested);
        auto record = MakeRequest<host::CopyRecord>(destination);
        // The callback must be a plain function pointer and so can't capture anything. List and
        // limit travel through hostData instead; the pair is a local variable and is valid for the
        // one call below.
        std::pair state(progress, stopAt);
        record.hostData = &state;
        record.progress = [](int32_t done, int32_t maximum, void* data) {
            EXPECT_EQ(maximum, 1000);
            auto& [list, stop] = *static_cast<decltype(state)*>(data);
            if (list) list->push_back(done);
            // Anything but 0 asks the importer to stop.
            return int32_t{done >= stop};
        };
        return Call(51, &record);
    }
    // Asks twice: without a list to learn the number, then with a list of that size to have it
    // filled. The list is sized before extra is added, so with extra 1 and a clip of one file the
    // record claims two places although there is one.
    std::vector<std::u16string> ListFiles(int32_t extra = 0) const {
        const auto* strings = Zarquin::GetHostSuite<host::StringSuite>();
        host::InputFileListRecord record{};
        record.instance = instance;
        host::HostString file{};
        strings->FromUTF16(path.c_str(), &file);
        record.path = file;
        EXPECT_EQ(Call(59, &record), host::kNoError);
        std::vector<host::HostString> list(record.count);
        record.count += extra;
        record.paths = list.data();
        EXPECT_EQ(Call(59, &record), host::kNoError);
        std::vector<std::u16string> paths;
        for (host::HostString& each : list) {
            // Places left without text are skipped in the result, but each string is disposed of,
            // filled or not.
            if (each.text) paths.push_back(std::u16string(each.text, each.length));
            strings->Dispose(&each);
        }
        strings->Dispose(&file);
        return paths;
    }

    const std::u16string path;
    void* instance = nullptr;
};

std::string GetContentState(const fs::path& path) {
    const std::u16string text = ToPath(path);
    host::ContentStateRecord record{};
    record.path = text.c_str();
    EXPECT_EQ(Call(57, &record), host::kNoError);
    return record.identifier;
}

// Appending creates a missing file and keeps the content of an existing one. The stream is a
// temporary and is closed before the time is set, so that closing can't change the time again.
// Fixed seconds make the result independent of the clock.
void Touch(const fs::path& path, int seconds) {
    fs::create_directories(path.parent_path());
    std::ofstream(path, std::ios::app);
    fs::last_write_time(path, fs::file_time_type(std::chrono::seconds(seconds)));
}

} // namespace

TEST(ClipMemberFiles, TheContentStateFollowsTheFileAndItsSidecar) {
    struct Case {
        const char *media, *other; ///< what must be there besides
        const char *sidecar, *ignored;
    };
    // The sidecar's place depends on what else is there. For clip.mxf, clip.xmp goes before
    // clip.mxf.xmp, which counts if it is alone. For Sub/C1S01.MP4 it is Clip/C1M01.XMP if
    // Clip/C1.MXF exists, otherwise the file beside the media; with a folder named "sub" it is the
    // one beside it even though Clip/C1.MXF exists.
    constexpr Case kCases[] = {
        {"clip.mxf", "", "clip.xmp", "clip.mxf.xmp"},
        {"clip.mxf", "", "clip.mxf.xmp", "clipM01.xmp"},
        {"Sub/C1S01.MP4", "Clip/C1.MXF", "Clip/C1M01.XMP", "Sub/C1S01.xmp"},
        {"Sub/C1S01.MP4", "", "Sub/C1S01.xmp", "Clip/C1M01.XMP"},
        {"sub/C1S01.MP4", "Clip/C1.MXF", "sub/C1S01.xmp", "Clip/C1M01.XMP"},
        {"A/CONTENTS/VIDEO/1.MXF", "A/CONTENTS/CLIP/1.XML", "A/CONTENTS/CLIP/1.XMP", "A/CONTENTS/VIDEO/1.xmp"},
        {"A/CONTENTS/CLIPS001/AA0001/AA000101.MXF", "A/CONTENTS/CLIPS001/INDEX.MIF",
         "A/CONTENTS/CLIPS001/AA0001/AA0001.XMP", "A/CONTENTS/CLIPS001/AA0001/AA000101.XMP"},
        {"A/CONTENTS/CLIPS001/A001C001.MXF", "A/CONTENTS/CLIPS001/INDEX.MIF", "A/CONTENTS/CLIPS001/A001C001.XMP",
         "A/CONTENTS/CLIPS001/CLIPS001.XMP"},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.sidecar);
        const test_support::TemporaryFolder folder;
        const fs::path media = folder / test.media;
        std::set<std::string> states;
        // True if the state differs from all earlier ones of this case, not just from the last
        // one.
        const auto note = [&] { return states.insert(GetContentState(media)).second; };
        Touch(media, 1);
        if (*test.other) Touch(folder / test.other, 1);
        EXPECT_TRUE(note());
        Touch(folder / test.sidecar, 1);
        EXPECT_TRUE(note());
        // The other candidate now exists too, but the chosen sidecar goes first, so the state must
        // stay as it was.
        Touch(folder / test.ignored, 1);
        EXPECT_FALSE(note());
        Touch(folder / test.sidecar, 2);
        EXPECT_TRUE(note());
        Touch(media, 2);
        EXPECT_TRUE(note());
        // The file was empty and gets six bytes, then its time is set back to 2. Only content and
        // size differ now, so the time alone can't be what the state follows.
        std::ofstream(media) << "longer";
        Touch(media, 2);
        EXPECT_TRUE(note());
        for (const std::string& state : states) {
            EXPECT_EQ(state.size(), 36u);
            EXPECT_EQ(state.find_first_not_of("0123456789abcdef-"), std::string::npos) << state;
        }
    }
    // For a file that isn't there the selector answers that it is unsupported and gives no state.
    host::ContentStateRecord record{};
    record.path = u"/nowhere/clip.mxf";
    EXPECT_EQ(Call(57, &record), host::kUnsupported);
}

namespace {

/// A clip whose sound lies in its video file and in two others, as its description leaves it.
struct ClipOfManyFiles {
    ClipOfManyFiles() {
        // Makes the inherited member's name accessible. The member pointer taken through Access
        // still belongs to Importer, so it can be applied to the open instance, which was never an
        // Access.
        struct Access : Importer {
            using Importer::mContainer;
        };
        const auto segment = (static_cast<Importer*>(clip.instance)->*(&Access::mContainer))->mSegments.front();
        for (const std::string& name : names)
            segment->AddAudioFile(std::make_shared<Zarquin::MediaFileDescriptor>(ToPath(folder / name), 0));
        Zarquin::VideoFormatInfo format;
        format.mDuration = 3;
        segment->GetVideoFileDescriptor()->SetVideoFormatInfo(format);
        // Copies of this clip need an existing folder; the test below expects a failure for one
        // that is missing.
        fs::create_directory(folder / "out");
    }
    // Runs while the clip member is initialized, so the files exist before the importer opens the
    // first one. All three are copies of one file, so one content serves for every comparison.
    std::string Create() {
        for (const std::string& name : names) fs::copy(test_support::Clip("tiny.mxf"), folder / name);
        return folder / names.front();
    }

    // The order of these members matters: Create uses the folder and the names, so both must be
    // declared before the clip. At the end the clip is closed before its folder goes.
    const test_support::TemporaryFolder folder;
    const std::vector<std::string> names{"shot.mxf", "shot_A1.mxf", "other.mxf"};
    const OpenClip clip{Create()};
};

} // namespace

TEST(ClipMemberFiles, AClipOfManyFilesIsCopiedUnderItsNewName) {
    const ClipOfManyFiles files;
    // Bound by reference, as a copy of the clip would close the same instance a second time.
    const auto& [folder, names, clip] = files;
    EXPECT_EQ(clip.ListFiles(),
              (std::vector{ToPath(folder / "shot.mxf"), ToPath(folder / "shot_A1.mxf"), ToPath(folder / "other.mxf")}));
    std::vector<int32_t> progress;
    ASSERT_EQ(clip.Copy(folder / "out/new.MXF", &progress), host::kNoError);
    EXPECT_EQ(progress, (std::vector<int32_t>{1000, 1000, 1000})) << "once for each small file";
    // The new name replaces "shot" wherever a file's name begins with it, so shot_A1.mxf becomes
    // new_A1.mxf with its own extension. A name unlike the clip's, such as other.mxf, stays.
    for (const char* name : {"new.MXF", "new_A1.mxf", "other.mxf"})
        EXPECT_EQ(Read(folder / (std::string("out/") + name)), Read(folder / "shot.mxf"));

    fs::create_directory(folder / "stopped");
    // The limit 0 stops the copy at its first report, and what was written until then must be gone
    // again.
    EXPECT_EQ(clip.Copy(folder / "stopped/new.mxf", nullptr, 0), host::kCopyStopped);
    EXPECT_TRUE(fs::is_empty(folder / "stopped"));
    EXPECT_EQ(clip.Copy(folder / "missing/new.mxf"), host::kCopyFailed);
    // The link leads back to the folder itself, so here/shot.mxf is the clip's own file under a
    // path that differs as text.
    fs::create_directory_symlink(".", folder / "here");
    // The name new.mxf is free, but the clip's other.mxf keeps its name and would land on itself,
    // so this destination is refused as well.
    for (const char* ownName : {"shot.mxf", "new.mxf", "other.mxf", "here/shot.mxf", "here/other.mxf"})
        EXPECT_EQ(clip.Copy(folder / ownName), host::kCopyFailed) << "would go over a file of the clip";
    for (const std::string& name : names) EXPECT_EQ(Read(folder / name), Read(test_support::Clip("tiny.mxf")));
}

TEST(ClipMemberFiles, OnlyTheNamedFileIsWrittenOver) {
    const ClipOfManyFiles files;
    const auto& [folder, names, clip] = files;
    const fs::path out = folder / "out", own = out / "shot.mxf", sound = out / "shot_A1.mxf";
    const std::string content = Read(folder / "shot.mxf");
    // Opening without append truncates, so the file then holds just this text.
    const auto store = [](const fs::path& path) { std::ofstream(path) << "another's"; };

    store(own);
    store(sound);
    EXPECT_EQ(clip.Copy(own), host::kCopyFailed);
    EXPECT_EQ(Read(sound), "another's");
    EXPECT_EQ(Read(own), "another's") << "nothing was begun";
    EXPECT_FALSE(fs::exists(out / "other.mxf"));

    // The sound now has the content that the copy would give it, and only the named file still
    // differs. Such a file is no obstacle, so the copy succeeds, and a second round over the
    // finished copy does too.
    fs::copy(folder / "shot.mxf", sound, fs::copy_options::overwrite_existing); // half of the clip
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(clip.Copy(own), host::kNoError);
        for (const std::string& name : names) EXPECT_EQ(Read(out / name), content);
    }

    const fs::path far = folder / "far";
    using Link = void (*)(const fs::path&, const fs::path&, std::error_code&);
    // The casts pick the overloads with an error code. Whether own is a hard or a symbolic link to
    // far, writing into it would change a file that nobody named, so the copy must fail and far
    // must keep its text.
    for (const Link link : {Link(fs::create_hard_link), Link(fs::create_symlink)}) {
        store(far);
        fs::remove(own);
        std::error_code error;
        link(far, own, error);
        EXPECT_EQ(clip.Copy(own), host::kCopyFailed);
        EXPECT_EQ(Read(far), "another's");
    }
}

TEST(ClipMemberFiles, ACardIsListedAndCopiedWithItsTree) {
    const test_support::TemporaryFolder folder;
    const auto shot =
        test_support::AddP2Shot({{folder / "A", "0001", "members 1", ""}, {folder / "A", "0002", "members 2", ""}});
    const OpenClip clip(HSX::ToSystemPath(shot[1]));
    EXPECT_EQ(clip.ListFiles().size(), 12u);
    // The requested file name leads to a place inside the card's own tree, below the requested
    // folder. The test doesn't create "out" here, so copying has to make the folders itself.
    EXPECT_EQ(clip.GetDestination(folder / "out/0002.MXF"), ToPath(folder / "out/A/CONTENTS/VIDEO/0002.MXF"));
    std::vector<int32_t> progress;
    ASSERT_EQ(clip.Copy(folder / "out/0002.MXF", &progress), host::kNoError);
    // The card's files share one scale: two reports, 500 and then 1000, for the twelve files.
    EXPECT_EQ(progress, (std::vector<int32_t>{500, 1000}));
    const OpenClip copy(folder / "out/A/CONTENTS/VIDEO/0002.MXF");
    EXPECT_EQ(copy.ListFiles().size(), 12u);
}

TEST(ClipMemberFiles, ASplitRecordingStaysWholeWithoutItsCard) {
    const test_support::TemporaryFolder folder;
    const auto shot =
        test_support::AddP2Shot({{folder / "A", "0001", "whole 1", ""}, {folder / "A", "0002", "whole 2", ""}});
    fs::remove_all(folder / "A/CONTENTS/ICON"); // now it is no card
    const OpenClip clip(HSX::ToSystemPath(shot[1]));
    EXPECT_EQ(clip.ListFiles().size(), 4u) << "with the descriptions, which name each other";
    fs::create_directory(folder / "out");
    EXPECT_EQ(clip.GetDestination(folder / "out/new.mxf"), ToPath(folder / "out/0002.MXF")) << "known by its name";
    // The second round finds the first one's files with equal content and must succeed as well.
    for (int round = 0; round < 2; ++round) ASSERT_EQ(clip.Copy(folder / "out/0002.MXF"), host::kNoError);
    EXPECT_EQ(test_support::OpenClip(ToPath(folder / "out/0002.MXF")).size(), 2u);
}

TEST(ClipMemberFiles, FilesThatAServersClipNamesKeepTheirPlaces) {
    using namespace mxf_testing;
    const test_support::TemporaryFolder folder;
    // There is no "media" folder in "out": copying has to create it for media/video.dv.
    for (const char* name : {"server/media", "out"}) fs::create_directories(folder / name);
    // Each file contains its own name as text, which makes the comparison after copying simple. So
    // sound.wav has 9 bytes, the size checked at the end.
    for (const std::string name : {"media/video.dv", "sound.wav"}) std::ofstream(folder / ("server/" + name)) << name;
    WriteOP1b(folder / "server/clip.mxf", std::vector<AccessUnit>(3, Bytes(1000)), {{}},
              {.company = u"Grass Valley", .product = u"K2", .adjust = [](Metadata& metadata) {
                   for (const auto& [descriptor, url] : {std::pair("CDCIEssenceDescriptor", u"media/video.dv"),
                                                         {"WaveAudioEssenceDescriptor", u"sound.wav"}})
                       metadata[descriptor].Append("Locators", metadata.Add("NetworkLocator").Put("URLString", url));
               }});
    const OpenClip clip(folder / "server/clip.mxf");
    EXPECT_EQ(clip.ListFiles().size(), 3u);
    ASSERT_EQ(clip.Copy(folder / "out/clip of today.mxf"), host::kNoError);
    EXPECT_EQ(Read(folder / "out/clip of today.mxf"), Read(folder / "server/clip.mxf"));
    for (const std::string name : {"media/video.dv", "sound.wav"}) EXPECT_EQ(Read(folder / ("out/" + name)), name);
    // In the clip's own folder the named files would be copied onto themselves. They are what the
    // new clip needs, so this succeeds, whereas the name of one of them is refused as a
    // destination.
    EXPECT_EQ(clip.Copy(folder / "server/the same again.mxf"), host::kNoError);
    EXPECT_EQ(clip.Copy(folder / "server/sound.wav"), host::kCopyFailed);
    EXPECT_EQ(fs::file_size(folder / "server/sound.wav"), 9u) << "the clip itself needs it";
}

TEST(ClipMemberFiles, AnOrdinaryFileIsItsOnlyMember) {
    const OpenClip clip(test_support::Clip("tiny.mxf"));
    EXPECT_EQ(clip.ListFiles(), std::vector{clip.path});
    EXPECT_EQ(clip.GetDestination("/out/new.mxf"), u"/out/new.mxf");

    std::string report;
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view text) { report += text; });
    EXPECT_EQ(clip.ListFiles(1), std::vector{clip.path});
    // The sink refers to the local report, so it must be removed before the test ends.
    zelcore::debug::SetTraceSink({});
    EXPECT_NE(report.find("Mismatch between the number of files"), std::string::npos);
}
} // namespace ClipMemberFilesTest
