/*
 * Builds the same table from the same source, under the name "plain".
 */
#include "Sorvane/RowKernels.h"

#include "Sorvane/RowKernels.inc"

namespace SV {

const RowKernels& GetPlainRowKernels() {
    static constexpr RowKernels kKernels = MakeRowKernels("plain");
    return kKernels;
}

} // namespace SV
