#pragma once

#include "foundation/GxString.h"

#include <cstdint>

class CGxComplexTransformation;
class CGxFloatingWindow;
class CGxFrameBuffer;
class CGxFraming;

namespace QB {
class IVideoFrame;
}
namespace zelcore::classref {
template <class T>
class InterfaceRef;
}
namespace Tinctora {
class CGx3DLUT;
class CGxGradingParamStorage;
class CGxShadingMask;
} // namespace Tinctora

/** What the names in an operator string stand for. An engine owns none of its inputs: it asks for them here.
 *
 *  A look-up answers null for an unknown name, and adds no reference to what it finds. */
class IGxCompDataProvider {
public:
    using VideoFrameRef = zelcore::classref::InterfaceRef<QB::IVideoFrame>;

    virtual ~IGxCompDataProvider() = default;
    virtual bool bIsValid() const = 0;
    /// May be null.
    virtual CGxFraming* poGetFraming() const = 0;
    virtual bool bGetFlag() const = 0;
    /// What to render when the caller names nothing. Eye 0 is the left or the only one, 1 the right.
    virtual CGxString sGetOperatorList(bool withSuffix, uint8_t eye) const = 0;
    virtual bool bQuery() const = 0;
    /// Whether one of the frames is marked as still lacking its camera's log curve.
    virtual bool bHasMarkedFrameBuffer() const = 0;

    virtual const CGxFrameBuffer* poGetFrameBuffer(const CGxString& name) const = 0;
    virtual Tinctora::CGx3DLUT* poGetLUT(const CGxString& name) const { return nullptr; }
    virtual Tinctora::CGxGradingParamStorage* poGetGradingStorage(const CGxString& name) const = 0;
    virtual Tinctora::CGxShadingMask* poGetShadingMask(const CGxString& name) const = 0;
    virtual CGxFloatingWindow* poGetFloatingWindow(const CGxString& name) const = 0;
    virtual CGxComplexTransformation* poGetComplexTransformation(const CGxString& name) const = 0;
    /// This very object, under any name.
    virtual bool bHasGradingStorage(const Tinctora::CGxGradingParamStorage* grading) const = 0;
    virtual VideoFrameRef* poGetVideoFrame(const CGxString& name) const { return nullptr; }

    /// Waits for the frames that are still being made. The caller does this before it renders.
    virtual void ResolvePendingFrames() {}
    virtual void Hook() {}
};
