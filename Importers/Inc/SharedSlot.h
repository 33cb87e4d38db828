#pragma once

#include <memory>
#include <mutex>
#include <utility>

/** A shared pointer that one thread may replace while others copy it. Whoever took a copy keeps the old object.
 *
 *  With a const type it publishes a record: nobody ever sees it half written. */
template <class T>
class SharedSlot {
public:
    SharedSlot() = default;
    explicit SharedSlot(std::shared_ptr<T> object) : mObject(std::move(object)) {}

    std::shared_ptr<T> Get() const {
        std::scoped_lock lock(mMutex);
        return mObject;
    }
    /// The object stays alive until the end of the expression: `slot->mWidth`. The slot must not be empty.
    std::shared_ptr<T> operator->() const { return Get(); }
    explicit operator bool() const { return Get() != nullptr; }

    void Set(std::shared_ptr<T> object) {
        std::scoped_lock lock(mMutex);
        mObject.swap(object); // the old object dies behind the lock
    }
    void Reset() { Set(nullptr); }

private:
    mutable std::mutex mMutex;
    std::shared_ptr<T> mObject;
};
