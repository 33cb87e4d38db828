#pragma once

#include "zelcore/Exceptions.h"

#include <memory>
#include <utility>

namespace zelcore::classref {

/** Owns an object together with others and offers one of its interfaces, or is empty.
 *
 *  `T` is a class with virtual operations and a `kInterfaceName`. */
template <class T>
class InterfaceRef {
public:
    InterfaceRef() = default;
    InterfaceRef(std::nullptr_t) {}
    InterfaceRef(std::shared_ptr<T> object) : mObject(std::move(object)) {}
    template <class U>
    requires std::is_convertible_v<U*, T*> InterfaceRef(std::shared_ptr<U> object) : mObject(std::move(object)) {}

    explicit operator bool() const { return mObject != nullptr; }
    T* Get() const { return mObject.get(); }
    /// Throws exNullPointer when empty.
    T* operator->() const {
        if (!mObject) config::DoThrowNullPtrException(T::kInterfaceName);
        return mObject.get();
    }
    T& operator*() const { return *operator->(); }

    /// Another interface of the same object; empty when it has none such.
    template <class U>
    InterfaceRef<U> Query() const {
        return std::dynamic_pointer_cast<U>(mObject);
    }

    bool operator==(const InterfaceRef&) const = default;

private:
    std::shared_ptr<T> mObject;
};

} // namespace zelcore::classref
