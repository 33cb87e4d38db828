#pragma once

#include "component_layer/Wrapper.h"

namespace KUB_T_MT {

/// Lets a proxy of any kind be owned and deleted.
class KUBContainerBaseGeneric {
public:
    virtual ~KUBContainerBaseGeneric() = default;
};

/// A proxy: a wrapper whose operations are virtual.
template <class Interface>
class TKUBContainerBase : public KUBContainerBaseGeneric, public TWrapper<Interface> {
public:
    using TWrapper<Interface>::TWrapper;
};

} // namespace KUB_T_MT
