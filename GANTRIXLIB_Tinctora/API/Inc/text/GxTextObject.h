#pragma once

#include "foundation/GxString.h"
#include "services/GxRect.h"

#include <cstdint>

class CGxSimpleFrameBuffer;

/** Something that stands in a text in the place of a character. */
class CGxTextObject {
public:
    CGxTextObject() = default;
    CGxTextObject(const CGxTextObject&) = delete;
    CGxTextObject& operator=(const CGxTextObject&) = delete;
    virtual ~CGxTextObject() = default;

    virtual const CGxString* psGetName() const = 0;
    /// For an object that changes by itself: whether it does, and its next step. The renderer calls neither.
    virtual bool bIsAnimated() const { return false; }
    virtual void Animate() {}
    virtual uint32_t nGetWidth() const = 0;
    virtual uint32_t nGetHeight() const = 0;
    /// `position` and `clip` are those of scale 1, also on a double-resolution target.
    virtual void Draw(CGxSimpleFrameBuffer* target, const GxPoint& position, const CGxRect& clip) = 0;

    /// Draws all of `source`. `position` and `clip` count the target's pixels.
    static void DrawFrameBufferAt(CGxSimpleFrameBuffer* target, const CGxSimpleFrameBuffer* source,
                                  const GxPoint& position, const CGxRect& clip, bool bBlend);
};

/** An image in a text. */
class CGxTextObjectSimpleFrameBuffer : public CGxTextObject {
public:
    CGxTextObjectSimpleFrameBuffer(const CGxString& name, CGxSimpleFrameBuffer* frameBuffer)
        : sName(name), poFrameBuffer(frameBuffer) {}
    ~CGxTextObjectSimpleFrameBuffer() override;

    const CGxString* psGetName() const override { return &sName; }
    uint32_t nGetWidth() const override;
    uint32_t nGetHeight() const override;
    void Draw(CGxSimpleFrameBuffer* target, const GxPoint& position, const CGxRect& clip) override;

    const CGxString sName;
    CGxSimpleFrameBuffer* const poFrameBuffer;
    /// Whether the image is deleted with the object.
    bool bOwnsFrameBuffer = false;
};
