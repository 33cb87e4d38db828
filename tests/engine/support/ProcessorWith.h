#pragma once

#include "foundation/GxCPUInfo.h"

#include <memory>

namespace test_support {

/// The record of this processor with only the named features enabled, and without hints at its generation.
inline std::unique_ptr<CGxCPUInfo> ProcessorWith(const char* pcFeatures) {
    auto poCpu = std::make_unique<CGxCPUInfo>();
    poCpu->SetFeatureList(CGxString("MMX SSE SSE2 ") + pcFeatures);
    poCpu->bSSSE3WithoutSSE41 = poCpu->bXopFma4OrRdrandWithoutAvx = poCpu->bAmdPiledriver = false;
    return poCpu;
}

} // namespace test_support
