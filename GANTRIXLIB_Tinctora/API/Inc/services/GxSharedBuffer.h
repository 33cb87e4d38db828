#pragma once

#include "foundation/GxSharedObject.h"
#include "services/GxHeapBuffer.h"

namespace Tinctora {

/** A heap buffer that its references own: the memory of frame buffers, several of which may hold the same one. Its
 *  creator holds the first reference, and the last release deletes it, on any thread. */
class CGxSharedBuffer : public CGxHeapBuffer, public CGxSharedObject {
public:
    explicit CGxSharedBuffer(uint64_t nCapacity = 0);
    CGxSharedBuffer(void* pvMemory, uint64_t nCapacity, uint64_t nSize);

    static uint32_t nGetClassId() { return nGetClassIdOf<CGxSharedBuffer>(); }
};

} // namespace Tinctora
