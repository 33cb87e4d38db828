#include "support/DamagedClips.h"
#include "support/FfmpegStream.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"

#include <nlohmann/json.hpp>

#include <sys/wait.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

namespace ZelhostTest {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

struct Outcome {
    int exitCode;
    std::string output;
};

// Catches standard output alone; a command that wants its messages too has to redirect them. In a
// pipeline the exit code is that of the last command.
Outcome RunShell(const std::string& command) {
    Outcome outcome{};
    std::FILE* pipe = popen(command.c_str(), "r");
    char buffer[4096];
    // Reads to the end before pclose, as closing early could break off a command that is still
    // writing.
    for (size_t size; (size = std::fread(buffer, 1, sizeof(buffer), pipe)) > 0;) outcome.output.append(buffer, size);
    outcome.exitCode = WEXITSTATUS(pclose(pipe));
    return outcome;
}

/// The host program on a clip of the synthetic importer.
class Zelhost : public testing::Test {
protected:
    // The tests tell the clips apart by name. The content is nine bytes long, which a later test
    // uses to see that a file was not written over.
    Zelhost() {
        std::ofstream(mFolder / "clip") << "synthetic";
        std::ofstream(mFolder / "slow") << "synthetic";
        std::ofstream(mFolder / "vast") << "synthetic";
        std::ofstream(mFolder / "scratched") << "synthetic";
        std::ofstream(mFolder / "unreadable") << "synthetic";
        std::ofstream(mFolder / "empty");
    }

    /// `{}` in the arguments stands for the test's folder. `reader` takes the output first.
    Outcome Run(std::string arguments, const std::string& reader = {}) {
        // Starts from the front after each replacement, so it would not end if the folder's own
        // path contained the braces.
        for (size_t at; (at = arguments.find("{}")) != std::string::npos;)
            arguments.replace(at, 2, mFolder.Path().string());
        // The importer option follows the arguments, so a pipe cannot be part of them and comes as
        // reader instead. Redirections can, as the shell takes them anywhere in a command.
        return RunShell(test_support::BuildFolder() + "/zelhost " + arguments +
                        " --debug host.Importer=" + test_support::BuildFolder() + "/SyntheticImporter.so" + reader);
    }

    test_support::TemporaryFolder mFolder;
};

TEST_F(Zelhost, TellsWhatTheImporterSays) {
    const Outcome outcome = Run("info {}/clip --json");
    ASSERT_EQ(outcome.exitCode, 0);
    // Compares parsed values, so the order of the names and the spacing do not matter.
    EXPECT_EQ(nlohmann::json::parse(outcome.output), nlohmann::json::parse(R"({
        "width": 16, "height": 8, "pixelAspect": "1/1", "frameRate": "25/1", "frames": 50,
        "startTimecode": "10:00:00:00", "fieldType": 0, "codec": "syn ", "audioChannels": 3,
        "audioSampleRate": 48000, "audioFrames": 96000, "unfinished": false, "analysis": "synthetic"})"));

    EXPECT_THAT(Run("info {}/clip").output, HasSubstr("delivers   bgra 16 x 8; bgra 8 x 4;\n"));
}

TEST_F(Zelhost, SaysThatAFileLacksItsEnd) {
    const std::string path = mFolder / "clip.mxf", info = test_support::BuildFolder() + "/zelhost info " + path;
    std::filesystem::copy(test_support::Clip("tiny.mxf"), path);
    EXPECT_THAT(RunShell(info).output, testing::Not(HasSubstr("unfinished")));
    // Half of the file is gone now; the same command has to report that, after saying nothing of
    // it for the whole file.
    std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);
    EXPECT_THAT(RunShell(info).output, HasSubstr("\nstate      unfinished: "));
}

