/*
 * Lays out text boxes, which hold paragraphs and further boxes, and finds the active element under
 * a point. CTextBox::Layout resolves the box's position, stacks its paragraphs, aligns them, and
 * then lays out the nested boxes in the resulting rectangle. The rectangle and scale of the last
 * layout are remembered, so that a call with the same size and scale just moves everything by
 * Offset. Adding content does not clear that memory, so the caller has to force a layout
 * afterwards.
 */
#include "text/GxTextElements.h"

#include "foundation/GxSaturate.h"
#include "text/GxFont.h"

#include <algorithm>
#include <cmath>

using CParagraph = CGxTextRenderer::CParagraph;
using CTextBox = CGxTextRenderer::CTextBox;

namespace {

int32_t nSum(double a, double b) { return nGxSaturateToInt(a + b); }
int32_t nDifference(double a, double b) { return nGxSaturateToInt(a - b); }

CGxRect Moved(const CGxRect& rect, const GxPoint& by) {
    return {nSum(rect.left, by[0]), nSum(rect.top, by[1]), nSum(rect.right, by[0]), nSum(rect.bottom, by[1])};
}

CGxRect MovedUnlessEmpty(const CGxRect& rect, const GxPoint& by) { return rect.bIsEmpty() ? rect : Moved(rect, by); }

/// A negative factor makes it larger.
CGxRect Shrunk(const CGxRect& rect, const std::array<int32_t, 4>& insets, double factor) {
    if (rect.bIsEmpty()) return rect;
    // The insets go left, top, right, bottom. An inset of 10 at factor 2 turns 0..400 into
    // 20..380, and at factor -2 it turns 20..100 into 0..120.
    return {nSum(rect.left, factor * insets[0]), nSum(rect.top, factor * insets[1]),
            nDifference(rect.right, factor * insets[2]), nDifference(rect.bottom, factor * insets[3])};
}

/// Where the position lies in `rect`. It is worked out at scale 1, so that both scales give the same proportions.
CGxRect OuterRectangle(const CGxCropSpecification& position, const CGxRect& rect, int32_t scale) {
    CGxRect frame = rect, outer;
    if (scale > 1) frame.ScaleDown(true);
    position.Resolve(std::max(frame.nGetWidth(), 0), std::max(frame.nGetHeight(), 0), outer, /*noClip=*/true);
    if (scale > 1) outer.ScaleUp(true);
    // Resolve was given only a width and a height, so its result is still relative to the corner
    // of rect.
    return MovedUnlessEmpty(outer, {rect.left, rect.top});
}

int32_t nGapAfterParagraph(const CGxTextStyle& style, int32_t scale) {
    constexpr double kPartOfALine = 0.6;
    const CGxFont* const font = style.poFont;
    if (!font) return 0;
    // At scale 1, a size of 20 and a line height of 1200 with 1000 units per em give a line of 24,
    // and the gap is (24 + 1) * 0.6 + 0.5 = 15.5 before the conversion.
    const float line = font->nUnitsPerEm ? std::ceil(scale * style.fSize * font->nLineHeight / font->nUnitsPerEm) : 0;
    return nGxSaturateToInt((line + 1.0) * kPartOfALine + 0.5);
}

/** One direction of a box: the rules are the same across and down. */
struct SAxis {
    int32_t CGxRect::*begin;
    int32_t CGxRect::*end;
    bool bBeginIsSet;
    bool bEndIsSet;
    bool bSizeIsSet;
    bool bAlignsToEnd;
    bool bAlignsToCenter;

    bool bHasExtent(const CGxRect& rect) const { return rect.*begin < rect.*end; }

    /// Puts the content's bounds into the outer rectangle, and answers how far the paragraphs must follow.
    int32_t nPlace(CGxRect& bounds, const CGxRect& outer) const {
        const int64_t toBegin = int64_t{outer.*begin} - bounds.*begin, toEnd = int64_t{outer.*end} - bounds.*end;
        // Here the box has an extent of its own. For outer 0..200 and content 0..50, toBegin is 0
        // and toEnd is 150, so the paragraphs move by 150 to the end or by 75 to the centre.
        if (bSizeIsSet || (bBeginIsSet && bEndIsSet)) {
            const int64_t shift = bAlignsToEnd ? toEnd : bAlignsToCenter ? toBegin + (toEnd - toBegin) / 2 : toBegin;
            // Has to be asked before the bounds take over the outer edges, which would hide that
            // there was no content.
            const bool bHasContent = !bounds.bIsEmpty();
            bounds.*begin = outer.*begin;
            bounds.*end = outer.*end;
            return bHasContent ? nGxSaturateToInt(shift) : 0;
        }
        // With only the end set, the content slides until it touches that edge: 0..80 in an outer
        // rectangle ending at 300 becomes 220..300.
        if (!bEndIsSet || !bHasExtent(bounds)) return 0;
        bounds.*begin = nSum(bounds.*begin, toEnd);
        bounds.*end = outer.*end;
        return nGxSaturateToInt(toEnd);
    }

