/*
 * Replaces each 8- or 16-bit index of the source by its entry in a table. The index is not checked
 * against the table's size, so the table needs an entry for every index that occurs. The public
 * functions only fix the two widths of one shared template.
 */
#include "pixel_kernels/KernelBody.h"
#include "pixel_kernels/PrecisionKernels.h"

namespace {

template <class Index, class Entry>
void Lookup(void* pDst, const void* pSrc, size_t nUnits, const void* pParams) {
    constexpr size_t kAtOnce = 4;
    const void* pTable = Slot<const void*>(pParams, 0);
    // nUnits measures the source: from uint16_t to uint32_t, twice as many bytes are written as
    // read. Indexes go in groups of four, so their number must be a multiple of four.
    for (size_t at = 0; at < nUnits * kGxUnitBytes / sizeof(Index); at += kAtOnce) {
        // All loads come before the stores, which the compiler must assume to change the source.
        Entry entries[kAtOnce];
        for (size_t i = 0; i < kAtOnce; ++i)
            entries[i] = Load<Entry>(pTable, Load<Index>(pSrc, (at + i) * sizeof(Index)) * sizeof(Entry));
        for (size_t i = 0; i < kAtOnce; ++i) Store(pDst, (at + i) * sizeof(Entry), entries[i]);
    }
}

} // namespace

void LookupU8ToU16(void* pDst, const void* pSrc, size_t nUnits, const void* pParams) {
    Lookup<uint8_t, uint16_t>(pDst, pSrc, nUnits, pParams);
}

void LookupU16ToU8(void* pDst, const void* pSrc, size_t nUnits, const void* pParams) {
    Lookup<uint16_t, uint8_t>(pDst, pSrc, nUnits, pParams);
}

void LookupU16ToU16(void* pDst, const void* pSrc, size_t nUnits, const void* pParams) {
    Lookup<uint16_t, uint16_t>(pDst, pSrc, nUnits, pParams);
}

void LookupU16ToU32(void* pDst, const void* pSrc, size_t nUnits, const void* pParams) {
    Lookup<uint16_t, uint32_t>(pDst, pSrc, nUnits, pParams);
}
