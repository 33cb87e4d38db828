/*
 * Drives the source settings dialogs of ARRIRAW and Sony MXF clips as a host would, with a
 * scripted function in place of the user. Tests on the fixture write a small clip into a temporary
 * folder and, for the in-process ones, let the importer describe it and send it a dialog request
 * through RunDialog. The settings blob carries the data between steps: describing fills it, an
 * accepted dialog rewrites it and later colour requests read it. Usage events gather in one shared
 * list, so they have to be taken between the dialogs whose events are compared. The zelhost tests
 * run the same controls through a separate process.
 */
#include "CameraRaw/SourceSettingsDialogs.h"
#include "CameraRaw/SourceSettingsDialogFrame.h"
#include "host/HostReports.h"
#include "host/HostSuites.h"
#include "importer/support/HostedClip.h"
#include "mxf/testing/ArriRawTestClip.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/DebugDatabase.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <sys/wait.h>

#include <cstring>
#include <sstream>

namespace SourceSettingsDialogsTest {
namespace {

using namespace mxf_testing;
using namespace zelui::controls;
using zelui::ui::ScopedFrontEnd;
using Dialog = zelui::ui::UI_DialogView;
using Settings = Zarquin::ArriRawSourceSettings;
using User = std::function<void(Dialog&)>;

// The cast to a reference throws std::bad_cast when the control has another type, so a changed
// layout fails the test at once.
template <class Control>
Control& Get(Dialog& dialog, const char* identifier) {
    return dynamic_cast<Control&>(*dialog.Find(identifier));
}
// Sliders and hot text fields are both reached through their common number type, so one helper
// serves either.
void Enter(Dialog& dialog, const char* identifier, double value) {
    Get<UI_NumberControl>(dialog, identifier).Enter(value);
}
void Choose(Dialog& dialog, int item) { Get<UI_Popup>(dialog, "ColorSpace").Choose(item); }
void Press(Dialog& dialog, const char* identifier) { Get<UI_Button>(dialog, identifier).Press(); }

// The order is colour space, exposure index, white balance, tint; the expected strings in the
// tables below rely on it. Default stream formatting drops trailing zeros, so a tint of 16 reads
// "16".
std::string Describe(const Settings& settings) {
    std::ostringstream text;
    text << settings.mColorSpace << " " << settings.mExposureIndex << " " << settings.mWhiteBalance << " "
         << settings.mTint;
    return text.str();
}

/// Label, codec, colour space and exposure of each usage event since the last call.
std::string TakeEvents() {
    std::string text;
    for (const auto& event : host::HostReports::Instance().GetAnalytics())
        text += event.label + " " + event.data[0].value + " " + event.data[2].value + " " + event.data[3].value + ";";
    // Emptying the list here makes the next call start from nothing, so a case is not charged with
    // the events of the one before.
    host::HostReports::Instance().Clear();
    return text;
}

// Holds a debug entry at "true" for its own lifetime. The destructor removes the entry instead of
// restoring an earlier value, so two switches for the same key must not overlap.
struct DebugSwitch {
    explicit DebugSwitch(std::string name) : key(std::move(name)) {
        zelcore::debug::DebugDatabase::Instance().SetEntry(key, "true");
    }
    ~DebugSwitch() { zelcore::debug::DebugDatabase::Instance().RemoveEntry(key); }
    std::string key;
};

class SourceSettings : public testing::Test {
protected:
    // Drops events left by earlier tests, some of which accept dialogs without taking the events.
    SourceSettings() { TakeEvents(); }

    /// A grey field, shot at 800, 5600 K and a tint of 1.5.
    std::string WriteArriClip(const char* name, const UniversalLabel& primaries = {}) const {
        // One sample value for all 64 x 32 = 2048 pixels; the same frame is written twice.
        const Bytes frame = PackArriRaw12(std::vector<uint16_t>(64 * 32, 1500));
        WriteArriRaw(mFolder / name, {frame, frame}, {.primaries = primaries, .shots = {{800, 5600, 1.5f}}});
        return mFolder / name;
    }

