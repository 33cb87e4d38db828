/*
 * Runs the global settings and the identifier generator on a pretend machine, whose program,
 * configuration, shared and desktop folders lie in a temporary folder. A test usually writes its
 * files first and then calls Start, because a new settings object picks up what is on disk.
 * Results come back as paths relative to the temporary folder, so expected values can be written
 * out. Starting also changes the processor features shared by the whole process, which the fixture
 * saves and restores. The identifier tests build on the same fixture where the node has to be
 * stored, and otherwise use the process-wide settings.
 */
#include "services/GxGlobalSettings.h"

#include "foundation/GxCPUInfo.h"
#include "services/GxGUIDGenerator.h"
#include "services/GxMersenneTwister.h"
#include "support/Python.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>
#include <thread>

namespace GlobalSettingsTest {
namespace {

namespace fs = std::filesystem;
using Tinctora::CGxGlobalSettings;
using Lines = std::vector<std::string>;

const std::string kUser = "config/Halvorn/Tinctora/";
const std::string kUserSettings = kUser + "settings/User_Settings.xml";

/// A machine in a temporary folder. Paths of the test are relative to it.
class GlobalSettings : public testing::Test {
protected:
    ~GlobalSettings() override {
        // Without this, the limits set by one test would stay in force for those that run after it
        // in the same process.
        GetEngineCpuInfo().SetFeatureList(mFeatures);
        GetEngineCpuInfo().SetFeatureList2(mFeatures2);
    }

    CGxString Path(const std::string& relative) const { return FromSystemPath(mRoot / relative); }

    std::string Relative(const CGxString& path) const {
        // The root ends in a slash, so a neighbouring folder whose name merely begins the same way
        // does not count as inside.
        const std::string whole = ToSystemPath(path), root = mRoot / "";
        return whole.starts_with(root) ? whole.substr(root.size()) : "outside: " + whole;
    }

    Lines Relative(const std::vector<CGxString>& paths) const {
        Lines lines;
        for (const CGxString& path : paths) lines.push_back(Relative(path));
        return lines;
    }

    void Write(const std::string& relative, const std::string& text = "x") const {
        fs::create_directories(fs::path(mRoot / relative).parent_path());
        // Binary mode keeps line ends and length exactly as given, which the tests on "\r\n" and
        // on file sizes rely on. An existing file is replaced.
        std::ofstream(mRoot / relative, std::ios::binary) << text;
    }

    // Each call stands for a new start of the program, with nothing carried over but the files and
    // the process-wide processor info.
    CGxGlobalSettings Start() const {
        return CGxGlobalSettings({Path("program/"), Path("config"), Path("share"), Path("Desktop")});
    }

