/*
 * Checks that the index of a media file is kept in a cache file, used again while the media file
 * is unchanged and rebuilt when the cache is damaged. The fixture writes a clip and directs the
 * cache into the same temporary folder. MakeTable refreshes a table and waits until saving is
 * finished, so that tests can look at or change the cache file afterwards. A separate test covers
 * the parsing of the state text stored with the cache.
 */
#include "Index/IndexTableCacheFile.h"

#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "LongGOP.h"
#include "support/TemporaryFolder.h"
#include "zelcore/DebugDatabase.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <optional>

namespace IndexTableCacheFileTest {
using namespace mxf_testing;
using Zarquin::IndexTable;
namespace fs = std::filesystem;

namespace {

class IndexTableCacheFile : public testing::Test {
protected:
    IndexTableCacheFile() {
        Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
        zelcore::debug::DebugDatabase::Instance().SetEntry("host.AcceleratorFolder", mFolder / "cache");
        WriteOP1a(mPath, mPictures, {}, {.editUnitsPerPartition = 6});
    }
    // The debug database is shared by the whole process, so the entry must not outlive the folder
    // it names.
    ~IndexTableCacheFile() override { zelcore::debug::DebugDatabase::Instance().RemoveEntry("host.AcceleratorFolder"); }

    std::unique_ptr<IndexTable> MakeTable(uint32_t bodySID = 1, int64_t offsetInShot = 0) const {
        auto table =
            std::make_unique<IndexTable>(HSX::FromSystemPath(mPath), nullptr, bodySID, offsetInShot, false, false);
        table->Refresh();
        // Needed before the table is returned: the tests open, measure and overwrite the cache
        // file straight afterwards.
        IndexTable::FinishSaving();
        return table;
    }
    void ExpectWholeIndex(int64_t offsetInShot = 0) const {
        const auto table = MakeTable(1, offsetInShot);
        EXPECT_EQ(table->GetDuration(), std::ssize(mPictures));
        EXPECT_EQ(table->GetStoredDuration(), std::ssize(mPictures));
        ExpectAgreement(*table, LongGOP(mPictures), mPath, std::ssize(mPictures), offsetInShot);
    }

    /// Changes bytes of the media file so that nobody notices.
    void RemoveIndexFromFile() const {
        const auto time = fs::last_write_time(mPath);
        std::string bytes = Read(mPath);
        constexpr char kSegmentKey[] = "\x06\x0e\x2b\x34\x02\x53\x01\x01\x0d\x01\x02\x01\x01\x10";
        // Ends by itself, because a changed key no longer matches the search.
        for (size_t at; (at = bytes.find(kSegmentKey)) != bytes.npos;) bytes[at + 4] = 0x01;
        Write(mPath, bytes);
        fs::last_write_time(mPath, time);
    }

