#pragma once

#include "component_layer/Call.h"

#include <array>

namespace KUB_T_MT {

/// In the list of a wrapper: the interface's table is obtained only for a handle that is not null.
template <class Interface>
struct IfNotNull;
/// In the list of a wrapper: the table stays null until `CompleteTable`.
template <class Interface>
struct Later;

namespace detail {

template <class Listed>
struct Listing {
    using Interface = Listed;
    static bool IsWanted(Handle) { return true; }
};
template <class Listed>
struct Listing<IfNotNull<Listed>> : Listing<Listed> {
    static bool IsWanted(Handle handle) { return handle; }
};
template <class Listed>
struct Listing<Later<Listed>> : Listing<Listed> {
    static bool IsWanted(Handle) { return false; }
};

template <class Interface>
const ProcEntry* TableFor(Handle handle) {
    if constexpr (Interface::kInfo.kind == InterfaceKind::kObject)
        return ObjectTable<Interface>::Of(handle);
    else
        return StaticTable<Interface>::Acquire();
}

} // namespace detail

/** An object of the component set as a value: a reference, and the table of each interface through which it is seen.
 *
 *  The table of a global interface is null when that is missing (or its KSTException is thrown), and a call through it
 *  then raises "Missing Interface". That of an object interface comes from its cache, which raises for a null handle
 *  and for an object without the interface. No wrapper is used after the layer's end, but it may be destroyed then. */
template <class... Listed>
class TWrapper {
public:
    /// No reference and no tables.
    TWrapper() = default;
    /// Counted.
    explicit TWrapper(Handle handle) : TWrapper(ContainerRef(handle)) {}
    /// `kAdopted` or `kCounted`.
    TWrapper(Handle handle, bool adopt) : TWrapper(ContainerRef(handle, adopt)) {}
    explicit TWrapper(ContainerRef reference) : mReference(std::move(reference)) { (CompleteIfWanted<Listed>(), ...); }

    Handle GetHandle() const { return mReference.GetHandle(); }
    explicit operator bool() const { return GetHandle(); }
    /// See `ContainerRef::HandOver`.
    Handle HandOver() { return mReference.HandOver(); }

    template <class Interface>
    const ProcEntry* GetTable() const {
        return mTables[PlaceOf<Interface>()];
    }
    /// Obtains one table for the handle that is held.
    template <class Interface>
    void CompleteTable() {
        mTables[PlaceOf<Interface>()] = detail::TableFor<Interface>(GetHandle());
    }

protected:
    /// `CallThrough` the wrapper's table, with its handle as the first argument.
    template <class Interface, class Signature, class... Arguments>
    auto CallOwn(Method<Interface, Signature> method, const Arguments&... arguments) const {
        return CallThrough(GetTable<Interface>(), method, GetHandle(), arguments...);
    }
    /// The same as a bare `Invoke`: an error is returned.
    template <class Interface, class Signature, class... Arguments>
    auto InvokeOwn(Method<Interface, Signature> method, const Arguments&... arguments) const {
        return Invoke(GetTable<Interface>(), method, GetHandle(), arguments...);
    }
    /// Holds another reference, or none, and keeps the tables.
    void SetReference(ContainerRef reference) { mReference = std::move(reference); }

private:
    template <class Interface>
    static constexpr size_t PlaceOf() {
        constexpr std::array kMatches{std::is_base_of_v<Interface, typename detail::Listing<Listed>::Interface>...};
        static_assert((std::is_base_of_v<Interface, typename detail::Listing<Listed>::Interface> || ...));
        size_t place = 0;
        while (!kMatches[place]) ++place;
        return place;
    }

    template <class Entry>
    void CompleteIfWanted() {
        if (detail::Listing<Entry>::IsWanted(GetHandle())) CompleteTable<typename detail::Listing<Entry>::Interface>();
    }

    ContainerRef mReference;
    std::array<const ProcEntry*, sizeof...(Listed)> mTables{};
};

/// Counted, or for null the empty wrapper without tables.
template <class Wrapper>
Wrapper WrapOrEmpty(Handle handle) {
    return handle ? Wrapper(handle) : Wrapper();
}

} // namespace KUB_T_MT