    /// A nested box gives its own boxes the room of its content. Without content it keeps one pixel at a set edge.
    void FitNested(CGxRect& bounds, CGxRect& outer) const {
        if (bHasExtent(bounds)) {
            if (bSizeIsSet || bBeginIsSet) outer.*begin = bounds.*begin;
            if (bSizeIsSet || bEndIsSet) outer.*end = bounds.*end;
        } else if (bBeginIsSet || bEndIsSet) {
            bounds.*begin = bBeginIsSet ? outer.*begin : outer.*end;
            bounds.*end = nSum(bounds.*begin, 1);
        }
    }
};

std::array<SAxis, 2> AxesOf(const CTextBox& box) {
    const CGxCropSpecification& position = box.oPosition;
    return {{{&CGxRect::left, &CGxRect::right, position.left.bIsSet(), position.right.bIsSet(), position.width.bIsSet(),
              box.nHAlign == EGxAlign::kRight, box.nHAlign == EGxAlign::kCenter},
             {&CGxRect::top, &CGxRect::bottom, position.top.bIsSet(), position.bottom.bIsSet(),
              position.height.bIsSet(), box.nVAlign == EGxAlign::kBottom, box.nVAlign == EGxAlign::kCenter}}};
}

} // namespace

void CGxTextRenderer::CTabStops::AddTabStop(int32_t x) {
    // Keeps the stops sorted and free of duplicates; the binary search in bGetNextTabStop needs
    // the order.
    const auto place = std::lower_bound(mStops.begin(), mStops.end(), x);
    if (place == mStops.end() || *place != x) mStops.insert(place, x);
}

bool CGxTextRenderer::CTabStops::bGetNextTabStop(int32_t& out, int32_t x) const {
    // Looks strictly to the right of x: with stops at 50 and 100, x = 50 gives 100, while x = 100
    // finds none and leaves out unchanged.
    const auto next = std::upper_bound(mStops.begin(), mStops.end(), x);
    if (next == mStops.end()) return false;
    out = *next;
    return true;
}

void CParagraph::Offset(const GxPoint& distance) {
    if (distance == GxPoint{}) return;
    for (SCaretMove& move : oCaretMoves) {
        move.x = nSum(move.x, distance[0]);
        move.y = nSum(move.y, distance[1]);
    }
    rcBounds = MovedUnlessEmpty(rcBounds, distance);
    nLayoutState = 0;
}

CGxActiveElement* CParagraph::poHitTest(const GxPoint& point) {
    for (const auto& element : oActiveElements.oElements) {
        const CGxRect& area = element->rcBounds;
        // The right and bottom edges lie outside, so a point on the border between two neighbours
        // hits just one of them.
        if (point[0] >= area.left && point[0] < area.right && point[1] >= area.top && point[1] < area.bottom)
            return element.get();
    }
    return nullptr;
}

void CParagraph::Append(char character) {
    mText += character;
    mTabStopCharacters += character == TEXT_TABSTOP;
}

void CParagraph::Reopen() {
    if (mText.ends_with(TEXT_END)) mText.pop_back();
}

void CParagraph::AddFlowBreak(SFlowBreak::EKind kind, int32_t value, uint32_t flags) {
    // Noted before Append, so that the position is the index of the character that stands for the
    // break.
    oFlowBreaks.push_back({uint32_t(mText.size()), kind, value, flags});
    Append(kind < SFlowBreak::kSetTab ? TEXT_BREAK : TEXT_TABSTOP);
}

void CParagraph::ApplyStyle(const CGxTextStyle& style) {
    // If no text has followed the last run yet, the style goes into it instead of leaving an empty
    // run behind. With 5 characters and the last run starting at 0, a new run starts at 5.
    if (oRuns.back().nStart == mText.size())
        oRuns.back().Merge(style);
    else
        oRuns.emplace_back(style).nStart = uint32_t(mText.size());
}

