#pragma once

#include "services/GxCropSpecification.h"
#include "text/GxTextRenderer.h"

#include <array>
#include <optional>
#include <string>

// The document of a CGxTextRenderer: boxes that hold paragraphs and further boxes. Rectangles count the target's
// pixels; sizes, insets and positions are those of scale 1. All arithmetic saturates.

/// The characters of a paragraph's text that are no text.
enum EGxTextControl : char {
    TEXT_END = 1,     ///< ends a paragraph
    TEXT_TABSTOP = 2, ///< a flow break that changes the tab stops
    TEXT_BREAK = 3,   ///< any other flow break
    TEXT_NBSP = 4,    ///< a space at which no line breaks
};

/** A part of a paragraph that answers to the pointer. */
class CGxActiveElement {
public:
    virtual ~CGxActiveElement() = default;

    CGxRect rcBounds;
};

class CGxActiveElementsContainer {
public:
    virtual ~CGxActiveElementsContainer() = default;

    void DeleteAll() { oElements.clear(); }

    std::vector<std::unique_ptr<CGxActiveElement>> oElements;
};

struct CGxTextRenderer::SCaretMove {
    uint32_t nPos = 0;
    int32_t x = 0;
    int32_t y = 0;
};

struct CGxTextRenderer::SObjectInstance {
    uint32_t nPos = 0;                 ///< of the space that holds its place
    CGxTextObject* poObject = nullptr; ///< not owned
    uint32_t nBorder = 4;
    EGxAlign nAlign = EGxAlign::kBottom;
    int32_t nElevation = 0;
};

struct CGxTextRenderer::SDrawCommand {
    enum EKind : uint32_t { kLine = 0, kRect = 1, kFillRect = 2 };

    EKind nKind = kLine;
    uint32_t nColor = 0;
    std::array<int32_t, 4> anCoordinates{}; ///< x1, y1, x2, y2
    std::array<bool, 4> abPercent{};
};

/** Ascending, and each only once. */
class CGxTextRenderer::CTabStops {
public:
    void AddTabStop(int32_t x);
    /// The first stop to the right of `x`; false when there is none.
    bool bGetNextTabStop(int32_t& out, int32_t x) const;
    void CopyTabStops(const CTabStops& from) { mStops = from.mStops; }
    void Clear() { mStops.clear(); }

private:
    std::vector<int32_t> mStops;
};

class CGxTextRenderer::CTextElement {
public:
    static constexpr CGxRect kNoBounds{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};

    explicit CTextElement(CTextBox* parent) : poParent(parent) {}
    virtual ~CTextElement() = default;

    virtual bool bIsTextBox() const = 0;
    /// `y` is where the next paragraph would begin. `scale` is 1 or 2.
    virtual void Layout(const CGxRect& rect, int32_t& y, CTabStops* tabStops, bool bForce, int32_t scale) = 0;
    /// Empty bounds stay as they are.
    virtual void Offset(const GxPoint& distance) = 0;
    /// The first active element under the point, or null.
    virtual CGxActiveElement* poHitTest(const GxPoint& point) = 0;

    CTextBox* const poParent; ///< null for the root
    CGxRect rcBounds = kNoBounds;
};

class CGxTextRenderer::CParagraph : public CTextElement {
public:
    struct SFlowBreak {
        enum EKind : int32_t { kLine = 0, kTab = 1, kX = 2, kY = 3, kSetTab = 4, kResetTabs = 5 };
        static constexpr uint32_t kPositionIsPercent = 1; ///< the flag of `kX` and `kY`
        static constexpr uint32_t kTabHasValue = 1;       ///< the flags of `kSetTab`
        static constexpr uint32_t kTabIsPercent = 2;

        uint32_t nPos = 0; ///< of its control character
        EKind nKind = kLine;
        int32_t nValue = 0;
        uint32_t nFlags = 0;
    };

    CParagraph(CTextBox* parent, const CGxTextStyle& style) : CTextElement(parent), oRuns(1, style) {}

    bool bIsTextBox() const override { return false; }
    /// Does nothing: a paragraph gets no bounds, caret moves or active elements.
    void Layout(const CGxRect&, int32_t&, CTabStops*, bool, int32_t) override {}
    void Offset(const GxPoint& distance) override;
    CGxActiveElement* poHitTest(const GxPoint& point) override;

    const std::string& sGetText() const { return mText; }
    /// Whether the text holds nothing but changes of the tab stops.
    bool bIsEmpty() const { return mTabStopCharacters == mText.size(); }

    void Append(char character);
    /// Takes the last character away if it is `TEXT_END`.
    void Reopen();
    void AddFlowBreak(SFlowBreak::EKind kind, int32_t value = 0, uint32_t flags = 0);
    /// Starts a run at the end of the text, or merges the style into the run that starts there.
    void ApplyStyle(const CGxTextStyle& style);

    std::vector<CGxTextStyle> oRuns; ///< never empty
    std::vector<SCaretMove> oCaretMoves;
    std::vector<SFlowBreak> oFlowBreaks;
    CGxActiveElementsContainer oActiveElements;
    std::vector<SObjectInstance> oObjects;
    uint32_t nLayoutState = 0; ///< a move sets it back

private:
    std::string mText;
    size_t mTabStopCharacters = 0;
};

class CGxTextRenderer::CTextBox : public CTextElement {
public:
    CTextBox(CTextBox* parent, const CGxCropSpecification& position, uint32_t fill, uint32_t stroke);

    bool bIsTextBox() const override { return true; }
    /// Unless forced, a rectangle of the last one's size and scale only moves the box.
    void Layout(const CGxRect& rect, int32_t& y, CTabStops* tabStops, bool bForce, int32_t scale) override;
    void Offset(const GxPoint& distance) override;
    CGxActiveElement* poHitTest(const GxPoint& point) override;

    /// The new last child and current paragraph.
    CParagraph* poNewParagraph(const CGxTextStyle& style);
    /// Only the position, the alignments and the bounds stay.
    void Reset();
    /// The bounds that a layout in `rect` gives. Where that would only move the box, it stays where it is.
    CGxRect rcGetBounds(const CGxRect& rect, bool bForce, int32_t scale);

    std::vector<std::unique_ptr<CTextElement>> oChildren;
    CTabStops oTabStops;
    CGxCropSpecification oPosition; ///< inside the rectangle in which it is laid out
    EGxAlign nHAlign = EGxAlign::kLeft;
    EGxAlign nVAlign = EGxAlign::kTop;
    CParagraph* poCurrentParagraph = nullptr;
    std::array<int32_t, 4> anInsets{}; ///< between the box and its paragraphs: left, top, right, bottom
    bool bHeightDependent;             ///< another height alone needs a new layout
    uint32_t nFill;
    uint32_t nStroke;
    std::vector<SDrawCommand> oOverCommands;
    std::vector<SDrawCommand> oCommands;

private:
    /// The move that takes the place of a layout in `rect`, if one does.
    std::optional<GxPoint> GetMoveInto(const CGxRect& rect, bool bForce, int32_t scale) const;
    void LayOutParagraphs(const CGxRect& content, int32_t& y, bool bForce, int32_t scale);

    std::optional<CGxRect> mLaidOutIn;
    int32_t mLaidOutScale = 1;
};
