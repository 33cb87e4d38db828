#pragma once

#include "cpu_kernels/Kernel.h"

#include <string_view>
#include <vector>

/// Every form of every kernel, with the row functions for AVX2 with FMA or those for SSE2.
const std::vector<const SGxKernel*>& GxGetKernels(bool bWideRows);

/// The kernel with the hash of that name, in the form that the context's colour state and script ask for; or null.
const SGxKernel* poGxFindKernel(std::string_view name, const CGxCPUShaderContext& context);
