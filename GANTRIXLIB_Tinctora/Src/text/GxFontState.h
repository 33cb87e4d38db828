#pragma once

#include "font_engine/FNFontDict.h"
#include "font_engine/FNText.h"
#include "foundation/GxMutex.h"
#include "text/GxFont.h"
#include "zelcore/Debug.h"

#include <string>
#include <string_view>
#include <unordered_map>

#define GX_FONT_FAILED(function, condition, message)                                                                   \
    zelcore::debug::DoSimpleAssert("GxFont", __LINE__, function, condition, message)

struct CGxFont::SState {
    /// A text and the digits of its size, kept apart: "Take 1" at 12 is not "Take 11" at 2. Views find an entry.
    using Key = std::pair<std::string, std::string>;
    using KeyView = std::pair<std::string_view, std::string_view>;
    struct KeyHash {
        using is_transparent = void;
        size_t operator()(KeyView key) const {
            const std::hash<std::string_view> hash;
            return hash(key.first) ^ (hash(key.second) << 1);
        }
    };
    struct KeyEqual {
        using is_transparent = void;
        bool operator()(KeyView a, KeyView b) const { return a == b; }
    };

    explicit SState(KUB_T_MT::FNFontDict font) : hFont(std::move(font)) {}

    /// As `CGxFont::psGetGlyph`. Finding an entry allocates nothing.
    std::shared_ptr<SGlyph> psGetGlyph(std::string_view text, float size);
    /// Null, with a report, when there is no memory for the picture.
    std::shared_ptr<SGlyph> psRender(std::string_view text, float size) const;
    /// The graphic that fills the text's outline at full strength.
    static KUB_T_MT::ContainerRef MakeTextGraphic(const KUB_T_MT::FNText& text);

    const KUB_T_MT::FNFontDict hFont;
    CGxMutex oLock;
    /// Emptied when its pictures would exceed the limit: a time code is a new text on every frame.
    std::unordered_map<Key, std::shared_ptr<SGlyph>, KeyHash, KeyEqual> oGlyphCache;
    static constexpr size_t kMostCachedBytes = 128 << 20;
    size_t nCachedBytes = 0;
};

/// Of an `SGlyph`'s image.
constexpr size_t kGxGlyphPixelBytes = 4;
