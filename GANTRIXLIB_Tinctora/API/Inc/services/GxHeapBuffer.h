#pragma once

#include "services/GxByteSink.h"

#include <cstdint>

class CGxFile;

namespace Tinctora {

/** A block of memory with a write position. It owns memory aligned to 64 bytes, which it grows, or it lies over the
 *  caller's, which it never grows, moves or frees.
 *
 *      allocation      data start                 size          capacity
 *      |-- offset -----|-- valid bytes -----------|- - - - - - -|
 *                      |------------------ room ----------------|
 *
 *  Size and position count from the data start, which never leaves the block. One thread uses a buffer at a time. */
class CGxHeapBuffer : public CGxByteSink {
public:
    /// As a length: as many bytes as the file has.
    static constexpr uint64_t kWholeFile = UINT64_MAX;
    /// No write ends, and no seek leads, behind this position.
    static constexpr uint64_t kLastPosition = 0x7FFFFFFF;

    /// Owns its memory. When that cannot be had, the capacity is 0.
    explicit CGxHeapBuffer(uint64_t nCapacity = 0);
    /// Over the caller's memory, of which `nSize` bytes are valid.
    CGxHeapBuffer(void* pvMemory, uint64_t nCapacity, uint64_t nSize);
    ~CGxHeapBuffer() override;
    CGxHeapBuffer(const CGxHeapBuffer&) = delete;
    CGxHeapBuffer& operator=(const CGxHeapBuffer&) = delete;

    /// Writes all or nothing. Owned memory grows in steps of 1 MiB. A gap that a seek left is not cleared.
    uint64_t nWrite(const void* pvData, uint64_t nCount) override;
    uint64_t nSeek(uint64_t nOffset, EOrigin eOrigin) override;
    uint64_t nGetPosition() const override { return mPosition; }
    uint64_t nGetSize() const override { return mSize; }
    const CGxString& sGetName() const override { return mName; }

    /// The data start; null while there is no memory.
    uint8_t* pGetData() { return mAllocation + mDataOffset; }
    const uint8_t* pGetData() const { return mAllocation + mDataOffset; }
    uint8_t* pGetAllocation() { return mAllocation; }
    const uint8_t* pGetAllocation() const { return mAllocation; }
    /// Bytes of the whole block.
    uint64_t nGetCapacity() const { return mCapacity; }
    /// Bytes from the allocation to the data start.
    uint64_t nGetDataOffset() const { return mDataOffset; }
    /// Bytes from the data start to the end of the block.
    uint64_t nGetRoom() const { return mCapacity - mDataOffset; }
    bool bOwnsMemory() const { return mOwned; }

    /// Declares how many bytes are valid, for callers that fill the memory themselves.
    void SetSize(uint64_t nSize) { mSize = nSize; }
    void SetName(const CGxString& sName) { mName = sName; }
    /// Moves the data start, at most to the end of the block. No byte moves and the size stays, here and in the next
    /// two.
    void SetDataOffset(uint64_t nOffset);
    /// Puts the data start on the block's first sector boundary for an unbuffered file, else on the allocation.
    uint8_t* AlignForFile(const CGxFile& file);
    /// Puts the data start on the block's first multiple of the alignment, which is not 0. Answers that address
    /// divided by the alignment.
    uint64_t AlignTo(uint32_t nAlignment);

    /// Replaces the block by one of exactly this size, with `bKeep` carrying over the bytes that fit. Data offset, size
    /// and position stay. False, and nothing changes, for the caller's memory and when memory runs out.
    bool bSetCapacity(uint64_t nCapacity, bool bKeep);
    /// Replaces the contents by a range of the file, with room for `nExtraBytes` behind it. False, with the size
    /// unchanged, for the caller's memory, a length above `nMaxLength` and a range that the file does not deliver.
    bool bReadFromFile(CGxFile& file, uint64_t nOffset, uint64_t nLength, uint64_t nExtraBytes, uint64_t nMaxLength);

private:
    uint8_t* mAllocation = nullptr;
    uint64_t mDataOffset = 0;
    uint64_t mCapacity = 0;
    uint64_t mSize = 0;
    uint64_t mPosition = 0;
    bool mOwned = true;
    CGxString mName;
};

} // namespace Tinctora
