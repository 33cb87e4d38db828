#pragma once

#include "foundation/GxUndoableObject.h"
#include "services/Gx2DTransformation.h"
#include "services/GxResampleSpecification.h"

#include <memory>

class CGxError;
class CGxXMLFile;

struct SGxFramingSettings {
    enum EOutputFit : uint32_t { kFitNone = 0, kFitInside = 1, kFitFill = 2, kFitStretch = 3 };

    CGxCropSpecification crop;
    CGxResampleSpecification resample; ///< of what the crop keeps
    GxVector2 pixelAspect = {1, 1};
    uint32_t outputFit = kFitNone;
    CGxResampleSpecification outputSize;
    bool isEnabled = false; ///< without it, sizes pass through and scales are 1
};

/// How a look's picture is cut, scaled and fitted into the output. A factor that would divide by a size of 0 is 1.
class CGxFraming : public CGxUndoableObject, public CGxUndoData, public SGxFramingSettings {
public:
    /// Width and height.
    using Size = std::array<int32_t, 2>;

    CGxFraming();
    CGxFraming(const CGxFraming& other);
    CGxFraming& operator=(const CGxFraming& other);

    /// A snapshot is a copy.
    CGxUndoData* poGetUndoData() override;
    void poSetUndoData(CGxUndoData* data) override;
    uint32_t nGetUndoSize() const override;

    /// Looks at crop, resample and pixel aspect alone.
    bool bIsIdentity() const;

    /// Appends: the crop's centre to the frame's, the resample, the pixel aspect. An `aspect` that is given stands in
    /// for the framing's own, and counts also while it is disabled.
    void BuildTransformation(const Size& frame, CGx2DTransformation& transformation, const GxVector2* aspect) const;

    /// The size after each stage.
    Size GetResampledSize(const Size& size) const;
    Size GetPixelAspectSize(const Size& size, const GxVector2* aspect) const;
    Size GetOutputSize(const Size& size) const;
    GxVector2 GetOutputScale(const Size& source, const Size& target) const;

    /// `canvas` is the source as it is fitted to the target. The content, scaled alike, and the target's window lie
    /// centred on it. A disabled framing stretches.
    void GetOutputRects(const Size& content, const Size& source, const Size& target, CGxRect& placedContent,
                        CGxRect& canvas, CGxRect& window) const;

    /// Appends a "framing" element.
    void WriteXML(CGxString& out, uint32_t indent) const;
    /// From behind its start tag to its end tag. Null and `error` for a bad value; the reader's exception passes.
    static Tinctora::CGxRef<CGxFraming> poReadXML(CGxXMLFile& reader, std::unique_ptr<CGxError>& error);
};
