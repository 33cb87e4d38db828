/*
 * Builds the shared loops' table at compile time, under the name "AVX2".
 */
#include "Sorvane/RowKernels.h"

#include "Sorvane/RowKernels.inc"

namespace SV {

const RowKernels& GetAVX2RowKernels() {
    static constexpr RowKernels kKernels = MakeRowKernels("AVX2");
    return kKernels;
}

} // namespace SV