TEST_F(Zelhost, PlaysFramesInTheOrderAskedFor) {
    struct Case {
        const char* arguments;
        size_t count;
        int first, second, last;
    };
    // A range may run backwards: 49-40 gives ten frames that begin with 49 and 48.
    constexpr Case kCases[] = {
        {"", 50, 0, 1, 49},
        {"--frames 10-15", 6, 10, 11, 15}, // with frames that never come asynchronously
        {"--frames 49-40", 10, 49, 48, 40},
        {"--frames 7", 1, 7, 7, 7},
    };
    constexpr size_t kFrameSize = 16 * 8 * 4;
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.arguments);
        const Outcome outcome = Run(std::string("play {}/clip --raw - 2>/dev/null ") + test.arguments);
        ASSERT_EQ(outcome.exitCode, 0);
        ASSERT_EQ(outcome.output.size(), test.count * kFrameSize);
        // The first byte of each picture holds its frame number, so the raw output tells which
        // frames came and in what order.
        const auto frameAt = [&](size_t position) { return int(outcome.output[position * kFrameSize]); };
        EXPECT_EQ(frameAt(0), test.first);
        // With a single frame there is no second one, so position 0 is looked at again.
        EXPECT_EQ(frameAt(std::min<size_t>(1, test.count - 1)), test.second);
        EXPECT_EQ(frameAt(test.count - 1), test.last);
    }

    // head closes the pipe after 3000 bytes, so play has to begin writing early and to end when
    // its reader has gone.
    EXPECT_EQ(Run("play {}/vast --raw - 2>/dev/null", " | head -c 3000").output.size(), 3000u) << "none is listed";

    const Outcome outcome = Run("play {}/clip --random --raw - 2>/dev/null");
    std::vector<int> frames;
    for (size_t at = 0; at < outcome.output.size(); at += kFrameSize) frames.push_back(outcome.output[at]);
    // The order must differ from the sorted one, yet after sorting each number from 0 to 49 has to
    // be there once. A fair shuffle of 50 frames practically never comes out sorted.
    EXPECT_FALSE(std::ranges::is_sorted(frames));
    std::ranges::sort(frames);
    ASSERT_EQ(frames.size(), 50u);
    for (int i = 0; i < 50; ++i) EXPECT_EQ(frames[i], i);
}

TEST_F(Zelhost, WritesPicturesAndSoundThatOthersRead) {
    ASSERT_EQ(Run("frame {}/clip 20 {}/frame.png").exitCode, 0);
    const Outcome picture = RunShell("ffmpeg -v error -i " + (mFolder / "frame.png") + " -f rawvideo -pix_fmt rgba -");
    ASSERT_EQ(picture.output.size(), 16u * 8 * 4);
    // The red, green, blue and alpha of frame 20's first pixel. Raw play output is BGRA and begins
    // with the frame number; here that 20 stands third, as blue.
    EXPECT_THAT(picture.output, StartsWith(std::string{char(235), 40, 20, char(255)}));

    ASSERT_EQ(Run("audio {}/clip {}/sound.wav").exitCode, 0);
    const Outcome sound = RunShell("ffmpeg -v error -i " + (mFolder / "sound.wav") + " -f f32le -");
    ASSERT_EQ(sound.output.size(), 96000u * 3 * sizeof(float));
    for (const size_t sample : {0, 65535, 65536, 95999}) {
        // Each sample holds its channel plus its position / 65536: channel 2 at position 65536
        // must be exactly 3. Such values fit a float without rounding, so they are compared
        // without tolerance.
        float frame[3];
        std::memcpy(frame, &sound.output[sample * sizeof(frame)], sizeof(frame));
        for (int channel = 0; channel < 3; ++channel) EXPECT_EQ(frame[channel], channel + sample / 65536.f);
    }
}

