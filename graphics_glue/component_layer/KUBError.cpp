/*
 * Translates between error objects of the component set and C++ exceptions, in both directions.
 * CKUBError holds one reference to an error object; the Throw functions raise errors, and the
 * ErrorFrom functions turn a caught exception back into a handle that a callback can return. Lack
 * of memory crosses the border as std::bad_alloc on one side and a core error on the other.
 */
#include "component_layer/KUBError.h"

#include "tables/KUBErrorInterface.h"

#include <new>
#include <string_view>

namespace KUB_T_MT {
namespace {

using I = KUBErrorInterface;

// Shared by a missing interface and a missing proc, so IsMissingProc is true for both.
constexpr U32 kMissingProcId = 0;

// Here an error is the result that is wanted, so these are not raised.
Error NewError(const char* message, const char* component, U32 id, Word a, Word b) {
    return Invoke(StaticTable<I>::AsFilled(), I::NewError, message, component, id, a, b);
}

Error GetCoreError(U32 number) { return Invoke(StaticTable<I>::AsFilled(), I::GetCoreError, number); }

} // namespace

CKUBError::CKUBError(const char* message, const char* component, U32 id, Word a, Word b)
    : mError(NewError(message, component, id, a, b)) {}

CKUBError::CKUBError(U32 coreError) : mError(GetCoreError(coreError)) {}

CKUBError::CKUBError(const std::exception& exception) noexcept : mError(ErrorFromException(exception)) {}

CKUBError::~CKUBError() { CallIfFilled(I::Release, mError); }

Error CKUBError::NewReference() const noexcept { return mError ? CallIfFilled(I::AddRef, mError) : nullptr; }

const char* CKUBError::what() const noexcept {
    if (!mError) return "Invalid CKUBError";
    // The message atom is only borrowed, so the temporary adds a reference and drops it at the end
    // of the statement. The returned text does not depend on that reference.
    return StringAtomRef(CallAsFilled(I::GetErrorMessage, mError), kCounted).GetCString();
}

StringAtomRef CKUBError::GetComponent() const {
    return mError ? StringAtomRef(CallAsFilled(I::GetComponent, mError), kCounted) : StringAtomRef("");
}

bool IsKUBError(const CKUBError& error, const char* component, U32 id) {
    const StringAtomRef own = error.GetComponent();
    // The component comes as plain text that need not be interned, so the characters are compared,
    // not the addresses. An error whose component is null matches nothing.
    if (!own || std::string_view(own.GetCString()) != component) return false;
    return (error.GetHandle() ? CallAsFilled(I::GetID, error, nullptr) : 0) == id;
}

bool IsMissingProc(const CKUBError& error) { return IsKUBError(error, core::kInterface, kMissingProcId); }

void ThrowKUBError(Error handle) {
    // Adopting the handle first means that it is released on both ways out. The throw below copies
    // the error, and the copy takes a reference of its own.
    const CKUBError error(handle);
    if (IsKUBError(error, kCoreErrorComponent, kOutOfMemoryCoreError)) ThrowOutOfMemory();
    throw error;
}

void ThrowKUBErrorMessage(const char* message, const char* component, U32 id, Word a, Word b) {
    if (!IsFilled(I::NewError)) throw KSTException(message);
    throw CKUBError(message, component, id, a, b);
}

void ThrowMissingInterface() { ThrowKUBErrorMessage("Missing Interface", core::kInterface, kMissingProcId); }
void ThrowMissingProc() { ThrowKUBErrorMessage("", core::kInterface, kMissingProcId); }
void ThrowInvalidContainer() { ThrowKUBErrorMessage("invalid container"); }
void ThrowNoSignature() { ThrowKUBErrorMessage("couldn't get signature"); }
void ThrowCoreError(U32 number) { throw CKUBError(number); }
void ThrowOutOfMemory() { throw std::bad_alloc(); }

Error ErrorFromException(const std::exception& exception) noexcept {
    // Tested first so that an error object passing through C++ code keeps its identity, component
    // and id, instead of being rebuilt from its text.
    if (const auto* error = dynamic_cast<const CKUBError*>(&exception)) return error->NewReference();
    if (dynamic_cast<const std::bad_alloc*>(&exception)) return GetCoreError(kOutOfMemoryCoreError);
    return NewError(exception.what(), kCoreErrorComponent, 0, 0, 0);
}

Error ErrorFromCurrentException() noexcept {
    try {
        // Raises the exception being handled again to learn its type. Outside a handler there is
        // none, and the program would terminate.
        throw;
    } catch (const std::exception& exception) {
        return ErrorFromException(exception);
    } catch (...) {
        return GetCoreError(kUnknownCoreError);
    }
}

} // namespace KUB_T_MT
