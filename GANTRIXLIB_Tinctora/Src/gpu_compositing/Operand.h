#pragma once

#include "Quorbit/VideoFrame.h"
#include "gpu_compositing/GxZVCompositingEngine.h"
#include "shaders/GxZVTexture.h"

#include <stdexcept>
#include <vector>

namespace Tinctora {

/// Ends a render. Its text goes to the host's log.
class CGxRenderFailure : public std::runtime_error {
public:
    explicit CGxRenderFailure(const CGxString& reason) : std::runtime_error(reason.pcGetText()) {}
};

/** A frame or a LUT on the stack of a render.
 *
 *  Nobody writes into a frame once it holds a picture: every step takes a new one from the device's pool. So an operand
 *  may hold the caller's frame, and operands and groups share frames without a copy. */
class CGxZVCompositingEngine::COperand {
public:
    VideoFrameRef frame;
    CGxRef<CGxZVTexture> poTexture;
};

/** An entry of the stack: an operand, which its copies share, and the operators that it has still to go through. */
class CGxZVCompositingEngine::COperandInstance {
public:
    struct CDeferredOperator {
        COperator* poOperator;
        double fAmount;
    };

    /// A placeholder.
    COperandInstance() = default;
    explicit COperandInstance(COperand operand) : poOperand(std::make_shared<const COperand>(std::move(operand))) {}

    bool bIsPlaceholder() const { return !poOperand; }
    /// Empty for a placeholder and a LUT.
    VideoFrameRef GetFrame() const { return poOperand ? poOperand->frame : nullptr; }

    std::shared_ptr<const COperand> poOperand;
    std::vector<CDeferredOperator> aDeferred;
};

} // namespace Tinctora