TEST_F(Zelhost, PlaysClipsInTheirColors) {
    struct Case {
        const char* clip;
        size_t frameSize;
        std::vector<const char*> formats; ///< besides none
    };
    const Case cases[] = {
        // Key frames come in the format asked for, the others in the clip's own.
        {"ntsc-non-drop.mxf", 320 * 240 * 4, {"v211"}},
        // Neither stream tells its range, and one not its matrix.
        {"jpeg2000-full-range.mxf", 320 * 180 * 4, {"uyvy", "uyv7", "UYvy"}},
        {"dnxhr-full-range.mxf", 320 * 180 * 4, {"v210", "v21f", "vuya", "BGra"}},
        {"dnxhr-narrow.mxf", 300 * 180 * 4, {"v210", "v21f", "uyvy", "nv12"}},
    };
    constexpr double kOtherInterpolation = 3; // of chroma; another matrix or range differs by 7
    for (const Case& test : cases) {
        const std::string clip = test_support::Clip(test.clip);
        const std::string expected = RunShell("ffmpeg -v error -i " + clip + " -f rawvideo -pix_fmt bgra -").output;
        // The empty option comes first and leaves the choice of format to the program.
        std::vector<std::string> options{""};
        for (const char* format : test.formats) options.push_back(std::string(" --format ") + format);
        for (const std::string& option : options) {
            SCOPED_TRACE(test.clip + option);
            const std::string played =
                RunShell(test_support::BuildFolder() + "/zelhost play --raw - " + clip + option).output;
            // Must stop here on a mismatch, because the loop below reads both texts by the same
            // index.
            ASSERT_EQ(played.size(), expected.size());
            for (size_t start = 0; start < played.size(); start += test.frameSize) {
                double difference = 0;
                // The casts matter where char is signed: 0xFF and 0x00 would otherwise differ by 1
                // instead of 255.
                for (size_t i = start; i < start + test.frameSize; ++i)
                    difference += std::abs(uint8_t(played[i]) - uint8_t(expected[i]));
                // The mean is taken for each frame, so one bad frame cannot hide among good ones.
                // For 320 x 240 pixels, 307200 bytes, the differences must add up to less than
                // 921600.
                EXPECT_LT(difference / test.frameSize, kOtherInterpolation) << "frame " << start / test.frameSize;
            }
        }
    }
}

TEST_F(Zelhost, ShowsTheLastGoodPictureForADamagedOneAndSaysSo) {
    struct Case {
        const char* clip;
        // stored is the packet's place in the file and frame its place in the output. They differ
        // where pictures are stored out of order, as packet 6 that shows as frame 5.
        size_t stored, frame, frameSize;
        const char* message;
    };
    constexpr Case kCases[] = {
        {"dnxhr-narrow.mxf", 1, 1, 300 * 180 * 4, "so the picture before stays: frame 1\n"},
        {"ntsc-non-drop.mxf", 6, 5, 320 * 240 * 4, "damaged.mxf, substituting frame 4\n"},
    };
    const std::string play = test_support::BuildFolder() + "/zelhost play --raw - ", damaged = mFolder / "damaged.mxf";
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.clip);
        const std::string clip = test_support::Clip(test.clip);
        // Reading stored + 1 packets makes the last one read the one to damage.
        test_support::CopyWithDamage(clip, damaged,
                                     test_support::ReadFfmpegStream(clip, test.stored + 1).packets.back(),
                                     test_support::Damage::lostWhole);
        std::string expected = RunShell(play + clip).output;
        // Builds the expected output from the undamaged clip by laying the frame before over the
        // damaged one. In the first case bytes 0 to 215999 are copied to 216000 and on.
        expected.replace(test.frame * test.frameSize, test.frameSize, expected, (test.frame - 1) * test.frameSize,
                         test.frameSize);
        const Outcome outcome = RunShell(play + damaged);
        // Compared inside EXPECT_TRUE, as EXPECT_EQ would print both raw clips on a mismatch.
        EXPECT_TRUE(outcome.output == expected);
        // The exit code reports the damage although every frame has been written.
        EXPECT_EQ(outcome.exitCode, 1);
        // The order of the redirections counts: messages go to the pipe first, and then the
        // pictures alone are dropped.
        const std::string messages = RunShell(play + damaged + " 2>&1 >/dev/null | grep zelhost:").output;
        EXPECT_THAT(messages, testing::EndsWith(test.message));
        EXPECT_EQ(std::ranges::count(messages, '\n'), 1) << messages;
    }
}

