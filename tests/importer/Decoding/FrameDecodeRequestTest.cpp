/*
 * Exercises single-frame requests from reading to the finished picture in the host's cache. A
 * request goes through InitiateIO, which reads, and DoCPUProcessing, which decodes and stores; the
 * tests either leave both to a queue or call them in that order. IntraClip supplies the clip,
 * makes the requests and looks up the results by frame and format. Pictures are compared with
 * those of ffmpeg, raw frames with the bytes that were written. Further tests cover cancelling,
 * failures, records for host decoders, data packets and several queues at once.
 */
#include "Decoding/FrameDecodeRequest.h"

#include "Readers/CustomPacketReader.h"
#include "host/HostReports.h"
#include "importer/support/IntraClip.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/FfmpegPictures.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/Debug.h"
#include "zelcore/Memory.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <future>
#include <numeric>
#include <optional>
#include <random>
#include <thread>

namespace FrameDecodeRequestTest {
using namespace Zarquin;
using test_support::IntraClip;

namespace {

// As wide as the executor has threads, so that requests run side by side wherever the machine
// allows it. Each call makes an executor of its own.
std::shared_ptr<QB::IdentifiedDecodeQueue> MakeQueue() {
    const auto executor = zelcore::threads::CreateCPUBoundExecutor();
    const auto width = static_cast<int32_t>(executor->GetConcurrency());
    return QB::CreateIdentifiedDecodeQueue(executor, width, 2 * width, false);
}

// A view into the picture's memory, valid as long as a reference keeps the picture.
std::span<const uint8_t> GetBytes(const host::QPixReference& picture) {
    const host::Picture& bytes = host::GetPicture(picture.get());
    return {bytes.pixels.get(), bytes.byteSize};
}

// ---- Whole clips

constexpr size_t kAllFrames = 1000;

// One clip with the codec and pixel format to decode it as. The codes are four characters and a
// terminator.
struct IntraCase {
    const char* clip;
    char codec[5], format[5];
    // Passes the number of frames to the clip as constantFrames; otherwise that is 0.
    bool hasConstantFrames;
    // Zero for the codecs other than "dnhd".
    int32_t compressionID;
};
constexpr IntraCase kIntraCases[] = {
    {"dnxhd.mxf", "dnhd", "uyv7", false, 1237},    {"opatom-video.mxf", "dnhd", "uyv7", true, 1237},
    {"dnxhr-hq.mxf", "dnhd", "yuy3", false, 1272}, {"prores.mxf", "apch", "v211", false, 0},
    {"avci100.mxf", "avci", "v211", false, 0},     {"jpeg2000.mxf", "kaka", "uyv7", false, 0},
    {"imx50.mxf", "mp2i", "uyv7", false, 0},
};
class FrameDecodeRequestOfClip : public testing::TestWithParam<IntraCase> {};

// Queues all frames of a clip in shuffled order and then expects each one in the cache under its
// own number. Mixed-up frames or decoders that share state would show as a picture that differs
// from ffmpeg's.
TEST_P(FrameDecodeRequestOfClip, EveryFrameEqualsTheOneThatFfmpegDecodes) {
    const IntraCase& test = GetParam();
    const std::string path = test_support::Clip(test.clip);
    const auto units = test_support::DecodeWithFfmpeg(path, kAllFrames).units;
    // Keeps the test from passing on a clip of which ffmpeg decoded little or nothing.
    ASSERT_GT(units.size(), 10u);
    const VmPixelFormat format = MakePixelFormatName(test.format);
    const IntraClip clip(path, {.codec = Pakrill::MakeCodecType(test.codec),
                                .pixelFormat = format,
                                .width = units[0].picture.width,
                                .height = units[0].picture.height,
                                .constantFrames = test.hasConstantFrames ? int64_t(units.size()) : 0,
                                .compressionID = test.compressionID});
    std::vector<int64_t> frames(units.size());
    std::iota(frames.begin(), frames.end(), 0);
    // The generator has its default seed, so the order is the same in each run.
    std::ranges::shuffle(frames, std::minstd_rand());
    const auto queue = MakeQueue();
    for (const int64_t frame : frames) queue->Queue(clip.MakeRequest(frame, format));
    // Requests finish on other threads; before this returns, a missing frame would mean nothing.
    queue->WaitUntilIdle();
    for (const int64_t frame : frames) {
        const auto picture = clip.FindFrame(frame, format);
        ASSERT_TRUE(picture) << frame;
        // Compared inside ASSERT_TRUE, because ASSERT_EQ would print both pictures in full on a
        // failure.
        ASSERT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == units[frame].picture) << frame;
    }
}
// A test name may contain just letters, digits and underscores, so "dnxhr-hq.mxf" becomes
// "dnxhrhqmxf". The names must stay distinct after that.
INSTANTIATE_TEST_SUITE_P(, FrameDecodeRequestOfClip, testing::ValuesIn(kIntraCases), [](const auto& info) {
    std::string name = info.param.clip;
    std::erase_if(name, [](char c) { return !std::isalnum(c); });
    return name;
});

// Requests go by the stored position, the cache by the shown one. The key frame stored at 10 must
// therefore be found at 12 and not at 10.
TEST(FrameDecodeRequest, AKeyFrameOfALongGopIsCachedAtThePlaceWhereItIsShown) {
    const std::string path = test_support::Clip("mpeg2-open.mxf");
    // Eleven units reach just to index 10, the stored position under test.
    const auto units = test_support::DecodeWithFfmpeg(path, 11).units;
    const IntraClip clip(path, {.codec = "mp2i"_codec, .pixelFormat = "uyv7"_format, .width = 1920, .height = 1080});
    // The flag and the index table have to be in place before the request is made, since they tell
    // that the two positions differ.
    clip.essence->mStreamFlags |= EssenceDescriptor::kLongGop;
    clip.file->InitializeIndexTable(1, false);
    // Picture 12 begins a group; the two before it are stored behind it.
    constexpr int64_t kStored = 10, kShown = 12;
    const auto queue = MakeQueue();
    queue->Queue(clip.MakeRequest(kStored, "uyv7"_format));
    queue->WaitUntilIdle();
    EXPECT_FALSE(clip.FindFrame(kStored, "uyv7"_format));
    const auto picture = clip.FindFrame(kShown, "uyv7"_format);
    ASSERT_TRUE(picture);
    // ffmpeg's units are in stored order, hence the index 10 for the picture shown at 12.
    EXPECT_TRUE(test_support::GetCodes(host::GetPicture(picture.get())) == units[kStored].picture);
}

// Each frame is requested twice, in the clip's own format and as "uyvy". The first must deliver
// the stored bytes unchanged, the second a decoded picture.
TEST(FrameDecodeRequest, DVFramesStayAsTheyAreUnlessAPictureIsWanted) {
    struct Case {
        const char* clip;
        char format[5];
    };
    constexpr Case kCases[] = {{"dv25.mxf", "dvp2"}, {"dv50.mxf", "dvp5"}};
    const auto queue = MakeQueue();
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.clip);
        const std::string path = test_support::Clip(test.clip);
        const auto units = test_support::DecodeWithFfmpeg(path, kAllFrames).units;
        const VmPixelFormat own = MakePixelFormatName(test.format), wanted = "uyvy"_format;
        const IntraClip clip(path, {.codec = "????"_codec,
                                    .pixelFormat = own,
                                    .width = 720,
                                    .height = 576,
                                    .constantFrames = int64_t(units.size()),
                                    .isDV = true});
        // Both formats of a frame are in the cache together, so the format has to be part of its
        // key.
        for (const VmPixelFormat format : {own, wanted})
            for (size_t i = 0; i < units.size(); ++i) queue->Queue(clip.MakeRequest(i, format));
        queue->WaitUntilIdle();
        for (size_t i = 0; i < units.size(); ++i) {
            const auto frame = clip.FindFrame(i, own), picture = clip.FindFrame(i, wanted);
            ASSERT_TRUE(frame && picture) << i;
            ASSERT_TRUE(std::ranges::equal(GetBytes(frame), units[i].bytes)) << i;
            // Chroma between the rows that a frame has is a matter of taste.
            const auto luma = std::span(units[i].picture.codes).first(720 * 576);
            const auto codes = test_support::GetCodes(host::GetPicture(picture.get())).codes;
            ASSERT_TRUE(std::equal(luma.begin(), luma.end(), codes.begin())) << i;
        }
    }
}

