/*
 * Picks the AVX2 table where the processor has that extension, otherwise the plain one.
 */
#include "Sorvane/RowKernels.h"

#include "zelcore/Processor.h"

namespace SV {

const RowKernels& GetRowKernels() {
    // The static runs the processor check on the first call only.
    static const RowKernels& kernels =
        zelcore::processor::Has(zelcore::processor::Extensions::kAVX2) ? GetAVX2RowKernels() : GetPlainRowKernels();
    return kernels;
}

} // namespace SV
