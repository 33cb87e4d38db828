#pragma once

#include "foundation/GxIndex.h"
#include "text/GxTextObject.h"
#include "text/GxTextStyle.h"

#include <memory>
#include <vector>

/** Reads tagged text into a document of boxes and paragraphs, and lays the boxes out. docs/text.md lists the tags.
 *
 *  Paragraphs are NOT laid out or painted, nor are the boxes' colours and draw commands: they are only recorded, and
 *  `Draw` paints nothing but the background. To put text on a picture, call `CGxSimpleFrameBuffer::DrawText`.
 *
 *  A derived class adds tags, scripts and conditions through the four hooks. Malformed markup is absorbed without a
 *  report. One thread uses a renderer at a time, and while a resource pack is open, one thread all renderers. */
class CGxTextRenderer {
public:
    /** One tag, taken apart. */
    class CTag {
    public:
        struct SAttribute {
            CGxString sName;
            CGxString sValue; ///< without its quotes
        };

        /// `text` is what stood between the angle brackets, trimmed.
        CTag(CGxString text, bool& bHasName);

        bool bIs(std::string_view name) const { return bGxEqualNoCase(sName, name); }
        /// The first attribute of that name, in either case.
        CGxString sGetAttribute(std::string_view name, const CGxString& sDefault = CGxString()) const;

        uint32_t nHash = 0; ///< `nGxHashName` of the name
        CGxString sName;    ///< in upper case
        bool bClosing = false;
        std::vector<SAttribute> oAttributes; ///< a closing tag has none
    };

    // The document: see GxTextElements.h.
    class CTextElement;
    class CParagraph;
    class CTextBox;
    class CTabStops;
    struct SCaretMove;
    struct SDrawCommand;
    struct SObjectInstance;

    /// Any other number centres too.
    enum EBackgroundMode : uint32_t { kTiled = 0, kTopLeft = 1, kCentered = 2 };
    /// A box that would lie deeper is ignored, and a condition that holds more levels than this has no end.
    static constexpr unsigned kMaxNesting = 256;

    /// Without a base style, text is 10 pixels of the style manager's regular font. The styles "b" and "i" exist only
    /// when a resource pack is open now.
    explicit CGxTextRenderer(std::unique_ptr<CGxTextStyle> poBaseStyle = nullptr);
    virtual ~CGxTextRenderer();

    /// Appends to the document; open boxes and styles stay open for the next call. False when a tag without a name
    /// stopped it: what came before that stays.
    bool Parse(const CGxString& text);
    /// Empties the document and closes all styles.
    void Clear();
    /// The base style stays.
    void RemoveStyle(const CGxString& name);

    /// The background is not owned, and may be null.
    void SetBackground(CGxSimpleFrameBuffer* background, uint32_t mode, const GxPoint& offset);
    /** Lays the boxes out in `rect`, at scale 2 on a double-resolution target, and paints the background inside `clip`,
     *  or without one inside `rect`. `bCenter` centres content that is narrower than `rect` and starts at its left
     * edge. `bounds`, when given, grows by the boxes. Nothing happens without content or when nothing would be visible.
     */
    void Draw(CGxSimpleFrameBuffer* target, const CGxRect& rect, const CGxRect* clip, CGxRect* bounds,
              bool bForceLayout, bool bCenter);

protected:
    /** Is offered every tag but the renderer's own commands; closing tags too, but for those of TEXTBOX and IF. True
     *  consumes it. An object that it hands back is placed in the text, and must outlive the document. */
    virtual bool bHandleTag(CTag& tag, CGxTextObject*& object);
    /// Gets the text of a script block as it stands. The result is not used.
    virtual bool bHandleScript(CTag& tag, CGxString& script);
    /// True chooses the first branch of an IF.
    virtual bool bEvaluateCondition(CTag& tag);
    /// After `Clear`, and after a `Parse` that succeeded.
    virtual void OnContentChanged();

    std::vector<CGxTextStyle> mStyles; ///< the first of a name counts; the base style is the last
    CGxDeletingIndex<CGxTextObject, 0> mObjects;
    std::vector<CGxTextStyle> mStyleStack; ///< from the base style to the current one
    const std::unique_ptr<CTextBox> mRoot;
    CTextBox* mCurrentBox;

private:
    class CMarkupReader;

    bool bPaintBackground(CGxSimpleFrameBuffer* target, const CGxRect& rect, const CGxRect& visible) const;

    bool mNeedsLayout = false;
    CGxSimpleFrameBuffer* mBackground = nullptr;
    uint32_t mBackgroundMode = kTiled;
    GxPoint mBackgroundOffset{};
};