// ---- Reading

/// How the reading phase of a request ended.
struct ReadResult {
    // Negative for a failure; kDataComplete if there was nothing left to wait for.
    int answer;                    ///< InitiateIO's
    std::optional<int> completion; ///< what the completion got
    bool isSynchronous;            ///< it came from inside InitiateIO

    bool operator==(const ReadResult&) const = default;
};

// Starts the reading and waits for its end if one is to come. A request that accepted the read but
// never completed it would block here for good.
ReadResult Read(FrameDecodeRequest& request) {
    std::promise<int> completed;
    std::thread::id completedOn;
    // Captures locals by reference, which holds because Read does not return before the completion
    // has run.
    const int answer = request.InitiateIO([&](int result) {
        // Stored before set_value, so that the thread waiting on the future sees it.
        completedOn = std::this_thread::get_id();
        completed.set_value(result);
    });
    // With these answers no completion follows, and waiting for one would not end.
    if (answer < 0 || answer == host::kDataComplete) return {answer, std::nullopt, false};
    const int completion = completed.get_future().get();
    return {answer, completion, completedOn == std::this_thread::get_id()};
}

// Runs the two ways of reading, by element and by sectors, through success, a missing frame and
// cancellation. The codec in the essence selects the way. A missing element is reported through
// the completion, missing sectors by InitiateIO itself.
TEST(FrameDecodeRequest, ReadingTellsHowItEnded) {
    constexpr size_t kLargestAsyncFrame = 1048576;
    const test_support::TemporaryFolder folder;
    std::vector<mxf_testing::AccessUnit> frames;
    // One byte beyond the limit separates the last two sizes: 1048576 is still read on another
    // thread, 1048577 inside InitiateIO.
    for (const size_t size : {size_t{5000}, kLargestAsyncFrame, kLargestAsyncFrame + 1}) {
        mxf_testing::Bytes bytes(size);
        // Seeded by the size, so the frames differ from each other but are the same in each run.
        std::ranges::generate(bytes, std::minstd_rand(static_cast<uint32_t>(size)));
        frames.emplace_back(std::move(bytes));
    }
    const std::string path = folder / "clip.mxf";
    mxf_testing::WriteOP1a(path, frames);

    constexpr uint32_t kSectors = "apch"_codec, kElements = "dnhd"_codec;
    struct Case {
        const char* what;
        uint32_t codec;
        int64_t frame;
        bool isCancelled;
        ReadResult expected;
        bool hasFrame;
    };
    // The order matters, since the cases share one clip: "sectors read before" gets kDataComplete
    // because the case ahead of it read the same frame.
    const Case kCases[] = {
        {"an element", kElements, 2, false, {0, 0, false}, true},
        {"no such element", kElements, 3, false, {0, host::kOperationFailed, false}, false},
        {"a cancelled element", kElements, 0, true, {0, 0, false}, false},
        {"sectors", kSectors, 0, false, {0, 0, false}, true},
        {"sectors read before", kSectors, 0, false, {host::kDataComplete, {}, false}, true},
        {"many sectors", kSectors, 1, false, {0, 0, false}, true},
        {"more sectors, read at once", kSectors, 2, false, {0, 0, true}, true},
        {"no such sectors", kSectors, 3, false, {host::kOperationFailed, {}, false}, false},
        {"cancelled sectors", kSectors, 1, true, {0, 0, true}, false},
    };
    constexpr VmPixelFormat kAsItIs = "_raw"_format;
    const IntraClip clip(path, {.codec = kSectors, .pixelFormat = "v211"_format, .width = 64, .height = 32});
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.what);
        // Set before the request is made, which then reads in the way of this codec.
        clip.essence->mCodec = test.codec;
        const auto request = clip.MakeRequest(test.frame, kAsItIs);
        // Cancelled before the read starts. The completion still arrives, with 0, and it is
        // DoCPUProcessing that answers -1 and stores nothing.
        if (test.isCancelled) request->CancelIO();
        EXPECT_TRUE(Read(*request) == test.expected);
        EXPECT_EQ(request->DoCPUProcessing(), test.hasFrame ? host::kNoError : -1);
        if (!test.hasFrame) continue;
        const auto frame = clip.FindFrame(test.frame, kAsItIs);
        ASSERT_TRUE(frame);
        EXPECT_TRUE(std::ranges::equal(GetBytes(frame), frames[test.frame].bytes));
    }

    // What is left of a frame is none.
    std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);
    // Opened anew after the cut. Frame 2 is the last one and no longer complete, and InitiateIO
    // must refuse it instead of delivering a part.
    const IntraClip cut(path, {.codec = kSectors, .pixelFormat = "v211"_format, .width = 64, .height = 32});
    EXPECT_TRUE((Read(*cut.MakeRequest(2, kAsItIs)) == ReadResult{host::kOperationFailed, {}, false}));
}