    /// The one file of its kind.
    fs::path FindCacheFile() const {
        for (const auto& entry : fs::directory_iterator(mFolder.Path() / "cache"))
            if (entry.path().extension() == ".mxfindex") return entry.path();
        return {};
    }
    static std::string Read(const fs::path& path) {
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static void Write(const fs::path& path, const std::string& bytes) {
        std::ofstream(path, std::ios::binary) << bytes;
    }

    // The order of these members matters, since mPath is built from mFolder.
    const test_support::TemporaryFolder mFolder;
    const std::string mPath = mFolder / "clip.mxf";
    const std::vector<AccessUnit> mPictures = MakePictures("IBBPBBPBBP BBIBBPBBPBBP BBIBBPBBP");
};

} // namespace

TEST_F(IndexTableCacheFile, AnswersLikeTheFileUntilThatChanges) {
    ExpectWholeIndex();
    // The first table has filled the cache. From here on the file has no readable index, so a full
    // answer can come only from the cache. One second more on the file's time then makes the cache
    // invalid, and the duration falls to 0.
    RemoveIndexFromFile();
    ExpectWholeIndex();
    ExpectWholeIndex(500);
    fs::last_write_time(mPath, fs::last_write_time(mPath) + std::chrono::seconds(1));
    EXPECT_EQ(MakeTable()->GetDuration(), 0);
}

TEST_F(IndexTableCacheFile, BelongsToOneBody) {
    WriteOP1b(mPath, mPictures, {{}});
    // Comes back to body 1 after body 2 has been indexed, so neither may be given the other's
    // segments.
    for (const uint32_t bodySID : {1, 2, 1}) {
        const auto table = MakeTable(bodySID);
        EXPECT_EQ(table->GetDuration(), std::ssize(mPictures));
        EXPECT_EQ(table->FindSegment(0)->bodySID()->value(), bodySID);
    }
}

TEST_F(IndexTableCacheFile, DamagedOnesAreMadeAnew) {
    ExpectWholeIndex();
    const std::string sound = Read(FindCacheFile());
    const size_t record = Zarquin::GetStateRecordSize();
    const size_t lastSegment = sound.rfind("\x06\x0e\x2b\x34");
    std::string otherVersion = sound;
    // Relies on the first digit 4 in the cache file being that of the version.
    otherVersion[otherVersion.find('4')] = '3';
    // Cut to nothing, within the state record, right behind it, before and within the last
    // segment, and by one byte. Each time the whole index must be there again and the cache file
    // must regain its old size.
    const std::string cases[] = {"",
                                 sound.substr(0, 20),
                                 sound.substr(0, record),
                                 sound.substr(0, lastSegment),
                                 sound.substr(0, lastSegment + 10),
                                 sound.substr(0, sound.size() - 1),
                                 otherVersion};
    for (const std::string& bytes : cases) {
        Write(FindCacheFile(), bytes);
        ExpectWholeIndex();
        EXPECT_EQ(Read(FindCacheFile()).size(), sound.size());
    }
    const QuietTraces quiet;
    // Flips one bit in every seventh byte. As 7 and 8 have no common divisor, the bit positions
    // take turns: 0, 7, 6 and so on. The answers are not compared, since a changed number may
    // still look valid.
    for (size_t at = 0; at < sound.size(); at += 7) {
        std::string bytes = sound;
        bytes[at] ^= static_cast<char>(1 << at % 8);
        Write(FindCacheFile(), bytes);
        TryEverything(*MakeTable(), mPath);
    }
}

TEST(IndexTableCacheState, IsReadFromWhatOthersWrite) {
    struct Case {
        std::string text;
        std::optional<Zarquin::IndexTableCacheState> state; ///< none: refused
    };
    const Zarquin::IndexTableCacheState full{4, 10, 250, 252, true, 125};
    // Bytes behind the text are ignored, a wrapping object is looked through, truth values may be
    // text or numbers, and fields that are absent count as 0. Wrong types, an array, cut text and
    // empty text are refused.
    const Case cases[] = {
        {GetCacheStateJSONText(full) + std::string(100, '\0') + "\x06\x0e", full},
        {R"({"SerializerWrappedObject": )" + GetCacheStateJSONText(full) + "}", full},
        {R"({"mVersion":4,"mHasIndexThatMOGCannotRead":"true"})", {{4, 0, 0, 0, true, 0}}},
        {R"({"mVersion":4,"mHasIndexThatMOGCannotRead":1,"mDuration":7})", {{4, 0, 7, 0, true, 0}}},
        {"{}", {{0, 0, 0, 0, false, 0}}},
        {R"({"mVersion":"four"})", {}},
        {"[4]", {}},
        {R"({"mVersion":4,"mDur)", {}},
        {"", {}},
    };
    for (const Case& test : cases) {
        if (!test.state) {
            EXPECT_ANY_THROW(Zarquin::ParseCacheState(test.text.data(), test.text.size())) << test.text;
            continue;
        }
        const auto state = Zarquin::ParseCacheState(test.text.data(), test.text.size());
        EXPECT_EQ(state.mVersion, test.state->mVersion) << test.text;
        // Comparing the texts covers the remaining fields in one go.
        EXPECT_EQ(GetCacheStateJSONText(state), GetCacheStateJSONText(*test.state));
    }
}
} // namespace IndexTableCacheFileTest
