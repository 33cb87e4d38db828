#pragma once

#include "tables/FNBaseInterface.h"

namespace KUB_T_MT {

/// Adds a reference through the font engine. False for null, and when none could be taken.
bool RetainFNObject(Handle handle);

/// A reference that is counted by the font engine. One that cannot be taken leaves it null.
class FNReference {
public:
    FNReference() = default;
    /// `kAdopted`, or `kCounted` to retain a handle that was lent.
    FNReference(Handle handle, bool adopt) : mHandle(adopt || RetainFNObject(handle) ? handle : nullptr) {}
    FNReference(const FNReference& other) : FNReference(other.mHandle, kCounted) {}
    FNReference(FNReference&& other) noexcept : mHandle(std::exchange(other.mHandle, nullptr)) {}
    FNReference& operator=(FNReference other) noexcept {
        std::swap(mHandle, other.mHandle);
        return *this;
    }
    ~FNReference();

    Handle GetHandle() const { return mHandle; }
    explicit operator bool() const { return mHandle; }

private:
    Handle mHandle = nullptr;
};

/// An object of the font engine. Making one from a handle makes its interface's table current.
template <class Interface>
class TFNWrapper : public FNReference {
public:
    TFNWrapper() = default;
    TFNWrapper(Handle handle, bool adopt) : FNReference(handle, adopt) {
        // A reference is dropped through the table as it is, so an adopted one needs it filled too.
        StaticTable<FNBaseInterface>::Acquire();
        StaticTable<Interface>::Get();
    }
};

/// Options of a call, which the font engine takes field by field.
struct FNOptionBlock {
    U64 first = 0;
    I32 second = 0;
    U64 third = 0;
};

} // namespace KUB_T_MT
