#pragma once

#include "component_layer/Call.h"

#include <memory>

namespace KUB_T_MT {

/// An argument of a factory: the handle of any wrapper or reference, or a bare one. It takes no reference.
class HandleArgument {
public:
    HandleArgument(Handle handle = nullptr) : mHandle(handle) {}
    HandleArgument(std::nullptr_t) {}
    template <class Wrapper>
    requires requires(const Wrapper& wrapper) { Handle{wrapper.GetHandle()}; }
    HandleArgument(const Wrapper& wrapper) : mHandle(wrapper.GetHandle()) {}

    Handle GetHandle() const { return mHandle; }

private:
    Handle mHandle = nullptr;
};

/// A word of flags, the first in its lowest bit.
template <class... Bools>
constexpr U32 PackFlags(Bools... flags) {
    U32 word = 0, bit = 0;
    ((word |= U32(bool(flags)) << bit++), ...);
    return word;
}

/// The container that was made around `client` owns it from now on. Without a container the client is deleted.
template <class Class>
Handle Entrust(std::unique_ptr<Class>& client, Handle container) {
    if (container) (void)client.release();
    return container;
}

} // namespace KUB_T_MT
