#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace Tinctora {

/** An object that lives as long as references to it are held. Any thread may add and release them.
 *
 *  A new object, also a copy, has one reference: its creator's. */
class CGxSharedObject {
public:
    CGxSharedObject() = default;
    CGxSharedObject(const CGxSharedObject&) {}
    CGxSharedObject& operator=(const CGxSharedObject&) { return *this; }
    virtual ~CGxSharedObject() = default;

    void AddRef() const { mReferences.fetch_add(1, std::memory_order_relaxed); }

    /// The release of the last reference deletes the object.
    void Release() const;

    /// 1 tells a holder that nobody else sees the object, so that it may change it in place.
    uint32_t nGetRefCount() const { return mReferences.load(std::memory_order_acquire); }

private:
    mutable std::atomic<uint32_t> mReferences = 1;
};

/// Holds one reference to a `CGxSharedObject`, or nothing, and releases it in the end.
template <class T>
class CGxRef {
public:
    CGxRef() = default;
    CGxRef(std::nullptr_t) {}
    CGxRef(const CGxRef& other) : CGxRef(Share(other.mObject)) {}
    CGxRef(CGxRef&& other) noexcept : mObject(other.poDetach()) {}
    ~CGxRef() {
        if (mObject) mObject->Release();
    }

    CGxRef& operator=(CGxRef other) noexcept {
        std::swap(mObject, other.mObject);
        return *this;
    }

    /// Takes over a reference that the caller holds, such as that of a new object. `object` may be null.
    static CGxRef Adopt(T* object) {
        CGxRef holder;
        holder.mObject = object;
        return holder;
    }

    /// Adds a reference. `object` may be null.
    static CGxRef Share(T* object) {
        if (object) object->AddRef();
        return Adopt(object);
    }

    /// Hands the reference to the caller.
    T* poDetach() { return std::exchange(mObject, nullptr); }

    T* poGet() const { return mObject; }
    T* operator->() const { return mObject; }
    T& operator*() const { return *mObject; }
    explicit operator bool() const { return mObject != nullptr; }
    bool operator==(const CGxRef&) const = default;

private:
    T* mObject = nullptr;
};

} // namespace Tinctora
