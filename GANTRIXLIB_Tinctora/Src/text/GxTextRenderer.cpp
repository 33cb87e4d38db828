/*
 * Ties tag styles, text boxes and a background together for one body of text. The constructor puts
 * the base style last in the style list and, completed, at the bottom of the style stack; Clear
 * goes back to that stack and an empty root box. Draw lays out the root box, paints the
 * background, centres the content if asked and adds its bounds to the caller's.
 */
#include "text/GxTextRenderer.h"

#include "foundation/GxSaturate.h"
#include "frame_buffers/GxSimpleFrameBuffer.h"
#include "text/GxResourceFile.h"
#include "text/GxStyleManager.h"
#include "text/GxTextElements.h"

#include <algorithm>

namespace {

using Style = CGxTextStyle;

/// The first one also serves the tags that have none.
std::vector<Style> BuiltInStyles() {
    constexpr uint32_t kHeading = Style::kSize | Style::kBlock, kBlue = 0xFFFF0000;
    constexpr int32_t kQuoteIndent = 20;
    std::vector<Style> styles{
        {"h4", kHeading, nullptr, 14},
        {"h3", kHeading, nullptr, 16},
        {"h2", kHeading, nullptr, 20},
        {"h1", kHeading, nullptr, 28},
        {"a", Style::kColor | Style::kUnderline, nullptr, 0, kBlue},
        {"u", Style::kUnderline},
    };
    // The oblique and bold fonts come from the resource file, so without one these two tags get no
    // entry.
    if (CGxResourceFile::poGetInstance()) {
        styles.emplace_back("i", Style::kFont, CGxStyleManager::poGetInstance()->poFontOblique);
        styles.emplace_back("b", Style::kFont, CGxStyleManager::poGetInstance()->poFontBold);
    }
    styles.emplace_back("blockquote", Style::kIndent, nullptr, Style::kDefaultSize, Style::kDefaultColor, 0,
                        EGxAlign::kLeft, kQuoteIndent);
    // The zero size and colours have no effect, as Merge takes only what the flags name.
    styles.emplace_back("right", Style::kAlign, nullptr, 0, 0, 0, EGxAlign::kRight);
    styles.emplace_back("center", Style::kAlign, nullptr, 0, 0, 0, EGxAlign::kCenter);
    styles.emplace_back("left", Style::kAlign, nullptr, 0, 0, 0, EGxAlign::kLeft);
    return styles;
}

Style DefaultBaseStyle() {
    return {"p", Style::kFont | Style::kSize | Style::kBlock, CGxStyleManager::poGetInstance()->poFontRegular};
}

CGxCropSpecification TopLeftCorner() {
    // Right, bottom and size stay unset, so the root box takes the extent of its content, which
    // Draw needs for centring.
    CGxCropSpecification position;
    position.left.value = position.top.value = 0;
    return position;
}

/// Where the tile begins that covers `edge`.
int64_t nFirstTile(int64_t origin, int64_t step, int64_t edge) { return edge - ((edge - origin) % step + step) % step; }

} // namespace

CGxTextRenderer::CGxTextRenderer(std::unique_ptr<CGxTextStyle> poBaseStyle)
    : mStyles(BuiltInStyles()),
      mRoot(std::make_unique<CTextBox>(nullptr, TopLeftCorner(), 0, 0)),
      mCurrentBox(mRoot.get()) {
    mStyles.push_back(poBaseStyle ? *poBaseStyle : DefaultBaseStyle());
    mStyles.back().bComplete();
    mStyleStack.push_back(mStyles.back());
}

CGxTextRenderer::~CGxTextRenderer() = default;

bool CGxTextRenderer::bHandleTag(CTag&, CGxTextObject*&) { return false; }
bool CGxTextRenderer::bHandleScript(CTag&, CGxString&) { return false; }
bool CGxTextRenderer::bEvaluateCondition(CTag&) { return false; }
void CGxTextRenderer::OnContentChanged() {}

void CGxTextRenderer::Clear() {
    mRoot->Reset();
    // Reset has deleted the nested boxes, one of which may have been the current one.
    mCurrentBox = mRoot.get();
    mStyleStack.erase(mStyleStack.begin() + 1, mStyleStack.end());
    mObjects.DeleteAll();
    OnContentChanged();
}

