/*
 * Compares decoders with FFmpeg, picture by picture. DecodeWithFfmpeg supplies a clip's coded
 * units in stored order, the picture each should give and its place in display order; Fill copies
 * the units into a SegmentedMemoryBuffer, Start makes a decoder read it from the beginning, and
 * HasNext fetches one picture and compares it. The buffer must outlive the decoder's use of it,
 * since only its address is handed over. The later tests deal with DecoderPool, where streams wait
 * under a key until a decoder borrows them, and with lending a stream between pictures.
 */
#include "Brastel/MainConceptDecoder.h"

#include "Brastel/SegmentedMemoryBuffer.h"
#include "Quorbit/Quorbit.h"
#include "Sorvane/Sorvane.h"
#include "support/FfmpegPictures.h"
#include "support/TestClips.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

namespace MainConceptDecoderTest {
using test_support::DecodedClip;
using test_support::PictureCodes;

namespace {

zelmediatypes::PixelFormat Format(const char (&name)[5]) { return QB::SDKToBEPixelFormat(MakePixelFormatName(name)); }

MainConceptDecoder::Parameters MakeParameters(zelmediatypes::PixelFormat format, const DecodedClip& clip) {
    MainConceptDecoder::Parameters parameters;
    parameters.mFrameWidth = clip.units[0].picture.width;
    parameters.mFrameHeight = clip.units[0].picture.height;
    parameters.mRendererPixelFormat = SV_ZELPixelFormatToSVPixelFormat(format);
    return parameters;
}

// Appends the units from first up to but not including end, which may lie past the last unit. Each
// unit gets an Allocate of its own and so stays in one piece. Earlier content remains, so a fresh
// start needs a fresh buffer.
void Fill(SegmentedMemoryBuffer& buffer, const DecodedClip& clip, size_t first, size_t end) {
    buffer.SetBlockSize(16 << 20);
    for (size_t unit = first; unit < std::min(end, clip.units.size()); ++unit) {
        const auto& bytes = clip.units[unit].bytes;
        std::ranges::copy(bytes, buffer.Allocate(static_cast<int32_t>(bytes.size())));
    }
}

host::Picture Transfer(MainConceptDecoder& decoder, zelmediatypes::PixelFormat format, int width, int height) {
    host::Picture picture = host::AllocatePicture(format, width, height);
    void* planes[3] = {picture.pixels.get()};
    int32_t strides[3] = {picture.rowBytes};
    const int32_t code = SV_ZELPixelFormatToSVPixelFormat(format);
    // All pixels lie in one block. For codes whose top byte is 13 or 9 these calls work out where
    // its planes begin and how long their rows are; otherwise the first plane and rowBytes
    // describe the whole picture.
    if (code >> 24 == 13) SV_GetBiPlanarBuffers(planes[0], code, width, height, planes, strides);
    if (code >> 24 == 9) SV_GetPlanarBuffers(planes[0], code, width, height, planes, strides);
    // The transfer takes the picture queued last and uses the destination and size set here, so
    // both setters come first.
    decoder.SetDestinationBuffer(planes, strides);
    decoder.SetDestinationWidthHeight(width, height);
    EXPECT_TRUE(decoder.TransferCurrentPicture());
    return picture;
}

bool Start(MainConceptDecoder& decoder, SegmentedMemoryBuffer& buffer) {
    // The decoder has to know the buffer before it can look for a header, and
    // ProcessSequenceHeader runs only when one was found. Calling Start again with the same buffer
    // begins the clip anew.
    decoder.SetCompressedBuffer(&buffer);
    decoder.FlushCache();
    return decoder.FindSequenceHeader() && decoder.ProcessSequenceHeader();
}

template <class Decoder>
std::unique_ptr<MainConceptDecoder> Make(MainConceptDecoder::Parameters& parameters) {
    return std::make_unique<Decoder>(Decoder::CreateDecoder(parameters), parameters);
}

/// Whether the next picture comes and is the expected one.
bool HasNext(MainConceptDecoder& decoder, zelmediatypes::PixelFormat format, const PictureCodes& expected) {
    int32_t temporalReference, flag;
    // Transfer is reached only if a picture was queued, and its target takes the size of the
    // expected picture. False means either no picture or a different one.
    return decoder.QueueNextPicture(temporalReference, flag) &&
           test_support::GetCodes(Transfer(decoder, format, expected.width, expected.height)) == expected;
}

} // namespace

TEST(MainConceptDecoder, EveryUnitGivesItsPicture) {
    struct Case {
        const char* clip;
        char format[5];
        std::unique_ptr<MainConceptDecoder> (*make)(MainConceptDecoder::Parameters&);
    };
    constexpr Case kCases[] = {
        {"h264-long.mxf", "nv12", Make<H264Decoder>},     {"h264-open.mxf", "yvi7", Make<H264Decoder>},
        {"hevc.hevc", "y210", Make<HEVCDecoder>},         {"mpeg2-closed.mxf", "yv17", Make<MPEG2Decoder>},
        {"mpeg2-ntsc.mxf", "yuy3", Make<MPEG2Decoder>},   {"mpeg4.m4v", "yv17", Make<MPEG4Decoder>},
        {"h264-cropped.h264", "nv12", Make<H264Decoder>},
    };
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.clip);
        const DecodedClip clip = test_support::DecodeWithFfmpeg(test_support::Clip(c.clip), 15);
        const auto format = Format(c.format);
        auto parameters = MakeParameters(format, clip);
        const auto decoder = c.make(parameters);
        SegmentedMemoryBuffer buffer(0);
        Fill(buffer, clip, 0, clip.units.size());
        // The second round uses the same decoder after it ran past the end, which shows that Start
        // clears whatever the first one left.
        for (const char* time : {"first", "again"}) {
            ASSERT_TRUE(Start(*decoder, buffer));
            for (const auto& unit : clip.units) EXPECT_TRUE(HasNext(*decoder, format, unit.picture)) << time;
            int32_t temporalReference, flag;
            EXPECT_FALSE(decoder->QueueNextPicture(temporalReference, flag)) << "past the end";
        }
    }
}

