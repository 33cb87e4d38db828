/*
 * Asks the basic suite for tables of functions and checks what these answer, from tick counts and
 * strings to cached frames and registered accelerator files. Acquire fetches a table by the name
 * and version its type declares; the tests then call through it with out parameters, as a client
 * of the host would. What a call hands out, such as a frame, a string or a memory block, is given
 * back by the test through the matching function. The refusal of suites and the accelerator folder
 * are settings of the whole process, so they are undone after use.
 */
#include "host/HostSuites.h"

#include "HSX/File.h"
#include "host/HostApplication.h"
#include "support/TemporaryFolder.h"
#include "zelcore/Debug.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace HostSuitesTest {
namespace {

// Name, version and the type of the cast all come from Suite, so they cannot drift apart.
// EXPECT_EQ is used because ASSERT_EQ cannot stand in a function that returns a value.
template <class Suite>
const Suite& Acquire() {
    const void* suite = nullptr;
    EXPECT_EQ(host::GetBasicSuite()->AcquireSuite(Suite::kName, Suite::kVersion, &suite), 0) << Suite::kName;
    return *static_cast<const Suite*>(suite);
}

TEST(HostSuites, AreGivenByExactNameAndVersion) {
    struct Case {
        const char* name;
        int32_t version;
        bool isRefused;
        int32_t answer;
    };
    // The third row differs from the first only in the case of one letter. The last has the right
    // name and version but is refused.
    constexpr Case kCases[] = {
        {"Velmont QPix Suite", 1, false, 0},
        {"Velmont QPix Suite", 2, false, 1},
        {"velmont QPix Suite", 1, false, 1},
        {"Velmont QPix Suite", 1, true, 1},
    };
    for (const Case& test : kCases) {
        host::SuiteRegistry::SetRefused(test.name, test.isRefused);
        // Taken before the call, because earlier tests may have acquired the suite too. The count
        // is expected to rise by one even when the suite is not given.
        const uint32_t count = host::SuiteRegistry::GetAcquireCount(test.name);
        const void* suite = nullptr;
        EXPECT_EQ(host::GetBasicSuite()->AcquireSuite(test.name, test.version, &suite), test.answer);
        EXPECT_EQ(suite == nullptr, test.answer != 0);
        EXPECT_EQ(host::SuiteRegistry::GetAcquireCount(test.name), count + 1);
        // Later tests acquire the same suite by name, so a refusal must not outlast its row.
        host::SuiteRegistry::SetRefused(test.name, false);
    }
}

TEST(HostSuites, TicksPerFrameAreExact) {
    struct Case {
        uint32_t num, den;
        int64_t ticks;
    };
    // The results rest on 254016000000 ticks per second: times 1001 and divided by 24000 this
    // gives 10594584000 without a remainder. A rate of zero gives 1 tick. One frame in 0xFFFFFFFF
    // seconds would exceed 64 bits and gives INT64_MAX.
    constexpr Case kCases[] = {
        {24000, 1001, 10594584000},
        {30000, 1001, 8475667200},
        {25, 1, 10160640000},
        {60000, 1001, 4237833600},
        {0, 1, 1},
        {1, 0xFFFFFFFF, INT64_MAX},
    };
    for (const Case& test : kCases)
        EXPECT_EQ(Acquire<host::LegacySuite>().GetTicksPerFrame(test.num, test.den), test.ticks) << test.num;
}

TEST(HostSuites, StringsSurviveTheHost) {
    const auto& suite = Acquire<host::StringSuite>();
    // Has letters outside ASCII and a character that takes two UTF-16 units, so lengths counted in
    // bytes or in characters would both be wrong.
    const std::u16string text = u"/Clips/Übergröße \U0001F3A5.mxf";
    host::HostString string{};
    ASSERT_EQ(suite.FromUTF16(text.c_str(), &string), 0);
    uint32_t length = 0;
    // Without a buffer the call only reports the length, in UTF-16 units and without the
    // terminator.
    EXPECT_EQ(suite.ToUTF16(&string, nullptr, &length), 0);
    ASSERT_EQ(length, text.size());
    // Has one unit more than the reported length and is filled with 'x', so the terminator that
    // ends the comparison below can only come from ToUTF16.
    std::vector<char16_t> buffer(length + 1, u'x');
    EXPECT_EQ(suite.ToUTF16(&string, buffer.data(), &length), 0);
    EXPECT_EQ(std::u16string(buffer.data()), text);
    EXPECT_EQ(suite.Dispose(&string), 0);
    EXPECT_EQ(string.text, nullptr);
}

TEST(HostSuites, MemoryKnowsItsSize) {
    const host::MemoryFunctions& memory = *host::GetStandardParameters()->suites->memory;
    // An odd size shows that SizeOf gives what was asked for and not a rounded block size.
    void* block = memory.Allocate(61);
    ASSERT_TRUE(block);
    EXPECT_EQ(memory.SizeOf(block), 61u);
    memory.Release(block);
    EXPECT_EQ(memory.SizeOf(nullptr), 0u);
    memory.Release(nullptr);
    // No block can be this large. Anything added to the size would make it wrap round to a small
    // number, so the request has to fail before that.
    EXPECT_EQ(memory.Allocate(SIZE_MAX), nullptr);
}

/// The whole way of a decoded frame: made, filled, cached, found by the host, disposed.
TEST(HostSuites, FramesReachTheHostThroughTheCache) {
    const auto& pictures = Acquire<host::QPixSuite>();
    const auto& creator = Acquire<host::QPixCreator2Suite>();
    const auto& cache = Acquire<host::QPixCacheSuite>();
    constexpr uint32_t kBgra = 0x61726762;
    constexpr uint32_t kImporter = 4711;

    QPixHandle frame = nullptr;
    ASSERT_EQ(creator.NewFrame(&frame, 2, kBgra, 6, 4, false, 0, 4, 3), 0);
    void* pixels = nullptr;
    host::HostRect bounds{};
    int32_t rowBytes = 0;
    uint32_t format = 0;
    EXPECT_EQ(pictures.GetPixels(frame, 2, &pixels), 0);
    EXPECT_EQ(pictures.GetBounds(frame, &bounds), 0);
    EXPECT_EQ(pictures.GetRowBytes(frame, &rowBytes), 0);
    EXPECT_EQ(pictures.GetPixelFormat(frame, &format), 0);
    EXPECT_EQ(bounds.right - bounds.left, 6);
    EXPECT_EQ(bounds.bottom - bounds.top, 4);
    // Six pixels of four bytes need 24 bytes; a row may be longer, so the fill below goes by
    // rowBytes and not by the width.
    EXPECT_GE(rowBytes, 24);
    EXPECT_EQ(format, kBgra);
    std::memset(pixels, 0x5a, size_t(rowBytes) * 4);

    const uint8_t key[] = {1, 2, 3};
    const VmSDKGuid colors{{9}};
    EXPECT_EQ(cache.AddWithColor(kImporter, 0, frame, 7, 2, key, sizeof(key), &colors), 0);
    // The test lets go of its frame straight after adding it, so the frame lives on only through
    // the cache.
    EXPECT_EQ(pictures.Dispose(frame), 0);

    // The first format has the wrong size and the second is right. A count of 1 therefore finds
    // nothing, while a count of 2 reaches the match.
    const host::FrameFormat formats[] = {{8, 8, kBgra}, {6, 4, kBgra}};
    QPixHandle found = nullptr;
    EXPECT_LT(cache.Find(kImporter, 0, 7, 1, formats, &found, key, sizeof(key)), 0) << "another size";
    EXPECT_EQ(found, nullptr);
    EXPECT_LT(cache.Find(kImporter, 0, 7, 2, formats, &found, nullptr, 0), 0) << "other settings";
    // Everything fits except the colour code, which is 3 here and was 2 when the frame was added.
    EXPECT_LT(cache.FindWithColor(kImporter, 0, 7, 2, formats, &found, 3, key, sizeof(key), &colors), 0);
    ASSERT_EQ(cache.FindWithColor(kImporter, 0, 7, 2, formats, &found, 2, key, sizeof(key), &colors), 0);
    // The cache hands out the same frame and not a copy, so the bytes written before are read back
    // through it.
    EXPECT_EQ(found, frame);
    EXPECT_EQ(pictures.GetPixels(found, 0, &pixels), 0);
    EXPECT_EQ(*static_cast<uint8_t*>(pixels), 0x5a);
    EXPECT_EQ(pictures.Dispose(found), 0);

    // A width of 0 is refused. The variable still holds the old handle, so the check for null
    // below shows that a failed call clears it.
    EXPECT_EQ(creator.NewFrame(&frame, 2, kBgra, 0, 4, false, 0, 1, 1), host::kNoBuffer);
    EXPECT_EQ(frame, nullptr);
}

class MediaAccelerators : public testing::Test {
protected:
    // Members are built before this body runs, so mFolder exists by now. Accelerators go to a
    // subfolder, apart from the files that Write makes.
    MediaAccelerators() { Database().SetEntry("host.AcceleratorFolder", mFolder / "cache"); }
    ~MediaAccelerators() override { Database().RemoveEntry("host.AcceleratorFolder"); }
    static zelcore::debug::DebugDatabase& Database() { return zelcore::debug::DebugDatabase::Instance(); }