    const test_support::TemporaryFolder mRoot;

private:
    // Taken while the fixture is constructed, so before a test body can call Start.
    const CGxString mFeatures = GetEngineCpuInfo().sGetEnabledFeatures();
    const CGxString mFeatures2 = GetEngineCpuInfo().sGetEnabledFeatures2();
};

TEST_F(GlobalSettings, FoldersFollowFromTheRoots) {
    CGxGlobalSettings settings = Start();
    EXPECT_EQ(Relative({settings.sGetDictionaryFolder(), settings.sGetResourcesFolder(), settings.sGetEngineFolder(),
                        settings.sGetInterfaceFolder(), settings.sGetLookExamplesFolder(),
                        settings.sGetShippedLooksFolder(), settings.sGetJobsFolder()}),
              (Lines{"program/resources/dict/", "program/resources/", "program/Tinctora/", "program/UI/",
                     "program/Look Examples/", "program/settings/looks/", kUser + "jobs/"}));
    // The user's folder comes before the shipped one.
    EXPECT_EQ(Relative(settings.GetOutputFolders()), (Lines{kUser + "settings/output", "program/settings/output/"}));
    EXPECT_TRUE(fs::is_directory(mRoot / (kUser + "logs")) && fs::is_directory(mRoot / (kUser + "settings")));

    // The desktop itself is refused as a project folder, even when spelled with a trailing slash
    // that the root does not have.
    EXPECT_FALSE(settings.bSetProjectFolder(Path("Desktop/")));
    // The "./" tells the two results apart: the getter returns the tidied path, while the user
    // setting keeps the text as it was given.
    const std::string project = mRoot / "shoot/./day 1";
    EXPECT_TRUE(settings.bSetProjectFolder(project.c_str()));
    EXPECT_EQ(Relative(settings.sGetProjectFolder()), "shoot/day 1");
    EXPECT_TRUE(settings.poGetUserSettings()->sGetString("Timeline.ProjectPath", "") == project);
}

TEST_F(GlobalSettings, TheUsersFilesWinOverTheShippedOnes) {
    for (const std::string& folder : {kUser, std::string("program/")})
        for (const char* file : {"settings/Crop.qmst", "scripts/both.py"}) Write(folder + file);
    Write("program/scripts/tools/shipped.py");
    CGxGlobalSettings settings = Start();

    using File = CGxGlobalSettings::ESettingsFile;
    // Default.look was written nowhere, so this also shows that the shipped path is returned
    // without the file having to exist.
    EXPECT_EQ(Relative({settings.sGetSettingsFile(File::Crop), settings.sGetSettingsFile(File::DefaultLook),
                        settings.sFindScript("both.py"), settings.sFindScript("tools/shipped.py")}),
              (Lines{kUser + "settings/Crop.qmst", "program/settings/Default.look", kUser + "scripts/both.py",
                     "program/scripts/tools/shipped.py"}));
    // A script found in neither folder comes back under the name that was asked for.
    EXPECT_TRUE(settings.sFindScript("tools/none.py") == "tools/none.py");

    // Asked once before the files exist, so that a list remembered from this call would make the
    // later comparison fail.
    EXPECT_TRUE(settings.poGetBurnInFiles()->empty());
    // Only a.BURNIN should be listed: the ending is matched without regard to case, while hidden
    // files, folders with a matching name and their contents are left out.
    for (const char* file : {"a.BURNIN", ".hidden.burnin", "folder.burnin/c.burnin", "d.txt"})
        Write(std::string("program/settings/burn-in/") + file);
    Write(kUser + "settings/burn-in/z.burnin");
    EXPECT_EQ(Relative(*settings.poGetBurnInFiles()),
              (Lines{kUser + "settings/burn-in/z.burnin", "program/settings/burn-in/a.BURNIN"}));
}

TEST_F(GlobalSettings, LUTsAreFoundInTheOrderOfTheFolders) {
    // Highest priority first. The two dots in "first..one" are part of a plain name and must not
    // be taken for a parent folder, and "second/deep/er/" needs a search through subfolders.
    const Lines folders = {"first..one/",
                           "second/deep/er/",
                           "share/Halvorn/Common/LUTs/",
                           "config/Halvorn/Common/LUTs/",
                           kUser + "Tinctora/LUTs/",
                           "program/Tinctora/LUTs/"};
    for (const std::string& folder : folders) Write(folder + "a.cube");
    // The paths go into the file before the start because the settings are read from there.
    Write(kUserSettings, "<values><ColorTransforms><LUTPath1>" + mRoot / "first..one" + "</LUTPath1><LUTPath2>" +
                             mRoot / "second" + "</LUTPath2></ColorTransforms></values>");
    CGxGlobalSettings settings = Start();

    for (const std::string& folder : folders) {
        EXPECT_EQ(Relative(settings.sFindLUT("A.CUBE", "")), folder + "a.cube");
        // Removing the current winner lets the next folder win in the next round, but only after
        // the rebuild. Until then the index still returns the path of the deleted file.
        fs::remove(mRoot / (folder + "a.cube"));
        EXPECT_EQ(Relative(settings.sFindLUT("a.cube", "")), folder + "a.cube") << "the index is kept";
        settings.RebuildLUTIndex();
    }
    // A name with a folder in it is not looked up by its last part, although the index knew an
    // a.cube. It is joined to the base folder, or returned with backslashes if there is none.
    EXPECT_TRUE(settings.sFindLUT("looks/a.cube", "") == "looks\\a.cube");
    EXPECT_EQ(Relative(settings.sFindLUT("looks/a.cube", Path("base"))), "base/looks/a.cube");
}

TEST_F(GlobalSettings, TheLUTScanSkipsHiddenAndRelativeFoldersAndSurvivesLinks) {
    for (const char* file : {"x.ztx", "y.ztx", "y.cube", "Z", ".hidden.cube", ".git/inside.cube"})
        Write(std::string("luts/") + file);
    Write("elsewhere/linked.cube");
    Write("relative/skipped.cube");
    // Both links lead back to the folder that holds them, so a scan that did not remember visited
    // folders would keep descending.
    for (const char* link : {"luts/again", "luts/and again"})
        fs::create_directory_symlink(mRoot / "luts", mRoot / link);
    fs::create_directory_symlink(mRoot / "elsewhere", mRoot / "luts/link");
    Write("program/Tinctora/LUTs/shipped.cube");

    CGxGlobalSettings settings = Start();
    // The folder exists and can be reached from the working directory, so only its relative
    // spelling keeps skipped.cube out of the names below.
    settings.poGetUserSettings()->SetString("ColorTransforms.LUTPath1", fs::relative(mRoot / "relative").c_str());
    // This search also comes before the folder is set, so the later success shows that
    // SetFirstLUTFolder takes effect without a call to rebuild.
    EXPECT_TRUE(settings.sFindLUT("x.cube", "") == "x.cube");
    // A network path that is spelled like a folder here must not count as a visit to it.
    settings.poGetUserSettings()->SetString("ColorTransforms.LUTPath2", "\\" + Path("luts"));
    settings.SetFirstLUTFolder(Path("luts"));
    // With no x.cube present, the file x.ztx stands in for it. For y both exist, and the exact
    // ending wins.
    EXPECT_EQ(Relative({settings.sFindLUT("x.CUBE", ""), settings.sFindLUT("y.cube", "")}),
              (Lines{"luts/x.ztx", "luts/y.cube"}));

    // The same folder with a slash added must not list its files twice. Names are sorted with
    // capitals first, and "Z" shows that a file without an ending is listed too.
    settings.SetFirstLUTFolder(Path("luts/"));
    EXPECT_EQ(settings.GetLUTNames(),
              (std::vector<CGxString>{"Z", "linked.cube", "shipped.cube", "x.ztx", "y.cube", "y.ztx"}));
    settings.ClearLUTIndex();
    // Listing the names does not fill a cleared index, but the search that follows does.
    EXPECT_TRUE(settings.GetLUTNames().empty());
    EXPECT_EQ(Relative(settings.sFindLUT("linked.cube", "")), "luts/link/linked.cube");
}

TEST_F(GlobalSettings, StereoNamesComeBeforeThoseTheyContain) {
    const auto read = [&] {
        const CGxGlobalSettings settings = Start();
        Lines pairs;
        for (const auto& pair : settings.GetStereoNaming()) pairs.emplace_back(pair.sFirst + "|" + pair.sSecond);
        return pairs;
    };
    // Covers both kinds of line end, an empty line, a line with one name, and stray blanks and
    // tabs. The first gap separates the names, so the second may contain a space, as in "Right
    // eye".
    Write("program/settings/StereoNaming.qmst",
          "_a _b\r\nL R\r\n\r\nalone \r\n  Left\t Right eye \r\nleft right\n1 x_b");
    // The last line of the file comes first because x_b contains _b, and Left precedes L for the
    // same reason. In the opposite order the shorter name would match inside the longer one.
    EXPECT_EQ(read(), (Lines{"1|x_b", "_a|_b", "Left|Right eye", "L|R", "left|right"}));
    // The user's file replaces the shipped list and does not add to it.
    Write(kUser + "settings/StereoNaming.qmst", "own pair");
    EXPECT_EQ(read(), Lines{"own|pair"});
}

TEST_F(GlobalSettings, TheMatrixUndoesTheChosenLumaWeights) {
    // Setting 0 is never written, so it tests the default. The unknown value 7 must give the same
    // weights as 3.
    const struct {
        unsigned setting;
        double kr, kb;
    } kCases[] = {{0, 0.299, 0.114}, {1, 0.212, 0.087}, {2, 0.2125, 0.0721}, {3, 0.3, 0.11}, {7, 0.3, 0.11}};
    CGxGlobalSettings settings = Start();
    for (const auto& [setting, kr, kb] : kCases) {
        if (setting != 0) settings.poGetUserSettings()->SetUInt("ColorTransforms.YUV.Coefficients", setting);
        const double rgb[] = {0.9, 0.2, 0.6};
        // Encodes a known colour by the definition of the weights, which the matrix must undo. For
        // setting 0, y is 0.2691 + 0.1174 + 0.0684 = 0.4549, cb about 0.582 and cr about 0.818.
        const double y = kr * rgb[0] + (1 - kr - kb) * rgb[1] + kb * rgb[2];
        const double cb = 0.5 + (rgb[2] - y) / (2 * (1 - kb)), cr = 0.5 + (rgb[0] - y) / (2 * (1 - kr));
        const std::unique_ptr<double[]> matrix = settings.poCreateYUVToRGBMatrix();
        for (int row = 0; row < 3; ++row) {
            // Each row has four values. The last is a constant that takes out the 0.5 by which cb
            // and cr are shifted.
            const double* m = &matrix[4 * row];
            EXPECT_NEAR(m[0] * y + m[1] * cb + m[2] * cr + m[3], rgb[row], 1e-6) << setting;
        }
    }
}

TEST_F(GlobalSettings, TheUserCanLimitTheCpuFeatures) {
    // A reference, so the checks below see what each start changes.
    const CGxCPUInfo& cpu = GetEngineCpuInfo();
    // With no setting present, SSE4.2 and POPCNT are off whatever the processor offers, while AVX2
    // follows what was detected.
    Start();
    EXPECT_FALSE(cpu.abEnabled[CGxCPUInfo::kSSE42] || cpu.abEnabled2[CGxCPUInfo::kPOPCNT]);
    EXPECT_EQ(cpu.abEnabled[CGxCPUInfo::kAVX2], cpu.abDetected[CGxCPUInfo::kAVX2]);

    // Names are read without regard to case, and SSE4.2 stays off even when the user lists it.
    Write(kUserSettings, "<values><System><CPU><Features>sse SSE2 SSE4.2</Features></CPU></System></values>");
    Start();
    EXPECT_STREQ(cpu.sGetEnabledFeatures().pcGetText(), "SSE SSE2");
    EXPECT_STREQ(cpu.sGetEnabledFeatures2().pcGetText(), "SSE SSE2");
}

TEST_F(GlobalSettings, AHomeThatIsMissingOrCannotBeWrittenIsNoError) {
    // A file in place of the folder makes every attempt to create something below it fail, even
    // for an administrator.
    Write("config", "a file, in which no folder can be made");
    Write("program/Tinctora/LUTs/a.cube");
    // The second round has no folder for application data at all.
    for (const CGxString& applicationData : {Path("config"), CGxString()}) {
        CGxGlobalSettings settings({Path("program/"), applicationData, Path("share"), CGxString()});
        EXPECT_EQ(Relative(settings.sFindLUT("a.cube", "")), "program/Tinctora/LUTs/a.cube");
        EXPECT_FALSE(settings.bSaveUserSettings());
    }
    // An empty root must not turn into paths relative to the working directory.
    EXPECT_FALSE(fs::exists("Halvorn") || fs::exists("logs"));
}

using GlobalSettingsThreads = GlobalSettings;

TEST_F(GlobalSettingsThreads, LUTsAreFoundWhileTheIndexIsRebuilt) {
    Write("program/Tinctora/LUTs/a.cube");
    CGxGlobalSettings settings = Start();
    // Declared after the settings, so the threads are joined before the object they use is
    // destroyed.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 50; ++i) {
                // One thread rebuilds, another keeps switching to folders that do not exist, and
                // the rest only search. No search may meet a half-built index and miss the file.
                if (thread == 0) settings.RebuildLUTIndex();
                if (thread == 1) settings.SetFirstLUTFolder(Path(std::to_string(i)));
                EXPECT_EQ(Relative(settings.sFindLUT("a.cube", "")), "program/Tinctora/LUTs/a.cube");
            }
        });
}

