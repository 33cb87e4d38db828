#pragma once

#include "foundation/GxString.h"
#include "services/GxResampleSpecification.h"

#include <cstdint>
#include <memory>

/** At which size, precision and quality a reader is to produce its pixels. */
struct SGxRenderQuality {
    /// Values of `nFormat`.
    enum : uint32_t { kAnyFormat, k8Bit, kAtMostHalf, kFloat, kTransparent };
    /// Values of `nQuality`.
    enum : uint32_t { kDraft, kNormal, kBetter, kBest };

    /// How often the size is halved, 0 to 3.
    int32_t nScaleLevel = 0;
    uint32_t nFormat = kAnyFormat;
    /// An explicit size.
    CGxResampleSpecification oResample;
    uint32_t nQuality = kNormal;
    bool bDirty = false;

    SGxRenderQuality() = default;
    /// A level outside 0 to 3 becomes 0. `resample` is the text of `oResample`, or empty.
    SGxRenderQuality(int32_t scaleLevel, uint32_t format, const CGxString& resample, uint32_t quality, bool dirty);

    /// Replaces `oResample` by the size that the scale level stands for.
    void ApplyScaleLevel();
    /// The precision in which to work on pixels that come in `requested`, both in the fast frame buffer's codes.
    uint32_t nGetFastPrecision(uint32_t requested) const;

    /// Reads "level[,format][[size]][,quality][,dirty]", such as "2,max16f,better,dirty", and uses the text up doing
    /// so. Null without a level from -3 to 3; its sign is dropped.
    static std::unique_ptr<SGxRenderQuality> poParse(CGxString& text);
    /// Replaces the text by what `poParse` reads.
    void Format(CGxString& text) const;
};
