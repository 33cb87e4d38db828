#pragma once

// What the fast and the complex frame buffer decide alike when they develop a mosaic.

#include "foundation/GxString.h"
#include "services/GxScriptParser.h"

#include <optional>
#include <vector>

class CGxPropertyList;
struct CGxResampleSpecification;

struct SGxDeBayerMethod {
    /// "LQ", "SQ" or "HQ".
    const char* pcQuality;
    /// Whether the picture stays large enough for what the kernels get wrong to show.
    bool bArtifactsShow;
    std::vector<CGxString> kernels;
};

/// The cheapest method that is good enough for the size at which the mosaic will be seen; for null, its own. An unknown
/// pattern, and the user's setting, give a grey picture of the samples.
SGxDeBayerMethod GxChooseDeBayerMethod(uint32_t nPattern, uint32_t nWidth, uint32_t nHeight,
                                       const CGxResampleSpecification* pTarget);

/// The variables of the kernel "RAWGain". Nothing without metadata or pattern, and when all gains are 1.
std::optional<CGxScriptParser> GxGetWhiteBalance(uint32_t nPattern, const CGxPropertyList* poMetadata);
