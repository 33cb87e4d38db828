#pragma once

#include "component_layer/Wrapper.h"
#include "tables/const_OIMDictionary.h"

namespace KUB_T_MT {

/// A dictionary that is only read.
class CQRMConstDictionary : public TWrapper<const_OIMDictionary> {
public:
    using TWrapper::TWrapper;
};

} // namespace KUB_T_MT
