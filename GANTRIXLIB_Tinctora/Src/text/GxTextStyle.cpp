/*
 * Describes how a stretch of text looks, with nFlags telling which values are set. Merge lays a
 * partial style over another, and bComplete fills what is unset with defaults.
 */
#include "text/GxTextStyle.h"

#include "foundation/GxSaturate.h"

CGxTextStyle::CGxTextStyle(const CGxString& name, uint32_t flags, CGxFont* font, float size, uint32_t color,
                           uint32_t backgroundColor, EGxAlign align, int32_t indent)
    : sName(name),
      nFlags(flags),
      poFont(font),
      fSize(size),
      nColor(color),
      nBackgroundColor(backgroundColor),
      nAlign(align),
      nIndent(flags & kIndent ? indent : 0) {}

void CGxTextStyle::Merge(const CGxTextStyle& other) {
    sName = other.sName;
    if (other.nFlags & kFont) poFont = other.poFont;
    if (other.nFlags & kSize) fSize = other.fSize;
    if (other.nFlags & kColor) nColor = other.nColor;
    if (other.nFlags & kBackgroundColor) nBackgroundColor = other.nBackgroundColor;
    if (other.nFlags & kAlign) nAlign = other.nAlign;
    // The other flags are not taken over, so a colour merged into a style without kColor would be
    // replaced by a later bComplete.
    nFlags |= other.nFlags & (kBlock | kUnderline);
    // Indents add up: a quote of 20 inside another is indented by 40.
    nIndent = nGxSaturateToInt(double(nIndent) + other.nIndent);
    sHref = other.sHref;
}

bool CGxTextStyle::bComplete() {
    if (!(nFlags & kColor)) nColor = kDefaultColor;
    if (!(nFlags & kBackgroundColor)) nBackgroundColor = 0;
    if (!(nFlags & kAlign)) nAlign = EGxAlign::kLeft;
    if (!(nFlags & kSize)) fSize = kDefaultSize;
    nFlags |= kFont | kSize | kColor | kBackgroundColor | kAlign | kIndent;
    if (!poFont) nFlags &= ~kFont;
    return true;
}