// Identifiers

class GUIDNode : public GlobalSettings {
protected:
    /// The last twelve digits of the first identifier of a new run of the program.
    std::string Run(const char* adapter, uint32_t seed) const {
        CGxGlobalSettings settings = Start();
        CGxMersenneTwister random(seed);
        // The clock stands still and the seed is given, so a different node between runs can come
        // only from the adapter, the stored setting or the seed.
        CGxGUIDGenerator generator(adapter, settings, random, [] { return 1; });
        return CGxGUID(generator.Next()).sGetString().sRight(12).pcGetText();
    }
};

TEST_F(GUIDNode, IsTheAdaptersElseTheStoredElseRandom) {
    const std::string random = Run("", 1);
    EXPECT_NE(random, "000000000000");
    // An address of zeros counts as no adapter, so the stored node is used and the new seed has no
    // influence.
    EXPECT_EQ(Run("00:00:00:00:00:00", 2), random);
    EXPECT_EQ(Run("00:1A:2B:3C:4D:5E", 3), "001a2b3c4d5e");
    // The first byte of the address is the lowest byte of the stored number, so the digits appear
    // in reverse pairs.
    EXPECT_EQ(Start().poGetUserSettings()->nGetUInt64("System.GUID.NodeID", 0), 0x5E4D3C2B1A00u);
    EXPECT_EQ(Run("", 4), "001a2b3c4d5e");
}

