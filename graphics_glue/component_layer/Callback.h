// How the component set calls the client: plain functions, from which no exception escapes.
#pragma once

#include "component_layer/ClientLayer.h"
#include "component_layer/KUBError.h"

#include <type_traits>

namespace KUB_T_MT {

/// Null, or what `body` threw as an error with a reference for the component set.
template <class Body>
Error GuardValue(Body body) noexcept try {
    body();
    return nullptr;
} catch (...) {
    return ErrorFromCurrentException();
}

/// The result of `body`, or 0 when it threw.
template <class Body>
auto GuardNotification(Body body) noexcept -> decltype(body()) try {
    return body();
} catch (...) {
    return decltype(body())();
}

/// The same, and the component set is told the exception's message.
template <class Body>
auto GuardReporting(Body body) noexcept -> decltype(body()) {
    try {
        return body();
    } catch (const std::exception& exception) {
        ReportError(exception.what());
    } catch (...) {
        ReportError("unknown KUB error");
    }
    return decltype(body())();
}

enum class Guard { kValue, kNotification, kReporting, kNone };

/// Where the result of an operation goes. An output lies behind the other arguments, and is cleared before the call.
enum class Delivery { kReturned, kOutput };

/// How a wrapper that is a result becomes a handle: it gives up its reference, or the client keeps one of its own.
enum class Ownership { kHandedOver, kLent };

namespace detail {

template <class T>
concept WrapsHandle = requires(std::remove_cvref_t<T> wrapper) {
    Handle{wrapper.GetHandle()};
};

/// What the component set has for an argument or output of the client's.
template <class T>
using Raw = std::conditional_t<WrapsHandle<T>, Handle, std::conditional_t<std::is_same_v<T, bool>, Flag, T>>;

/// An argument for as long as the call lasts.
template <class T>
struct Received {
    explicit Received(Raw<T> raw) : value(raw) {}
    T&& Get() { return static_cast<T&&>(value); }
    std::remove_cvref_t<T> value;
};

template <Guard guard, class Body>
auto RunGuarded(Body body) {
    if constexpr (guard == Guard::kValue) return GuardValue(body);
    if constexpr (guard == Guard::kNotification) return GuardNotification(body);
    if constexpr (guard == Guard::kReporting) return GuardReporting(body);
    if constexpr (guard == Guard::kNone) return body();
}

template <auto member, Guard guard, Ownership ownership, class Class, class Result, class... Parameters>
struct Thunks {
    static auto Run(Client client, Raw<Parameters>... arguments) {
        const auto call = [&] {
            return (static_cast<Class*>(client)->*member)(Received<Parameters>(arguments).Get()...);
        };
        if constexpr (!WrapsHandle<Result>)
            return call();
        else if constexpr (ownership == Ownership::kLent)
            return call().GetHandle();
        else
            return call().HandOver();
    }
    static auto Returning(Client client, Raw<Parameters>... arguments) {
        return RunGuarded<guard>([&] { return Run(client, arguments...); });
    }
    static auto WithOutput(Client client, Raw<Parameters>... arguments, Raw<Result>* output) {
        *output = {};
        return RunGuarded<guard>([&] { *output = Run(client, arguments...); });
    }
};

template <auto member, Guard guard, Ownership ownership, class Class, class Result, class... Parameters>
Thunks<member, guard, ownership, Class, Result, Parameters...> ThunksOf(Result (Class::*)(Parameters...));
template <auto member, Guard guard, Ownership ownership, class Class, class Result, class... Parameters>
Thunks<member, guard, ownership, Class, Result, Parameters...> ThunksOf(Result (Class::*)(Parameters...) const);

} // namespace detail

/** The callback for a member function: it takes the object, then the member's arguments as the component set has them.
 *
 *  A handle becomes a counted wrapper, and a `Flag` a bool. The object is handed to the component set as a pointer to
 *  the member's class, or to a class derived from it along first bases. A callback that does more than this is a
 *  function of its own around one of the guards above. */
template <auto member, Guard guard, Delivery delivery = Delivery::kReturned,
          Ownership ownership = Ownership::kHandedOver>
constexpr auto Callback() {
    using Thunks = decltype(detail::ThunksOf<member, guard, ownership>(member));
    if constexpr (delivery == Delivery::kOutput)
        return &Thunks::WithOutput;
    else
        return &Thunks::Returning;
}

/// Accepts null.
template <class Class>
void DeleteCallback(Client client) noexcept {
    delete static_cast<Class*>(client);
}

} // namespace KUB_T_MT
