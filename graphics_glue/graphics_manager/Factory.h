#pragma once

#include "component_layer/Call.h"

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

} // namespace KUB_T_MT