void CGxTextRenderer::RemoveStyle(const CGxString& name) {
    // The base style is the last entry, and the search stops before it, so it cannot be removed by
    // name.
    const auto base = mStyles.end() - 1;
    const auto found = std::find_if(mStyles.begin(), base,
                                    [&](const Style& style) { return bGxEqualNoCase(style.sName.View(), name); });
    if (found != base) mStyles.erase(found);
}

void CGxTextRenderer::SetBackground(CGxSimpleFrameBuffer* background, uint32_t mode, const GxPoint& offset) {
    // Kept as a plain pointer, so the picture must live for as long as Draw may use it. Null means
    // no background.
    mBackground = background;
    mBackgroundMode = mode;
    mBackgroundOffset = offset;
}

void CGxTextRenderer::Draw(CGxSimpleFrameBuffer* target, const CGxRect& rect, const CGxRect* clip, CGxRect* bounds,
                           bool bForceLayout, bool bCenter) {
    if (rect.bIsEmpty() || mRoot->oChildren.empty()) return;
    CGxRect visible = clip ? *clip : rect;
    if (!visible.bIntersect({0, 0, nGxSaturateToInt(target->nGetWidth()), nGxSaturateToInt(target->nGetHeight())}))
        return;

    int32_t y = rect.top;
    mRoot->Layout(rect, y, nullptr, bForceLayout || mNeedsLayout, target->bDoubleResolution ? 2 : 1);
    mNeedsLayout = false;
    if (mBackground && !bPaintBackground(target, rect, visible)) return;

    // A reference, so that the bounds reported below include the centring.
    const CGxRect& content = mRoot->rcBounds;
    // Content 0..100 in a rectangle 0..200 moves by 50. The next Draw finds the box 50 too far to
    // the right and moves it back first, so the shifts do not add up.
    if (bCenter && content.left == rect.left && content.right < rect.right)
        mRoot->Offset({int32_t((int64_t{rect.right} - content.right) / 2), 0});
    if (bounds) bounds->Unite(content);
}

/// False when the tiles would lie outside what is visible.
bool CGxTextRenderer::bPaintBackground(CGxSimpleFrameBuffer* target, const CGxRect& rect,
                                       const CGxRect& visible) const {
    CGxRect clip = visible;
    if (mBackgroundMode == kTiled && !clip.bIntersect(rect)) return false;
    // As it is drawn: a plain picture is doubled on a double-resolution target.
    const int64_t scale = target->bDoubleResolution && !mBackground->bDoubleResolution ? 2 : 1;
    const int64_t width = scale * mBackground->nGetWidth(), height = scale * mBackground->nGetHeight();
    // Returns before nFirstTile would divide by zero. An empty picture does not keep Draw from
    // going on.
    if (width == 0 || height == 0) return true;

    const auto paintAt = [&](int64_t x, int64_t y) {
        CGxTextObject::DrawFrameBufferAt(target, mBackground, {nGxSaturateToInt(x), nGxSaturateToInt(y)}, clip, true);
    };
    const int64_t dx = mBackgroundOffset[0], dy = mBackgroundOffset[1];
    if (mBackgroundMode == kTiled) {
        // For an origin of 10, a height of 30 and clip.top 0, the first tile starts at -20 and
        // reaches to 10. Adding the step in nFirstTile makes up for % keeping the minus sign.
        for (int64_t y = nFirstTile(rect.top + dy, height, clip.top); y < clip.bottom; y += height)
            for (int64_t x = nFirstTile(rect.left + dx, width, clip.left); x < clip.right; x += width) paintAt(x, y);
    } else if (mBackgroundMode == kTopLeft) {
        paintAt(rect.left + dx, rect.top + dy);
    } else {
        // Without an offset, a picture 50 wide in 0..200 begins at 100 - 25 = 75.
        paintAt((int64_t{rect.left} + rect.right) / 2 - width / 2 + dx,
                (int64_t{rect.top} + rect.bottom) / 2 - height / 2 + dy);
    }
    return true;
}