TEST_F(GUIDNode, IsNotSavedWhenUnchangedNorOverWhatTheEngineDidNotWrite) {
    // In the first text the stored 1 already equals the adapter 01:00:00:00:00:00, so there is
    // nothing to save. The others are broken, have a different root, or hold comments or a second
    // element that a rewrite would lose.
    for (const std::string text :
         {"<values><System><GUID><NodeID>1</NodeID></GUID></System></values>", "<values><Mine>",
          "<settings><Mine>1</Mine></settings>", "<!-- to do -->", "<values><!-- mine --><a>1</a></values>",
          "<values><a>1</a></values><mine></mine>"}) {
        Write(kUserSettings, text);
        EXPECT_EQ(Run("01:00:00:00:00:00", 1), "010000000000");
        // Any rewrite would show in the length, since the node differs from what these files
        // contain.
        EXPECT_EQ(fs::file_size(mRoot / kUserSettings), text.size()) << text;
    }
}

TEST_F(GUIDNode, IsSavedThroughALinkUnlessTheFileChangedMeanwhile) {
    fs::create_directories((mRoot.Path() / kUserSettings).parent_path());
    // The target does not exist yet, so the first run has to create it through the link, and the
    // second has to replace its content without replacing the link.
    fs::create_symlink(mRoot / "linked.xml", mRoot / kUserSettings);
    for (const char* node : {"01:00:00:00:00:00", "02:00:00:00:00:00"}) {
        Run(node, 1);
        EXPECT_TRUE(fs::is_symlink(mRoot / kUserSettings) && fs::file_size(mRoot / "linked.xml") > 0);
        // The second character is the low digit of the first byte, so the stored numbers are 1 and
        // 2.
        EXPECT_EQ(Start().poGetUserSettings()->nGetUInt64("System.GUID.NodeID", 0), uint64_t(node[1] - '0'));
    }

    CGxGlobalSettings settings = Start();
    settings.poGetUserSettings()->SetInt("Mine", 1);
    // The second save shows that the object's own write is not mistaken for a change from outside.
    EXPECT_TRUE(settings.bSaveUserSettings() && settings.bSaveUserSettings());
    Write("linked.xml", "<values><Mine>2</Mine></values>");
    // The file is no longer the one this object last wrote, so saving is refused and the foreign
    // value 2 survives.
    EXPECT_FALSE(settings.bSaveUserSettings());
    EXPECT_EQ(Start().poGetUserSettings()->nGetInt("Mine", 0), 2);
}

