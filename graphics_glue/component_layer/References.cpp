/*
 * Holds references to containers, string atoms and shared buffers for as long as a C++ object
 * lives. Constructors either adopt a reference that the caller already has or add one, and
 * destructors give back one. Text, buffer address and size are fetched once at construction, so
 * reading them later needs no call.
 */
#include "component_layer/References.h"

#include "component_layer/KUBClientBase.h"
#include "tables/KUBContainerInterface.h"
#include "tables/KUBSharedBuffInterface.h"
#include "tables/KUBStringInterface.h"

#include <algorithm>
#include <string_view>

namespace KUB_T_MT {
namespace {

Handle Counted(Handle container) {
    // A count of zero after adding a reference marks the handle as no container.
    if (!CallAsFilled(KUBContainerInterface::AddRef, container)) ThrowInvalidContainer();
    return container;
}

Atom NewAtom(const char* text) {
    const Atom atom = CallAsFilled(KUBStringInterface::NewStringAtom, text);
    if (!atom) ThrowOutOfMemory();
    return atom;
}

std::string_view TextOf(const StringAtomRef& atom) { return atom ? atom.GetCString() : ""; }

} // namespace

ContainerRef::ContainerRef(Handle container) : mContainer(Counted(container)) {}

ContainerRef::ContainerRef(Handle container, bool adopt)
    : mContainer(adopt || !container ? container : Counted(container)) {}

ContainerRef::~ContainerRef() { CallIfFilled(KUBContainerInterface::Release, mContainer); }

Handle ContainerRef::HandOver() {
    // Gives up the reference without deleting the container, even if it was the last one, so the
    // receiver has to take a reference of its own. Clearing the member keeps the destructor from
    // releasing again.
    if (mContainer) CallAsFilled(KUBContainerInterface::DecrementWithoutDelete, mContainer);
    return std::exchange(mContainer, nullptr);
}

StringAtomRef::StringAtomRef(const char* text) : StringAtomRef(NewAtom(text), kAdopted) {}

StringAtomRef::StringAtomRef(Atom atom, bool adopt) : mAtom(atom) {
    if (!atom) return;
    if (!adopt) CallAsFilled(KUBStringInterface::AddRef, atom);
    mText = CallAsFilled(KUBStringInterface::GetCString, atom);
}

StringAtomRef::~StringAtomRef() {
    if (mAtom) CallIfFilled(KUBStringInterface::DeleteStringAtom, mAtom);
}

StringAtomRef ConcatStringAtoms(const StringAtomRef& first, const StringAtomRef& second) {
    const std::string_view head = TextOf(first), tail = TextOf(second);
    // Room for both texts and the final null: "ab" and "cde" need 3 + 3 = 6 bytes. A null atom
    // counts as empty text.
    const MemoryBlock block(Allocate(CheckedSize(head.size() + 1, tail.size(), 1)));
    char* const joined = static_cast<char*>(block.get());
    *std::copy(tail.begin(), tail.end(), std::copy(head.begin(), head.end(), joined)) = '\0';
    return StringAtomRef(joined);
}

SharedBufferRef::SharedBufferRef(Buffer buffer, bool adopt) {
    using I = KUBSharedBuffInterface;
    if (!buffer) return;
    // Set only once both calls have succeeded. If one of them or AddRef throws, the destructor
    // does not run, so no reference is released that was never added.
    mHeld = {buffer, Call(I::GetBuffer, buffer), Call(I::GetSize, buffer)};
    if (!adopt) Call(I::AddRef, buffer);
}

SharedBufferRef::~SharedBufferRef() {
    if (mHeld.buffer) CallIfFilled(KUBSharedBuffInterface::Release, mHeld.buffer);
}

Buffer NewSharedBuffer(Size size, Bytes data, ReleaseBytesProc release, Word a, Word b) try {
    const Buffer buffer = Call(KUBSharedBuffInterface::NewBuffer, size, data, release, a, b);
    if (!buffer) ThrowOutOfMemory();
    return buffer;
} catch (...) {
    // No buffer exists to release the bytes later, so it is done here, also when the result was
    // null. The caller is thus rid of `data` whether the call succeeds or throws.
    if (data && release) release(data);
    throw;
}

} // namespace KUB_T_MT
