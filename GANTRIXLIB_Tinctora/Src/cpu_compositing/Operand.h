#pragma once

#include "cpu_compositing/GxCPUCompositingEngine.h"
#include "cpu_compositing/WorkingPicture.h"
#include "services/Gx2DTransformation.h"

#include <vector>

namespace Tinctora {

/** A picture or a LUT on the stack of a render. A provider's frame is borrowed, and never written; a picture that the
 *  operand owns is float RGBA. What answers false leaves the picture as it was. */
class CGxCPUCompositingEngine::COperand : public CGxSharedObject {
public:
    explicit COperand(const CGxFrameBuffer& borrowed) : mBorrowedFrame(&borrowed), mBorrowed(borrowed) {}
    explicit COperand(GxPicturePtr picture) : mOwned(std::move(picture)) {}
    explicit COperand(const CGx3DLUT& lut) : mLUT(&lut) {}
    /// One colour all over. It has no picture when memory runs out.
    COperand(const std::array<float, 4>& color, const CGxRect& area);
    /// The two share pixels until one of them writes.
    COperand(const COperand& other);

    /// Null for a LUT, and for a frame without pixels.
    const CGxComplexFrameBuffer* poGetPicture() const { return mBorrowed ? mBorrowed->poGet() : mOwned.get(); }
    /// Null unless it owns its picture, and only one instance holds it.
    CGxComplexFrameBuffer* poGetExclusivePicture() { return nGetRefCount() == 1 ? mOwned.get() : nullptr; }
    const CGx3DLUT* poGetLUT() const { return mLUT; }
    bool bBorrows(const CGxFrameBuffer& frame) const { return mBorrowedFrame == &frame; }

    /// Applies the pending geometry, if there is any: the picture then has the render size.
    bool Resolve(const GxPoint& renderSize);
    bool MakeOwned();
    bool FlipHorizontally();
    bool FlipVertically();

    CGx2DTransformation oGeometry; ///< still to be applied

private:
    void Adopt(GxPicturePtr picture);

    const CGxFrameBuffer* mBorrowedFrame = nullptr;
    std::optional<CGxFrameAsPicture> mBorrowed;
    GxPicturePtr mOwned;
    const CGx3DLUT* mLUT = nullptr;
};

/** An entry of the stack: an operand, which its copies share, and the operators that it has still to go through. */
class CGxCPUCompositingEngine::COperandInstance {
public:
    struct CDeferredOperator {
        COperator* poOperator;
        double fAmount;
    };

    /// A placeholder.
    COperandInstance() = default;
    /// Over a new operand.
    template <class... Arguments>
    static COperandInstance Of(Arguments&&... arguments) {
        COperandInstance instance;
        instance.poOperand = CGxRef<COperand>::Adopt(new COperand(std::forward<Arguments>(arguments)...));
        return instance;
    }

    bool bIsPlaceholder() const { return !poOperand; }
    const CGxComplexFrameBuffer* poGetPicture() const { return poOperand ? poOperand->poGetPicture() : nullptr; }
    /// The operand, which no other instance shares from now on.
    COperand& GetOwnOperand();

    /// Applies the operand's geometry, then the deferred operators. Throws the ERenderError of a failure.
    void Flush(const CGxCPUCompositingEngine& engine);

    CGxRef<COperand> poOperand;
    std::vector<CDeferredOperator> aDeferred;
};

} // namespace Tinctora
