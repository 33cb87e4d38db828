/*
 * Runs the system queries, timers, statistics and the profiler against inputs with known answers.
 * Adapters and displays are read from folders that Describe lays out, names and memory are
 * compared with Python, and reports and records are read back from a temporary folder. The thread
 * tests rely on std::jthread joining in its destructor: clearing the vector, or ending the
 * statement that made a thread, waits for the work.
 */
#include "services/GxHeap.h"
#include "services/GxMacAddresses.h"
#include "services/GxProfilingManager.h"
#include "services/GxStorageXMLFile.h"
#include "services/GxSystemInfo.h"
#include "services/GxTimeStatistics.h"
#include "services/GxTimer.h"
#include "support/Python.h"
#include "support/TemporaryFolder.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>
#include <set>
#include <thread>

namespace DiagnosticsTest {
namespace fs = std::filesystem;
using test_support::TemporaryFolder;

namespace {

std::string ReadFile(const std::string& path) {
    std::string bytes(fs::file_size(path), 0);
    std::ifstream(path).read(bytes.data(), bytes.size());
    return bytes;
}

/// Lays out one device as the system does: a file for each field.
void Describe(const fs::path& device, std::initializer_list<std::pair<const char*, const char*>> fields) {
    fs::create_directories(device);
    // A second call on a device replaces the named fields and keeps the others, which lets the
    // display test mark card10 later on.
    for (const auto& [name, value] : fields) std::ofstream(device / name) << value << "\n";
}

TEST(SystemInfo, AdaptersComeByInterfaceIndexWithoutTheLoopback) {
    const TemporaryFolder net;
    EXPECT_EQ(CGxMacAddresses(net.Path().c_str()).psGetAddress(0), nullptr);
    Describe(net / "lo", {{"ifindex", "1"}, {"type", "772"}, {"address", "00:00:00:00:00:00"}});
    Describe(net / "wlan0", {{"ifindex", "2"}, {"type", "1"}, {"address", "00:1a:2b:3c:4d:5e"}});
    Describe(net / "ib0", {{"ifindex", "10"}, {"type", "32"}, {"address", "80:00:02:08:fe:80:00:00"}});
    Describe(net / "tun0", {{"ifindex", "11"}, {"type", "65534"}, {"address", ""}});
    Describe(net.Path(), {{"bonding_masters", ""}});

    const CGxMacAddresses adapters(net.Path().c_str());
    // Besides the loopback, bonding_masters is left out, a plain file among the devices. The order
    // is by number, so index 2 comes before 10, which text order would turn round.
    ASSERT_EQ(adapters.nGetCount(), 3u);
    EXPECT_EQ(*adapters.psGetAddress(0), "00:1A:2B:3C:4D:5E");
    // An empty address reads as zeros, and the longer one of ib0 is cut to six bytes.
    EXPECT_EQ(*adapters.psGetAddress(2), "00:00:00:00:00:00");
    // Index 3, equal to the count, gives null, but 4 gives the shared empty string, so a null
    // check does not catch an index further out.
    EXPECT_EQ(adapters.psGetDescription(3), nullptr);
    EXPECT_EQ(adapters.psGetDescription(4), &CGxString::sEmpty());

    CGxString text;
    CGxStorageXMLFile storage(&text, "values", false);
    adapters.WriteToStorage(storage);
    EXPECT_EQ(storage.nGetCount(), 6u);
    EXPECT_EQ(storage.sGetString("NetAdapter1.MAC", ""), "80:00:02:08:FE:80");
    EXPECT_EQ(storage.sGetString("NetAdapter1.Description", ""), "ib0");
}

TEST(SystemInfo, ThePrimaryDisplayIsFoundWithItsDriver) {
    const TemporaryFolder system;
    const fs::path drm = system / "drm";
    EXPECT_EQ(sGxFindDisplayDevice(drm.c_str()), "Display not detectable");
    Describe(system / "plain", {});
    Describe(system / "fancy/module", {{"version", "5.1"}});
    // The connector carries boot_vga 1 and must still be passed over. While no card is marked,
    // card2 is the answer.
    Describe(drm / "card0-DP-1/device", {{"modalias", "a connector"}, {"boot_vga", "1"}});
    Describe(drm / "card2/device", {{"modalias", "pci:v1d2"}, {"boot_vga", "0"}});
    Describe(drm / "card10/device", {{"modalias", "pci:v3d4"}});
    fs::create_symlink(system / "plain", drm / "card2/device/driver");
    fs::create_symlink(system / "fancy", drm / "card10/device/driver");
    EXPECT_EQ(sGxFindDisplayDevice(drm.c_str()), "pci:v1d2");
    Describe(drm / "card10/device", {{"boot_vga", "1"}});
    EXPECT_EQ(sGxFindDisplayDevice(drm.c_str()), "pci:v3d4");

    // The id is compared without regard to case and may go on behind the card's modalias, but must
    // not be shorter: pci:v1 does not find pci:v1d2.
    EXPECT_EQ(sGxFindDisplayDriver(drm.c_str(), "PCI:V3D4&more"), "fancy, Version: 5.1");
    EXPECT_EQ(sGxFindDisplayDriver(drm.c_str(), "pci:v1d2"), "plain");
    EXPECT_EQ(sGxFindDisplayDriver(drm.c_str(), "pci:v1"), "Driver not detectable");
}

TEST(SystemInfo, NamesAndMemoryAreThosePythonFinds) {
    const auto expected = test_support::PythonLines(R"(
import os, pwd, socket
print(socket.gethostname().split('.')[0])
print(next((user.pw_name for user in pwd.getpwall() if user.pw_uid == os.geteuid()), '(Unknown)'))
print(os.sysconf('SC_PHYS_PAGES') * os.sysconf('SC_PAGE_SIZE') >> 20)
)");
    EXPECT_EQ(sGxGetComputerName().View(), expected.at(0));
    EXPECT_EQ(sGxGetUserName().View(), expected.at(1));
    EXPECT_EQ(std::to_string(nGxGetMemoryMB(false)), expected.at(2));
    EXPECT_GT(nGxGetMemoryMB(true), Tinctora::CGxHeap::nGetWorkingSetSize() >> 20);
    EXPECT_LT(nGxGetMemoryMB(true), 2 * nGxGetMemoryMB(false));
    EXPECT_FALSE(sGxGetDomainName().bIsEmpty() || sGxGetDomainName() == "(none)");
}

TEST(SystemInfo, TheWorkingSetGrowsByMemoryThatIsTouched) {
    constexpr int64_t kSize = 32 << 20;
    const auto before = int64_t(Tinctora::CGxHeap::nGetWorkingSetSize());
    // Maps 256 MiB but touches 32, so a count of address space instead of resident pages would
    // miss the 16 to 48 MiB allowed for the growth.
    void* memory = mmap(nullptr, 8 * kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    std::memset(memory, 1, kSize);
    EXPECT_NEAR(int64_t(Tinctora::CGxHeap::nGetWorkingSetSize()) - before, kSize, kSize / 2);
    munmap(memory, 8 * kSize);
}

TEST(Timer, CountsNanosecondsAndACorrectedOneNeverGoesBackUntilReset) {
    constexpr int64_t kHour = 3'600'000'000'000;
    const int64_t start = poGxGetGlobalTimer()->nGetTime();
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    const int64_t elapsed = poGxGetGlobalTimer()->nGetTime() - start;
    EXPECT_TRUE(elapsed >= 2'000'000 && elapsed < kHour && elapsed % 1000 == 0) << elapsed;

    CGxCorrectableTimer timer;
    timer.SetTime(start + 10 * kHour);
    EXPECT_TRUE(timer.bIsAhead());
    const int64_t last = timer.nGetTime();
    EXPECT_EQ((last - start) / kHour, 10);

    // The timer would jump back five hours here. Readings go on from the last one in steps of 1
    // until Reset lets the new offset through. bIsAhead is false although the offset is positive,
    // so it does not tell whether the timer leads the global one.
    timer.SetOffset(5 * kHour);
    EXPECT_FALSE(timer.bIsAhead());
    EXPECT_EQ(timer.nGetTime(), last + 1);
    EXPECT_EQ(timer.nGetTime(), last + 2);
    timer.Reset();
    EXPECT_EQ((timer.nGetTime() - start) / kHour, 5);
}

TEST(TimerThreads, NoTwoReadingsAreEqual) {
    std::vector<int64_t> readings(4000);
    std::vector<std::jthread> threads;
    for (size_t first = 0; first < 4; ++first)
        threads.emplace_back([&readings, first] {
            for (size_t i = first; i < readings.size(); i += 4) readings[i] = poGxGetCorrectableTimer()->nGetTime();
        });
    threads.clear();
    EXPECT_EQ(std::set(readings.begin(), readings.end()).size(), readings.size());
}

/// The report without the lines of the date and the time.
std::string GetReport(const CGxTimeStatistics& statistics) {
    const TemporaryFolder folder;
    EXPECT_TRUE(statistics.bWriteReport((folder / "report.txt").c_str()));
    std::string report = ReadFile(folder / "report.txt");
    EXPECT_EQ(std::count(report.begin(), report.end(), '\r'), std::count(report.begin(), report.end(), '\n'));
    std::erase(report, '\r');
    // Erases from the first line feed up to the third, which takes out two lines and leaves one
    // line break behind the title.
    const size_t date = report.find('\n');
    return report.erase(date, report.find('\n', report.find('\n', date + 1) + 1) - date);
}

TEST(TimeStatistics, ReportsTheLastSamplesBySlot) {
    CGxTimeStatistics statistics("Debayer", 3);
    EXPECT_EQ(GetReport(statistics), "Debayer\n\nAll values in milliseconds\nMin:     0\nAve:     0\nMax:     0\n"
                                     "Samples: 0\n\n<---BEGIN SAMPLES--->\n<---END SAMPLES--->\n");
    // The uint64_t overload takes nanoseconds, the double one seconds. Three slots get four
    // samples, so the last, 11.25 ms, replaces the 0.05 ms in slot 0; the average is (11.25 + 0.25
    // + 125) / 3 = 45.5.
    statistics.AddSample(uint64_t(50'000));
    EXPECT_EQ(statistics.nGetMin(), 50'000u);
    EXPECT_EQ(statistics.fGetSampleMs(1), 0.0);
    statistics.AddSample(uint64_t(250'000));
    statistics.AddSample(0.125);
    statistics.AddSample(uint64_t(11'250'000));
    EXPECT_EQ(GetReport(statistics),
              "Debayer\n\nAll values in milliseconds\nMin:     0.25\nAve:     45.5\nMax:     125\n"
              "Samples: 3\n\n<---BEGIN SAMPLES--->\n11.25ms\n0.25ms\n125ms\n<---END SAMPLES--->\n");
    EXPECT_EQ(statistics.fGetMaxSeconds(), 0.125);
    EXPECT_FALSE(statistics.bWriteReport("/no/such/folder/report.txt"));
}

// A capacity of 0 still keeps the last sample. Seconds out of range are held at the ends and NAN
// counts as 0, because converting such a double to an integer is undefined in C++.
TEST(TimeStatistics, TakesSecondsThatNoIntegerHolds) {
    CGxTimeStatistics last("", 0);
    for (const auto& [seconds, stored] : {std::pair{1e30, UINT64_MAX}, {-1, 0}, {NAN, 0}}) {
        last.AddSample(seconds);
        EXPECT_EQ(last.nGetAverage(), stored);
    }
}

TEST(ProfilerThreads, NamesThreadsAndNumbersLocations) {
    const TemporaryFolder folder;
    {
        CGxProfilingManager profiler((folder / "run").c_str());
        EXPECT_TRUE(CGxProfilingManager::bExists());
        EXPECT_STREQ(profiler.psGetThreadName(), "");

        std::string seen;
        // The thread is a temporary, joined at the end of its statement, so the threads run one
        // after the other and share seen without a lock. Names are counted by exact spelling,
        // hence decoder (1).
        for (const char* name : {"Decoder", "Decoder", "decoder", "Decoder"})
            std::jthread([&] {
                profiler.RegisterThread(name);
                seen += std::to_string(profiler.nGetThreadIndex()) + ": " + profiler.psGetThreadName() + " ";
            });
        EXPECT_EQ(seen, "0: Decoder (1) 1: Decoder (2) 2: decoder (1) 3: Decoder (3) ");
        // The main thread has not registered and gets the name of the first thread that did.
        EXPECT_STREQ(profiler.psGetThreadName(), "Decoder (1)");
        profiler.RegisterThread("Main");
        profiler.RegisterThread("Main");
        EXPECT_STREQ(profiler.psGetThreadName(), "Main (2)");

        const CGxCodeLocation* first = profiler.poRegisterCodeLocation(1, 2, 3);
        EXPECT_EQ(profiler.poRegisterCodeLocation(4, 5, 6)->nId, first->nId + 1);
        EXPECT_EQ((std::array<uint64_t, 3>{first->nFirst, first->nSecond, first->nThird}),
                  (std::array<uint64_t, 3>{1, 2, 3}));
    }
    EXPECT_TRUE(fs::is_empty(folder.Path()));
}

TEST(ProfilerThreads, WritesEveryRecordWholeAndInOrderAndHoldsBackAtMostTenMebibytes) {
    // Two threads of 6 MiB make 12. With at most 10 held back, about 2 must be on disk before the
    // profiler ends, and the check below asks for more than 1.
    constexpr size_t kThreads = 2, kBytesEach = 6 << 20;
    const TemporaryFolder folder;
    const std::string path = folder / "run.intervals";
    std::string added[kThreads];
    {
        CGxProfilingManager profiler((folder / "run").c_str());
        std::vector<std::jthread> threads;
        for (uint8_t thread = 0; thread < kThreads; ++thread)
            threads.emplace_back([&, thread] {
                CGxIntervalRecord record{};
                for (uint8_t items = 0; added[thread].size() < kBytesEach; ++items) {
                    // The second byte becomes the number of items, from which the length follows
                    // as 28 + 12 * items: 28 bytes for 0, 3088 for 255, after which items wraps to
                    // 0.
                    std::memset(record.abRecord, items, sizeof record.abRecord);
                    record.abRecord[0] = thread;
                    profiler.AddRecord(record, false);
                    added[thread].append(reinterpret_cast<char*>(record.abRecord), 28 + 12 * items);
                }
            });
        threads.clear();
        EXPECT_GT(fs::file_size(path), 1u << 20);
    }

    const std::string file = ReadFile(path);
    std::string written[kThreads];
    for (size_t at = 0, size; at < file.size(); at += size) {
        // Walks the file by the length of each record and sorts the pieces by thread, so threads
        // may interleave but not split a record or change their own order. The remainder keeps a
        // wrong first byte inside the array.
        size = 28 + 12 * uint8_t(file[at + 1]);
        written[uint8_t(file[at]) % kThreads].append(file, at, size);
    }
    EXPECT_TRUE(std::equal(added, added + kThreads, written));
}

} // namespace
} // namespace DiagnosticsTest
