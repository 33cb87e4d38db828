/*
 * Collects what importers report into four bounded queues and a set of refusals already told, all
 * behind one mutex. The `Add` overloads move a report into its queue through `Append`; the getters
 * return a snapshot through `CopyOf`, so a caller reads its copy without holding the lock.
 */
#include "host/HostReports.h"

#include "zelcore/Strings.h"

namespace host {

namespace {

template <class Report>
void Append(std::mutex& mutex, std::deque<Report>& list, Report report) {
    const std::lock_guard lock(mutex);
    list.push_back(std::move(report));
    // A call adds one report, so dropping one is enough: the 10001st pushes out the first.
    if (list.size() > HostReports::kMost) list.pop_front();
}

template <class Report>
std::vector<Report> CopyOf(std::mutex& mutex, const std::deque<Report>& list) {
    const std::lock_guard lock(mutex);
    return {list.begin(), list.end()};
}

} // namespace

HostReports& HostReports::Instance() {
    // A plain static object would need the destructor, which is deleted.
    static HostReports& reports = *new HostReports;
    return reports;
}

void HostReports::Add(EventReport report) { Append(mMutex, mEvents, std::move(report)); }
void HostReports::Add(FrameErrorReport report) { Append(mMutex, mFrameErrors, std::move(report)); }
void HostReports::Add(UsageReport report) { Append(mMutex, mUsage, std::move(report)); }
void HostReports::Add(zelappsupport::analytics::SDMEvent event) { Append(mMutex, mAnalytics, std::move(event)); }

void HostReports::AddRefusal(uint32_t importerId, const std::string& reason) {
    constexpr uint32_t kFrameErrorEvent = 515;
    {
        // The lock must end with this block: `Add` takes the same mutex, which isn't recursive.
        const std::lock_guard lock(mMutex);
        // The set is sorted by id and doesn't know its oldest entry, so a full one is emptied
        // whole. Refusals told before can then be told once more.
        if (mRefusals.size() == kMost) mRefusals.clear();
        if (!mRefusals.emplace(importerId, reason).second) return;
    }
    Add(EventReport{kFrameErrorEvent, u"Frames cannot be decoded", zelcore::string::Std8ToUTF16String(reason)});
}

std::vector<EventReport> HostReports::GetEvents() const { return CopyOf(mMutex, mEvents); }
std::vector<FrameErrorReport> HostReports::GetFrameErrors() const { return CopyOf(mMutex, mFrameErrors); }
std::vector<UsageReport> HostReports::GetUsage() const { return CopyOf(mMutex, mUsage); }
std::vector<zelappsupport::analytics::SDMEvent> HostReports::GetAnalytics() const { return CopyOf(mMutex, mAnalytics); }

void HostReports::Clear() {
    const std::lock_guard lock(mMutex);
    mEvents.clear();
    mFrameErrors.clear();
    mUsage.clear();
    mAnalytics.clear();
    mRefusals.clear();
}

} // namespace host
