/*
 * Checks what a host learns about a clip from the importer, with ffprobe as the independent
 * measure where it can serve. Both sources are brought into the same Facts, so one comparison
 * covers size, rates, durations, timecode and sound. Further tests damage files, let one grow
 * while it is open, and describe a clip while other threads use it. In each case a clip is opened
 * first and described after that; only then does its information record hold facts to compare.
 */
#include "host/FrameCache.h"
#include "importer/Index/LongGOP.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/Ffprobe.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <numeric>
#include <thread>
#include <vector>

namespace FileInformationTest {
using test_support::HostedClip;
using test_support::HostedImporter;

namespace {

/// What importer and ffprobe must agree on.
struct Facts {
    int64_t width = 0, height = 0;
    // The defaults stand for a clip that lacks pictures or sound. Both sources leave them alone in
    // that case, so they still compare equal.
    std::string pixelAspect = "1/1", frameRate = "0/0";
    int64_t frames = 0;
    std::string startTimecode = "00:00:00:00";
    int64_t channels = 0, sampleRate = 0, samples = 0;
    bool operator==(const Facts&) const = default;
};

// gtest uses this to show both sides when two Facts differ.
std::ostream& operator<<(std::ostream& out, const Facts& facts) {
    return out << facts.width << " x " << facts.height << " of " << facts.pixelAspect << ", " << facts.frames << " at "
               << facts.frameRate << " from " << facts.startTimecode << ", " << facts.channels << " channels, "
               << facts.samples << " samples at " << facts.sampleRate;
}

// Brings a fraction to its lowest terms, so that equal ratios become equal texts: 64 and 60 give
// 16/15.
std::string Reduce(int64_t numerator, int64_t denominator) {
    const int64_t divisor = std::gcd(numerator, denominator);
    return std::to_string(numerator / divisor) + "/" + std::to_string(denominator / divisor);
}

/// Where the importer rightly differs: ffprobe counts lines that are not meant to be seen, and for it the pixels of
/// standard-definition DV fill the picture without the analogue blanking.
struct Difference {
    int64_t height;
    const char* pixelAspect;
};
const std::map<std::string, Difference> kDifferences = {
    {"imx50.mxf", {576, "16/15"}}, {"dv25.mxf", {576, "12/11"}}, {"dv50.mxf", {576, "12/11"}}};

Facts GetFactsOfFfprobe(const std::string& path) {
    // With -count_packets ffprobe reads the whole file and reports the packets it found, which
    // serves as the number of pictures.
    const nlohmann::json probed = test_support::Ffprobe(path, "-count_packets -show_format -show_streams");
    Facts facts;
    // Without a timecode tag the default of all zeros stays.
    facts.startTimecode = probed["format"]["tags"].value("timecode", facts.startTimecode);
    for (const nlohmann::json& stream : probed["streams"]) {
        if (stream["codec_type"] == "video") {
            facts.width = stream["width"];
            facts.height = stream["height"];
            facts.frameRate = stream["r_frame_rate"];
            // ffprobe writes this count and the sample rate as text, hence the conversion.
            facts.frames = std::stoll(stream["nb_read_packets"].get<std::string>());
            int numerator = 1, denominator = 1;
            // A stream without an aspect ratio counts as 1:1.
            std::sscanf(stream.value("sample_aspect_ratio", "1:1").c_str(), "%d:%d", &numerator, &denominator);
            facts.pixelAspect = Reduce(numerator, denominator);
        } else if (stream["codec_type"] == "audio") {
            // Channels add up over the sound streams, so four streams of one channel count as
            // four. Rate and length are taken from the last stream.
            facts.channels += stream["channels"].get<int64_t>();
            facts.sampleRate = std::stoll(stream["sample_rate"].get<std::string>());
            facts.samples = stream["duration_ts"];
        }
    }
    // Found by the file's name alone; a clip that is not in the table keeps what ffprobe says.
    const auto difference = kDifferences.find(std::filesystem::path(path).filename());
    if (difference != kDifferences.end()) {
        facts.height = difference->second.height;
        facts.pixelAspect = difference->second.pixelAspect;
    }
    return facts;
}

Facts GetFacts(const HostedClip& clip) {
    const host::FileInformationRecord& record = *clip.information;
    Facts facts;
    if (record.hasVideo) {
        facts.width = record.video.width;
        facts.height = record.video.height;
        // The fraction is not reduced here, so the importer itself has to deliver the lowest
        // terms: 32/30 would not equal 16/15. The frame rate must match ffprobe's text in the same
        // way.
        facts.pixelAspect =
            std::to_string(record.video.pixelAspectNum) + "/" + std::to_string(record.video.pixelAspectDen);
        facts.frameRate = std::to_string(record.frameRateNum) + "/" + std::to_string(record.frameRateDen);
        facts.frames = record.videoDuration;
    }
    if (record.hasAudio) {
        facts.channels = record.audioChannels;
        facts.sampleRate = static_cast<int64_t>(record.audioSampleRate);
        facts.samples = record.audioDuration;
    }
    facts.startTimecode = clip.GetStartTimecode();
    return facts;
}

/// The bytes of a picture in the clip's own format, decoded anew.
std::vector<uint8_t> GetPicture(const HostedClip& clip, int64_t frame) {
    host::FrameCache::Instance().PurgeImporter(clip.importerID);
    const host::FrameFormat format = clip.GetOwnFormat();
    const auto picture = clip.GetPicture(frame, format);
    // Without a picture the answer is empty, so a caller that needs one has to check for that.
    if (!picture) return {};
    const host::Picture& pixels = host::GetPicture(picture.get());
    return {pixels.pixels.get(), pixels.pixels.get() + pixels.byteSize};
}

std::string Read(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

/// Counts what the importer tells about failures.
struct TraceCounter {
    // Sink and level belong to the whole process, so only one counter may be at work at a time.
    // The sink keeps a pointer to this object, which must therefore stay in its place.
    TraceCounter() {
        zelcore::debug::SetTraceSink([this](const char*, int, std::string_view) { ++count; });
        zelcore::debug::SetTraceLevel("Zarquin", 5);
    }
    ~TraceCounter() {
        // The level goes down before the sink, which points to this object, is taken away.
        zelcore::debug::SetTraceLevel("Zarquin", 0);
        zelcore::debug::SetTraceSink({});
    }
    // Mutable, because the tests hold the counter as a constant and still reset it; atomic,
    // because traces may come from other threads.
    mutable std::atomic<int> count = 0;
};

/// What a host relies on when it hears of a success, whatever the file held.
void ExpectPlausible(const HostedClip& clip) {
    const Facts facts = GetFacts(clip);
    const host::FileInformationRecord& record = *clip.information;
    EXPECT_TRUE(record.hasVideo || record.hasAudio);
    if (record.hasVideo) {
        // No pictures at all is a valid answer, as for a recording that has just begun, whereas
        // sound that is announced must have a length.
        EXPECT_TRUE(facts.width > 0 && facts.height > 0 && facts.frames >= 0) << facts;
        EXPECT_TRUE(record.frameRateNum > 0 && record.frameRateDen > 0) << facts;
    }
    if (record.hasAudio) {
        EXPECT_TRUE(facts.channels > 0 && facts.sampleRate > 0 && facts.samples > 0) << facts;
    }
}

} // namespace

TEST(FileInformation, AgreesWithFfprobe) {
    const HostedImporter importer;
    // Goes through the folder of the test clips, so a new clip is compared as soon as it lies
    // there. Hidden files are left out, even with the right extension.
    for (const auto& entry :
         std::filesystem::directory_iterator(std::filesystem::path(test_support::Clip("dnxhd.mxf")).parent_path())) {
        const std::filesystem::path& path = entry.path();
        if (path.extension() != ".mxf" || path.filename().string().starts_with('.')) continue;
        SCOPED_TRACE(path.filename());
        HostedClip clip(importer, path);
        EXPECT_EQ(clip.Open(), host::kNoError);
        const Facts expected = GetFactsOfFfprobe(path);
        // The second description must repeat the first, so nothing may be added up or used up in
        // the instance.
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(clip.Describe(), host::kNoError);
            EXPECT_EQ(GetFacts(clip), expected);
        }
        // After this call the instance must be able to describe itself again without a new
        // opening.
        EXPECT_EQ(clip.importer.Call(8, nullptr, clip.instance), host::kNoError);
        EXPECT_EQ(clip.Describe(), host::kNoError);
        EXPECT_EQ(GetFacts(clip), expected) << "after a quiet";
    }
}

TEST(FileInformation, TellsMoreThanNumbers) {
    const HostedImporter importer;
    HostedClip clip(importer, test_support::Clip("h264-open.mxf"));
    ASSERT_EQ(clip.Open(), host::kNoError);
    ASSERT_EQ(clip.Describe(), host::kNoError);
    EXPECT_EQ(clip.information->path.Get(), clip.path);
    EXPECT_EQ(clip.information->capabilities, 0x6FFu);
    EXPECT_EQ(clip.information->secondCapabilities, 0x600u);
    EXPECT_FALSE(clip.information->video.isSingleFrame);
    EXPECT_FALSE(clip.information->isGrowing);

    const test_support::TemporaryFolder folder;
    // Each call writes over the same path under the same importer, so a description kept from the
    // clip before would show up as a wrong duration. The length is returned with the mark of a
    // still picture, which only a clip of one picture may carry.
    const auto describe = [&](const std::vector<mxf_testing::AccessUnit>& pictures) {
        mxf_testing::WriteOP1a(folder / "clip.mxf", pictures, {}, {.adjust = [](mxf_testing::Metadata& metadata) {
                                   metadata["MaterialPackage"].Put("Name", u"Interview");
                               }});
        HostedClip written(importer, folder / "clip.mxf");
        EXPECT_EQ(written.Open(), host::kNoError);
        EXPECT_EQ(written.Describe(), host::kNoError);
        EXPECT_EQ(written.information->clipName.Get(), u"Interview");
        return std::pair(int64_t{written.information->videoDuration},
                         bool{written.information->video.isSingleFrame != 0});
    };
    EXPECT_EQ(describe(MakePictures("I")), std::pair(int64_t{1}, true));
    EXPECT_EQ(describe(MakePictures("IBBP IBBP")), std::pair(int64_t{8}, false));
    // Ten pictures are written but eight count: the first two B pictures need a group that is no
    // longer there.
    EXPECT_EQ(describe(MakePictures("BBIBBP IBBP")), std::pair(int64_t{8}, false)) << "cut out of a longer clip";
}

// The record goes in with the flags and the codec, and comes back with mask, capabilities and
// family filled in.
TEST(FileInformation, StreamsHaveCodecFlags) {
    struct Case {
        uint32_t flags, codec, capabilities, family;
    };
    constexpr uint32_t kProRes = 0x61703468, kOther = 0x61766320, kUntouched = 7;
    // In each row the capabilities are the flags with nothing but the bits of 0x600 left: 0x2FF
    // gives 0x200, which is 512. The family is set for ProRes alone; for the other codec the 7
    // that was put in must survive.
    constexpr Case kCases[] = {
        {0x600, kProRes, 1536, 2}, {0x2FF, kOther, 512, kUntouched}, {0x400, kOther, 1024, kUntouched}};
    const HostedImporter importer;
    for (const Case& test : kCases) {
        host::StreamCodecFlagsRecord record{test.flags, 0, 0, test.codec, kUntouched};
        EXPECT_EQ(importer.Call(80, &record), host::kNoError);
        EXPECT_EQ(record.mask, 255u);
        EXPECT_EQ(record.capabilities, test.capabilities);
        EXPECT_EQ(record.family, test.family);
    }
}

// Whatever the damage, the importer must come back with a plausible description or with an error
// that left a trace. The damage is a cut at many lengths and a changed byte at many places.
TEST(FileInformation, DamagedFilesEndInAnAnswerAndATrace) {
    std::string bytes = Read(test_support::Clip("tiny.mxf"));
    const test_support::TemporaryFolder folder;
    const HostedImporter importer;
    const TraceCounter traces;
    int number = 0;
    const auto open = [&](const std::string& damaged) {
        // Each damaged file gets a new number, so nothing known about an earlier one can be taken
        // for it.
        const std::string path = folder / (std::to_string(++number) + ".mxf");
        std::ofstream(path, std::ios::binary) << damaged;
        // Set back for each file, so that an older trace cannot excuse a silent failure.
        traces.count = 0;
        HostedClip clip(importer, path);
        int32_t result = clip.Open();
        if (result == host::kNoError) result = clip.Describe();
        EXPECT_TRUE(result == host::kNoError || traces.count > 0) << "a failure nobody can explain";
        if (result == host::kNoError) ExpectPlausible(clip);
        return result;
    };
    // An empty file and one that is no MXF have errors of their own, and the undamaged clip shows
    // that the method itself does no harm.
    EXPECT_EQ(open(""), host::kNoSegments);
    EXPECT_EQ(open("This is a text."), host::kCannotOpenFile);
    EXPECT_EQ(open(bytes), host::kNoError);
    // The step keeps the number of cuts at about 100 or less: a file of 50000 bytes is cut every
    // 501 bytes. Which result comes back is left open, as only the checks inside the lambda count.
    for (size_t size = 1; size < bytes.size(); size += 1 + bytes.size() / 100) {
        SCOPED_TRACE("cut after " + std::to_string(size));
        open(bytes.substr(0, size));
    }
    for (size_t i = 0; i < bytes.size(); i += 1 + bytes.size() / 300) {
        SCOPED_TRACE("wrong byte at " + std::to_string(i));
        std::string damaged = bytes;
        // Flipping all eight bits makes sure that the byte differs from what it was.
        damaged[i] ^= 0xFF;
        open(damaged);
    }
}

TEST(FileInformation, AFileGrowsAndCompletes) {
    auto& database = zelcore::debug::DebugDatabase::Instance();
    // The setting belongs to the whole process, so it is removed again at the end of the test.
    database.SetEntry("host.GrowingFileInterval", "1");
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    const auto pictures = mxf_testing::SplitElementaryStream(test_support::Clip("h264-closed.h264"));
    const std::span rest(pictures);
    mxf_testing::OP1aWriter writer(path, {{}}, {.width = 320, .height = 180, .editUnitsPerPartition = 10});
    writer.Append(rest.first(25));

    const HostedImporter importer;
    HostedClip clip(importer, path);
    ASSERT_EQ(clip.Open(), host::kNoError);
    const auto describe = [&] {
        EXPECT_EQ(clip.DescribeAgain(), host::kNoError);
        return clip.information->videoDuration;
    };
    const auto expectSoundUpToTheEnd = [&] {
        const int64_t last = clip.information->audioDuration - 1;
        // The writer's samples have 16 bits, so their count wraps around. With 19 pictures the
        // last sample is 36479, which reads as 36479 - 65536 = -29057; the cast brings the
        // expected value into the same range.
        EXPECT_EQ(clip.ReadSound(last, 1)[0] * 32768, static_cast<int16_t>(last)) << "sample n of the writer is n";
    };
    // The index follows each partition, and one of the pictures that it knows is only shown after the next one.
    EXPECT_EQ(describe(), 19);
    EXPECT_TRUE(clip.information->isGrowing);
    EXPECT_EQ(clip.information->audioDuration, 19 * 1920);
    expectSoundUpToTheEnd();
    // With 35 pictures written the index covers three partitions of ten, so 30 - 1 = 29 can be
    // shown. Before, it was two of them for 25 pictures, 20 - 1 = 19.
    writer.Append(rest.subspan(25, 10));
    EXPECT_EQ(describe(), 29);
    expectSoundUpToTheEnd();
    writer.Append(rest.subspan(35));
    writer.Finish();

    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    // Describes first and looks at the flag afterwards, every 100 milliseconds. The end of growth
    // need not be noticed at once, and the deadline keeps a clip that goes on growing from hanging
    // the test.
    while (describe(), clip.information->isGrowing && std::chrono::steady_clock::now() < deadline)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_FALSE(clip.information->isGrowing);
    // In the finished file no picture is held back any more, not even the last one.
    EXPECT_EQ(describe(), std::ssize(pictures));
    EXPECT_EQ(clip.information->audioDuration, std::ssize(pictures) * 1920);
    expectSoundUpToTheEnd();
    database.RemoveEntry("host.GrowingFileInterval");
}

// Takes facts, sound and a picture from a quiet clip first, then lets six threads work on the same
// instance and expects the same answers from each round.
TEST(FileInformationThreads, AClipIsDescribedWhileItIsReadAndAskedAbout) {
    constexpr int kRounds = 10;
    constexpr uint32_t kCount = 1000;
    const HostedImporter importer;
    for (const char* name : {"ntsc-non-drop.mxf", "dnxhd.mxf"}) {
        SCOPED_TRACE(name);
        HostedClip clip(importer, test_support::Clip(name));
        ASSERT_EQ(clip.Open(), host::kNoError);
        ASSERT_EQ(clip.Describe(), host::kNoError);
        const Facts facts = GetFacts(clip);
        const std::vector<float> sound = clip.ReadSound(0, kCount);
        const std::vector<uint8_t> picture = GetPicture(clip, 3);
        ASSERT_FALSE(picture.empty());

        const auto describe = [&] {
            HostedClip other(importer, test_support::Clip(name));
            // Borrows the instance, so that both describing threads meet in the same one, while
            // each writes into an information record of its own.
            other.instance = clip.instance;
            EXPECT_EQ(other.Describe(), host::kNoError);
            EXPECT_EQ(GetFacts(other), facts);
            // Given back before the end of the scope, so that this object does not close an
            // instance that the other threads still use.
            other.instance = nullptr;
        };
        const auto listen = [&] { EXPECT_EQ(clip.ReadSound(0, kCount), sound); };
        // GetPicture empties the importer's cache first, so the picture is decoded again in each
        // round while the other threads are at work.
        const auto watch = [&] { EXPECT_EQ(GetPicture(clip, 3), picture); };
        const auto ask = [&] {
            host::NativeFormatRecord format{};
            EXPECT_EQ(clip.Ask(27, format), host::kNoError);
            host::ChannelLabelsRecord labels{};
            EXPECT_EQ(clip.Ask(64, labels), host::kNoError);
            // The caller owns the text buffer and must provide the full capacity. It starts with
            // zeros, so a first character other than zero shows that something was written.
            std::string text(host::kAnalysisTextCapacity, '\0');
            host::AnalysisRecord analysis{};
            analysis.text = text.data();
            EXPECT_EQ(clip.Ask(12, analysis), host::kNoError);
            EXPECT_NE(text[0], '\0');
        };
        const auto quiet = [&] { EXPECT_EQ(importer.Call(8, nullptr, clip.instance), host::kNoError); };
        const auto repeat = [&](auto work) {
            // The work is copied into the thread, because the parameter is gone as soon as this
            // lambda returns. What the work itself refers to must live until the threads are
            // joined.
            return std::thread([&, work] {
                for (int i = 0; i < kRounds; ++i) work();
            });
        };
        std::vector<std::thread> threads;
        threads.push_back(repeat(describe));
        threads.push_back(repeat(describe));
        threads.push_back(repeat(listen));
        threads.push_back(repeat(watch));
        threads.push_back(repeat(ask));
        threads.push_back(repeat(quiet));
        // Has to happen before the end of the loop's body, as the threads use the clip and the
        // expected values by reference.
        for (std::thread& thread : threads) thread.join();
    }
}
} // namespace FileInformationTest
