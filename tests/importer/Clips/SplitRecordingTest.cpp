/*
 * Plays recordings that a camera split into several files through the importer's host interface
 * and compares them with the same pictures and sound written as one file. Recording supplies the
 * material, WriteCard and WriteIndexedFolder lay it out as two kinds of folders with their index
 * files, and HostedClip sends the selectors a host would send. A clip has to be opened and
 * described before pictures or sound are asked of it, which Open does along with checking the full
 * length. The tests also copy recordings, let one grow while it is open, and take the sound from
 * one of its files.
 */
#include "HSX/File.h"
#include "host/HostSuites.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/FfmpegPictures.h"
#include "support/FfmpegStream.h"
#include "support/OpenHandles.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"
#include "zelmediatypes/Time.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>

namespace SplitRecordingTest {
using namespace mxf_testing;
using test_support::HostedClip;

namespace fs = std::filesystem;

namespace {

constexpr int kRate = 50;
constexpr size_t kFiles = 3, kFramesInFile = 10; // a group of pictures that needs no other
constexpr size_t kFrames = kFiles * kFramesInFile;
// 48000 / 50 is 960 without remainder, so every frame has the same number of samples and a file's
// sound starts exactly at its first frame.
constexpr size_t kSamplesOfFrame = 48000 / kRate;

/// Pictures of ffmpeg's, and samples of which none is like another.
struct Recording {
    // The packets are written out as one elementary stream and split again into access units, the
    // form in which the MXF writer takes pictures.
    explicit Recording(const test_support::TemporaryFolder& folder) {
        std::ofstream stream(folder / "stream.m2v", std::ios::binary);
        for (const auto& packet :
             test_support::ReadFfmpegStream(test_support::Clip("mpeg2-closed.mxf"), kFrames).packets)
            stream.write(reinterpret_cast<const char*>(packet.data()), static_cast<std::streamsize>(packet.size()));
        // Without closing, the last bytes could still be in the stream's buffer when the file is
        // read on the next line.
        stream.close();
        pictures = SplitElementaryStream(folder / "stream.m2v");
        // Sample i has the value i, as 16 bits with the low byte first: 300 becomes 0x2C, 0x01.
        // The 28800 samples stay below 32768, so none repeats or turns negative, and a sample read
        // back tells its own position.
        for (size_t i = 0; i < kFrames * kSamplesOfFrame; ++i)
            for (const size_t byte : {i, i >> 8}) samples.push_back(static_cast<uint8_t>(byte));
    }
    void Write(const fs::path& path, size_t firstFrame, size_t frames, bool hasSound = true) const {
        // A sample has two bytes, so the file that starts at frame 10 takes its sound from byte 2
        // * 960 * 10 = 19200 on.
        const auto bytes = samples.begin() + 2 * kSamplesOfFrame * firstFrame;
        std::vector<SoundTrack> sound;
        if (hasSound) sound.push_back({.samples = {bytes, bytes + 2 * kSamplesOfFrame * frames}});
        WriteOP1a(path, {pictures.begin() + firstFrame, pictures.begin() + firstFrame + frames}, sound,
                  {.pictureCoding = coding::kMPEG2,
                   .pictureContainer = container::kMPEGFrames,
                   .editRate = {kRate, 1},
                   .width = 1280,
                   .height = 720,
                   .company = u"CANON"});
    }