// Closes the file in the middle of a request, from a trace line written on the way to the read.
// The request has to open it again and complete as usual.
TEST(FrameDecodeRequest, AFileThatIsClosedBeforeTheReadIsOpenedForIt) {
    const IntraClip clip(test_support::Clip("prores-narrow.mxf"), {"apcs"_codec, "v211"_format, 330, 180});
    bool isClosed = false;
    // The sink serves as a hook: it runs on the request's own path, at a point that the test could
    // not reach otherwise.
    zelcore::debug::SetTraceSink([&](const char*, int, std::string_view line) {
        if (line.find("read raw qpix") != line.npos) isClosed = clip.file->CloseFile();
    });
    // At a lower level the line might not be traced, and the hook would not run.
    zelcore::debug::SetTraceLevel("AsyncZarquinDecodeRequest", 9);
    const ReadResult result = Read(*clip.MakeRequest(0, "v211"_format));
    zelcore::debug::SetTraceLevel("AsyncZarquinDecodeRequest", 0);
    // The sink refers to locals of this test and is global, so it must be gone before they are.
    zelcore::debug::SetTraceSink({});
    // Proves that the line was traced and the file really closed; otherwise the result below would
    // say nothing.
    EXPECT_TRUE(isClosed);
    EXPECT_TRUE((result == ReadResult{0, 0, false}));
}

