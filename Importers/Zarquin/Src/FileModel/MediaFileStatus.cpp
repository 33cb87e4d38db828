#include "FileModel/MediaFileStatus.h"

#include "FileModel/GrowingFileMonitor.h"
#include "zelcore/Debug.h"

namespace {
constexpr const char* kCategory = "Zarquin.GrowingFileMonitor";
const char* ToText(bool value) { return value ? "true" : "false"; }
} // namespace

void MediaFileStatus::SetMonitoredPath(const std::u16string& path) {
    ZEL_TRACE(kCategory, 6, "Footer detected: " << ToText(mFooterDetected));
    const auto monitor = mMonitor.Get();
    if (monitor && monitor->GetFilePath() == path) return;
    mMonitor.Set(std::make_shared<GrowingFileMonitor>(path, [status = weak_from_this()] {
        if (const auto self = status.lock()) self->SignalCompletion();
    }));
}

void MediaFileStatus::SignalCompletion() { mCompletionSignalled = true; }

bool MediaFileStatus::CheckCompletion(const std::function<bool()>& hasFooter) {
    if (!mCompletionSignalled.exchange(false)) return false;
    mFooterDetected = hasFooter();
    ZEL_TRACE(kCategory, 6, "Growing file monitor signaled completion. Footer detected: " << ToText(mFooterDetected));
    return true;
}
