#include "foundation/GxRunTimeTypeInfo.h"

#include <atomic>
#include <stdexcept>

uint32_t CGxRunTimeTypeInfo::nDrawClassId() {
    static std::atomic<uint32_t> next = 1;
    return next++;
}

void CGxRunTimeTypeInfo::AppendClassId(uint32_t id) {
    if (mClassIdCount == kMaxClassIds) throw std::length_error("too many class ids");
    mClassIds[mClassIdCount++] = id;
}

bool CGxRunTimeTypeInfo::bHasClassId(uint32_t id) const {
    // Most tests ask for the most derived class, which comes last.
    for (uint32_t i = mClassIdCount; i-- > 0;)
        if (mClassIds[i] == id) return true;
    return false;
}