// An exception on the reading thread must turn into a failed completion, or Read would wait
// forever.
TEST(FrameDecodeRequest, AReadThatThrowsEndsAllTheSame) {
    struct ShortOfMemory : FrameDecodeRequest {
        using FrameDecodeRequest::FrameDecodeRequest;
        int InitiateIO(const std::function<void(int)>& completion) override {
            // Stored before the read is posted, because the read may run at once on another
            // thread.
            mCompletion = completion;
            return PostRead(&ShortOfMemory::Throw) ? host::kNoError : host::kOperationFailed;
        }
        void Throw() { throw std::bad_alloc(); }
    };
    const IntraClip clip(test_support::Clip("prores-narrow.mxf"), {"apcs"_codec, "v211"_format, 330, 180});
    EXPECT_EQ(Read(*clip.MakeRequest<ShortOfMemory>(0, "v211"_format)).completion, host::kOperationFailed);
}

// The start is rounded down and the end up to whole sectors of 4096: bytes 10000 to 15000 become
// 8192 to 16384, with 10000 - 8192 = 1808 bytes ahead of the frame. Two bytes at 4095 straddle a
// border and need two sectors.
TEST(FrameDecodeRequest, SectorsCoverTheFrame) {
    struct Case {
        uint64_t offset, size, start, length;
        uint32_t leadIn;
    };
    constexpr Case kCases[] = {{10000, 5000, 8192, 8192, 1808}, {8192, 4096, 8192, 4096, 0}, {4095, 2, 0, 8192, 4095}};
    for (const Case& test : kCases) {
        const SectorAlignedRead read = ComputeSectorAlignedRead(test.offset, test.size, 4096);
        EXPECT_EQ(read.start, test.start);
        EXPECT_EQ(read.length, test.length);
        EXPECT_EQ(read.leadIn, test.leadIn);
    }
}

// A failed decode is no error of the request: DoCPUProcessing answers kNoError, no frame is
// cached, and the host learns of it through a report.
TEST(FrameDecodeRequest, AFrameThatDoesNotDecodeIsReported) {
    const std::string path = test_support::Clip("dnxhd.mxf");
    // DNxHD frames declared as "apch", so reading succeeds and decoding does not.
    const IntraClip clip(path, {.codec = "apch"_codec, .pixelFormat = "uyv7"_format, .width = 1920, .height = 1080});
    // The reports belong to the whole process; older ones would spoil the count below.
    host::HostReports::Instance().Clear();
    const auto request = clip.MakeRequest(3, "uyv7"_format);
    EXPECT_EQ(Read(*request).completion, host::kNoError);
    EXPECT_EQ(request->DoCPUProcessing(), host::kNoError);
    EXPECT_FALSE(clip.FindFrame(3, "uyv7"_format));
    const auto reports = host::HostReports::Instance().GetFrameErrors();
    ASSERT_EQ(reports.size(), 1u);
    // The position is given in ticks, here those of frame 3.
    EXPECT_EQ(reports[0].ticks, 3 * IntraClip::kTicksPerFrame);
    EXPECT_EQ(reports[0].pixelFormat, "uyv7"_format);
}

