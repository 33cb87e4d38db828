/*
 * Loads the plugin's shared library through a host application object and checks the code that its
 * entry returns for a selector and up to two records. The Plugin tests cover loading, starting
 * with selector 0, shutting down with selector 1 and the exported symbols. The SelectorDispatcher
 * tests then go through the selectors with no instance, with a made-up one and with a real one.
 * State lives in the loaded library and in the process environment, so a test that changes either
 * puts it back itself.
 */
#include "host/HostApplication.h"
#include "support/TemporaryFolder.h"
#include "support/TestClips.h"
#include "zelcore/ResultCodes.h"

#include <dlfcn.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <vector>

namespace SelectorDispatcherTest {
namespace {

std::string PluginPath() { return test_support::BuildFolder() + "/Zarquin.so"; }

// A failed assertion here leaves only this helper: the two field checks are skipped, but the
// calling test goes on.
void Start(const host::HostApplication& application) {
    host::ImportInformationRecord information{};
    ASSERT_EQ(application.Call(0, &information), host::kStarted);
    EXPECT_EQ(information.rank34, 25u);
    EXPECT_EQ(information.ability95, 1u);
}

TEST(Plugin, CanBeUnloadedAndLoadedAgain) {
    for (int round = 0; round < 3; ++round) {
        {
            const host::HostApplication application(PluginPath());
            EXPECT_EQ(application.Call(1), 0) << "shut down before any start";
            Start(application);
            // A second start with no shutdown in between has to give the same answer and fill the
            // record again.
            Start(application);
            EXPECT_EQ(application.Call(1), 0);
            Start(application);
            EXPECT_EQ(application.Call(1), 0);
        }
        // RTLD_NOLOAD loads nothing and returns a handle only for a library that is still
        // resident. Null therefore shows that the end of the inner scope dropped the last
        // reference, and that the next round begins with a fresh load.
        EXPECT_EQ(dlopen(PluginPath().c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
    }
}

TEST(Plugin, DoesNotStartWithoutMetadataDictionary) {
    const test_support::TemporaryFolder folder;
    const host::HostApplication application(PluginPath());
    host::ImportInformationRecord information{};
    // The library is already loaded at this point, so the start itself has to notice the empty
    // folder. The variable belongs to the whole process and must be gone before the second start.
    setenv("ZEL_DICTIONARIES", folder.Path().c_str(), true);
    EXPECT_EQ(application.Call(0, &information), host::kNotReady);
    unsetenv("ZEL_DICTIONARIES");
    Start(application);
    application.Call(1);
}

TEST(Plugin, ExportsItsEntryAlone) {
    std::FILE* names = popen(("nm -D --defined-only --format=just-symbols " + PluginPath()).c_str(), "r");
    ASSERT_TRUE(names);
    std::string exported;
    // The character is kept as an int so that EOF stays distinct from a 0xFF byte.
    for (int c; (c = std::fgetc(names)) != EOF;) exported += static_cast<char>(c);
    EXPECT_EQ(pclose(names), 0);
    EXPECT_EQ(exported, "xImportEntry\n");
}

/// Answers to records without an instance. Selectors that aren't here answer 3.
const std::map<int32_t, int32_t> kAnswersWithoutInstance = {
    {12, 5}, {25, 5}, {27, 5}, {28, 100}, {36, 101}, {38, 0}, {45, 5}, {46, 5}, {47, 5}, {51, 5},
    {52, 5}, {56, 5}, {58, 5}, {59, 5},   {60, 5},   {61, 5}, {62, 5}, {63, 5}, {64, 5}, {65, 5},
    {67, 5}, {68, 5}, {69, 5}, {70, 5},   {71, 102}, {73, 5}, {74, 5}, {75, 5}, {76, 5}, {77, 5},
    {78, 5}, {79, 5}, {82, 5}, {83, 5},   {84, 5},   {85, 5}, {86, 5},
};
/// They need no instance, or make one.
constexpr int32_t kOtherwiseTested[] = {0, 1, 14, 37, 39, 57, 80, 81};

TEST(SelectorDispatcher, AnswersWithoutInstance) {
    const host::HostApplication application(PluginPath());
    // The range reaches one below zero and two past the table's last key, 86, so unknown numbers
    // on both sides are covered.
    for (int32_t selector = -1; selector <= 88; ++selector) {
        if (std::ranges::find(kOtherwiseTested, selector) != std::end(kOtherwiseTested)) continue;
        const auto known = kAnswersWithoutInstance.find(selector);
        std::vector<uint8_t> record1(sizeof(host::FileInformationRecord)), record2(record1);
        // Selectors 8 and 9 take the instance itself as second argument, so for them a missing
        // instance is a null pointer. The others get a zeroed record, made anew per selector so
        // that no answer leaks into the next call.
        const bool isInstance = selector == 8 || selector == 9;
        EXPECT_EQ(application.Call(selector, record1.data(), isInstance ? nullptr : record2.data()),
                  selector == 8                            ? host::kFailed
                  : known == kAnswersWithoutInstance.end() ? host::kUnsupported
                                                           : known->second)
            << "selector " << selector;
    }
}

TEST(SelectorDispatcher, AnswersUnsupportedWithInstance) {
    struct Case {
        int32_t selector;
        size_t offset;
    };
    // These selectors answer 5 in the table above. The offset is where the instance is expected in
    // the record: at its start, but at 0x40 for selector 65.
    constexpr Case kCases[] = {{58, 0}, {60, 0}, {65, 0x40}, {67, 0}, {68, 0}, {69, 0}, {70, 0},
                               {74, 0}, {75, 0}, {77, 0},    {78, 0}, {79, 0}, {82, 0}};
    const host::HostApplication application(PluginPath());
    for (const Case& test : kCases) {
        std::vector<uint8_t> record(0x50);
        // One set byte makes the instance field non-null without being a valid address, so the
        // answer has to come without following it.
        record[test.offset] = 1;
        EXPECT_EQ(application.Call(test.selector, record.data(), record.data()), host::kUnsupported)
            << "selector " << test.selector;
    }
}

TEST(SelectorDispatcher, Selector37MakesAnInstanceOnce) {
    const host::HostApplication application(PluginPath());
    Start(application);
    const auto record = std::make_unique<host::FileInformationRecord>();
    // The code is the same whether or not an instance was made, so only the record's field tells.
    // The second call must leave that pointer alone.
    EXPECT_EQ(application.Call(37, nullptr, record.get()), host::kUnsupported);
    void* const instance = record->instance;
    ASSERT_TRUE(instance);
    EXPECT_EQ(application.Call(37, nullptr, record.get()), host::kUnsupported);
    EXPECT_TRUE(record->instance == instance);
    EXPECT_EQ(application.Call(9, nullptr, instance), host::kNoError);
    application.Call(1);
}

TEST(SelectorDispatcher, Selector38WantsAnEmptyRecord) {
    const host::HostApplication application(PluginPath());
    // The 77 makes a written zero visible: an accepted record has it replaced by 0, a refused one
    // keeps it.
    host::Selector38Record record{nullptr, 77};
    EXPECT_EQ(application.Call(38, nullptr, &record), 0);
    EXPECT_EQ(record.answer, 0u);
    record = {&record, 77};
    EXPECT_EQ(application.Call(38, nullptr, &record), host::kFailed);
    EXPECT_EQ(record.answer, 77u);
}

} // namespace
} // namespace SelectorDispatcherTest