TEST_F(Zelhost, ListsAndCopiesFilesAndCaptions) {
    std::filesystem::create_directories(mFolder / "card/folder");
    std::filesystem::copy(mFolder / "clip", mFolder / "card/clip");
    std::filesystem::create_symlink("card/folder", mFolder / "link");
    // The second path goes through a link to card/folder, so its parent is card and the file is
    // card/clip. Shortening the path as mere text would wrongly give clip in the test's folder.
    for (const auto& [path, plain] : {std::pair("{}/./clip", "clip"), {"{}/link/../clip", "card/clip"}})
        EXPECT_EQ(Run(std::string("files ") + path).output, (mFolder / plain) + "\n" + (mFolder / plain) + ".xmp\n");
    EXPECT_EQ(Run("captions {}/clip").output, "10  708  96 69\n20  708  96 69\n");

    std::filesystem::create_directory(mFolder / "target");
    const auto readCopy = [&] {
        std::string copied;
        std::ifstream(mFolder / "target/clip.copy") >> copied;
        return copied;
    };
    // The second round meets the copy made by the first and must give the same answer, as the
    // content is equal.
    for (int time = 0; time < 2; ++time) {
        EXPECT_EQ(Run("copy {}/clip {}/target 2>/dev/null").output, (mFolder / "target/clip.copy") + "\n");
        EXPECT_EQ(readCopy(), "synthetic");
    }
    // Different content under the same name is refused and has to survive.
    std::ofstream(mFolder / "target/clip.copy") << "another's";
    EXPECT_THAT(Run("copy {}/clip {}/target 2>&1").output, HasSubstr("/target/clip.copy: is there already"));
    EXPECT_EQ(readCopy(), "another's");

    const std::string copyHere = "/zelhost copy " + test_support::Clip("tiny.mxf") + " . 2>/dev/null";
    // The text joined to the folder ends the cd command, so that the program runs inside target
    // and prints a path relative to it.
    EXPECT_EQ(RunShell("cd " + (mFolder / "target && ") + test_support::BuildFolder() + copyHere).output, "tiny.mxf\n");
}

TEST_F(Zelhost, TellsWhyAClipIsNotCopied) {
    for (const char* folder : {"card/CONTENTS/CLIP", "card/CONTENTS/ICON", "card/CONTENTS/VIDEO", "out", "taken"})
        std::filesystem::create_directories(mFolder / folder);
    std::filesystem::copy(test_support::Clip("tiny.mxf"), mFolder / "card/CONTENTS/VIDEO/clip.mxf");
    // A plain file stands where the copy needs a folder called card.
    std::ofstream(mFolder / "taken/card");
    const auto copyTo = [&](const char* folder, const char* limits = "") {
        // The limits come before the program in the same shell and so apply to it.
        return RunShell(limits + ("'" + test_support::BuildFolder()) + "/zelhost' copy " +
                        (mFolder / "card/CONTENTS/VIDEO/clip.mxf") + " " + (mFolder / folder) + " 2>&1")
            .output;
    };
    EXPECT_THAT(copyTo("taken"), HasSubstr("/taken/card/CONTENTS/VIDEO: cannot be made: Not a directory\n"));
    // Allows files of one block only. Ignoring the signal lets the write fail with an error
    // instead of ending the program.
    EXPECT_THAT(copyTo("out", "trap '' XFSZ; ulimit -f 1; "), HasSubstr("/out: File too large\n"));
    // Succeeds right after the failed attempt, which therefore must have left nothing in the way;
    // the next call then finds the card there and is refused.
    EXPECT_THAT(copyTo("out"), HasSubstr("/out/card/CONTENTS/VIDEO/clip.mxf\n"));
    EXPECT_THAT(copyTo("out"), HasSubstr("/out: File exists\n"));
}