TEST_F(GUIDNode, AClockThatStandsStillGivesNoIdentifierTwice) {
    CGxGlobalSettings settings = Start();
    CGxMersenneTwister random(1);
    uint64_t readings = 0;
    // The reading stays the same for 20000 calls, more than the 16384 values of a 14-bit clock
    // sequence, so counting up that sequence alone would repeat.
    CGxGUIDGenerator generator("", settings, random, [&] { return 1 + readings++ / 20000; });

    std::set<CGxString> seen;
    for (int i = 0; i < 40000; ++i) {
        const SGxGUID value = generator.Next();
        // The top two bits hold the variant and must stay binary 10 however far the sequence has
        // counted.
        ASSERT_EQ(value.Data4[0] >> 6, 2);
        ASSERT_TRUE(seen.insert(CGxGUID(value).sGetString()).second) << i;
    }
}

TEST(GUID, PythonReadsVersionNodeAndTime) {
    const std::time_t before = std::time(nullptr);
    CGxGUID guid;
    guid.Generate();
    const std::time_t after = std::time(nullptr) + 1; // this clock may lag by a tick
    // Read after Generate, so the setting is compared in the state that call left behind.
    const CGxString node =
        CGxGlobalSettings::poGetInstance()->poGetUserSettings()->sGetString("System.GUID.NodeID", "");

    // Python's uuid module serves as an independent reader. The node bytes are read lowest first,
    // as the setting stores them. The time counts steps of 100 nanoseconds, so dividing by 10**7
    // gives seconds, to which the negative timestamp of the starting day is added.
    const Lines read = test_support::PythonLines(R"(
import datetime, uuid
text = input()
value = uuid.UUID(text)
assert str(value) == text and value.variant == uuid.RFC_4122
print(value.version, int.from_bytes(value.bytes[10:], 'little'))
start = datetime.datetime(1582, 10, 15, tzinfo=datetime.timezone.utc)
print(int(start.timestamp()) + value.time // 10**7)
)",
                                                 {guid.sGetString().pcGetText()});
    ASSERT_EQ(read.size(), 2u);
    EXPECT_EQ(read[0], ("1 " + node).pcGetText());
    EXPECT_TRUE(before <= std::stoll(read[1]) && std::stoll(read[1]) <= after) << read[1];
}