TEST(MainConceptDecoder, OpenGroupsLackThePicturesBeforeTheirFirst) {
    for (const char* name : {"h264-open.mxf", "mpeg2-open.mxf"}) {
        SCOPED_TRACE(name);
        const DecodedClip clip = test_support::DecodeWithFfmpeg(test_support::Clip(name), 20);
        const auto format = Format(name[0] == 'h' ? "yv17" : "uyv7");
        auto parameters = MakeParameters(format, clip);
        const auto decoder = name[0] == 'h' ? Make<H264Decoder>(parameters) : Make<MPEG2Decoder>(parameters);
        // The second group begins where a picture is shown later than two that are stored behind it, and only there
        // does the stream bring its parameters again.
        size_t start = 1;
        // Probes one unit at a time until a header turns up. Fill appends, so the buffer is
        // emptied after each miss; otherwise a find could not be tied to the unit at start.
        for (SegmentedMemoryBuffer buffer(0);; ++start) {
            ASSERT_LT(start, clip.units.size());
            Fill(buffer, clip, start, start + 1);
            decoder->SetCompressedBuffer(&buffer);
            decoder->FlushCache();
            if (decoder->FindSequenceHeader()) break;
            buffer = SegmentedMemoryBuffer(0);
        }
        SegmentedMemoryBuffer buffer(0);
        Fill(buffer, clip, start, clip.units.size());
        ASSERT_TRUE(Start(*decoder, buffer));
        int missing = 0;
        for (size_t unit = start; unit < clip.units.size(); ++unit) {
            // Pictures shown before the group's first one need references from the group before,
            // which was not fed. If the first is shown at 14 and the next two units at 12 and 13,
            // those two must fail, yet each uses up one call, so later units still line up.
            const bool isBefore = clip.shown[unit] < clip.shown[start];
            missing += isBefore;
            EXPECT_EQ(HasNext(*decoder, format, clip.units[unit].picture), !isBefore) << unit;
        }
        EXPECT_GT(missing, 0);
    }
}

TEST(MainConceptDecoder, PicturesAreTransferredAtEachWantedSize) {
    const DecodedClip clip = test_support::DecodeWithFfmpeg(test_support::Clip("h264-long.mxf"), 3);
    const DecodedClip half = test_support::DecodeWithFfmpeg(test_support::Clip("h264-long.mxf"), 3, 640, 360);
    const auto format = Format("yv17");
    auto parameters = MakeParameters(format, clip);
    const auto decoder = Make<H264Decoder>(parameters);
    SegmentedMemoryBuffer buffer(0);
    Fill(buffer, clip, 0, clip.units.size());
    ASSERT_TRUE(Start(*decoder, buffer));
    for (size_t unit = 0; unit < clip.units.size(); ++unit) {
        int32_t temporalReference, flag;
        ASSERT_TRUE(decoder->QueueNextPicture(temporalReference, flag));
        // The same queued picture is transferred twice, first at half size and then in full, so
        // scaling must neither use it up nor change it.
        EXPECT_TRUE(test_support::GetCodes(Transfer(*decoder, format, 640, 360)) == half.units[unit].picture);
        EXPECT_TRUE(test_support::GetCodes(Transfer(*decoder, format, 1280, 720)) == clip.units[unit].picture);
    }
}

