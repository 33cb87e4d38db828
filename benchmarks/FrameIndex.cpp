/*
 * Measures the index table of a two-hour clip: how long it takes to build, how much is read for
 * that, and what one look-up costs. Run builds it from the file, then with the speculative flag,
 * and then with a cache folder set. The cache comes last because the first two rows are to show
 * the table without it. The look-ups then share one refreshed table.
 */
#include "Benchmark.h"
#include "HSX/File.h"
#include "HostSuiteCache.h"
#include "Index/IndexTable.h"
#include "mxf/testing/MxfTestWriter.h"
#include "support/TemporaryFolder.h"
#include "zelcore/DebugDatabase.h"

#include <cstdio>
#include <fstream>

namespace {

using Zarquin::IndexTable;

// 432,000 frames. At 600 to a partition they fill 720 partitions.
constexpr int64_t kFrameRate = 60, kFrames = 2 * 3600 * kFrameRate;
constexpr uint32_t kSecondsPerPartition = 10;

/// Two hours of long GOPs. The pictures are tiny, because only the index counts.
void WriteClip(const std::string& path) {
    constexpr int64_t kGOP = 16; // I, then five times PBB
    std::vector<mxf_testing::AccessUnit> pictures;
    for (int64_t i = 0; i < kFrames; ++i) {
        const int64_t place = i % kGOP;
        // Places 1, 4, 7, 10 and 13 are P. The delays turn stored order into display order: P at 1
        // moves to 3, and the B at 2 and 3 move to 1 and 2. Nothing leaves its group, as the last
        // P goes from 13 to 15.
        const char type = place == 0 ? 'I' : place % 3 == 1 ? 'P' : 'B';
        pictures.emplace_back(mxf_testing::Bytes(8), type).delay = type == 'I' ? 0 : type == 'P' ? 2 : -1;
    }
    mxf_testing::ClipOptions options;
    options.editRate = {kFrameRate, 1};
    options.editUnitsPerPartition = kSecondsPerPartition * kFrameRate;
    mxf_testing::WriteOP1a(path, pictures, {}, options);
}

/// By the whole process, also from the system's cache.
double GetMegabytesRead() {
    std::ifstream counters("/proc/self/io");
    std::string name;
    double bytes = 0;
    // The first line of this file is `rchar:` and a number, so `name` only takes the label.
    counters >> name >> bytes;
    return bytes / 1e6;
}

void ShowRefresh(const char* what, const std::string& path, bool speculative) {
    const auto refresh = [&] {
        IndexTable table(HSX::FromSystemPath(path), nullptr, 1, 0, false, speculative);
        table.Refresh();
        if (table.GetDuration() != kFrames) std::abort();
    };
    // The first refresh goes uncounted, so that the bytes are those of a repeated one, with what
    // earlier ones left in caches.
    refresh();
    const double before = GetMegabytesRead();
    refresh();
    const double read = GetMegabytesRead() - before;
    std::printf("  %-32s %9.2f ms   %9.2f MB read\n", what, benchmark::Measure(refresh), read);
}

void ShowLookUp(const char* what, const std::function<void(int64_t)>& lookUp) {
    const double milliseconds = benchmark::Measure([&] {
        // 7919 is prime and does not divide kFrames, so this visits each frame once, in jumps: 0,
        // 7919, 15838 and so on.
        for (int64_t i = 0; i < kFrames; ++i) lookUp(i * 7919 % kFrames);
    });
    // A run of 432 ms would give 432e6 / 432,000 = 1000 ns for each look-up.
    std::printf("  %-32s %9.0f ns\n", what, milliseconds * 1e6 / kFrames);
}

void Run() {
    const test_support::TemporaryFolder folder;
    const std::string path = folder / "clip.mxf";
    WriteClip(path);
    ShowRefresh("two hours from the file", path, false);
    ShowRefresh("the same, read when needed", path, true);
    auto& settings = zelcore::debug::DebugDatabase::Instance();
    settings.SetEntry("host.AcceleratorFolder", folder / "cache");
    Zarquin::RegisterSuiteProvider(host::GetBasicSuite());
    ShowRefresh("from the cache file", path, false);

    IndexTable table(HSX::FromSystemPath(path), nullptr, 1, 0, false, false);
    table.Refresh();
    ShowLookUp("stored position", [&](int64_t i) { table.GetStoredPosition(i); });
    ShowLookUp("display position", [&](int64_t i) { table.GetDisplayPosition(i); });
    ShowLookUp("key frame", [&](int64_t i) { table.GetKeyFrameForPosition(i, false, false); });
    settings.RemoveEntry("host.AcceleratorFolder");
}

const benchmark::Group kGroup("frame-index", Run);

} // namespace