TEST(GUID, AParsedTextIsKeptAsGiven) {
    // The mixed case and the trailing words must both survive in the text, although only the first
    // 36 characters form the value.
    const char* text = "6BA7B810-9DAD-11d1-80B4-00C04FD430C8 and more";
    const SGxGUID value{0x6BA7B810, 0x9DAD, 0x11D1, {0x80, 0xB4, 0x00, 0xC0, 0x4F, 0xD4, 0x30, 0xC8}};
    CGxGUID guid;
    EXPECT_TRUE(guid.bParse(text));
    // An empty text, one digit too few, and braces around a valid identifier. These run on the
    // object already parsed, so the checks after the loop also prove that a failure changes
    // nothing.
    for (const char* bad : {"", "11111111-2222-3333-4444-5555555555", "{11111111-2222-3333-4444-555555555555}"})
        EXPECT_FALSE(guid.bParse(bad)) << bad;
    EXPECT_EQ(guid.GetValue(), value);
    EXPECT_STREQ(guid.sGetString().pcGetText(), text);
    // Built from the value alone there is no text to keep, so the digits are written in lower
    // case.
    EXPECT_STREQ(CGxGUID(value).sGetString().pcGetText(), "6ba7b810-9dad-11d1-80b4-00c04fd430c8");
}

TEST(GUIDThreads, NoTwoAreAlike) {
    constexpr int kThreads = 4, kEach = 2000;
    // All elements exist before the threads start and each thread fills its own range, thread 1
    // from 2000 to 3999, so the vector needs no lock.
    std::vector<CGxGUID> guids(kThreads * kEach);
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < kEach; ++i) guids[thread * kEach + i].Generate();
        });
    // Destroying the threads joins them, which must happen before the results are read.
    threads.clear();

    std::set<CGxString> texts;
    for (const CGxGUID& guid : guids) texts.insert(guid.sGetString());
    EXPECT_EQ(texts.size(), guids.size());
}

} // namespace
} // namespace GlobalSettingsTest