TEST(MainConceptDecoder, MPEG2PicturesTellTheirPlaceInTheGroup) {
    const DecodedClip clip = test_support::DecodeWithFfmpeg(test_support::Clip("mpeg2-open.mxf"), 30);
    auto parameters = MakeParameters(Format("uyv7"), clip);
    const auto decoder = Make<MPEG2Decoder>(parameters);
    SegmentedMemoryBuffer buffer(0);
    Fill(buffer, clip, 0, clip.units.size());
    ASSERT_TRUE(Start(*decoder, buffer));
    int groupStart = 0, groups = 0;
    for (int unit = 0; unit < static_cast<int>(clip.units.size()); ++unit) {
        int32_t temporalReference = -1, flag = -1;
        ASSERT_TRUE(decoder->QueueNextPicture(temporalReference, flag));
        if (flag == 1) {
            groupStart = unit;
            ++groups;
        }
        // The temporal reference counts display places from the start of the group. With a group
        // starting at unit 12, reference 0 on unit 14 means that it is shown at 12.
        EXPECT_EQ(groupStart + temporalReference, clip.shown[unit]) << unit;
    }
    EXPECT_GT(groups, 1);
}

TEST(MainConceptDecoder, ProxyUnitsHoldManyPicturesAndPerhapsNoHeader) {
    const DecodedClip clip = test_support::DecodeWithFfmpeg(test_support::Clip("mpeg4.m4v"), 20);
    const auto format = Format("yv17");
    auto parameters = MakeParameters(format, clip);
    std::vector<uint8_t> chunk;
    for (const auto& unit : clip.units) chunk.insert(chunk.end(), unit.bytes.begin(), unit.bytes.end());
    constexpr uint8_t kPictureStart[] = {0, 0, 1, 0xb6};
    const auto header = std::ranges::search(chunk, kPictureStart).begin();

    for (const bool hasHeader : {true, false}) {
        SegmentedMemoryBuffer buffer(0);
        const auto start = hasHeader ? chunk.begin() : header;
        // One Allocate takes all pictures, so they form a single unit that the decoder has to
        // split itself.
        std::copy(start, chunk.end(), buffer.Allocate(static_cast<int32_t>(chunk.end() - start)));
        const auto decoder = Make<MPEG4Decoder>(parameters);
        decoder->SetCompressedBuffer(&buffer);
        decoder->FlushCache();
        if (!hasHeader) {
            EXPECT_FALSE(decoder->FindSequenceHeader());
            // The header comes from the beginning of the whole chunk. After this the same search
            // that just failed must succeed.
            decoder->SetSPSData(std::span(chunk).first(6144));
        }
        ASSERT_TRUE(decoder->FindSequenceHeader() && decoder->ProcessSequenceHeader());
        // Later groups repeat the header: the pictures up to there count.
        for (int unit = 0; unit < 10; ++unit) EXPECT_TRUE(HasNext(*decoder, format, clip.units[unit].picture)) << unit;
    }
}

TEST(MainConceptDecoderThreads, PooledDecodersServeOneGroupAtATime) {
    constexpr int kKey = 77, kThreads = 3, kGroups = 4;
    const DecodedClip clip = test_support::DecodeWithFfmpeg(test_support::Clip("mpeg2-closed.mxf"), 10);
    const auto format = Format("yv17");
    DecoderPool& pool = MainConceptDecoder::sDecoderPool;
    std::atomic<int> made = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i) {
        threads.emplace_back([&] {
            for (int group = 0; group < kGroups; ++group) {
                auto parameters = MakeParameters(format, clip);
                SegmentedMemoryBuffer buffer(0);
                Fill(buffer, clip, 0, clip.units.size());
                // Nothing comes back while no stream is free under this key; the thread then makes
                // one. At most three threads hold a stream at once, so more than three made would
                // mean that free ones are not found again.
                std::shared_ptr<bufstream> stream = pool.BorrowInstance(kKey);
                if (!stream) {
                    stream = MPEG2Decoder::CreateDecoder(parameters);
                    pool.AddInstance(stream, kKey);
                    ++made;
                }
                // The decoder is declared after the buffer and so is destroyed first, while the
                // buffer it points to still exists. Its end frees the stream for the next round.
                MPEG2Decoder decoder(std::move(stream), parameters);
                EXPECT_TRUE(Start(decoder, buffer));
                for (const auto& unit : clip.units) EXPECT_TRUE(HasNext(decoder, format, unit.picture));
            }
        });
    }
    // Destroying the jthreads joins them, so the checks below see the final state.
    threads.clear();
    EXPECT_LE(made, kThreads);
    EXPECT_TRUE(pool.BorrowInstance(kKey));
    EXPECT_FALSE(pool.BorrowInstance(kKey + 1));
    MainConceptDecoder::PurgePoolByID(kKey);
    EXPECT_FALSE(pool.BorrowInstance(kKey));
}

