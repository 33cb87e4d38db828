#pragma once

#include "services/GxLength.h"
#include "services/GxRect.h"

#include <cstdint>
#include <memory>

class CGxString;

/** Which part of a frame to keep. As text:
 *
 *      l10% r10% h800     terms with their letters L T R B W H
 *      10 10 640 480      left, top, width and perhaps height
 *      1920 1080          width and perhaps height, centred
 *      16:9               the largest centred area of that shape */
struct CGxCropSpecification {
    SGxLength left; ///< the four distances from the frame's edges
    SGxLength top;
    SGxLength right;
    SGxLength bottom;
    SGxLength width;
    SGxLength height;
    bool isAspect = false; ///< width and height are the terms of an aspect ratio
    /// A further crop inside the result of this one. Copies share it; it is neither compared nor written.
    std::shared_ptr<CGxCropSpecification> next;

    void Reset() { *this = CGxCropSpecification(); }
    bool operator==(const CGxCropSpecification& other) const;

    /// Whether the whole chain keeps all of every frame.
    bool bIsIdentity() const;
    /// Whether some crop of the chain has a term and is free of conflicts.
    bool bIsSet() const;
    /** True when the terms are free of conflicts. Else it flags all three terms of an axis that has them all, or tells
     *  which terms of the aspect ratio are missing. The other outputs are left alone. */
    bool GetConflicts(bool& inLeft, bool& inTop, bool& inRight, bool& inBottom, bool& inWidth, bool& inHeight,
                      bool& inAspectWidth, bool& inAspectHeight) const;

    /// The pixels that the chain keeps; the whole frame if that would be none. With `noClip` they may lie outside it.
    void Resolve(uint32_t frameWidth, uint32_t frameHeight, CGxRect& kept, bool noClip) const;

    /** Takes a crop off the front of `text`, up to its end or to a "-" behind a term. Each ":" is first given a blank
     * on both sides. On failure `errorPosition` counts the characters taken, and `errorText` is a localised message, or
     *  empty when there was no term at all. */
    bool bParse(CGxString& text, uint32_t& errorPosition, CGxString& errorText);
    /// The same into a new record; null on failure.
    static std::unique_ptr<CGxCropSpecification> poParse(CGxString& text, uint32_t& errorPosition,
                                                         CGxString& errorText);
    /// The terms with their letters: "L10% W16 : H9".
    CGxString Format() const;
};