// ---- Frames for decoders of the host, and data

TEST(FrameDecodeRequest, HostDecodersGetParameterSetsThatTheFrameLacks) {
    const IntraClip clip(test_support::Clip("avci100.mxf"),
                         {.codec = "avci"_codec, .pixelFormat = "v211"_format, .width = 1920, .height = 1080});
    // Changed as a copy and then set as a whole, so the file's own info is not edited in place.
    VideoFormatInfo format = *clip.file->mVideoFormat.Get();
    format.mAvcBitstreamType = 2;
    format.mAvcBitrateClass = 100;
    clip.file->SetVideoFormatInfo(format);

    // The first frame carries a parameter set of its own, the 0x67 after its second start code;
    // the second has just a slice.
    const std::vector<uint8_t> complete = {0, 0, 0, 1, 9, 0x10, 0, 0, 0, 1, 0x67, 1, 2, 3},
                               bare = {0, 0, 0, 1, 0x65, 7};
    // The fill byte 0xAA occurs in neither frame, so counting it tells how much of the sets
    // arrived.
    const auto sets = Importer::CopySettings(std::vector<uint8_t>(40, 0xAA));
    const auto longSets = Importer::CopySettings(std::vector<uint8_t>(600, 0xAA));
    struct Case {
        const std::vector<uint8_t>& frame;
        const std::shared_ptr<zelcore::allocator::RecycledMemory>& sets;
        ptrdiff_t setBytes; ///< that arrive
        size_t blockSize;
    };
    // The block for the sets is 512 bytes or absent: 40 bytes are padded, 600 are cut to 512, and
    // a frame with sets of its own or a request without any gets no block.
    const Case kCases[] = {{complete, sets, 0, 0}, {bare, sets, 40, 512}, {bare, longSets, 512, 512}, {bare, {}, 0, 0}};
    for (const Case& test : kCases) {
        const host::QPixReference picture(
            FrameDecodeRequest::CreateRawQPix(test.frame, "@AVC"_format, *clip.file, 0, test.sets));
        const auto bytes = GetBytes(picture);
        host::AvcFrameHeader header;
        // The record is the header, the block and the frame, one directly behind the other.
        ASSERT_EQ(bytes.size(), sizeof(header) + test.blockSize + test.frame.size());
        std::memcpy(&header, bytes.data(), sizeof(header));
        EXPECT_EQ(uint64_t{header.mode}, 2u);
        EXPECT_EQ(uint64_t{header.bitstreamType}, 2u);
        EXPECT_EQ(uint64_t{header.bitrateClass}, 100u);
        const auto block = bytes.subspan(sizeof(header), test.blockSize);
        EXPECT_EQ(std::ranges::count(block, 0xAA), test.setBytes);
        // Whatever the sets do not fill is zero, here 512 - 40 = 472 bytes.
        EXPECT_EQ(std::ranges::count(block, 0), static_cast<ptrdiff_t>(test.blockSize) - test.setBytes);
        EXPECT_TRUE(std::ranges::equal(bytes.last(test.frame.size()), test.frame));
    }
}

/// A data track with one packet, or none.
class OnePacketReader : public CustomPacketReader {
public:
    // mBytes has to stay declared before mSource, which is built on its data.
    explicit OnePacketReader(size_t size) : mBytes(size, 0x5A), mSource(mBytes.data(), mBytes.size(), 0) {}
    std::unique_ptr<MSDK::Pro::KLV::Packet>& ReadPacket(std::unique_ptr<MSDK::Pro::KLV::Packet>& packet,
                                                        uint64_t editUnit) override {
        // Remembered so that a test can check how a frame was translated into an edit unit.
        mEditUnit = editUnit;
        // With no bytes the packet stays as the caller passed it. Otherwise the packet reads from
        // mSource, so the reader has to outlive it.
        if (!mBytes.empty())
            packet = std::make_unique<MSDK::Pro::KLV::Packet>(MSDK::Pro::KLV::Key(), 4, mBytes.size(), mSource);
        return packet;
    }