    /// Recorded as S-Gamut3.Cine.
    std::string WriteSonyClip() const {
        const auto word = [](uint16_t tag, uint16_t value) { return Item(tag, Number(value, 2)); };
        // Both packets are joined into the value of one outer packet, which the callback below
        // returns unchanged whatever frame it is asked for.
        const Bytes sets =
            Packet(KLV::Key("06.0e.2b.34.02.53.01.01.0c.02.01.01.02.01.00.00"),
                   word(0x810b, 800) + word(0x810e, 5600) + word(0x8115, 800)) +
            Packet(KLV::Key("06.0e.2b.34.02.53.01.01.0c.02.01.01.7f.01.00.00"), word(0xe105, 512) + word(0xe107, 5472));
        const auto metadata = [&](uint32_t) {
            return Packet(KLV::Key("06.0e.2b.34.01.02.01.01.0d.01.03.01.17.01.02.01"), sets);
        };
        WriteOP1a(mFolder / "sony.mxf", {Bytes(100), Bytes(100)}, {},
                  {.pictureCoding = UniversalLabel("06.0e.2b.34.04.01.01.06.0e.06.04.01.02.06.05.01"),
                   .width = 64,
                   .height = 32,
                   .behindPicture = metadata});
        return mFolder / "sony.mxf";
    }

    // Returns a reference into the clip's own data. A test that writes through it changes what the
    // clip holds, while one that copies the record first leaves the clip as described.
    static host::SourceSettingsRecord& BlobOf(const test_support::HostedClip& clip) {
        return *static_cast<host::SourceSettingsRecord*>(clip.information->privateData);
    }
    template <class Payload = Settings>
    static Payload PayloadOf(const host::SourceSettingsRecord& blob) {
        // Copying the bytes avoids reading the raw payload through a pointer of the wrong type.
        // ARRI clips keep a Settings there, Sony clips a single uint32_t.
        Payload payload;
        std::memcpy(&payload, blob.payload, sizeof payload);
        return payload;
    }
    // Plays one dialog to its end and returns the importer's result code. The front end exists
    // only during this call, and the record points at the caller's blob, so accepted values appear
    // there directly.
    static int32_t RunDialog(const test_support::HostedClip& clip, host::SourceSettingsRecord& blob, const User& user) {
        const ScopedFrontEnd frontEnd(user);
        host::SettingsDialogRecord record{};
        record.settings = &blob;
        return clip.Ask(72, record);
    }

