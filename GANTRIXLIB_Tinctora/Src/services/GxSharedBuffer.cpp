#include "services/GxSharedBuffer.h"

namespace Tinctora {

CGxSharedBuffer::CGxSharedBuffer(uint64_t nCapacity) : CGxHeapBuffer(nCapacity) { AddClassId<CGxSharedBuffer>(); }

CGxSharedBuffer::CGxSharedBuffer(void* pvMemory, uint64_t nCapacity, uint64_t nSize)
    : CGxHeapBuffer(pvMemory, nCapacity, nSize) {
    AddClassId<CGxSharedBuffer>();
}

} // namespace Tinctora
