// Errors of the component set as exceptions, and exceptions as its errors.
#pragma once

#include "component_layer/KSTException.h"
#include "component_layer/References.h"

namespace KUB_T_MT {

/// A reference to an error object, or to none.
class CKUBError : public std::exception {
public:
    CKUBError() = default;
    /// Adopts the reference.
    explicit CKUBError(Error error) : mError(error) {}
    CKUBError(const char* message, const char* component, U32 id = 0, Word a = 0, Word b = 0);
    explicit CKUBError(U32 coreError);
    /// Shares the error of a CKUBError; std::bad_alloc is the core error for it; others keep their text.
    explicit CKUBError(const std::exception& exception) noexcept;
    CKUBError(const CKUBError& other) noexcept : mError(other.NewReference()) {}
    CKUBError& operator=(CKUBError other) noexcept {
        std::swap(mError, other.mError);
        return *this;
    }
    ~CKUBError() override;

    /// Valid for ever. Null for an error without a message.
    const char* what() const noexcept override;
    /// "" without an error object.
    StringAtomRef GetComponent() const;
    Error GetHandle() const { return mError; }
    /// The handle, with a reference for whoever gets it.
    Error NewReference() const noexcept;

private:
    Error mError = nullptr;
};

bool IsKUBError(const CKUBError& error, const char* component, U32 id);
/// What filling a table raises on a started layer.
bool IsMissingProc(const CKUBError& error);

/// Takes over the reference. The component set's lack of memory becomes std::bad_alloc, all else a CKUBError.
[[noreturn]] void ThrowKUBError(Error error);
/// Before the start no error object can be made: then a KSTException carries `message`, which must be static.
[[noreturn]] void ThrowKUBErrorMessage(const char* message, const char* component = "", U32 id = 0, Word a = 0,
                                       Word b = 0);
[[noreturn]] void ThrowMissingInterface();
[[noreturn]] void ThrowMissingProc();
[[noreturn]] void ThrowInvalidContainer();
[[noreturn]] void ThrowNoSignature();
[[noreturn]] void ThrowCoreError(U32 number);
[[noreturn]] void ThrowOutOfMemory();

inline void ThrowIfError(Error error) {
    if (error) ThrowKUBError(error);
}
/// Drops the reference to an error that is not looked at.
inline void IgnoreError(Error error) { CKUBError{error}; }

/// Both come with a reference for the caller. The second is for use in a handler.
Error ErrorFromException(const std::exception& exception) noexcept;
Error ErrorFromCurrentException() noexcept;

} // namespace KUB_T_MT
