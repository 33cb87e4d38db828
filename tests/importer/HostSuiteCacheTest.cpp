/*
 * Checks that the cache of host suites asks the first registered provider, remembers what it gave
 * and asks again after a refusal. The fake providers count the questions in gQuestions, which
 * tests set to 0 before they measure. Each provider hands out its own address as the suite, so an
 * answer shows who gave it.
 */
#include "HostSuiteCache.h"

#include "support/OwnProcess.h"
#include "zelcore/ResultCodes.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string_view>
#include <thread>
#include <vector>

namespace HostSuiteCacheTest {
namespace {

constexpr char kGiven[] = "given", kRefused[] = "refused";
constexpr int32_t kRefusal = 17;

std::atomic<int> gQuestions;

/// Gives out its own address as the suite, so that the answers tell which provider gave them.
template <int number>
int32_t Acquire(const char* name, int32_t, const void** suite) {
    ++gQuestions;
    // Leaves the suite pointer as it was, and the question has been counted already.
    if (std::string_view(name) == kRefused) return kRefusal;
    *suite = reinterpret_cast<const void*>(&Acquire<number>);
    return host::kNoError;
}

constexpr host::BasicSuite kFirstHost{Acquire<1>, nullptr}, kSecondHost{Acquire<2>, nullptr};

TEST(HostSuiteCache, AsksTheFirstProviderOnceForEachSuite) {
    Zarquin::HostSuiteCache cache;
    // Any address other than null will do here: it shows that a failing call leaves the pointer
    // alone.
    const void* suite = &cache;
    EXPECT_EQ(cache.Acquire(kGiven, 1, &suite), host::kNoSuiteProvider);
    EXPECT_EQ(suite, &cache);

    cache.RegisterProvider(&kFirstHost);
    cache.RegisterProvider(&kSecondHost);
    struct Case {
        const char* name;
        int32_t version, answer;
        int questions;
    };
    // The order matters, as one cache serves all cases. The same name and version is answered from
    // memory the second time, another version is a new question, and a refusal is asked again each
    // time.
    constexpr Case kCases[] = {
        {kGiven, 1, 0, 1}, {kGiven, 1, 0, 0}, {kGiven, 2, 0, 1}, {kRefused, 1, kRefusal, 1}, {kRefused, 1, kRefusal, 1},
    };
    for (const Case& test : kCases) {
        gQuestions = 0;
        suite = nullptr;
        EXPECT_EQ(cache.Acquire(test.name, test.version, &suite), test.answer);
        EXPECT_EQ(gQuestions, test.questions) << test.name << test.version;
        EXPECT_EQ(suite, test.answer ? nullptr : reinterpret_cast<const void*>(&Acquire<1>));
    }
}

TEST(HostSuiteCache, RefusedSuiteIsNullUntilTheHostGivesIt) {
    test_support::InProcessOfItsOwn([] { // where nobody has asked for the suite before
        using Suite = host::RenderInvocationSuite;
        Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
        host::SuiteRegistry::SetRefused(Suite::kName, true);
        EXPECT_EQ(Zarquin::GetHostSuite<Suite>(), nullptr);
        // The refusal must not have been remembered, or the next call would still give null.
        host::SuiteRegistry::SetRefused(Suite::kName, false);
        EXPECT_NE(Zarquin::GetHostSuite<Suite>(), nullptr);
    });
}

TEST(HostSuiteCacheThreads, AskOnceTogether) {
    Zarquin::HostSuiteCache cache;
    cache.RegisterProvider(&kFirstHost);
    gQuestions = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            for (int32_t version = 0; version < 100; ++version) {
                const void* suite = nullptr;
                EXPECT_EQ(cache.Acquire(kGiven, version, &suite), 0);
                EXPECT_NE(suite, nullptr);
            }
        });
    // Joins the threads before the counter is read. They made 800 calls for 100 versions, and each
    // version may reach the provider only once.
    threads.clear();
    EXPECT_EQ(gQuestions, 100);
}

} // namespace
} // namespace HostSuiteCacheTest
