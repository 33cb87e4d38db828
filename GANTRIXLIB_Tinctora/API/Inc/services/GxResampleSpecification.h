#pragma once

#include "services/GxLength.h"

#include <cstdint>
#include <memory>

class CGxString;

/** Which size a picture is scaled to. As text: "1920 1080", "W50% H50%", "fit W960 H960".
 *  A term that is not set keeps the source's; one of 0 follows the other in the source's shape. */
struct CGxResampleSpecification {
    SGxLength width;
    SGxLength height;
    /// Scale both axes alike, so that the result fits into the size. An axis that is not set then allows 100 %.
    bool isFit = false;

    void Reset() { *this = CGxResampleSpecification(); }
    bool operator==(const CGxResampleSpecification&) const = default;

    bool bIsIdentity() const { return width.bIsWhole() && height.bIsWhole(); }

    /// The size in pixels, at most 2^31 - 1 a side. A source without width or height resolves to itself.
    void Resolve(uint32_t sourceWidth, uint32_t sourceHeight, uint32_t& targetWidth, uint32_t& targetHeight) const;

    /** Takes a size off the front of `text`, up to its end or to a "-" behind a word. On failure `errorPosition` counts
     *  the characters taken, and `errorText` is a localised message, or empty when there was no number at all. */
    bool bParse(CGxString& text, uint32_t& errorPosition, CGxString& errorText);
    /// The same into a new record; null on failure.
    static std::unique_ptr<CGxResampleSpecification> poParse(CGxString& text, uint32_t& errorPosition,
                                                             CGxString& errorText);
    CGxString Format() const;
};
