/*
 * Owns device memory that the host can reach, and sees that it is released together with the event
 * of its last use. A block is mapped, written, unmapped and copied, in that order; nUpload does
 * all of it. A block mapped without an event for its use gets one in the destructor.
 */
#include "gpu_compositing/GxDeviceMemory.h"

#include "Plexon/GPUVideoFrames.h"
#include "zelcore/ResultCodes.h"

#include <cstring>

namespace Tinctora {
namespace {

uint32_t nGetFlags(bool bHostWrites) {
    return bHostWrites ? ZV::MemoryManager::kHostWrites : ZV::MemoryManager::kHostReads;
}

} // namespace

void* GetGPUVideoFrameMemoryAccess(const PX::VideoFrameRef& frame) {
    return frame ? frame.Query<PX::IGPUVideoFrameMemoryAccess>()->GetDeviceMemory() : nullptr;
}

CGxDeviceBuffer::CGxDeviceBuffer(const ZV::DeviceRef& device, uint64_t nBytes, bool bHostWrites)
    : CGxDeviceBuffer(device, device->GetMemoryManager()->Allocate(nBytes, nGetFlags(bHostWrites))) {}

CGxDeviceBuffer::~CGxDeviceBuffer() {
    // The event goes with the allocation, so the manager can tell when the device has finished
    // with it.
    if (mAllocation) mDevice->GetMemoryManager()->Free(mAllocation, std::move(mLastUse));
}

CGxDeviceMemoryBlock::CGxDeviceMemoryBlock(const ZV::DeviceRef& device, uint64_t nBytes, bool bHostWrites)
    : CGxDeviceBuffer(device, device->GetMemoryManager()->AllocateMappable(nBytes, nGetFlags(bHostWrites))),
      mBytes(nBytes) {}

CGxDeviceMemoryBlock::~CGxDeviceMemoryBlock() {
    // Must come before the base class frees the allocation, which hands over the event set here.
    if (mIsPending) SetEvent({});
    nUnmap();
}

void* CGxDeviceMemoryBlock::Map() {
    // Mapping again returns the address already held, so one nUnmap is enough.
    if (!mMapping && mAllocation) mMapping = mDevice->GetMemoryManager()->Map(mAllocation, mBytes);
    mIsPending = mMapping;
    return mMapping;
}

int32_t CGxDeviceMemoryBlock::nUnmap() {
    if (!mMapping) return host::kNoError;
    // On failure the mapping is kept, and the destructor tries once more.
    if (const int32_t nResult = mDevice->GetMemoryManager()->Unmap(mAllocation, mMapping); nResult < 0) return nResult;
    mMapping = nullptr;
    return host::kNoError;
}

void CGxDeviceMemoryBlock::SetEvent(ZV::CompletionEvent event) {
    // An empty event stands for "everything so far": a new one is taken from the queue.
    mLastUse = event ? std::move(event) : mDevice->GetQueue()->CreateEvent();
    mIsPending = false;
}

int32_t CGxDeviceMemoryBlock::nUpload(const void* pBytes, void* pDestination) {
    if (!pDestination || !Map()) return host::kNoBuffer;
    std::memcpy(mMapping, pBytes, mBytes);
    ZV::CompletionEvent copied;
    int32_t nResult = nUnmap();
    if (nResult >= 0) nResult = mDevice->GetQueue()->Copy(mAllocation, pDestination, mBytes, &copied, true);
    // After a failure the block stays pending, so the destructor still supplies an event.
    if (nResult >= 0) SetEvent(std::move(copied));
    return nResult;
}

} // namespace Tinctora
