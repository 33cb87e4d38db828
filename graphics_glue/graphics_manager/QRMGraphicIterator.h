/*
 * Reads and edits artwork at one place in a group. The constructor makes the manager's iterator
 * over a graphic, and the methods then act on whichever graphic is current. Graphics come out as
 * wrappers and go in as handles, so results of this class can be put back through it.
 */
#pragma once

#include "graphics_manager/Factory.h"
#include "graphics_manager/QRMGraphicBase.h"
#include "tables/QRMGraphicIteratorInterface.h"
#include "tables/QRMNewGraphicIteratorInterface.h"

namespace KUB_T_MT {

/// A place among the graphics of a group.
class CQRMGraphicIterator : public TWrapper<QRMGraphicIteratorInterface> {
    using I = QRMGraphicIteratorInterface;

public:
    using TWrapper::TWrapper;
    /// A new one; empty when its factory is missing.
    CQRMGraphicIterator(HandleArgument graphic, Word x2, Word x3)
        : TWrapper(Create(QRMNewGraphicIteratorInterface::NewQRMGraphicIterator, graphic, x2, x3), kAdopted) {}

    // Adopted, as in `RemoveAndKeepCurGraphic`: the wrapper takes over the reference that the call
    // hands out.
    CQRMGraphicBase CloneCurGraphic() const { return {CallOwn(I::CloneCurGraphic, kOut), kAdopted}; }
    void AppendToCurGraphic(HandleArgument graphic) { CallOwn(I::AppendToCurGraphic, graphic); }

    // Not adopted, unlike the clone: peeking leaves the graphic in its place.
    CQRMGraphicBase PeekCurGraphic() const { return CQRMGraphicBase(CallOwn(I::PeekCurGraphic, kOut)); }
    CQRMGraphicBase RemoveAndKeepCurGraphic() { return {CallOwn(I::RemoveAndKeepCurGraphic, kOut), kAdopted}; }
    void PrependToCurGraphic(HandleArgument graphic) { CallOwn(I::PrependToCurGraphic, graphic); }
    void ReplaceCurGraphic(HandleArgument graphic) { CallOwn(I::ReplaceCurGraphic, graphic); }
    bool GetIsInBatch() const { return CallOwn(I::GetIsInBatch, kOut); }
    void SetMatrix(const Matrix* matrix) { CallOwn(I::SetMatrix, matrix); }
};

} // namespace KUB_T_MT
