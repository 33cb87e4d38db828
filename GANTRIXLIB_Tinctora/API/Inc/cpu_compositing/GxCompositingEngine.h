#pragma once

#include "foundation/GxString.h"
#include "services/GxRect.h"

#include <cstdint>

class CGxFrameBuffer;
class CGxThread;
class IGxCompDataProvider;

namespace Tinctora {
class CGxComplexFrameBuffer;
}

/** Renders an operator string: a postfix program, its tokens parted by "|". docs/rendering.md lists them.
 *
 *      frame|*grading7                             a frame, graded
 *      frame|*push|*grading7|*pop|*grading9|*fade 0.25   a quarter of the way from one grading to another */
class IGxCompositingEngine {
public:
    enum ERenderError : uint32_t {
        kNoError = 0,
        kNothingToRender = 1, ///< no operators, no provider or no output
        kBadStretch = 2,
        kNothingToPush = 3,
        kNothingToPop = 4,
        kNoPictureForOperator = 5, ///< of "*lut" or "*fwindow"
        kUnknownOperator = 6,
        kUnknownWindow = 8,
        kEmptyStack = 9,
        kTooFewOperands = 10,
        kOperatorFailed = 11,
        kDeferredOperatorFailed = 12,
        kUnknownTemplate = 13,
        kNotALUT = 14,
        kBadLUTFile = 15,
        kMissingOperand = 17, ///< no frame, LUT or file has the name; also "*stretch" on a LUT
        kCancelled = 20,
        kResultIsNoPicture = 21,
    };

    static constexpr uint32_t kReadoutLevels = 5;
    static constexpr uint32_t kReadoutBanks = 2;

    virtual ~IGxCompositingEngine() = default;
    virtual bool bIsAvailable() const = 0;
    virtual void HookA() = 0;
    virtual uint32_t nGetEngineKind() const = 0;
    virtual void HookB() = 0;

    /** Puts the picture that is left at the bottom of the stack into `output`, in that buffer's format, centred if the
     *  sizes differ. The output may be one of the provider's frames; it is written last, and not after a failure.
     *
     *  Pictures are composited at `renderSize`, and floating windows placed for `frameSize` and `eye` (0 left, 1
     *  right). `scale` is 1 at full size and 0.5 for a proxy of half of it. "*readout" feeds the threads of `bank`, and
     *  does nothing without `useReadout`. The CPU engine reads none of `origin`, `reserved`, `neutralGray` and `pass`.
     *
     *  False: see eGetLastError, which is 0 when a colour-aware engine got no conversion for the frame. */
    virtual bool bRender(const CGxString& operators, const IGxCompDataProvider* provider, const GxPoint& renderSize,
                         const GxPoint& frameSize, const GxPoint* origin, CGxFrameBuffer* output, uint64_t reserved,
                         double neutralGray, uint8_t eye, uint8_t bank, bool useReadout, double scale,
                         uint32_t pass) = 0;

    virtual ERenderError eGetLastError() const = 0;
    virtual uint32_t nGetLastErrorDetail() const = 0;
    virtual bool bQueryA() const = 0;
    virtual bool bQueryB() const = 0;
    virtual const CGxString& psGetName() const = 0;
    virtual uint32_t nQueryC() const = 0;
    /// How many kernels and built-in operators the last render ran.
    virtual uint32_t nGetKernelPassCount() const = 0;
    /// Forgets what it has built for gradings with a layer of that shader.
    virtual void InvalidateShader(const CGxString& shaderName) = 0;

    /// "*readout" waits for the thread to end, gives its buffer the picture and starts it. Not owned; null removes it.
    virtual void SetReadoutThread(CGxThread* thread, uint32_t level, uint8_t bank) = 0;
    /// Of the first bank in which the thread has that level, or null. The thread may read it while it runs.
    virtual Tinctora::CGxComplexFrameBuffer* poGetReadoutBuffer(const CGxThread* thread, uint32_t level) = 0;
};