TEST_F(Zelhost, WritesOverNoFileOfTheClip) {
    std::ofstream(mFolder / "clip.xmp") << "synthetic";
    std::ofstream(mFolder / "clip.wav") << "synthetic";
    std::filesystem::create_symlink("clip", mFolder / "link");
    std::filesystem::create_hard_link(mFolder / "clip.wav", mFolder / "sound");
    // The outputs name the clip's files directly, by a roundabout path, by a symbolic link and by
    // a hard link. Comparing paths as text would miss the last three, so the files themselves have
    // to be compared.
    for (const char* arguments : {"audio {}/clip {}/clip", "frame {}/clip 1 {}/link", "play {}/clip --raw {}/./clip",
                                  "play {}/link --raw {}/clip", "frame {}/clip 1 {}/clip.xmp",
                                  "audio {}/clip {}/clip.wav", "play {}/clip --raw {}/sound"}) {
        SCOPED_TRACE(arguments);
        const Outcome outcome = Run(std::string(arguments) + " 2>&1");
        EXPECT_EQ(outcome.exitCode, 1);
        EXPECT_THAT(outcome.output, HasSubstr(": belongs to the clip"));
        // Any writing, even just opening for output, would have changed the nine bytes.
        for (const char* name : {"clip", "clip.xmp", "clip.wav"})
            EXPECT_EQ(std::filesystem::file_size(mFolder / name), 9u) << name;
    }
}

TEST_F(Zelhost, ListsItsCallsWhenAsked) {
    const Outcome outcome = Run("--help");
    EXPECT_EQ(outcome.exitCode, 0);
    EXPECT_THAT(outcome.output, HasSubstr("\n  zelhost frame CLIP N OUT.png [--half]: one picture\n"));
}

TEST_F(Zelhost, SaysInOneLineWhatWentWrong) {
    struct Case {
        const char* arguments;
        const char* text;
    };
    // Frames count from 0, so with 50 of them the number 50 is the first that is refused. Rows on
    // lost sound and captions expect a message and exit code 1 for work that was done in part.
    constexpr Case kCases[] = {
        {"info {}/missing", "/missing: cannot be opened: No such file"},
        {"info {}/empty", "/empty: is no clip"},
        {"info {}/unreadable", "/unreadable: Bad file descriptor"},
        {"audio {}/scratched {}/sound.wav", ": 0.6 s of silence for lost sound, the first at 1.4 s: cannot read /"},
        {"captions {}/scratched >/dev/null", "/scratched: some captions may be missing: cannot read /"},
        {"explain {}/clip", "there is no call \"explain\""},
        {"info {}/clip --raw -", "info has no option --raw"},
        {"frame {}/clip 20", "usage: zelhost frame CLIP N OUT.png"},
        {"frame {}/clip 50 {}/frame.png", "there are 50 frames from 0 on"},
        {"frame {}/clip x {}/frame.png", "\"x\" is no number"},
        {"frame {}/slow 3 {}/frame.png", "/slow, frame 3: lies beyond the end of the host's clock"},
        {"play {}/clip --frames 40-50", "there are 50 frames from 0 on"},
        {"play {}/clip --raw /dev/full", "/dev/full: cannot be written: No space left on device"},
        {"files {}/clip > /dev/full", "-: cannot be written: No space left on device"},
        {"audio {}/clip {}/missing/sound.wav", "cannot be written"},
        {"copy {}/clip {}/missing", "/missing: is no folder"},
        {"play {}/clip --format abcd --raw {}/clip.raw", "\"abcd\" is no pixel format"},
        {"play {}/clip --format @CDA --raw {}/clip.raw", "\"@CDA\" is no pixel format"},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.arguments);
        // The redirection stands before the arguments, so that messages go to the pipe even in
        // rows that send standard output elsewhere; /dev/full fails each write with "No space left
        // on device".
        const Outcome outcome = Run(std::string("2>&1 ") + test.arguments);
        EXPECT_EQ(outcome.exitCode, 1);
        EXPECT_THAT(outcome.output, StartsWith("zelhost: "));
        EXPECT_THAT(outcome.output, HasSubstr(test.text));
        // One line in all, so no second message may follow from the first.
        EXPECT_EQ(std::ranges::count(outcome.output, '\n'), 1) << outcome.output;
    }
}

