// Counted references to the component layer's own objects. Dropping one is safe before the start and after the end.
#pragma once

#include "Kestrel/Types.h"

#include <utility>

namespace KUB_T_MT {

using namespace kestrel;

/// The argument of a constructor that takes over a reference which was handed out, instead of adding one.
inline constexpr bool kAdopted = true;
inline constexpr bool kCounted = false;

class ContainerRef {
public:
    ContainerRef() = default;
    /// Adds a reference, also to null. A refusal raises "invalid container".
    explicit ContainerRef(Handle container);
    /// Adds none when adopting, and none to null.
    ContainerRef(Handle container, bool adopt);
    ContainerRef(const ContainerRef& other) : ContainerRef(other.mContainer, kCounted) {}
    ContainerRef(ContainerRef&& other) noexcept : mContainer(std::exchange(other.mContainer, nullptr)) {}
    ContainerRef& operator=(ContainerRef other) noexcept {
        std::swap(mContainer, other.mContainer);
        return *this;
    }
    ~ContainerRef();

    Handle GetHandle() const { return mContainer; }
    explicit operator bool() const { return mContainer; }
    /// Gives up the reference without deleting the object, for a component that adds its own. Empty afterwards.
    Handle HandOver();

private:
    Handle mContainer = nullptr;
};

class StringAtomRef {
public:
    StringAtomRef() = default;
    /// Throws std::bad_alloc.
    explicit StringAtomRef(const char* text);
    StringAtomRef(Atom atom, bool adopt);
    StringAtomRef(const StringAtomRef& other) : StringAtomRef(other.mAtom, kCounted) {}
    StringAtomRef(StringAtomRef&& other) noexcept { Swap(other); }
    StringAtomRef& operator=(StringAtomRef other) noexcept {
        Swap(other);
        return *this;
    }
    ~StringAtomRef();

    Atom GetHandle() const { return mAtom; }
    /// Null when empty. Equal texts have one address.
    const char* GetCString() const { return mText; }
    explicit operator bool() const { return mAtom; }
    /// Becomes empty without a call into the component set, which may be gone.
    void Abandon() {
        mAtom = nullptr;
        mText = nullptr;
    }

private:
    void Swap(StringAtomRef& other) noexcept {
        std::swap(mAtom, other.mAtom);
        std::swap(mText, other.mText);
    }

    Atom mAtom = nullptr;
    const char* mText = nullptr;
};

/// The atom of both texts, one after the other. An empty reference counts as "".
StringAtomRef ConcatStringAtoms(const StringAtomRef& first, const StringAtomRef& second);

class SharedBufferRef {
public:
    SharedBufferRef() = default;
    SharedBufferRef(Buffer buffer, bool adopt);
    SharedBufferRef(const SharedBufferRef& other) : SharedBufferRef(other.mHeld.buffer, kCounted) {}
    SharedBufferRef(SharedBufferRef&& other) noexcept : mHeld(std::exchange(other.mHeld, {})) {}
    SharedBufferRef& operator=(SharedBufferRef other) noexcept {
        std::swap(mHeld, other.mHeld);
        return *this;
    }
    ~SharedBufferRef();

    Buffer GetHandle() const { return mHeld.buffer; }
    Bytes GetData() const { return mHeld.data; }
    Size GetSize() const { return mHeld.size; }
    explicit operator bool() const { return mHeld.buffer; }

private:
    struct Held {
        Buffer buffer;
        Bytes data;
        Size size;
    };
    Held mHeld{};
};

/// A buffer over `data`, or without that one with memory of its own; the caller adopts it. When it throws, `release`
/// has had the data.
Buffer NewSharedBuffer(Size size, Bytes data = nullptr, ReleaseBytesProc release = nullptr, Word a = 0, Word b = 0);

} // namespace KUB_T_MT