TEST(MainConceptDecoder, GoesOnAfterItWasLentUnlessSomebodyElseGotIt) {
    constexpr int kKey = 78;
    const DecodedClip clip = test_support::DecodeWithFfmpeg(test_support::Clip("h264-closed.h264"), 12);
    const auto format = Format("nv12");
    auto parameters = MakeParameters(format, clip);
    SegmentedMemoryBuffer buffer(0);
    Fill(buffer, clip, 0, clip.units.size());
    DecoderPool& pool = MainConceptDecoder::sDecoderPool;
    pool.AddInstance(H264Decoder::CreateDecoder(parameters), kKey);
    H264Decoder first(pool.BorrowInstance(kKey), parameters);
    ASSERT_TRUE(Start(first, buffer));
    std::shared_ptr<bufstream> surplus;
    for (int unit = 0; unit < 4; ++unit) {
        EXPECT_TRUE(HasNext(first, format, clip.units[unit].picture));
        // Nobody borrows in between, so TakeBack must succeed and the next picture must follow as
        // if nothing had happened.
        EXPECT_TRUE(first.Lend(surplus) && first.TakeBack());
    }
    EXPECT_FALSE(pool.BorrowInstance(kKey)) << "taken back";
    EXPECT_TRUE(first.Lend(surplus));
    {
        H264Decoder second(pool.BorrowInstance(kKey), parameters);
        EXPECT_FALSE(first.Lend(surplus) || first.TakeBack());
        ASSERT_TRUE(Start(second, buffer));
        for (const auto& unit : clip.units) EXPECT_TRUE(HasNext(second, format, unit.picture));
    }
    // The second decoder has returned the stream, but it no longer stands where the first one left
    // it, so the first must not go on with it.
    EXPECT_FALSE(first.Lend(surplus) || first.TakeBack()) << "free again, and elsewhere";
    MainConceptDecoder::PurgePoolByID(kKey);
}

TEST(MainConceptDecoder, OfManyStreamsThoseUsedLastKeepTheirDecoders) {
    constexpr int kKeys = DecoderPool::kMostFree + 3, kOldestInUse = 0, kUsedAgain = 1;
    DecoderPool pool;
    std::shared_ptr<bufstream> inUse;
    for (int key = 0; key < kKeys; ++key) {
        auto stream = MPEG2Decoder::CreateDecoder({});
        pool.AddInstance(stream, key);
        if (key == kOldestInUse) inUse = stream;
        // Moving gives up the test's own handle. For key 0 the copy in inUse remains, so that
        // stream is not free and cannot be borrowed below.
        pool.GiveBack(std::move(stream));
        if (key > kUsedAgain) pool.GiveBack(pool.BorrowInstance(kUsedAgain));
    }
    EXPECT_FALSE(pool.BorrowInstance(kOldestInUse));
    pool.GiveBack(std::move(inUse));
    std::vector<int> kept;
    for (int key = 0; key < kKeys; ++key)
        if (pool.BorrowInstance(key)) kept.push_back(key);
    EXPECT_EQ(std::ssize(kept), DecoderPool::kMostFree);
    // Free are keys 1 to kMostFree + 2, two too many, so the longest unused, 2 and 3, are dropped;
    // key 1 was borrowed again after each newer one. Returning 0 makes one too many again and
    // costs 4, which leaves 0, 1 and 5 onwards.
    EXPECT_EQ(std::vector(kept.begin(), kept.begin() + 3), (std::vector{kOldestInUse, kUsedAgain, 5}));
}

} // namespace MainConceptDecoderTest