/// The scripts that build first, with stand-ins for what they call.
class Run : public testing::Test {
protected:
    Run() {
        std::filesystem::create_directories(mProject + "/build/release");
        std::filesystem::create_directories(mProject + "/scripts");
        // These are the project's real scripts; what they call is replaced below.
        for (const char* const script : {"/run", "/test", "/scripts/build", "/scripts/build-folder"})
            std::filesystem::copy(test_support::SourceFolder() + script, mProject + script);
        for (const auto& [program, script] :
             {std::pair("/scripts/install-packages", ""),
              {"/build/release/zelhost", "echo started"},
              {"/ctest", ""},
              {"/cmake", "[ $1 = --build ] && echo '[0/2] Looked' && cat faults && exit $(wc -l <faults)\n"
                         "echo CMAKE_HOME_DIRECTORY:INTERNAL=$PWD >build/release/CMakeCache.txt\n"
                         "echo configured >>build/release/build.ninja"}}) {
            std::ofstream(mProject + program) << "#!/bin/sh\n" << script;
            std::filesystem::permissions(mProject + program, std::filesystem::perms::owner_all);
        }
        std::ofstream(mProject + "/faults").flush();
    }
    static Outcome In(const std::string& place, const std::string& command) {
        return RunShell("cd " + place + "; PATH=$PWD:$PATH; " + command);
    }
    static std::string GetOutput(const std::string& place) {
        // Shows what the script said and then one line for each time the folder was configured.
        return In(place, "./run info 2>&1; cat build/release/build.ninja").output;
    }

    const test_support::TemporaryFolder mFolder;
    const std::string mProject = mFolder / "first";
};

TEST_F(Run, ConfiguresEachFolderOnceAndStartsNoProgramWhoseBuildFailed) {
    // One line of faults makes the build fail, so "started" must be absent from the output.
    std::ofstream(mProject + "/faults") << "clip.cpp: error\n";
    EXPECT_THAT(GetOutput(mProject), EndsWith(" minutes.\nclip.cpp: error\nconfigured\n"));
    std::ofstream(mProject + "/faults").flush();
    // The folder is configured already and the build works, so nothing but the program's own
    // output may appear, and the count stays at one.
    EXPECT_EQ(GetOutput(mProject), "started\nconfigured\n");
    const std::string copy = mFolder / "copy";
    std::filesystem::copy(mProject, copy, std::filesystem::copy_options::recursive);
    // The copied cache still names the first folder, so the copy has to be configured anew. One
    // line is expected, not two: the copied build.ninja must have been discarded before that.
    EXPECT_THAT(GetOutput(copy), EndsWith(" minutes.\nstarted\nconfigured\n"));
}

TEST_F(Run, WaitsForTheProgramsThatTestBuildsAndNotForTheTests) {
    // This cmake builds the programs in a second and then keeps the remaining build going while
    // faults exists, for 20 seconds at most. The --target case has to come first, since such a
    // call may contain --build as well. Overwriting the file keeps its execute permission.
    std::ofstream(mProject + "/cmake") << R"(#!/bin/sh
        case "$*" in
            *--target*)
                sleep 1
                echo "echo new" >build/release/zelhost
                touch build/release/zelgrade build/release/Zarquin.so ;;
            --build*) timeout 20 sh -c 'while [ -e faults ]; do sleep 0.1; done' ;;
        esac)";
    // The first run begins once the programs' build has left its mark. It must start the new
    // program although the rest is still being built. The changed script then makes the second run
    // need a build, which has to wait; its first line says so, and removing faults after that lets
    // everything finish.
    const Outcome outcome = In(mProject, R"(
        ./test >log 2>&1 &
        until ls build/release/.programs*; do sleep 0.1; done >/dev/null 2>&1
        ./run info 2>&1
        touch scripts/changed
        ./run info 2>&1 | { head -n 1; rm faults; }
        wait)");
    EXPECT_EQ(outcome.output, "new\nWaiting for another build of this folder\n");
}

