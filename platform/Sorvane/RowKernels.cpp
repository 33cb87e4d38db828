#include "Sorvane/RowKernels.h"

namespace SV {

const RowKernels& GetRowKernels() {
    static const RowKernels& kernels = __builtin_cpu_supports("avx2") ? GetAVX2RowKernels() : GetPlainRowKernels();
    return kernels;
}

} // namespace SV
