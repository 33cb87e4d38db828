/*
 * Checks which pictures a frame cache returns for a key and a request, which ones it drops when
 * its space is used up, and that it holds under several threads. A test adds pictures from
 * MakePicture and looks them up again, putting the handles it finds into a QPixReference that
 * releases them. Where identity matters the handles are compared, so a hit must be the very
 * picture that was added. Keys start from MakeKey, and a test sets only the further fields it is
 * about.
 */
#include "host/FrameCache.h"

#include "Quorbit/Quorbit.h"
#include "zelcore/Debug.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace FrameCacheTest {
namespace {

using namespace host;

// The array type takes four letters and the terminator, so a format name of another length does
// not compile.
QPixReference MakePicture(const char (&format)[5], int32_t width, int32_t height) {
    return QPixReference(NewQPix(AllocatePicture(QB::SDKToBEPixelFormat(MakePixelFormatName(format)), width, height)));
}

FrameKey MakeKey(uint32_t importerId, uint32_t frame) {
    FrameKey key;
    key.importerId = importerId;
    key.frame = frame;
    return key;
}

// The two differ only in the last byte, so a comparison that stopped early would take them for
// equal.
constexpr uint8_t kSettings[] = {1, 2, 3}, kOtherSettings[] = {1, 2, 4};
constexpr VmSDKGuid kOtherColorSpace{{9}};

/** What differs from the frame that was added: frame 5 of importer 1, stream 0, 16 x 8 "bgra". */
struct Lookup {
    const char* what;
    bool isFound;
    FrameKey key;
    FrameRequest request;
};

// Starts from a lookup that matches in every respect and lets the caller change one, so a failing
// row points to the rule that broke.
Lookup MakeLookup(const char* what, bool isFound, void (*change)(Lookup&)) {
    Lookup lookup{what, isFound, MakeKey(1, 5), {16, 8, MakePixelFormatName("bgra")}};
    lookup.key.settings = kSettings;
    change(lookup);
    return lookup;
}

TEST(FrameCache, FindsWhatTheRulesAllow) {
    const Lookup kLookups[] = {
        MakeLookup("the same", true, [](Lookup&) {}),
        MakeLookup("importer", false, [](Lookup& l) { l.key.importerId = 2; }),
        MakeLookup("stream", false, [](Lookup& l) { l.key.stream = 1; }),
        MakeLookup("frame", false, [](Lookup& l) { l.key.frame = 6; }),
        MakeLookup("settings", false, [](Lookup& l) { l.key.settings = kOtherSettings; }),
        MakeLookup("no settings", false, [](Lookup& l) { l.key.settings = {}; }),
        MakeLookup("size", false, [](Lookup& l) { l.request.width = 8; }),
        MakeLookup("any size", true, [](Lookup& l) { l.request.width = l.request.height = 0; }),
        MakeLookup("format", false, [](Lookup& l) { l.request.pixelFormat = MakePixelFormatName("bgrx"); }),
        MakeLookup("any format", true, [](Lookup& l) { l.request.pixelFormat = kInvalidPixelFormat; }),
        MakeLookup("colour of one side", true,
                   [](Lookup& l) {
                       // The picture was added without a colour, so the colour asked for here has
                       // nothing to be compared with and does not prevent the hit.
                       l.key.color = FrameColor{7, kOtherColorSpace};
                   }),
    };
    FrameCache cache;
    FrameKey key = MakeKey(1, 5);
    key.settings = kSettings;
    const QPixReference picture = MakePicture("bgra", 16, 8);
    cache.Add(key, picture.get());
    for (const Lookup& lookup : kLookups) {
        const QPixReference found(cache.Find(lookup.key, lookup.request));
        EXPECT_EQ(found.get(), lookup.isFound ? picture.get() : nullptr) << lookup.what;
    }
}

TEST(FrameCache, ComparesColoursThatBothSidesGave) {
    struct Case {
        FrameColor added, asked;
        bool isFound;
    };
    constexpr uint32_t kAny = FrameColor::kAnyCode;
    // kAnyCode matches any code from either side. A default colour space matches Rec. 709 but not
    // another space, as the last two rows show.
    const Case kCases[] = {
        {{1, {}}, {1, {}}, true},
        {{1, {}}, {2, {}}, false},
        {{kAny, {}}, {2, {}}, true},
        {{1, {}}, {kAny, {}}, true},
        {{kAny, kOtherColorSpace}, {kAny, {}}, false},
        {{kAny, QB::kRec709SDKColorSpaceID}, {kAny, {}}, true},
    };
    for (const Case& test : kCases) {
        FrameCache cache;
        FrameKey key = MakeKey(1, 1);
        key.color = test.added;
        // The test's own reference ends with this statement, so a later hit depends on the cache
        // keeping one of its own.
        cache.Add(key, MakePicture("bgra", 4, 4).get());
        key.color = test.asked;
        EXPECT_EQ(QPixReference(cache.Find(key, {})) != nullptr, test.isFound) << &test - kCases;
    }
}

TEST(FrameCache, PrefersTheNewestAndReplacesTheSame) {
    FrameCache cache;
    const QPixReference small = MakePicture("bgra", 4, 4), large = MakePicture("bgra", 8, 8),
                        again = MakePicture("bgra", 4, 4);
    cache.Add(MakeKey(1, 1), small.get());
    // Another size under the same key is kept beside the first, and a request without a size gets
    // the newer of the two.
    cache.Add(MakeKey(1, 1), large.get());
    EXPECT_EQ(QPixReference(cache.Find(MakeKey(1, 1), {})).get(), large.get());
    // Takes the place of the small picture, which has the same key, size and format. The request
    // for 4 x 4 must then give this one.
    cache.Add(MakeKey(1, 1), again.get());
    EXPECT_EQ(QPixReference(cache.Find(MakeKey(1, 1), {4, 4, kInvalidPixelFormat})).get(), again.get());
}

TEST(FrameCache, LetsGoOfWhatWasUsedLongestAgo) {
    auto& database = zelcore::debug::DebugDatabase::Instance();
    // A "bgra" picture of 512 x 512 takes 512 * 512 * 4 = 1048576 bytes, one megabyte, so frames 0
    // to 2 fill the cache.
    database.SetEntry("host.FrameCacheMegabytes", "3");
    FrameCache cache;
    const auto add = [&](uint32_t frame) { cache.Add(MakeKey(1, frame), MakePicture("bgra", 512, 512).get()); };
    const auto has = [&](uint32_t frame) { return QPixReference(cache.Find(MakeKey(1, frame), {})) != nullptr; };
    for (uint32_t frame = 0; frame < 3; ++frame) add(frame);
    // A hit counts as use, so this lookup makes frame 1 the one used longest ago.
    EXPECT_TRUE(has(0));
    // Raw pictures share the space of the decoded ones: this fourth megabyte pushes out frame 1.
    cache.AddRaw(1, 0, MakePicture("bgra", 512, 512).get());
    EXPECT_FALSE(has(1));
    EXPECT_TRUE(has(0) && has(2));

    cache.AddRaw(1, 2, MakePicture("bgra", 4, 4).get());
    // Forgetting a frame drops the decoded picture and the raw one together, and leaves frame 0
    // alone.
    cache.Forget(MakeKey(1, 2));
    EXPECT_FALSE(has(2) || QPixReference(cache.FindRaw(1, 2)));
    EXPECT_TRUE(has(0));

    cache.AddByKey("sound", MakePicture("bgra", 4, 4).get());
    // A picture added by a text key belongs to no importer, so it stays when importer 1 is purged.
    cache.PurgeImporter(1);
    EXPECT_FALSE(has(0) || QPixReference(cache.FindRaw(1, 0)));
    EXPECT_TRUE(QPixReference(cache.FindByKey("sound")));
    // The database is shared by the whole process, so the small limit has to go before other tests
    // run.
    database.RemoveEntry("host.FrameCacheMegabytes");
}

TEST(FrameCacheThreads, AddFindAndDisposeTogether) {
    constexpr int kThreads = 8, kRounds = 400;
    constexpr uint32_t kFrames = 16;
    FrameCache cache;
    std::atomic<int> wrong{0};
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
        threads.emplace_back([&, thread] {
            for (int round = 0; round < kRounds; ++round) {
                const uint32_t frame = static_cast<uint32_t>(thread * 7 + round) % kFrames;
                // The size follows from the frame number, so a picture returned for the wrong
                // frame gives itself away. Thread 2 in round 5 uses frame (14 + 5) % 16 = 3 and
                // expects a width of 4.
                const auto size = static_cast<int32_t>(frame) + 1;
                if (round % 2 == 0) cache.Add(MakeKey(1, frame), MakePicture("bgra", size, size).get());
                const QPixReference found(cache.Find(MakeKey(1, frame), {}));
                // A miss is no error, since another thread may just have purged the importer; only
                // a picture of the wrong size counts.
                if (found && GetPicture(found.get()).bounds.right != size) ++wrong;
                if (round % 100 == 99) cache.PurgeImporter(1);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
}

TEST(FrameCacheThreads, WaitForFrames) {
    using namespace std::chrono_literals;
    FrameCache cache;
    // With nothing added, the wait ends at its deadline and gives null.
    EXPECT_EQ(cache.WaitForFrame(MakeKey(1, 1), {}, std::chrono::steady_clock::now() + 1ms), nullptr);
    std::thread decoder([&] { cache.Add(MakeKey(1, 1), MakePicture("bgra", 4, 4).get()); });
    // The minute is only an upper bound. The picture is found whether the other thread adds it
    // before the wait begins or during it.
    EXPECT_TRUE(QPixReference(cache.WaitForFrame(MakeKey(1, 1), {}, std::chrono::steady_clock::now() + 1min)));
    decoder.join();
}

} // namespace
} // namespace FrameCacheTest