TEST_F(Run, ByRootLeavesTheFolderToItsOwner) {
    // Giving files to another user takes root's rights.
    if (geteuid() != 0) GTEST_SKIP() << "only root can try it";
    constexpr uid_t kOwner = 65534;
    // Gives away the project folder alone. What lies under build was made by root in the
    // constructor and must also belong to the owner after each script.
    ASSERT_EQ(chown(mProject.c_str(), kOwner, kOwner), 0);
    for (const char* const script : {"./run info", "./test"}) {
        In(mProject, script);
        for (const auto& entry : std::filesystem::recursive_directory_iterator(mProject + "/build")) {
            struct stat status {};
            ASSERT_EQ(stat(entry.path().c_str(), &status), 0);
            EXPECT_EQ(status.st_uid, kOwner) << script << ": " << entry.path();
        }
    }
}

/// The build's rules for what it lays beside the programs, in a project of their own.
TEST(TemplateLibrary, LosesWhatIsGoneFromTheProjectAndNoFileOfTheUser) {
    // Takes the real resources folder into a tiny project with two empty libraries, so that
    // configuring needs nothing else of the program.
    const test_support::TemporaryFolder folder;
    std::filesystem::copy(test_support::SourceFolder() + "/resources", folder / "resources",
                          std::filesystem::copy_options::recursive);
    std::ofstream(folder / "CMakeLists.txt") << "cmake_minimum_required(VERSION 3.25)\nproject(library CXX)\n"
                                                "add_library(engine INTERFACE)\nadd_library(zelplatform INTERFACE)\n"
                                                "add_subdirectory(resources)\n";
    const std::string configure = "cmake -G Ninja -S " + folder.Path().string() + " -B " + (folder / "build");
    // Configures while Gamma is still in the project. The next time it is missing, which sets it
    // apart from mine.cube, a file the project has not had.
    ASSERT_EQ(RunShell(configure).exitCode, 0);
    const std::string base = folder / "build/Tinctora/Base/";
    std::filesystem::create_directories(base);
    // Lays the files there by hand, as no build is run: two of the project's names and one of the
    // user's.
    for (const char* const name : {"Gamma.gxtp", "Gain.gxtp", "mine.cube"}) std::ofstream(base + name).flush();
    std::filesystem::remove(folder / "resources/Tinctora/Base/Gamma.gxtp");
    ASSERT_EQ(RunShell(configure).exitCode, 0);
    EXPECT_FALSE(std::filesystem::exists(base + "Gamma.gxtp"));
    EXPECT_TRUE(std::filesystem::exists(base + "Gain.gxtp"));
    EXPECT_TRUE(std::filesystem::exists(base + "mine.cube"));
}

/// With a host that lies in the same folder, so that nothing is found where it was built.
TEST(InstalledPlugin, WorksWhereverItsFolderIsMoved) {
    const test_support::TemporaryFolder folder;
    // The new name contains a space, so paths that are not quoted would fail as well.
    const std::string build = test_support::BuildFolder(), moved = folder / "moved here";
    const std::string inMoved = "cd '" + moved + "' && ";
    ASSERT_EQ(RunShell("cmake --install '" + build + "' --prefix " + (folder / "made")).exitCode, 0);
    // Renamed after installing, so any path to the place of installation that was written into the
    // files leads nowhere now.
    std::filesystem::rename(folder / "made", moved);
    std::filesystem::copy(build + "/firstpicture", moved);

    // The build folder still exists with its own library, so a working program alone would prove
    // little. The loader's list has to name the moved folder.
    EXPECT_THAT(RunShell(inMoved + "ldd ./Zarquin.so").output, HasSubstr("libzelplatform.so => " + moved));
    const Outcome picture = RunShell(inMoved + "./firstpicture ./Zarquin.so " + test_support::Clip("tiny.mxf"));
    EXPECT_EQ(picture.exitCode, 0);
    // Pixels take four bytes each. Empty output would pass this too, hence the check that follows.
    EXPECT_EQ(picture.output.size() % 4, 0u);
    EXPECT_FALSE(picture.output.empty());
}

} // namespace
} // namespace ZelhostTest
