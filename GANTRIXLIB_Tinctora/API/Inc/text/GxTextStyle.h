#pragma once

#include "foundation/GxString.h"
#include "services/GxRect.h"

#include <cstdint>
#include <memory>
#include <string_view>

class CGxFont;

/** How a stretch of tagged text looks. Colours have red in their lowest byte, then green, blue and alpha. */
struct CGxTextStyle {
    /** A text that copies share. Markup copies a style for every tag, so one long name or link would else fill the
     *  memory. */
    class CSharedText {
    public:
        CSharedText() = default;
        CSharedText(const CGxString& text) : mText(std::make_shared<const CGxString>(text)) {}
        std::string_view View() const { return mText ? mText->View() : std::string_view(); }

    private:
        std::shared_ptr<const CGxString> mText;
    };

    /// The first six tell which fields count.
    enum EFlags : uint32_t {
        kFont = 0x1,
        kSize = 0x2,
        kColor = 0x4,
        kBackgroundColor = 0x8,
        kAlign = 0x10,
        kIndent = 0x20,
        kBlock = 0x10000, ///< the style starts a paragraph
        kUnderline = 0x20000,
    };
    static constexpr float kDefaultSize = 10;
    static constexpr uint32_t kDefaultColor = 0xFFFFFFFF;

    /// The indent is kept only with its flag.
    CGxTextStyle(const CGxString& name, uint32_t flags, CGxFont* font = nullptr, float size = kDefaultSize,
                 uint32_t color = kDefaultColor, uint32_t backgroundColor = 0, EGxAlign align = EGxAlign::kLeft,
                 int32_t indent = 0);

    /// Takes the other's name, link, flagged fields and its block and underline flags, and adds its indent.
    void Merge(const CGxTextStyle& other);
    /// Gives every field without a flag its default and its flag; a missing font stays missing. Always true.
    bool bComplete();

    CSharedText sName; ///< that of its tag
    uint32_t nFlags;
    CGxFont* poFont; ///< not owned
    float fSize;     ///< pixels per em, at scale 1
    uint32_t nColor;
    uint32_t nBackgroundColor;
    EGxAlign nAlign;
    int32_t nIndent;
    uint32_t nStart = 0; ///< for a run of a paragraph: where in the text it starts
    CSharedText sHref;
};
