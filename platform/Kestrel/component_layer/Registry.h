// Which entry point answers to which names, and how a body becomes one. Any thread may call these.
#pragma once

#include "Kestrel/component_layer/Objects.h"

#include <type_traits>

namespace kestrel {

/// `signature` is the name of a global interface, or the class signature of containers.
void RegisterProc(Text signature, const Pair& names, EntryPoint entry);
/// Null when there is none.
EntryPoint FindProc(Text signature, Text method, Text proc);
/// Withdraws all that is registered under the signature, and changes the count.
void UnregisterInterface(Text signature);
const std::atomic<U32>* GetUnregisterCountAddress();

/// Notes that the signature names a global interface.
void NoteGlobalInterface(Text name);
/// Withdraws those, and leaves the classes of objects that may still be alive. False when there were none.
bool WithdrawGlobalInterfaces();

/// A method of an object, or null.
template <class Interface, class Signature>
Signature* FindMethod(const Container& object, Method<Interface, Signature> method) {
    return method.FromEntryPoint(FindProc(object.primary.classSignature, method.Names().method, method.Names().proc));
}

namespace detail {

inline void HandOut(Error& error, Error* place) {
    if (place) *place = std::exchange(error, nullptr);
}
inline void HandOut(Error&, auto) {}

/// The answer of a proc whose body threw: the error as its result or in its output for one, else 0.
template <class Result, class... Arguments>
Result AnswerWithFailure(Arguments... arguments) noexcept {
    Error error = ErrorOfCurrentException();
    if constexpr (std::is_same_v<Result, Error>) {
        return error;
    } else {
        (HandOut(error, arguments), ...);
        if (error) error->Release();
        return Result();
    }
}

template <auto body, class Result, class... Arguments>
Result Guarded(Arguments... arguments) noexcept {
    try {
        if constexpr (std::is_same_v<decltype(body(arguments...)), Result>) {
            return body(arguments...);
        } else {
            body(arguments...);
            return Error();
        }
    } catch (...) {
        return AnswerWithFailure<Result>(arguments...);
    }
}

[[noreturn]] void ThrowNotProvided();

template <class Result, class... Arguments>
Result Refuse(Arguments...) {
    ThrowNotProvided();
}

void RefuseAll(Text signature, const InterfaceInfo& interface);

} // namespace detail

/// For the options of a call that are not built: better an error than a result that ignores them.
template <class... Options>
void RefuseIfSet(Options... options) {
    if ((bool(options) || ...)) detail::ThrowNotProvided();
}

/// Makes an object, once it is sure that the caller has a place for it.
template <class T, class... Arguments>
void HandOutNew(Handle* result, Arguments&&... arguments) {
    Handle& place = Required(result);
    place = new T(std::forward<Arguments>(arguments)...);
}

/** Serves an interface: every method is a refusal until `With` gives it a body.
 *
 *  A body has the method's arguments, and may throw. Where the result is an error, it may return nothing. */
template <class Interface>
class Serve {
public:
    /// An object interface is served under the signature of a class.
    explicit Serve(Text signature = Interface::kInfo.name) : mSignature(signature) {
        detail::RefuseAll(signature, Interface::kInfo);
        Interface::ForEachMethod([this](auto method, auto) { Refuse(method); });
    }

    template <auto body, class Result, class... Arguments>
    Serve& With(Method<Interface, Result(Arguments...)> method) {
        static_assert(std::is_convertible_v<decltype(body), Result (*)(Arguments...)> ||
                      std::is_convertible_v<decltype(body), void (*)(Arguments...)>);
        RegisterProc(mSignature, method.Names(), method.ToEntryPoint(&detail::Guarded<body, Result, Arguments...>));
        return *this;
    }

private:
    template <class Result, class... Arguments>
    void Refuse(Method<Interface, Result(Arguments...)> method) {
        With<&detail::Refuse<Result, Arguments...>>(method);
    }

    const Text mSignature;
};

} // namespace kestrel
