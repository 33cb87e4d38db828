#include "graphics_manager/QRMPaint.h"

namespace KUB_T_MT {

template <class Cell>
void CQRMPaint::GetPattern(auto method, Cell* cell, Word a2, Word a3, Word a4, Word a5, CQRMPaint* paint, Word a7,
                           CQRMColorSpace* colorSpace, Word a9, CQRMFunction* function) const {
    // A group comes through the last output, a recording through the first.
    constexpr bool kIsGroup = std::is_same_v<Cell, CQRMGraphicGroup>;
    Handle cellHandle = nullptr, paintHandle = nullptr, colorSpaceHandle = nullptr, functionHandle = nullptr;
    IgnoreError(InvokeOwn(method, kIsGroup ? nullptr : &cellHandle, a2, a3, a4, &paintHandle, a7, a5, &colorSpaceHandle,
                          a9, &functionHandle, kIsGroup ? &cellHandle : nullptr));

    if (cell) *cell = Cell(cellHandle);
    if (colorSpace) *colorSpace = CQRMColorSpace(colorSpaceHandle);
    if (function) *function = CQRMFunction(functionHandle);
    // Last: `paint` may be this wrapper, and hold the last reference to the owner of the others.
    if (paint) *paint = CQRMPaint(paintHandle);
}

void CQRMPaint::GetPatternParameters(CQRMDisplayListPort* cell, Word a2, Word a3, Word a4, Word a5, CQRMPaint* paint,
                                     Word a7, CQRMColorSpace* colorSpace, Word a9, CQRMFunction* function) const {
    GetPattern(I::GetPatternParameters, cell, a2, a3, a4, a5, paint, a7, colorSpace, a9, function);
}

void CQRMPaint::GetPatternParameters2(CQRMDisplayList& cell, Word a2, Word a3, Word a4, Word a5, CQRMPaint* paint,
                                      Word a7, CQRMColorSpace* colorSpace, Word a9, CQRMFunction* function) const {
    GetPattern(I::GetPatternParameters2, &cell, a2, a3, a4, a5, paint, a7, colorSpace, a9, function);
}

void CQRMPaint::GetPatternParameters2(CQRMGraphicGroup& cell, Word a2, Word a3, Word a4, Word a5, CQRMPaint* paint,
                                      Word a7, CQRMColorSpace* colorSpace, Word a9, CQRMFunction* function) const {
    GetPattern(I::GetPatternParameters2, &cell, a2, a3, a4, a5, paint, a7, colorSpace, a9, function);
}

} // namespace KUB_T_MT
