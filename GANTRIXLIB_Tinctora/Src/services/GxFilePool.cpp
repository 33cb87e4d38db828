#include "services/GxFilePool.h"

#include <utility>

CGxFile* CGxFilePool::poAcquire() {
    const std::lock_guard lock(mMutex);
    for (SSlot& slot : mSlots)
        if (!std::exchange(slot.inUse, true)) return slot.file.get();

    auto file = std::make_unique<CGxFile>();
    if (!file->bOpen(mPath, CGxFile::kRead, CGxFile::kOpenExisting, mUnbuffered)) return nullptr;
    mSlots.push_back({std::move(file), true});
    return mSlots.back().file.get();
}

void CGxFilePool::Release(CGxFile* poFile) {
    const std::lock_guard lock(mMutex);
    for (SSlot& slot : mSlots)
        if (slot.file.get() == poFile) slot.inUse = false;
}
