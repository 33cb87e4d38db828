#pragma once

#include "zelappsupport/Analytics.h"

#include <cstdint>
#include <deque>
#include <mutex>
#include <set>
#include <string>
#include <variant>
#include <vector>

namespace host {

/// A message that an application would show to its user.
struct EventReport {
    uint32_t type;
    std::u16string title, description;
};

/// A frame that could not be read or decoded.
struct FrameErrorReport {
    uint64_t importerId;
    int64_t ticks;
    uint32_t width, height, pixelFormat; ///< as they were asked for
    std::vector<uint8_t> key;            ///< the importer's settings for the frame
};

/// Something that an importer found in a file: a number, a text or a key word.
struct UsageReport {
    std::u16string path;
    std::variant<uint32_t, std::u16string, std::string> value;
};

/** Everything that the importer reported to its host, for the host program and for tests. Nothing leaves the machine.
 *
 *  Any thread may report and read. Of each kind the latest `kMost` are kept. */
class HostReports {
public:
    static constexpr size_t kMost = 10000;
    static HostReports& Instance();

    void Add(EventReport report);
    void Add(FrameErrorReport report);
    void Add(UsageReport report);
    void Add(zelappsupport::analytics::SDMEvent event);
    /// Tells the user why pictures of a clip don't come: an event, but only the first time for this clip and reason.
    void AddRefusal(uint32_t importerId, const std::string& reason);

    std::vector<EventReport> GetEvents() const;
    std::vector<FrameErrorReport> GetFrameErrors() const;
    std::vector<UsageReport> GetUsage() const;
    std::vector<zelappsupport::analytics::SDMEvent> GetAnalytics() const;
    void Clear();

private:
    HostReports() = default;
    ~HostReports() = delete; // reports come from threads that run until the process ends

    mutable std::mutex mMutex;
    std::deque<EventReport> mEvents;
    std::deque<FrameErrorReport> mFrameErrors;
    std::deque<UsageReport> mUsage;
    std::deque<zelappsupport::analytics::SDMEvent> mAnalytics;
    std::set<std::pair<uint32_t, std::string>> mRefusals;
};

} // namespace host