    std::vector<AccessUnit> pictures;
    Bytes samples;
};

// The importer is first asked for its native pixel format, and the picture is then requested in
// just that format and size, so that two clips are compared by the codes they deliver. The time of
// a frame is its number times the ticks of a fiftieth of a second.
test_support::PictureCodes ReadPicture(const HostedClip& clip, int64_t frame) {
    host::NativeFormatRecord native{};
    EXPECT_EQ(clip.Ask(27, native), host::kNoError);
    const host::FrameFormat format{1280, 720, native.pixelFormat};
    QPixHandle picture = nullptr;
    host::SourceVideoRecord record{};
    record.time = frame * (zelmediatypes::kTicksPerSecond / kRate);
    record.formats = &format;
    record.formatCount = 1;
    record.frame = &picture;
    EXPECT_EQ(clip.Ask(47, record), host::kNoError);
    if (!picture) return {};
    // The owner holds the picture until its codes have been read for the return value.
    const host::QPixReference owner(picture);
    return test_support::GetCodes(host::GetPicture(picture));
}

std::vector<float> ReadSound(const HostedClip& clip) { return clip.ReadSound(0, kFrames * kSamplesOfFrame); }

/// Selector 59.
std::set<std::string> ListFileNames(const HostedClip& clip) {
    // The list is fetched in two calls: the first, without room for paths, only answers the count,
    // and the second fills as many strings. Each string and the path handed in are disposed of
    // here. Only names are kept, without folders, so that the list of an original can be compared
    // with the files of its copy.
    const void* suite = nullptr;
    host::GetBasicSuite()->AcquireSuite(host::StringSuite::kName, host::StringSuite::kVersion, &suite);
    const auto* const strings = static_cast<const host::StringSuite*>(suite);
    host::HostString path{};
    strings->FromUTF16(clip.path.c_str(), &path);
    host::InputFileListRecord record{};
    record.instance = clip.instance;
    record.path = path;
    EXPECT_EQ(clip.importer.Call(59, &record), host::kNoError);
    std::vector<host::HostString> files(record.count);
    record.paths = files.data();
    EXPECT_EQ(clip.importer.Call(59, &record), host::kNoError);
    std::set<std::string> names;
    for (host::HostString& file : files) {
        names.insert(fs::path(HSX::ToSystemPath({file.text, file.length})).filename());
        strings->Dispose(&file);
    }
    strings->Dispose(&path);
    return names;
}

/// Answers the copy of the file that the clip was opened by.
std::string Copy(const HostedClip& clip, const fs::path& folder) {
    // Kept in a variable because the record below only points to the text, which has to last
    // through the call.
    const std::u16string requested =
        HSX::FromSystemPath((folder / fs::path(HSX::ToSystemPath(clip.path)).filename()).string());
    host::DestinationPathRecord place{};
    host::CopyRecord request{};
    place.instance = request.instance = clip.instance;
    place.source = request.source = clip.path.c_str();
    place.destination = requested.c_str();
    // The importer may answer another path than the requested one, as it may need folders around
    // the file. The copy goes to the path answered, and that is also the one to open later.
    EXPECT_EQ(clip.importer.Call(56, &place), host::kNoError);
    request.destination = place.path;
    EXPECT_EQ(clip.importer.Call(51, &request), host::kNoError);
    const std::string path = HSX::ToSystemPath(place.path);
    // The path answered is the importer's allocation and is released through the host's memory
    // suite, but only after the copy has used it and its text has been converted.
    host::GetStandardParameters()->suites->memory->Release(place.path);
    return path;
}

/// The first files of the recording on a camera's card, as far as they are not there. Answers the second one.
std::string WriteCard(const fs::path& card, const Recording& recording, size_t files = kFiles) {
    const fs::path clips = card / "CONTENTS/CLIPS001", clip = clips / "AA0001";
    fs::create_directories(clip);
    std::ofstream(clips / "INDEX.MIF") << "index";
    // The list has its count at byte 56, after 4 + 52 bytes, followed by 8 bytes for each file:
    // its number, counted from 1, and its length in frames.
    Bytes list = Bytes{'C', 'I', 1, 0} + Bytes(52) + Number(files, 4);
    for (size_t i = 0; i < files; ++i) {
        const fs::path file = clip / ("AA00010" + std::to_string(i + 1) + ".MXF");
        // A file that exists stays as it is while the list is written anew. This lets a test leave
        // an unfinished file in place although the list already names it.
        if (!fs::exists(file)) recording.Write(file, i * kFramesInFile, kFramesInFile);
        list = list + Bytes{static_cast<uint8_t>(i + 1), 0, 0, 0} + Number(kFramesInFile, 4);
    }
    std::ofstream(clip / "AA0001.CIF", std::ios::binary) << std::string(list.begin(), list.end());
    // With only one file written this path does not exist yet; such a caller uses just its folder.
    return clip / "AA000102.MXF";
}

/// The recording as cameras without folders for each clip keep it. Answers the second file.
std::string WriteIndexedFolder(const fs::path& folder, const Recording& recording) {
    // Sizes in bytes. A stream entry has a name padded to 32, a frame count of 4 and 12 more
    // bytes; the entries start 48 bytes into the record.
    constexpr size_t kHeader = 256, kRecord = 7120, kStreams = 48, kStream = 48, kName = 32;
    const std::string clip = "A001C001_210101AB_CANON_";
    fs::create_directories(folder);
    Bytes streams;
    for (size_t i = 0; i < kFiles; ++i) {
        const std::string name = clip + "0" + std::to_string(i + 1);
        recording.Write(folder / (name + ".MXF"), i * kFramesInFile, kFramesInFile);
        streams = streams + Bytes(name.begin(), name.end()) + Bytes(kName - name.size()) + Number(kFramesInFile, 4) +
                  Bytes(kStream - kName - 4);
    }
    const Bytes header = Bytes(12) + Number(1, 4) + Bytes(kHeader - 16);
    const Bytes record = Bytes{'C', 'I', 2, 0} + Bytes(28) + Number(kFiles, 4) + Bytes(kStreams - 36) + streams;
    // The three entries end at 48 + 3 * 48 = 192, and the rest of the record is filled with zeros
    // up to its fixed size.
    const Bytes index = header + record + Bytes(kRecord - record.size());
    std::ofstream(folder / "INDEX.MIF", std::ios::binary) << std::string(index.begin(), index.end());
    return folder / (clip + "02.MXF");
}

// A failed assertion ends only this function; the calling test goes on.
void Open(HostedClip& clip) {
    ASSERT_EQ(clip.Open(), host::kNoError);
    ASSERT_EQ(clip.Describe(), host::kNoError);
    EXPECT_EQ(clip.information->videoDuration, int64_t{kFrames});
    EXPECT_EQ(clip.information->audioDuration, int64_t{kFrames * kSamplesOfFrame});
}

/// Long recordings have more files than a process may open.
ptrdiff_t CountOpenFiles(const fs::path& folder) {
    // A file counts once, however many handles it has.
    const auto isOpen = [](const auto& file) { return test_support::CountOpenHandles(file.path()) > 0; };
    return std::ranges::count_if(fs::directory_iterator(folder), fs::directory_iterator(), isOpen);
}

} // namespace

TEST(SplitRecording, PlaysLikeOneFileAndSoDoesItsCopy) {
    const test_support::TemporaryFolder folder;
    const Recording recording(folder);
    recording.Write(folder / "whole.mxf", 0, kFrames);
    const test_support::HostedImporter importer;
    HostedClip whole(importer, folder / "whole.mxf");
    Open(whole);
    const std::string onCard = WriteCard(folder / "CARD", recording);
    // Copies just the files of the clip's folder, so this recording has its list but neither the
    // index nor the card's folders around it.
    fs::copy(fs::path(onCard).parent_path(), folder / "shot");
    for (const std::string& path :
         {onCard, folder / "shot/AA000102.MXF", WriteIndexedFolder(folder / "HEVC_001", recording)}) {
        SCOPED_TRACE(path);
        HostedClip split(importer, path);
        Open(split);
        // Opening and describing leave no file open. After the sound has been read across all
        // three files, only one may still be.
        EXPECT_EQ(CountOpenFiles(fs::path(path).parent_path()), 0);
        EXPECT_EQ(ReadSound(split), ReadSound(whole));
        EXPECT_EQ(CountOpenFiles(fs::path(path).parent_path()), 1);
        // The clips on the card and in the plain folder share a file name, so the ending keeps
        // their copies in separate folders.
        const fs::path out = folder / ("out" + fs::path(path).stem().string() + (path == onCard ? "" : "_plain"));
        fs::create_directory(out);
        HostedClip copy(importer, Copy(split, out));
        Open(copy);
        std::set<std::string> copied;
        // The search goes into subfolders because a copy may bring the folders of its card along.
        for (const auto& entry : fs::recursive_directory_iterator(out))
            if (entry.is_regular_file()) copied.insert(entry.path().filename());
        EXPECT_EQ(ListFileNames(split), copied);

        for (size_t i = 0; i < kFrames; ++i) {
            // 7 and 30 have no common divisor, so each frame comes up exactly once, in the order
            // 0, 7, 14, 21, 28, 5 and so on.
            const size_t frame = i * 7 % kFrames; // to and fro between the files
            const auto expected = ReadPicture(whole, frame);
            EXPECT_TRUE(ReadPicture(split, frame) == expected) << frame;
            EXPECT_TRUE(ReadPicture(copy, frame) == expected) << frame;
        }
        EXPECT_EQ(ReadSound(copy), ReadSound(whole));
    }
}

TEST(SplitRecording, IsCopiedWhereAnOlderIndexLacksIt) {
    const test_support::TemporaryFolder folder;
    const Recording recording(folder);
    const test_support::HostedImporter importer;
    for (const char* place : {"CARD/CONTENTS/CLIPS001", "HEVC_001"}) {
        SCOPED_TRACE(place);
        HostedClip split(importer, WriteIndexedFolder(folder / place, recording));
        Open(split);
        const fs::path index = fs::path(Copy(split, folder / "out")).parent_path() / "INDEX.MIF";
        // 256 bytes are the header alone, without a record. The second copy goes to the same place
        // and has to bring the clip into this index, or the copy would not open at full length.
        std::ofstream(index) << std::string(256, '\0'); // as it was when the card had no clips
        HostedClip copy(importer, Copy(split, folder / "out"));
        Open(copy);
    }
}

TEST(SplitRecording, GoesOnWhileItIsOpen) {
    const test_support::TemporaryFolder folder;
    const Recording recording(folder);
    recording.Write(folder / "whole.mxf", 0, kFrames);
    const test_support::HostedImporter importer;
    HostedClip whole(importer, folder / "whole.mxf");
    Open(whole);
    // The recording starts with one or two finished files. In the first round the unfinished file
    // is the second, with a complete third behind it, and the recording still has to end before
    // the gap.
    for (const size_t files : {1, 2}) {
        SCOPED_TRACE(files);
        const fs::path card = folder / ("CARD" + std::to_string(files));
        const fs::path clip = fs::path(WriteCard(card, recording, files)).parent_path();
        HostedClip split(importer, clip / "AA000101.MXF");
        ASSERT_EQ(split.Open(), host::kNoError);
        ASSERT_EQ(split.Describe(), host::kNoError);
        EXPECT_EQ(split.information->videoDuration, static_cast<int64_t>(files * kFramesInFile));
        const fs::path next = clip / ("AA00010" + std::to_string(files + 1) + ".MXF");
        std::ofstream(next) << "a copy that has just begun";
        // The list now names all three files, but the one just begun exists and is therefore not
        // overwritten. The length must stay as it was.
        WriteCard(card, recording);
        ASSERT_EQ(split.DescribeAgain(), host::kNoError);
        EXPECT_EQ(split.information->videoDuration, static_cast<int64_t>(files * kFramesInFile));
        // Only when the begun file is gone does the next call write it in full, and describing the
        // open clip again then gives all 30 frames.
        fs::remove(next);
        WriteCard(card, recording);
        ASSERT_EQ(split.DescribeAgain(), host::kNoError);
        EXPECT_EQ(split.information->videoDuration, int64_t{kFrames});
        EXPECT_TRUE(ReadPicture(split, kFrames - 1) == ReadPicture(whole, kFrames - 1));
        EXPECT_EQ(ReadSound(split), ReadSound(whole));
    }
}

TEST(SplitRecording, APieceWithoutSoundIsSilent) {
    const test_support::TemporaryFolder folder;
    const Recording recording(folder);
    const std::string second = WriteCard(folder / "CARD", recording);
    // Replaces the middle file by one with the same pictures and no sound track. The list stays
    // the same, and Open still expects the full length of sound.
    recording.Write(second, kFramesInFile, kFramesInFile, false);
    const test_support::HostedImporter importer;
    HostedClip clip(importer, second);
    Open(clip);
    const std::vector<float> sound = ReadSound(clip);
    constexpr size_t kPiece = kFramesInFile * kSamplesOfFrame;
    // A file has 9600 samples, so 9600 to 19199 are silent, while 9599 and 19200 still have their
    // own numbers as values. Sound is delivered as 16-bit values divided by 32768, which a float
    // holds exactly.
    for (size_t i = 0; i < sound.size(); ++i)
        ASSERT_EQ(sound[i] * 32768, i / kPiece == 1 ? 0 : static_cast<int16_t>(i)) << i;
}
} // namespace SplitRecordingTest