    // Declared before the importer and therefore destroyed after it, so the files outlive whatever
    // the importer still holds.
    test_support::TemporaryFolder mFolder;
    test_support::HostedImporter mImporter;
};

TEST_F(SourceSettings, TheArriDialogStoresWhatTheUserAccepts) {
    // Only an accepted dialog changes the blob: cancelling, leaving it open or answering 2 keeps
    // "2 800 5600 1.5". Response 1 stores the choice as well, but the usage event comes only with
    // the OK button.
    const struct {
        const char* what;
        User user;
        const char *settings, *events;
    } cases[] = {
        {"sliders",
         [](Dialog& d) {
             // White balance goes to the nearest hundred, so 5649 becomes 5600, while the exposure
             // 400.9 just loses its fraction. Popup item 1, Rec. 709, is stored as code 0, so
             // items and codes are not the same numbers.
             Enter(d, "whiteBalanceSlider", 5649), Enter(d, "exposureSlider", 400.9), Choose(d, 1),
                 Press(d, "okButton");
         },
         "0 400 5600 1.5", "source-settings ARRI Rec. 709 400;"},
        {"fields",
         [](Dialog& d) {
             // A half rounds up, 5650 to 5700, and the tint is taken as typed. The untouched
             // colour space keeps code 2.
             Enter(d, "whiteBalanceHotTextNumber", 5650), Enter(d, "tintHotTextNumber", -3.25), Press(d, "okButton");
         },
         "2 800 5700 -3.25", "source-settings ARRI LogC 800;"},
        {"cancel", [](Dialog& d) { Choose(d, 1), Press(d, "cancelButton"); }, "2 800 5600 1.5", ""},
        {"left open", [](Dialog& d) { Choose(d, 1); }, "2 800 5600 1.5", ""},
        {"accepted by the window", [](Dialog& d) { Choose(d, 1), d.Respond(1); }, "0 800 5600 1.5", ""},
        {"another response", [](Dialog& d) { Choose(d, 1), d.Respond(2); }, "2 800 5600 1.5", ""},
        {"reload",
         [](Dialog& d) {
             // The reset undoes both the colour space and the 3200 before its event is sent, which
             // is why that event already says LogC 800. Only the tint entered afterwards survives
             // in the stored settings.
             Choose(d, 1), Enter(d, "exposureSlider", 3200), Press(d, "reset");
             EXPECT_EQ(Get<UI_HotTextNumber>(d, "exposureHotTextNumber").GetValue(), 800);
             Enter(d, "tintSlider", 16), Press(d, "okButton");
         },
         "2 800 5600 16", "source-settings-reload ARRI LogC 800;source-settings ARRI LogC 800;"},
    };
    const test_support::DescribedClip clip(mImporter, WriteArriClip("clip.mxf"));
    // Empty in the first round and filled by the loop's step expression, so the second round
    // repeats every case with the older dialect and must give the same results.
    std::optional<DebugSwitch> olderDialect;
    for (int round = 0; round < 2; ++round, olderDialect.emplace("zelvynefactory.PreferOlderDialect"))
        for (const auto& test : cases) {
            SCOPED_TRACE(test.what);
            // A copy, so that each case starts from the settings recorded in the file.
            host::SourceSettingsRecord blob = BlobOf(clip);
            EXPECT_EQ(RunDialog(clip, blob, test.user), host::kNoError);
            EXPECT_EQ(Describe(PayloadOf(blob)), test.settings);
            EXPECT_EQ(TakeEvents(), test.events);
        }
}

// A recorded white balance of 5630 must survive edits of other controls and even being entered
// again. Moving it by one to 5631 counts as a change and rounds it to 5600.
TEST_F(SourceSettings, OnlyAMovedWhiteBalanceIsRounded) {
    const test_support::DescribedClip clip(mImporter, WriteArriClip("clip.mxf"));
    const struct {
        const char* control;
        double value;
        const char* settings;
    } cases[] = {{"exposureSlider", 400, "2 400 5630 1.5"},
                 {"whiteBalanceSlider", 5630, "2 800 5630 1.5"},
                 {"whiteBalanceHotTextNumber", 5630, "2 800 5630 1.5"},
                 {"whiteBalanceSlider", 5631, "2 800 5600 1.5"}};
    for (const auto& test : cases) {
        host::SourceSettingsRecord blob = BlobOf(clip);
        Settings recorded = PayloadOf(blob);
        recorded.mWhiteBalance = 5630;
        std::memcpy(blob.payload, &recorded, sizeof recorded);
        RunDialog(clip, blob, [&](Dialog& d) { Enter(d, test.control, test.value), Press(d, "okButton"); });
        EXPECT_EQ(Describe(PayloadOf(blob)), test.settings) << test.control;
    }
}

// The clip is described with code 8, yet pressing OK without touching anything stores 2, the code
// that the log item has for other ARRI clips too.
TEST_F(SourceSettings, TheLogItemOfAWideGamutClipStoresTheUsualCode) {
    const test_support::DescribedClip clip(mImporter, WriteArriClip("clip.mxf", arri::kAWG4));
    EXPECT_EQ(Describe(PayloadOf(BlobOf(clip))), "8 800 5600 1.5");
    RunDialog(clip, BlobOf(clip), [](Dialog& dialog) {
        EXPECT_EQ(dialog.GetIdentifier(), "ArriRawLogC4MXFSetup");
        EXPECT_EQ(Get<UI_Popup>(dialog, "ColorSpace").GetItems().at(0).text, "LogC4");
        Press(dialog, "okButton");
    });
    EXPECT_EQ(Describe(PayloadOf(BlobOf(clip))), "2 800 5600 1.5");
}

// Walks blobs of versions 8 to 10 through a cancelled dialog, an accepted one and a new
// description. The last two must produce the same bytes.
TEST_F(SourceSettings, BlobsOfOldProjectsAreUpgraded) {
    test_support::DescribedClip clip(mImporter, WriteArriClip("clip.mxf"));
    for (const uint32_t version : {8u, 9u, 10u}) {
        SCOPED_TRACE(version);
        // Rec. 709 only: the flag lies where later versions have the lowest exposure index.
        const Settings old{version, 0, 0, 100, -1, 3250, version == 10 ? 100 : 1, 1600, version == 10, {}};
        host::SourceSettingsRecord blob{3, host::kArriRawSettingsCode, sizeof old, {}};
        std::memcpy(blob.payload, &old, sizeof old);

        BlobOf(clip) = blob;
        RunDialog(clip, blob, [](Dialog& dialog) { Press(dialog, "cancelButton"); });
        // Cancelling must not upgrade: the blob still equals the old one placed in the clip, byte
        // for byte.
        EXPECT_EQ(std::memcmp(&blob, &BlobOf(clip), sizeof blob), 0);
        RunDialog(clip, blob, [](Dialog& dialog) {
            // The log item cannot be chosen for Rec. 709 only material. The exception is caught
            // inside the script, so the dialog stays open for the OK that follows.
            EXPECT_THROW(Choose(dialog, 0), std::invalid_argument);
            Press(dialog, "okButton");
        });
        // For version 10, both values of 100 rise to 160 and the upper limit of 1600 stays. For 8
        // and 9, the flag 1 gives way to 160 and the upper limit becomes 3200. The 3250 is kept
        // unrounded because nobody moved it.
        const Settings upgraded{11, 0, 0, 160, -1, 3250, 160, version == 10 ? 1600 : 3200, 1, {}};
        EXPECT_EQ(+blob.version, 4u);
        EXPECT_EQ(std::memcmp(blob.payload, &upgraded, sizeof upgraded), 0);

        ASSERT_EQ(clip.DescribeAgain(), host::kNoError);
        EXPECT_EQ(std::memcmp(&blob, &BlobOf(clip), sizeof blob), 0) << "describing upgrades in the same way";
    }
}

TEST_F(SourceSettings, TheSonyDialogStoresOneChoice) {
    const test_support::DescribedClip clip(mImporter, WriteSonyClip());
    ASSERT_TRUE(clip.information->privateData);
    // A reference this time, so the steps below build on each other's results.
    host::SourceSettingsRecord& blob = BlobOf(clip);
    RunDialog(clip, blob, [](Dialog& dialog) {
        const UI_Popup& popup = Get<UI_Popup>(dialog, "ColorSpace");
        EXPECT_EQ(popup.GetLabel() + popup.GetItems().at(popup.GetValue()).text, "Color Space: S-Gamut3.Cine/S-Log3");
        // Chosen and then cancelled, so the recorded 3 must still be there afterwards.
        Choose(dialog, 0), Press(dialog, "cancelButton");
    });
    EXPECT_EQ(PayloadOf<uint32_t>(blob), 3u);

    const DebugSwitch olderDialect("zelvynefactory.PreferOlderDialect");
    RunDialog(clip, blob, [](Dialog& dialog) { Choose(dialog, 1), Press(dialog, "okButton"); });
    EXPECT_EQ(PayloadOf<uint32_t>(blob), 1u);
    EXPECT_EQ(TakeEvents(), "source-settings XOCN S-Gamut/S-Log2 none;");

    // Turns the stored choice into 9, for which there is no item. The dialog can still be
    // accepted, and the event then says "unknown".
    blob.payload[0] = 9;
    RunDialog(clip, blob, [](Dialog& dialog) { Press(dialog, "okButton"); });
    EXPECT_EQ(TakeEvents(), "source-settings XOCN unknown none;");
    // Version 3 is upgraded for ARRI blobs but refused for Sony ones.
    blob.version = 3;
    EXPECT_EQ(RunDialog(clip, blob, {}), host::kWrongSettings);
}

// Follows the colour primaries through three states: as recorded, after an accepted dialog and
// after a refresh from the file.
TEST_F(SourceSettings, TheHostAsksForTheirColorsAndGoesBackToTheCameras) {
    const DebugSwitch managed("QB::ColorSpaceUtils::IsArriRawColorManaged"),
        early("QB::ColorSpaceUtils::IsPreNCMFeatureEnabled");
    const struct {
        std::string path;
        int item;
        uint32_t recorded, chosen;
    } cases[] = {{WriteArriClip("3.mxf"), 1, 1040, 1},
                 {WriteArriClip("4.mxf", arri::kAWG4), 1, 1041, 1},
                 {WriteSonyClip(), 1, 1012, 1010}};
    std::optional<DebugSwitch> ranges;
    for (const int32_t selector : {84, 86}) {
        // Switched on only after the pass for 84, since it moves the answers from that selector to
        // 86.
        if (selector == 86) ranges.emplace("QB::ColorSpaceUtils::IsVideoRangeSupportEnabled");
        for (const auto& test : cases) {
            SCOPED_TRACE(test.path);
            // Described anew for each pass, so that the blob starts from the recorded settings
            // under the switches now in force.
            const test_support::DescribedClip clip(mImporter, test.path);
            const auto askPrimaries = [&](int32_t asked) {
                host::ColorSpaceRecord record{};
                const int32_t result = clip.Ask(asked, record, reinterpret_cast<intptr_t>(&BlobOf(clip)));
                // A refused request counts as 0, so an empty table may answer either with an error
                // or with zero primaries.
                return result == host::kNoError ? record.color.primaries : 0;
            };
            EXPECT_EQ(askPrimaries(selector), test.recorded);
            // The sum minus one selector gives the other: 170 - 84 = 86.
            EXPECT_EQ(askPrimaries(84 + 86 - selector), 0u) << "the other table is empty";
            RunDialog(clip, BlobOf(clip),
                      [&](Dialog& dialog) { Choose(dialog, test.item), Press(dialog, "okButton"); });
            EXPECT_EQ(askPrimaries(selector), test.chosen);

            // The refresh writes the file's settings back into the same blob, undoing the choice
            // made in the dialog.
            host::RefreshSettingsRecord refresh{&BlobOf(clip), {}, nullptr};
            EXPECT_EQ(clip.Ask(66, refresh), host::kNoError);
            EXPECT_EQ(askPrimaries(selector), test.recorded);
        }
    }
}

TEST(SourceSettingsDialogFrame, BrokenContractsThrow) {
    using namespace zelcore::utility;
    uint32_t choice = 0;
    using namespace SonyRawMXF::SettingsDialog;
    EXPECT_THROW(HandleSonyRawMXFSetupDialog(u"another", nullptr, nullptr, choice), InputContractViolation);
    EXPECT_FALSE(HandleSonyRawMXFSetupDialog(kSonyRawMXFSetupDialogID, nullptr, nullptr, choice)) << "no front end";

    // The smallest possible frame, with no host behind it and nothing to store, to reach the
    // layout parsing alone.
    struct Plain final : Zarquin::SourceSettingsDialogFrame {
        Plain() : SourceSettingsDialogFrame(nullptr, nullptr) {}
        void Accept() override {}
    };
    const auto run = [](const std::string& widget) {
        std::istringstream script(R"({"widget": "dialog", "identifier": "", "name": "", "children": [)" + widget +
                                  "]}");
        // A fresh frame for each script, so no control of an earlier one can satisfy the check.
        Plain().ParseVyneScript(script);
    };
    // A missing layout is reported by the return value, whereas a broken script throws.
    EXPECT_FALSE(Plain().Run("NoSuchLayout"));
    EXPECT_NO_THROW(run(R"({"widget": "ok_cancel_row"})"));
    EXPECT_THROW(run(""), InputContractViolation);
    // The identifier is one the frame looks for, but it belongs to a popup instead of a button.
    EXPECT_THROW(run(R"({"widget": "popup", "identifier": "cancelButton", "items": []})"), InvalidTypeConversion);
    EXPECT_THROW(run(R"({"widget": "zel_ok_cancel_row"})"), std::runtime_error) << "of the other dialect";
}

/// The exit status, a blank, and both outputs.
std::string RunZelhost(const std::string& arguments) {
    std::FILE* pipe = popen((test_support::BuildFolder() + "/zelhost " + arguments + " 2>&1").c_str(), "r");
    std::string output;
    // The variable is an int because EOF must stay distinct from the byte 0xFF.
    for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
    const int status = pclose(pipe);
    return std::to_string(WEXITSTATUS(status)) + " " + output;
}

TEST_F(SourceSettings, ZelhostListsAndWorksTheControls) {
    const std::string clip = WriteArriClip("clip.mxf", arri::kRec709);
    // Options act from left to right: the reset takes the tint of 9 back to 1.5, and the 1600 set
    // after it stays. Slider and text field show one shared value, though the tint field prints
    // two decimals.
    EXPECT_EQ(RunZelhost("settings " + clip + " --set tintSlider=9 --press reset --set exposureHotTextNumber=1600"),
              "0 MXF/ARRIRAW Development Settings\n"
              "ColorSpace                 Color Space:      Rec 709  (0 LogC3 [disabled], 1 Rec 709)\n"
              "exposureSlider             Exposure Index:   1600  (160 to 3200)\n"
              "exposureHotTextNumber      Exposure Index:   1600  (160 to 3200)\n"
              "whiteBalanceSlider         White Balance:    5600  (2000 to 11000)\n"
              "whiteBalanceHotTextNumber  White Balance:    5600  (2000 to 11000)\n"
              "tintSlider                 Tint:             1.5  (-16 to 16)\n"
              "tintHotTextNumber          Tint:             1.50  (-16.00 to 16.00)\n"
              "reset                      Reload from file  (button)\n"
              "okButton                   OK                (button)\n"
              "cancelButton               Cancel            (button)\n");

    // Each refusal ends with status 1 and a single line naming the clip.
    const std::pair<const char*, const char*> refusals[] = {
        {"--set iso=800", "its settings have no control \"iso\""},
        {"--set ColorSpace=LogC3", "\"LogC3\" of ColorSpace is disabled"},
        {"--set ColorSpace=2", "ColorSpace has no item 2"},
        {"--set exposureSlider=6400", "exposureSlider goes from 160 to 3200, not to 6400"},
        {"--set tintSlider=nan", "tintSlider goes from -16 to 16, not to nan"},
        {"--press tintSlider", "tintSlider is no button: use --set"},
        {"--press okButton --press reset", "the dialog is closed before it comes to reset"},
    };
    for (const auto& [options, text] : refusals)
        EXPECT_EQ(RunZelhost("settings " + clip + " " + options), "1 zelhost: " + clip + ": " + text + "\n");
    const std::string other = test_support::Clip("tiny.mxf");
    EXPECT_EQ(RunZelhost("settings " + other), "1 zelhost: " + other + ": has no source settings\n");
}

// Settings given on the command line must reach the picture, both for a single frame and for
// playback.
TEST_F(SourceSettings, ZelhostDevelopsWithThem) {
    const std::string clip = WriteArriClip("clip.mxf"), out = mFolder / "out.png";
    for (const std::string& call : {"frame " + clip + " 0 " + out, "play " + clip + " --raw " + out}) {
        const auto develop = [&](const char* options) {
            const std::string outcome = RunZelhost(call + " " + options);
            // The first character is the exit status, so the file is compared only as the result
            // of a run that was checked.
            EXPECT_EQ(outcome[0], '0') << outcome;
            std::ifstream file(out, std::ios::binary);
            return std::string(std::istreambuf_iterator<char>(file), {});
        };
        const std::string recorded = develop("");
        // Compared inside EXPECT_TRUE, as EXPECT_NE would print the binary contents on failure.
        EXPECT_TRUE(develop("--set exposureSlider=1600") != recorded);
        // A cancelled change has to give exactly the bytes of the untouched clip.
        EXPECT_TRUE(develop("--set exposureSlider=1600 --press cancelButton") == recorded);
    }
}

} // namespace
} // namespace SourceSettingsDialogsTest
