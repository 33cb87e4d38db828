#pragma once

#include "masks/Gx2Vector.h"

#include <array>
#include <cstdint>
#include <vector>

/** What the transformation widget looks like, in its own units with y up.
 *
 *  These are the shapes above the diagonal x = y. Each appears once more, mirrored in it. */
struct SGxWidgetShapes {
    enum ENeeds { kAlways, kShiftOption, kAdjustOption };

    struct SHandle {
        uint32_t direct;
        uint32_t mirrored;
        ENeeds needs;
        float alpha; ///< 0: `adjustFill` is drawn instead
        std::vector<std::array<CGx2Vector, 3>> triangles;
    };
    struct SLine {
        CGx2Vector from;
        CGx2Vector to;
        ENeeds needs;
    };

    /// Where two overlap, the earlier is hit.
    std::vector<SHandle> handles;
    std::vector<SLine> outline;
    std::vector<std::array<CGx2Vector, 4>> adjustFill;

    static bool bIsShown(ENeeds needs, bool hasShiftHandles, bool hasAdjustHandle) {
        return needs == kAlways || (needs == kShiftOption ? hasShiftHandles : hasAdjustHandle);
    }
};

const SGxWidgetShapes& GxGetWidgetShapes();
