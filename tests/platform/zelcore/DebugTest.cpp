/*
 * Checks the debug database and what it steers: trace levels, the answer of failed assertions and
 * the profiling volume, together with the registry of debug monitors. Traces stands in as the
 * trace sink and keeps the texts for comparison. Entries, levels, sinks and monitors are shared by
 * the whole process, so a test has to remove what it set or the next one starts from a different
 * state.
 */
#include "zelcore/Debug.h"
#include "zelcore/Profiler.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <thread>
#include <vector>

namespace DebugTest {
using namespace zelcore::debug;

namespace {

/// Collects the texts that reach the trace sink.
class Traces {
public:
    // The sink keeps a pointer to this object, so the destructor has to remove it. The texts have
    // no lock, which suits only tests that trace from one thread.
    Traces() {
        SetTraceSink([this](const char* category, int level, std::string_view text) {
            mTexts.push_back(std::string(category) + std::to_string(level) + ":" + std::string(text));
        });
    }
    ~Traces() { SetTraceSink({}); }
    std::vector<std::string> Take() { return std::exchange(mTexts, {}); }

private:
    std::vector<std::string> mTexts;
};

using Texts = std::vector<std::string>;

} // namespace

TEST(DebugDatabase, ReadsIntegersAndFlagsFromText) {
    DebugDatabase& database = DebugDatabase::Instance();
    struct Case {
        const char* text;
        int32_t number;
        bool flag;
    };
    // A number is read from the start of the text and what follows it is ignored, as in "-7
    // blocks". A plus sign, other text or a value beyond 32 bits gives 0. Only the exact text
    // "true" sets a flag, so "1" does not.
    constexpr Case kCases[] = {
        {"12", 12, false}, {"-7 blocks", -7, false},          {"", 0, false},    {"many", 0, false},
        {"+3", 0, false},  {"2147483648", 0, false},          {"true", 0, true}, {"True", 0, false},
        {"1", 1, false},   {"-2147483648", INT32_MIN, false},
    };
    for (const Case& c : kCases) {
        database.SetEntry("test.value", c.text);
        // The default of 99 must not appear even for unreadable text, as it is meant for entries
        // that do not exist.
        EXPECT_EQ(database.GetInteger("test.value", 99), c.number) << c.text;
        // Passes the opposite of the expected flag as the default, so an answer that merely
        // returned the default would fail.
        EXPECT_EQ(database.GetFlag("test.value", !c.flag), c.flag) << c.text;
    }
    const uint32_t changes = database.GetChangeCount();
    database.RemoveEntry("test.value");
    EXPECT_NE(database.GetChangeCount(), changes);
    EXPECT_EQ(database.GetInteger("test.value", 99), 99);
    EXPECT_TRUE(database.GetFlag("test.value", true));
    EXPECT_EQ(database.GetEntry("test.value", "default"), "default");
}

TEST(Trace, BuildsTextsOnlyForEnabledLevels) {
    Traces traces;
    int built = 0;
    // The increment is part of the traced expression, so built tells whether the text was put
    // together at all, not just whether it arrived.
    const auto trace = [&](const char* category) { ZEL_TRACE(category, 4, "frame " << ++built); };
    const auto traceOther = [&] { ZEL_TRACE("test.other", 1, "other " << ++built); };

    trace("test.trace");
    EXPECT_EQ(built, 0);
    SetTraceLevel("test.trace", 3);
    trace("test.trace");
    EXPECT_EQ(built, 0);
    SetTraceLevel("test.trace", 4);
    trace("test.trace");
    traceOther();
    EXPECT_EQ(traces.Take(), Texts{"test.trace4:frame 1\r\n"});
    // The star sets the level for categories without one of their own. The next text is "other 2"
    // because the call that was switched off did not count.
    SetTraceLevel("*", 1);
    traceOther();
    EXPECT_EQ(traces.Take(), Texts{"test.other1:other 2\r\n"});
    // Levels outlive the test, so both are put back to 0, which also checks that tracing stops.
    SetTraceLevel("*", 0);
    SetTraceLevel("test.trace", 0);
    trace("test.trace");
    traceOther();
    EXPECT_EQ(traces.Take(), Texts{});
}

TEST(Trace, BrokenAssumptionsShowAtLevelZero) {
    Traces traces;
    // The answer tells whether to break: false by default, true once the entry below is set. No
    // trace level was raised, yet the text must arrive.
    EXPECT_FALSE(DoSimpleAssert("a.cpp", 12, "Open", "file", "no such file"));
    const Texts texts = traces.Take();
    ASSERT_EQ(texts.size(), 1u);
    for (const char* part : {"a.cpp", "12", "Open", "no such file"}) EXPECT_NE(texts[0].find(part), std::string::npos);

    DebugDatabase::Instance().SetEntry("zelcore.BreakOnAssert", "true");
    EXPECT_TRUE(DoSimpleAssert("a.cpp", 12, "Open", "file", ""));
    DebugDatabase::Instance().RemoveEntry("zelcore.BreakOnAssert");
}

TEST(TraceThreads, LevelsAndSinksChangeWhileOthersTrace) {
    std::atomic<bool> stop{false};
    std::vector<std::thread> threads;
    for (int t = 0; t < 3; ++t)
        threads.emplace_back([&] {
            while (!stop) ZEL_TRACE("test.busy", 1, "text");
        });
    for (int i = 0; i < 200; ++i) {
        // The sink writes to this variable by reference. Replacing the sink at the end of the
        // round must therefore not return while another thread is still inside the old one.
        int calls = 0; // gone at the end of the round
        SetTraceSink([&](const char*, int, std::string_view) { ++calls; });
        SetTraceLevel("test.busy", 1);
        std::this_thread::yield();
        SetTraceLevel("test.busy", 0);
        SetTraceSink([](const char*, int, std::string_view) {});
    }
    // The threads trace until they see this, so it has to come before the joins.
    stop = true;
    for (std::thread& thread : threads) thread.join();
    SetTraceSink({});
}

TEST(DebugMonitor, LaterRegistrationReplacesTheFirst) {
    RegisterDebugMonitorCallback(
        "test", [](std::wostream& out) { out << L"first"; }, [] { return false; });
    // Gives another text and another reset answer than the first, so both checks below show which
    // registration is in force.
    RegisterDebugMonitorCallback(
        "test", [](std::wostream& out) { out << L"second"; }, [] { return true; });
    std::wostringstream out;
    EXPECT_TRUE(WriteDebugMonitor("test", out));
    EXPECT_EQ(out.str(), L"second");
    EXPECT_TRUE(ResetDebugMonitor("test"));
    UnregisterDebugMonitorCallback("test");
    EXPECT_FALSE(WriteDebugMonitor("test", out));
    EXPECT_FALSE(ResetDebugMonitor("test"));
}

TEST(Profiler, MeasuresOnlyUpToTheVolume) {
    const auto run = [] { ZEL_PROFILE("test operation", 6); };
    // The log is tied to the operation by the same name and level as in the macro, and has to
    // exist before the runs it should count.
    const auto log = CodeProfilerManager::CreateNewProfileDataLog("test operation", 6);
    run();
    // Without the entry in the database, level 6 lies above the volume and the run leaves no
    // measurement.
    EXPECT_EQ(log->GetCount(), 0u);
    DebugDatabase::Instance().SetEntry("zelcore.ProfilingVolume", "6");
    run();
    run();
    DebugDatabase::Instance().RemoveEntry("zelcore.ProfilingVolume");
    EXPECT_EQ(log->GetCount(), 2u);
}
} // namespace DebugTest
