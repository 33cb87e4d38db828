/*
 * Runs the benchmark groups and prints their times. Group objects at namespace scope register
 * their functions before main starts; main sorts them, turns down unknown names and runs those
 * asked for. The groups time their work through Measure, directly or by way of Compare, and print
 * rows beneath the heading main has written.
 */
#include "Benchmark.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

namespace benchmark {
namespace {

struct NamedGroup {
    std::string_view name;
    void (*run)();
};

// A static inside the function exists from the first call on, so groups in other source files can
// register whatever the order of static initialization.
std::vector<NamedGroup>& GetGroups() {
    static std::vector<NamedGroup> groups;
    return groups;
}

// A name also matches the part before the first dot: "audio" asks for "audio.read". Without a dot,
// find gives npos and substr the whole name.
bool AsksFor(std::string_view name, const NamedGroup& group) {
    return name == group.name || name == group.name.substr(0, group.name.find('.'));
}

/// Also tells which groups there are when one is missing.
bool HasGroups(const std::vector<std::string_view>& wanted) {
    const auto isMissing = [](std::string_view name) {
        return std::ranges::none_of(GetGroups(), [&](const NamedGroup& group) { return AsksFor(name, group); });
    };
    const auto missing = std::ranges::find_if(wanted, isMissing);
    if (missing == wanted.end()) return true;
    std::fprintf(stderr, "there is no group %s, but these:\n", missing->data());
    // Names are compared with the previous one only, so the groups must already be sorted for each
    // name to appear once.
    std::string_view latest;
    for (const NamedGroup& group : GetGroups())
        if (std::exchange(latest, group.name) != group.name) std::fprintf(stderr, "  %s\n", group.name.data());
    return false;
}

} // namespace

// Returns the shortest run in milliseconds, as the one least disturbed by other load. There are at
// least three runs, and new ones start until 300 ms have passed: work of 200 ms runs three times,
// work of 50 ms about six.
double Measure(const std::function<void()>& work) {
    using Clock = std::chrono::steady_clock;
    constexpr int kLeastRuns = 3;
    constexpr std::chrono::milliseconds kTime(300);
    const auto end = Clock::now() + kTime;
    std::chrono::duration<double, std::milli> shortest = std::chrono::hours(1);
    for (int run = 0; run < kLeastRuns || Clock::now() < end; ++run) {
        const auto start = Clock::now();
        work();
        shortest = std::min<decltype(shortest)>(shortest, Clock::now() - start);
    }
    return shortest.count();
}

// The name is kept as a view, not copied, and must last as long as the program; a string literal
// does.
Group::Group(const char* name, void (*run)()) { GetGroups().push_back({name, run}); }

// The last column is the other time over ours: 2 ms against 5 ms prints x2.50, and above 1 ours is
// faster.
void PrintRow(const char* what, double ours, double other, const char* otherName) {
    std::printf("  %-32s %9.2f ms   %s %9.2f ms   x%.2f\n", what, ours, otherName, other, other / ours);
}

void Compare(const char* what, const std::function<void()>& ours, const std::function<void()>& other,
             const char* otherName) {
    const double oursMs = Measure(ours), otherMs = Measure(other);
    PrintRow(what, oursMs, otherMs, otherName);
}

void Shell(const std::string& command) {
    // Nothing in main catches this, so a command that fails ends the whole run.
    if (std::system(command.c_str()) != 0) throw std::runtime_error("failed: " + command);
}

} // namespace benchmark

int main(int count, char** arguments) {
    const std::vector<std::string_view> wanted(arguments + 1, arguments + count);
    auto& groups = benchmark::GetGroups();
    // Brings groups of one name together under a single heading; being stable, the sort keeps them
    // in order of registration.
    std::stable_sort(groups.begin(), groups.end(), [](const auto& a, const auto& b) { return a.name < b.name; });
    if (!benchmark::HasGroups(wanted)) return 1;

    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ); // a whole run lasts long, also for who reads it through a pipe
    std::string_view heading;
    for (const auto& group : groups) {
        const auto asksForGroup = [&](std::string_view name) { return benchmark::AsksFor(name, group); };
        if (!wanted.empty() && std::none_of(wanted.begin(), wanted.end(), asksForGroup)) continue;
        if (group.name != heading) std::printf("%s\n", group.name.data());
        heading = group.name;
        group.run();
    }
}
