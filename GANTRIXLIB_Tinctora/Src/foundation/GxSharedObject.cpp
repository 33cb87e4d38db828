#include "foundation/GxSharedObject.h"

void Tinctora::CGxSharedObject::Release() const {
    if (mReferences.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}
