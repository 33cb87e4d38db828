/*
 * Numbers objects from one atomic counter starting at 1, so concurrent draws differ until it
 * wraps.
 */
#include "foundation/GxUniqueObject.h"

#include <atomic>

namespace {

uint32_t DrawObjectId() {
    static std::atomic<uint32_t> next = 1;
    return next++;
}

} // namespace

CGxUniqueObject::CGxUniqueObject() : mObjectId(DrawObjectId()) {}

uint32_t CGxUniqueObject::nAssignNewId() { return mObjectId = DrawObjectId(); }
