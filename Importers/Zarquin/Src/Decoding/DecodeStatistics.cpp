/*
 * Keeps running means of decode times, apart for software and hardware, in one global record.
 * Recording, writing and resetting each hold its mutex, so a report never mixes values from before
 * and after an update.
 */
#include "Decoding/DecodeStatistics.h"

#include "zelcore/Strings.h"

#include <cstdint>
#include <mutex>
#include <ostream>
#include <string>

namespace Zarquin {
namespace {

/// All in milliseconds.
struct DecodeTimes {
    uint64_t count = 0;
    double lifetimeMean = 0;
    double recentMean = 0;

    void Add(double time) {
        constexpr double kNewestWeight = 0.01;
        // Must run before the count goes up in the next statement, because the first time is taken
        // whole. Times of 20 and then 40 give a recent mean of 20.2 and a lifetime mean of 30.
        recentMean += (time - recentMean) * (count == 0 ? 1 : kNewestWeight);
        lifetimeMean += (time - lifetimeMean) / static_cast<double>(++count);
    }
};

struct Statistics {
    std::mutex mutex;
    DecodeTimes software, hardware;
} gStatistics;

std::wstring ToText(double milliseconds) {
    const auto text = zelcore::string::NumberToString(milliseconds, 1, 3);
    return {text.begin(), text.end()};
}

} // namespace

void RecordDecodeTime(DecodedBy decoder, double milliseconds) {
    const std::lock_guard lock(gStatistics.mutex);
    (decoder == DecodedBy::hardware ? gStatistics.hardware : gStatistics.software).Add(milliseconds);
}

void WriteDecodeStatistics(std::wostream& out) {
    const std::lock_guard lock(gStatistics.mutex);
    // Bound by reference, since a mutex cannot be copied.
    const auto& [mutex, software, hardware] = gStatistics;
    out << L"SW Frames Decompressed: " << software.count //
        << L"\nSW Decompress (msec/frame) mean - recent: " << ToText(software.recentMean) << L" lifetime: "
        << ToText(software.lifetimeMean) //
        << L"\nHardware Decompressed: " << hardware.count << L"\nHW Decompress (msec/frame) mean - recent: "
        << ToText(hardware.recentMean) << L" lifetime: " << ToText(hardware.lifetimeMean);
}

void ResetDecodeStatistics() {
    const std::lock_guard lock(gStatistics.mutex);
    // The members are assigned one by one because the mutex, held here, cannot be assigned.
    gStatistics.software = gStatistics.hardware = {};
}

} // namespace Zarquin
