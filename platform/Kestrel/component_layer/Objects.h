// The counted things behind the handles of Kestrel/Types.h. Any thread may add and drop references.
#pragma once

#include "Kestrel/Types.h"

#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

namespace kestrel {

/// What a body throws; its caller gets an error with the text.
using Failure = std::runtime_error;

struct AtomObject {
    const std::string text;
};

/// The one atom of a text. It adds no reference: atoms are never freed, and their references only counted.
Atom Intern(std::string_view text);
void CountAtomReferences(int change);
void CountMemoryBlocks(int change);

/// A new object's count: 0 where its receiver adds a reference, 1 where it adopts one.
enum class FirstReference { kCounted = 0, kAdopted = 1 };

/// Dies when a release brings its count to 0.
class Counted {
public:
    explicit Counted(FirstReference first);
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;
    virtual ~Counted();

    void AddRef();
    void Release();
    /// True when no reference is left.
    bool DecrementWithoutDelete();
    int32_t GetReferenceCount() const { return mReferences; }

private:
    std::atomic<int32_t> mReferences;
};

/// A reference of its own to what an object was made from.
template <class T>
class Kept {
public:
    explicit Kept(T& object) : mObject(&object) { object.AddRef(); }
    Kept(const Kept& other) : Kept(*other.mObject) {}
    Kept& operator=(const Kept&) = delete;
    ~Kept() { mObject->Release(); }

    T& operator*() const { return *mObject; }
    T* operator->() const { return mObject; }

private:
    T* const mObject;
};

struct ErrorObject : Counted {
    ErrorObject(std::string_view message, std::string_view component, U32 id)
        : Counted(FirstReference::kAdopted), message(Intern(message)), component(Intern(component)), id(id) {}

    const Atom message;
    const Atom component;
    const U32 id;
};

/// Each comes with a reference for the caller.
Error GetCoreError(U32 number);
Error ErrorOfCurrentException() noexcept;

struct BufferObject : Counted {
    /// Without `bytes` it has memory of its own, cleared. With them, `release` (if any) gets them in the end.
    BufferObject(Size size, Bytes bytes, ReleaseBytesProc release);
    ~BufferObject() override;

    const Size size;
    const std::unique_ptr<Byte[]> own;
    Byte* const data;
    const ReleaseBytesProc release;
};

/// The object methods of a container are those registered under its class signature.
struct Container : Counted {
    Container(std::string_view signature, FirstReference first) : Counted(first) {
        primary.interfaceSignature = primary.classSignature = Intern(signature)->text.c_str();
    }

    PrimaryInstance primary{};
};

/// The object behind a handle. Fails for a null handle and for one of another class.
template <class T>
T& As(Handle handle) {
    if (auto* object = dynamic_cast<T*>(handle)) return *object;
    throw Failure(std::string("not a ") + T::kSignature);
}

/// What an argument points to. Fails for null.
template <class T>
T& Required(T* pointer) {
    if (!pointer) throw Failure("null argument");
    return *pointer;
}

} // namespace kestrel
