/** Calling a method of the component set.
 *
 *  Arguments are given in the order of the method's signature. A wrapper or reference passes its handle, a bool gets
 * the width of its place, and an address may stand for a `Word`. */
#pragma once

#include "component_layer/ObjectTable.h"

#include <tuple>
#include <type_traits>

namespace KUB_T_MT {

/// Stands for the address of the one output that the call is to return. It starts as zero.
inline constexpr struct Output {
} kOut;

namespace detail {

template <class Parameter, class Argument>
Parameter Pass(const Argument& argument) {
    if constexpr (requires { argument.GetHandle(); })
        return argument.GetHandle();
    else if constexpr (std::is_same_v<Parameter, Word> && std::is_pointer_v<Argument>)
        return reinterpret_cast<Word>(argument);
    else
        return argument;
}

template <class... Arguments>
constexpr size_t PlaceOfOutput() {
    size_t place = 0;
    (void)((std::is_same_v<Arguments, Output> || (++place, false)) || ...);
    return place;
}

template <class Argument>
const Argument& OrOutput(const Argument& argument, auto*) {
    return argument;
}
auto* OrOutput(const Output&, auto* output) { return output; }

} // namespace detail

/// The bare call: the result comes back as it is, an error too. Raises "Missing Interface" without table or entry.
template <class Interface, class Result, class... Parameters, class... Arguments>
Result Invoke(const ProcEntry* table, Method<Interface, Result(Parameters...)> method, const Arguments&... arguments) {
    static_assert(sizeof...(Arguments) == sizeof...(Parameters), "the signature has another number of arguments");
    const EntryPoint entry = table ? table[method.index].load() : nullptr;
    if (!entry) ThrowMissingInterface();
    return method.FromEntryPoint(entry)(detail::Pass<Parameters>(arguments)...);
}

/// Raises the method's error, and returns the output that `kOut` marks, or else the result if that is no error.
/// Where the signature ends in an `Error*`, that argument is left out.
template <class Interface, class Result, class... Parameters, class... Arguments>
auto CallThrough(const ProcEntry* table, Method<Interface, Result(Parameters...)> method,
                 const Arguments&... arguments) {
    constexpr size_t kPlace = detail::PlaceOfOutput<Arguments...>();
    if constexpr (kPlace < sizeof...(Arguments)) {
        std::remove_pointer_t<std::tuple_element_t<kPlace, std::tuple<Parameters...>>> output{};
        CallThrough(table, method, detail::OrOutput(arguments, &output)...);
        return output;
    } else if constexpr ((std::is_same_v<Parameters, Error*> || ...) && sizeof...(Arguments) < sizeof...(Parameters)) {
        Error error = nullptr;
        const Result result = Invoke(table, method, arguments..., &error);
        ThrowIfError(error);
        return result;
    } else if constexpr (std::is_same_v<Result, Error>) {
        ThrowIfError(Invoke(table, method, arguments...));
    } else {
        return Invoke(table, method, arguments...);
    }
}

/// The current table of a global interface that is needed: a missing one raises.
template <class Interface>
const ProcEntry* RequiredTable() {
    if constexpr (*Interface::kInfo.message != '\0')
        return StaticTable<Interface>::Acquire();
    else
        return StaticTable<Interface>::Get();
}

/// `CallThrough` the current table of a global interface. A missing interface raises.
template <class Interface, class Signature, class... Arguments>
auto Call(Method<Interface, Signature> method, const Arguments&... arguments) {
    return CallThrough(RequiredTable<Interface>(), method, arguments...);
}

/// The same, but a missing interface gives `neutral`.
template <class Neutral, class Interface, class Signature, class... Arguments>
auto CallOr(Neutral neutral, Method<Interface, Signature> method, const Arguments&... arguments) {
    const ProcEntry* const table = StaticTable<Interface>::Acquire();
    using Result = decltype(CallThrough(table, method, arguments...));
    return table ? CallThrough(table, method, arguments...) : Result(neutral);
}

/// The same, but a missing interface gives 0, null or nothing. One with a message still throws its KSTException.
template <class Interface, class Signature, class... Arguments>
auto CallIfAvailable(Method<Interface, Signature> method, const Arguments&... arguments) {
    const ProcEntry* const table = StaticTable<Interface>::Acquire();
    using Result = decltype(CallThrough(table, method, arguments...));
    return table ? CallThrough(table, method, arguments...) : Result();
}

/// What a factory does: the new handle is the first argument's output; null when the interface is missing.
template <class Interface, class Signature, class... Arguments>
Handle Create(Method<Interface, Signature> method, const Arguments&... arguments) {
    return CallIfAvailable(method, kOut, arguments...);
}

/// Without a look at the count: for the tables that the start fills, from which references and errors are made.
template <class Interface, class Signature, class... Arguments>
auto CallAsFilled(Method<Interface, Signature> method, const Arguments&... arguments) {
    return CallThrough(StaticTable<Interface>::AsFilled(), method, arguments...);
}

/// For dropping a reference: does nothing where the entry is not filled, as before the start and after a reset.
template <class Interface, class Result, class... Parameters>
Result CallIfFilled(Method<Interface, Result(Parameters...)> method,
                    std::type_identity_t<Parameters>... arguments) noexcept {
    const EntryPoint entry = StaticTable<Interface>::AsFilled()[method.index];
    return entry ? method.FromEntryPoint(entry)(arguments...) : Result();
}

/// `second()`, or `first()` when the second version is missing. Any other CKUBError of `second` gives 0 or null.
template <class FirstInterface, class Second, class First>
auto SecondVersionFirst(Second second, First first) -> decltype(second()) {
    StaticTable<FirstInterface>::Get();
    try {
        return second();
    } catch (const CKUBError& error) {
        if (!IsMissingProc(error)) return {};
    }
    return first();
}

} // namespace KUB_T_MT
