/*
 * Keeps bytes in memory with a position for writing and seeking like a file, and can be filled
 * from a real file. The data starts mDataOffset bytes into the allocation, so that it can be
 * aligned, and the room is what remains behind that offset. Writing and reading from a file both
 * get their memory through bSetCapacity, which refuses if the buffer does not own its memory.
 */
#include "services/GxHeapBuffer.h"

#include "services/GxAlignedAlloc.h"
#include "services/GxFile.h"

#include <algorithm>
#include <cstring>

namespace Tinctora {

namespace {

constexpr uint64_t kGrowthStep = 1 << 20;

// 1500000 in steps of 1048576 gives 2097152.
uint64_t RoundUp(uint64_t value, uint64_t step) { return (value + step - 1) / step * step; }

} // namespace

CGxHeapBuffer::CGxHeapBuffer(uint64_t nCapacity) {
    AddClassId<CGxHeapBuffer>();
    bSetCapacity(nCapacity, false);
}

// Borrows the memory: it is neither freed nor resized here, and a write beyond its end returns 0.
CGxHeapBuffer::CGxHeapBuffer(void* pvMemory, uint64_t nCapacity, uint64_t nSize)
    : mAllocation(static_cast<uint8_t*>(pvMemory)), mCapacity(nCapacity), mSize(nSize), mOwned(false) {
    AddClassId<CGxHeapBuffer>();
}

CGxHeapBuffer::~CGxHeapBuffer() {
    if (mOwned) GxAlignedFree(mAllocation);
}

uint64_t CGxHeapBuffer::nWrite(const void* pvData, uint64_t nCount) {
    // Compared by subtraction, as the sum could overflow. nSeek keeps the position within
    // kLastPosition.
    if (nCount > kLastPosition - mPosition) return 0;
    const uint64_t end = mPosition + nCount;
    // Grows in whole steps, so that many small writes do not each copy the buffer. The offset
    // counts too, since it takes up room.
    if (end > nGetRoom() && !bSetCapacity(RoundUp(mDataOffset + end, kGrowthStep), true)) return 0;
    if (nCount != 0) std::memcpy(pGetData() + mPosition, pvData, nCount);
    mPosition = end;
    mSize = std::max(mSize, end);
    return nCount;
}

uint64_t CGxHeapBuffer::nSeek(uint64_t nOffset, EOrigin eOrigin) {
    return mPosition = std::min(nGetSeekTarget(nOffset, eOrigin), kLastPosition);
}

void CGxHeapBuffer::SetDataOffset(uint64_t nOffset) { mDataOffset = std::min(nOffset, mCapacity); }

uint8_t* CGxHeapBuffer::AlignForFile(const CGxFile& file) {
    AlignTo(file.bIsUnbuffered() ? CGxFile::nGetSectorSize() : 1);
    return pGetData();
}

// Moves the data to the next aligned address and returns that address in units of the alignment:
// from 1000 with 512 the offset is 24 and the result 2.
uint64_t CGxHeapBuffer::AlignTo(uint32_t nAlignment) {
    const uint64_t start = reinterpret_cast<uintptr_t>(mAllocation), aligned = RoundUp(start, nAlignment);
    SetDataOffset(aligned - start);
    return aligned / nAlignment;
}

bool CGxHeapBuffer::bSetCapacity(uint64_t nCapacity, bool bKeep) {
    if (!mOwned) return false;
    if (nCapacity == mCapacity) return true;
    auto* const block = nCapacity == 0 ? nullptr : static_cast<uint8_t*>(GxAlignedAlloc(nCapacity));
    // The old memory is still in place here, so a failed allocation loses nothing.
    if (nCapacity != 0 && !block) return false;

    if (bKeep) std::copy_n(mAllocation, std::min(mCapacity, nCapacity), block);
    GxAlignedFree(mAllocation);
    mAllocation = block;
    mCapacity = nCapacity;
    // Sets the offset again to hold it within a capacity that may have shrunk.
    SetDataOffset(mDataOffset);
    return true;
}

bool CGxHeapBuffer::bReadFromFile(CGxFile& file, uint64_t nOffset, uint64_t nLength, uint64_t nExtraBytes,
                                  uint64_t nMaxLength) {
    const uint64_t fileSize = file.nGetSize();
    // The length is the whole file whatever the offset, so the check below lets kWholeFile pass
    // only with offset 0.
    if (nLength == kWholeFile) nLength = fileSize;
    if (!file.bIsOpen() || nLength > nMaxLength || nOffset > fileSize || nLength > fileSize - nOffset) return false;

    // An unbuffered file is read from the start of a sector, into aligned memory, up to the end of a sector.
    const uint64_t sector = file.bIsUnbuffered() ? CGxFile::nGetSectorSize() : 0;
    // With sectors of 512, offset 1000 and length 100, the lead is 488: reading starts at 512 and
    // takes 588 bytes, rounded up to 1024. Of the two spare sectors in the capacity, one is for
    // aligning the start and one for rounding up the end.
    const uint64_t lead = sector == 0 ? 0 : nOffset % sector;
    uint64_t capacity;
    if (__builtin_add_overflow(lead + nLength + 2 * sector, nExtraBytes, &capacity) || !bSetCapacity(capacity, false))
        return false;

    if (file.nSeek(nOffset - lead, kFromStart) != nOffset - lead) return false;
    // The end of the file may cut the rounded read short; what counts is that the wanted bytes
    // arrived.
    if (file.nRead(AlignForFile(file), file.nAlignToSector(lead + nLength)) < lead + nLength) return false;
    mDataOffset += lead;
    mSize = nLength;
    return true;
}

} // namespace Tinctora