    uint64_t mEditUnit = 0; ///< asked for last

private:
    std::vector<uint8_t> mBytes;
    MSDK::Pro::DataIO::Memory::MemoryDataSource mSource;
};

// A record is a length of 8 bytes and then the data, of which 65536 bytes at most are kept: 70000
// are cut. A track without a packet still yields a record, with length 0.
TEST(FrameDecodeRequest, DataPacketsComeBehindTheirLength) {
    const IntraClip clip(test_support::Clip("dnxhd.mxf"),
                         {.codec = "apch"_codec, .pixelFormat = "uyv7"_format, .width = 1920, .height = 1080});
    constexpr int64_t kStart = 100; // of the file in its clip
    clip.container->mSegments.front()->mStart = kStart;
    for (const size_t size : {0, 1000, 65536, 70000}) {
        // The size doubles as the edit unit: frame 1100 less the start of 100 must ask the reader
        // for unit 1000. Each size thereby gets a frame of its own as well.
        const int64_t frame = kStart + static_cast<int64_t>(size);
        const auto reader = std::make_shared<OnePacketReader>(size);
        const auto request = clip.MakeRequest(frame, "@ANC"_format, reader);
        // The packet is read inside InitiateIO, so no completion follows.
        ASSERT_EQ(Read(*request).answer, host::kDataComplete);
        EXPECT_EQ(reader->mEditUnit, size);
        ASSERT_EQ(request->DoCPUProcessing(), host::kNoError);
        const auto record = clip.FindFrame(frame, "@ANC"_format);
        const auto bytes = GetBytes(record);
        const uint64_t expected = std::min<uint64_t>(size, 65536);
        uint64_t length = 0;
        ASSERT_EQ(bytes.size(), sizeof(length) + expected);
        std::memcpy(&length, bytes.data(), sizeof(length));
        EXPECT_EQ(length, expected);
        EXPECT_EQ(std::ranges::count(bytes.subspan(sizeof(length)), 0x5A), static_cast<ptrdiff_t>(expected));
    }
    EXPECT_EQ(Read(*clip.MakeRequest(0, "@VBI"_format)).answer, host::kOperationFailed);
}

// ---- All at once

TEST(FrameDecodeRequestThreads, CancelledAndFlushedFramesLeaveNothingBehind) {
    const std::string path = test_support::Clip("prores4444.mxf");
    const IntraClip clip(path, {.codec = "ap4h"_codec, .pixelFormat = "bgra"_format, .width = 128, .height = 72});
    constexpr int64_t kFrames = 12;
    std::vector<std::jthread> hosts;
    for (uint32_t seed = 1; seed <= 3; ++seed) {
        // The seed is captured by value, because the loop goes on while the thread runs.
        hosts.emplace_back([&, seed] {
            const auto queue = MakeQueue();
            std::minstd_rand random(seed);
            for (int i = 0; i < 40; ++i) {
                const auto request = clip.MakeRequest(random() % kFrames, "bgra"_format);
                uint8_t identifier[16];
                // Taken before queuing, since the request may be finished by the time it is to be
                // cancelled.
                request->GetIdentifier(identifier);
                queue->Queue(request);
                if (random() % 2) queue->Cancel(identifier);
                if (random() % 16 == 0) queue->CancelAll();
            }
            // Lets what is still under way finish before the thread gives up its queue.
            queue->WaitUntilIdle();
        });
    }
    // Destroying the threads joins them, so the check below starts with all queues idle.
    hosts.clear();
    // Nobody holds a decoder or the file's lock any more.
    const auto request = clip.MakeRequest(0, "bgra"_format);
    // Frame 0 may have been read already, so an immediate kDataComplete is as good as a read that
    // was started.
    EXPECT_GE(Read(*request).answer, 0);
    EXPECT_EQ(request->DoCPUProcessing(), host::kNoError);
    EXPECT_TRUE(clip.FindFrame(0, "bgra"_format));
}

} // namespace
} // namespace FrameDecodeRequestTest