CTextBox::CTextBox(CTextBox* parent, const CGxCropSpecification& position, uint32_t fill, uint32_t stroke)
    : CTextElement(parent), oPosition(position), bHeightDependent(parent), nFill(fill), nStroke(stroke) {}

CParagraph* CTextBox::poNewParagraph(const CGxTextStyle& style) {
    oChildren.push_back(std::make_unique<CParagraph>(this, style));
    return poCurrentParagraph = static_cast<CParagraph*>(oChildren.back().get());
}

void CTextBox::Reset() {
    oTabStops.Clear();
    oChildren.clear();
    oOverCommands.clear();
    oCommands.clear();
    poCurrentParagraph = nullptr;
    bHeightDependent = false;
    nFill = nStroke = 0;
    anInsets = {};
    mLaidOutIn.reset();
}

std::optional<GxPoint> CTextBox::GetMoveInto(const CGxRect& rect, bool bForce, int32_t scale) const {
    // The height counts only for boxes that depend on it. After a layout at (0, 0), a rectangle of
    // the same size at (30, 10) gives the answer (30, 10).
    if (bForce || !mLaidOutIn || scale != mLaidOutScale || rect.nGetWidth() != mLaidOutIn->nGetWidth() ||
        (bHeightDependent && rect.nGetHeight() != mLaidOutIn->nGetHeight()))
        return std::nullopt;
    return GxPoint{nDifference(rect.left, mLaidOutIn->left), nDifference(rect.top, mLaidOutIn->top)};
}

CGxRect CTextBox::rcGetBounds(const CGxRect& rect, bool bForce, int32_t scale) {
    // The box itself stays where it is; just the answer is moved.
    if (const auto move = GetMoveInto(rect, bForce, scale)) return MovedUnlessEmpty(rcBounds, *move);
    int32_t y = rect.top;
    Layout(rect, y, nullptr, bForce, scale);
    return rcBounds;
}

void CTextBox::Layout(const CGxRect& rect, int32_t& y, CTabStops*, bool bForce, int32_t scale) {
    if (const auto move = GetMoveInto(rect, bForce, scale)) return Offset(*move);
    mLaidOutIn = rect;
    mLaidOutScale = scale;
    rcBounds = kNoBounds;
    CGxRect outer = OuterRectangle(oPosition, rect, scale);
    if (outer.bIsEmpty()) return;

    const CGxRect content = Shrunk(outer, anInsets, scale);
    LayOutParagraphs(content, y, bForce, scale);
    const std::array<SAxis, 2> axes = AxesOf(*this);
    const GxPoint shift{axes[0].nPlace(rcBounds, outer), axes[1].nPlace(rcBounds, outer)};
    if (poParent)
        for (const SAxis& axis : axes) axis.FitNested(rcBounds, outer);

    // Nested boxes wait until FitNested has settled outer, and so need no shift. The paragraphs
    // were placed before their alignment was known and catch up here.
    for (const auto& child : oChildren) {
        if (child->bIsTextBox()) {
            int32_t childY = content.top;
            child->Layout(outer, childY, nullptr, bForce, scale);
            rcBounds.Unite(child->rcBounds);
        } else {
            child->Offset(shift);
        }
    }
}

void CTextBox::LayOutParagraphs(const CGxRect& content, int32_t& y, bool bForce, int32_t scale) {
    y = content.top;
    oTabStops.Clear();
    for (const auto& child : oChildren) {
        if (child->bIsTextBox()) continue;
        auto& paragraph = static_cast<CParagraph&>(*child);
        if (paragraph.bIsEmpty()) continue;
        paragraph.Layout(content, y, &oTabStops, bForce, scale);
        // The gap pushes the next paragraph down but does not count in rcBounds.
        y = nSum(y, nGapAfterParagraph(paragraph.oRuns.back(), scale));
        rcBounds.Unite(Shrunk(paragraph.rcBounds, anInsets, -scale));
    }
}

void CTextBox::Offset(const GxPoint& distance) {
    if (distance == GxPoint{}) return;
    for (const auto& child : oChildren) child->Offset(distance);
    // Moves along, so that GetMoveInto keeps measuring from where the content now is.
    if (mLaidOutIn) mLaidOutIn = Moved(*mLaidOutIn, distance);
    rcBounds = MovedUnlessEmpty(rcBounds, distance);
}

CGxActiveElement* CTextBox::poHitTest(const GxPoint& point) {
    for (const auto& child : oChildren)
        if (CGxActiveElement* const element = child->poHitTest(point)) return element;
    return nullptr;
}
