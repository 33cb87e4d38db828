#pragma once

#include "foundation/GxCompactArray.h"
#include "foundation/GxRunTimeTypeInfo.h"
#include "foundation/GxString.h"
#include "frame_buffers/GxFrameBufferFormat.h"

#include <memory>

/** One sentence of a frame buffer's history. */
class CGxPipelineStep : public CGxRunTimeTypeInfo {
public:
    virtual std::unique_ptr<CGxPipelineStep> poClone() const = 0;
    virtual void AppendDescription(CGxString& description) const = 0;

protected:
    explicit CGxPipelineStep(CGxString text);

    CGxString mText;
};

/** How a frame buffer came to be, in words, oldest step first. It owns its steps. A step for which there is no memory
 *  is missing from it; no operation fails for that. */
class CGxPipelinePath : public CGxDeletingCompactArray<CGxPipelineStep> {
public:
    /// Free text.
    class CStringStep : public CGxPipelineStep {
    public:
        explicit CStringStep(const CGxString& text);
        std::unique_ptr<CGxPipelineStep> poClone() const override;
        void AppendDescription(CGxString& description) const override;
    };

    void AppendStep(std::unique_ptr<CGxPipelineStep> step);
    void AppendText(const CGxString& text);
    /// Appends a `Tinctora::CGxFrameBufferFormatStep`.
    void AppendFormat(const SGxFrameBufferFormat& format);
    /// Puts clones of the other's steps, in their order, in front of these.
    void InsertStepsFrom(const CGxPipelinePath& other);
    void Clear() { DeleteAll(); }
    /// Makes room for more steps. False, with nothing changed, when memory runs out.
    bool bGrow();

    /// Replaces the text by the steps, each on a line that ends in "\n".
    void GetDescription(CGxString& description) const;

private:
    void Insert(uint32_t position, std::unique_ptr<CGxPipelineStep> step);
};

namespace Tinctora {

/** A step that tells a format: "Format: Type = RGBA, Precision = 8 bits, ...". */
class CGxFrameBufferFormatStep : public CGxPipelineStep {
public:
    explicit CGxFrameBufferFormatStep(const SGxFrameBufferFormat& format);
    std::unique_ptr<CGxPipelineStep> poClone() const override;
    void AppendDescription(CGxString& description) const override;

private:
    explicit CGxFrameBufferFormatStep(const CGxString& text);
};

} // namespace Tinctora