    std::u16string Write(const std::string& name, const std::string& content) {
        // The stream is a temporary that closes at the end of the statement, so the content is
        // written out before the path is returned.
        std::ofstream(mFolder / name) << content;
        return HSX::FromSystemPath(mFolder / name);
    }

    test_support::TemporaryFolder mFolder;
    const host::MediaAcceleratorSuite& mSuite = Acquire<host::MediaAcceleratorSuite>();
};

TEST_F(MediaAccelerators, AreFoundWhileTheyAndTheirMediaFileAreUnchanged) {
    const std::u16string media = Write("clip.mxf", "essence"), index = Write("clip.mxfindex", "index");
    // Room for keys of 36 characters and a terminator.
    char a[37], b[37], changed[37];
    char16_t found[4096];
    ASSERT_EQ(mSuite.GetMediaAcceleratorKeys(media.c_str(), 0, a, b), 0);
    EXPECT_EQ(std::strlen(b), 36u);
    // The keys alone are not enough: before anything is registered the search fails.
    EXPECT_LT(mSuite.FindMediaAccelerator(4096, found, a, b, u"index"), 0);
    ASSERT_GE(mSuite.RegisterMediaAccelerator(a, b, index.c_str(), u"index", media.c_str()), 0);
    ASSERT_GE(mSuite.FindMediaAccelerator(4096, found, a, b, u"index"), 0);
    EXPECT_EQ(std::u16string(found), index);
    EXPECT_LT(mSuite.FindMediaAccelerator(4096, found, a, b, u"sound"), 0);
    // The room is counted with the terminator, so a buffer of exactly the path's length is one
    // unit too short.
    EXPECT_LT(mSuite.FindMediaAccelerator(index.size(), found, a, b, u"index"), 0) << "no room for the path";

    // The new content is 14 bytes long instead of 7, so the media file differs in its size as
    // well. Its second key must change, and the accelerator registered under the old one is not
    // found with the new.
    Write("clip.mxf", "longer essence");
    ASSERT_EQ(mSuite.GetMediaAcceleratorKeys(media.c_str(), 0, a, changed), 0);
    EXPECT_STRNE(b, changed);
    EXPECT_LT(mSuite.FindMediaAccelerator(4096, found, a, changed, u"index"), 0);

    std::filesystem::remove(mFolder / "clip.mxfindex");
    // The registration alone does not count; the file it names must still exist.
    EXPECT_LT(mSuite.FindMediaAccelerator(4096, found, a, b, u"index"), 0);
}

TEST_F(MediaAccelerators, HaveAFolder) {
    char16_t folder[4096];
    ASSERT_GE(mSuite.GetMediaAcceleratorFolder(u"/any/clip.mxf", 4096, folder), 0);
    // Nothing in the fixture makes the subfolder, so the suite itself has to see that it exists.
    EXPECT_TRUE(std::filesystem::is_directory(HSX::ToSystemPath(folder)));
}

} // namespace
} // namespace HostSuitesTest
