#include "services/GxLocalizationDictionary.h"
#include "text/GxResourceFile.h"
#include "text/GxTextElements.h"

#include <algorithm>

namespace {

using SFlowBreak = CGxTextRenderer::CParagraph::SFlowBreak;
using SDrawCommand = CGxTextRenderer::SDrawCommand;

constexpr size_t kNone = std::string_view::npos;
constexpr std::string_view kElseTag = "<else>", kEndIfTag = "</if>";

struct SEntity {
    std::string_view text;
    char character;
};
constexpr SEntity kEntities[] = {{"&lt;", '<'}, {"&gt;", '>'}, {"&amp;", '&'}, {"&nbsp;", TEXT_NBSP}};

bool bBeginsWith(std::string_view text, std::string_view prefix) {
    return bGxEqualNoCase(text.substr(0, prefix.size()), prefix);
}

/// "12" or "12%".
bool bGetCoordinate(CGxString text, int32_t& value, bool& bPercent) {
    bPercent = text.bEndsWith("%");
    if (bPercent) text.CutRight(1);
    text.Trim();
    return text.bGetInt(value);
}

uint32_t nColorOrNone(const CGxString& text) {
    uint32_t color = 0;
    return text.bGetColor(color) ? color : 0;
}

/// `word` is the one that names `align`; "center" always centres.
EGxAlign nReadAlignment(const CGxString& text, std::string_view word, EGxAlign align, EGxAlign otherwise) {
    return bGxEqualNoCase(text, "center") ? EGxAlign::kCenter : bGxEqualNoCase(text, word) ? align : otherwise;
}

std::array<int32_t, 4> ReadInsets(CGxString text) {
    std::array<int32_t, 4> values{};
    size_t count = 0;
    for (CGxString token; count < values.size() && text.bExtractToken(CGxString::kBlanks, token); ++count)
        values[count] = token.nGetInt();
    if (count == 1) return {values[0], values[0], values[0], values[0]};
    if (count == 2) return {values[0], values[1], values[0], values[1]};
    return values;
}

/** Where the branches of a condition end. */
struct SSection {
    size_t nElse = kNone; ///< the "<" of its last ELSE
    size_t nBehindEnd;
};

SSection FindSection(std::string_view text, size_t start) {
    SSection section{kNone, text.size()};
    unsigned depth = 0;
    for (size_t at = text.find('<', start); at != kNone; at = text.find('<', at + 1)) {
        const bool bClosing = text.substr(at).starts_with("</");
        const std::string_view name = text.substr(at + 1 + bClosing);
        if (bBeginsWith(name, "if ") || bBeginsWith(name, "if>")) {
            if (bClosing && depth == 0) return {section.nElse, at + kEndIfTag.size()};
            depth += bClosing ? -1 : 1;
            // Every level searches its own section, so without a limit the time would grow with the text's square.
            if (depth > CGxTextRenderer::kMaxNesting) break;
        } else if (depth == 0 && bBeginsWith(name, "else>")) {
            section.nElse = at;
        }
    }
    return section;
}

} // namespace

/** One call of Parse: walks the text once, and adds what it finds to the renderer's document. */
class CGxTextRenderer::CMarkupReader {
public:
    /// Writes into `text`.
    CMarkupReader(CGxTextRenderer& renderer, CGxString& text)
        : mRenderer(renderer), mBuffer(text.pcGetBuffer(text.nGetLength())), mText(mBuffer, text.nGetLength()) {}

    bool bRead() {
        oParagraph().Reopen();
        while (mAt < mText.size()) {
            AppendText(TakeUpTo('<'));
            if (mAt < mText.size() && !bReadTag(CGxString(TakeUpTo('>')))) return false;
        }
        if (!oParagraph().bIsEmpty()) oParagraph().Append(TEXT_END);
        return true;
    }

private:
    CTextBox& oBox() { return *mRenderer.mCurrentBox; }
    const CGxTextStyle& oStyle() { return mRenderer.mStyleStack.back(); }
    CParagraph& oParagraph() {
        return *(oBox().poCurrentParagraph ? oBox().poCurrentParagraph : oBox().poNewParagraph(oStyle()));
    }

    /// The delimiter is passed over.
    std::string_view TakeUpTo(char delimiter) {
        const size_t start = mAt, end = std::min(mText.find(delimiter, mAt), mText.size());
        mAt = std::min(end + 1, mText.size());
        return mText.substr(start, end - start);
    }

    void AppendText(std::string_view text) {
        CParagraph& paragraph = oParagraph();
        for (size_t i = 0; i < text.size(); ++i) {
            if (text[i] == '\n' || text[i] == '\r') continue;
            if (text[i] != '&') {
                paragraph.Append(text[i]);
                continue;
            }
            for (const SEntity& entity : kEntities) {
                if (!bBeginsWith(text.substr(i), entity.text)) continue;
                paragraph.Append(entity.character);
                i += entity.text.size() - 1;
                break;
            }
        }
    }

    bool bReadTag(CGxString text) {
        text.Trim();
        bool bHasName = false;
        CTag tag(text, bHasName);
        if (!bHasName) return false;

        mObject = nullptr;
        if (tag.bClosing) {
            CloseTag(tag);
        } else {
            mArguments = std::move(text);
            mArguments.CutLeft(tag.sName.nGetLength());
            mArguments.Trim();
            if (!bRunCommand(tag) && !mRenderer.bHandleTag(tag, mObject)) OpenStyle(tag);
        }
        if (mObject) PlaceObject(tag);
        return true;
    }

    bool bRunCommand(CTag& tag) {
        struct SCommand {
            std::string_view name;
            void (CMarkupReader::*run)(CTag&);
            uint32_t nHash = nGxHashName(name);
        };
        static constexpr SCommand kCommands[] = {
            {"TEXTBOX", &CMarkupReader::OpenBox},
            {"BORDER", &CMarkupReader::SetBorder},
            {"IF", &CMarkupReader::ChooseBranch},
            {"ELSE", &CMarkupReader::Ignore},
            {"X", &CMarkupReader::MoveTo<SFlowBreak::kX>},
            {"Y", &CMarkupReader::MoveTo<SFlowBreak::kY>},
            {"BR", &CMarkupReader::Break<SFlowBreak::kLine>},
            {"TAB", &CMarkupReader::Tab},
            {"SETTAB", &CMarkupReader::SetTab},
            {"RESETTABS", &CMarkupReader::Break<SFlowBreak::kResetTabs>},
            {"IMG", &CMarkupReader::FindImage},
            {"FG", &CMarkupReader::OpenColor<&CGxTextStyle::nColor>},
            {"BG", &CMarkupReader::OpenColor<&CGxTextStyle::nBackgroundColor>},
            {"LINE", &CMarkupReader::AddDrawCommand<SDrawCommand::kLine>},
            {"RECT", &CMarkupReader::AddDrawCommand<SDrawCommand::kRect>},
            {"FILLRECT", &CMarkupReader::AddDrawCommand<SDrawCommand::kFillRect>},
            {"GANTRIXSCRIPT", &CMarkupReader::ReadScript},
            {"GANTRIXCRIPT", &CMarkupReader::ReadScript},
        };
        for (const SCommand& command : kCommands) {
            if (command.nHash != tag.nHash || !tag.bIs(command.name)) continue;
            (this->*command.run)(tag);
            return true;
        }
        return false;
    }

    void Ignore(CTag&) {}

    // Styles

    CGxTextStyle& oPushCopyOfStyle() {
        mRenderer.mStyleStack.push_back(oStyle());
        CGxTextStyle& style = mRenderer.mStyleStack.back();
        style.nFlags &= ~CGxTextStyle::kBlock;
        return style;
    }

    void ContinueInStyle(bool bInNewParagraph) {
        if (!bInNewParagraph || oParagraph().bIsEmpty()) return oParagraph().ApplyStyle(oStyle());
        oParagraph().Append(TEXT_END);
        oBox().poNewParagraph(oStyle());
    }

    void OpenStyle(const CTag& tag) {
        const std::vector<CGxTextStyle>& styles = mRenderer.mStyles;
        const auto known = std::find_if(styles.begin(), styles.end(),
                                        [&](const CGxTextStyle& style) { return tag.bIs(style.sName.View()); });
        CGxTextStyle& style = oPushCopyOfStyle();
        style.Merge(known != styles.end() ? *known : styles.front());
        if (known == styles.end()) style.sName = tag.sName;
        style.sHref = tag.bIs("a") ? tag.sGetAttribute("href") : CGxTextStyle::CSharedText();
        ContinueInStyle(style.nFlags & CGxTextStyle::kBlock);
    }

    template <uint32_t CGxTextStyle::*color>
    void OpenColor(CTag& tag) {
        CGxTextStyle& style = oPushCopyOfStyle();
        tag.sName.MakeLower();
        style.sName = tag.sName;
        style.*color = nColorOrNone(mArguments);
        ContinueInStyle(false);
    }

    void CloseTag(CTag& tag) {
        if (tag.bIs("TEXTBOX")) return CloseBox();
        if (tag.bIs("IF") || mRenderer.bHandleTag(tag, mObject)) return;
        const bool bWasBlock = oStyle().nFlags & CGxTextStyle::kBlock;
        if (mRenderer.mStyleStack.size() > 1 && tag.bIs(oStyle().sName.View())) mRenderer.mStyleStack.pop_back();
        ContinueInStyle(bWasBlock);
    }

    // Boxes

    unsigned nGetBoxDepth() {
        unsigned depth = 0;
        for (const CTextBox* box = oBox().poParent; box; box = box->poParent) ++depth;
        return depth;
    }

    void OpenBox(CTag& tag) {
        CGxString positionText = tag.sGetAttribute("position", "W100% H100%"), errorText;
        uint32_t errorPosition = 0;
        const auto position = CGxCropSpecification::poParse(positionText, errorPosition, errorText);
        if (!position || nGetBoxDepth() == kMaxNesting) return;

        oParagraph().Append(TEXT_END);
        auto box = std::make_unique<CTextBox>(&oBox(), *position, nColorOrNone(tag.sGetAttribute("fill")),
                                              nColorOrNone(tag.sGetAttribute("stroke")));
        box->nHAlign = nReadAlignment(tag.sGetAttribute("halign"), "right", EGxAlign::kRight, EGxAlign::kLeft);
        box->nVAlign = nReadAlignment(tag.sGetAttribute("valign"), "bottom", EGxAlign::kBottom, EGxAlign::kTop);
        box->anInsets = ReadInsets(tag.sGetAttribute("border"));
        box->poNewParagraph(oStyle());
        mRenderer.mCurrentBox = static_cast<CTextBox*>(oBox().oChildren.emplace_back(std::move(box)).get());
        mRenderer.mRoot->bHeightDependent = true;
    }

    void CloseBox() {
        if (!oBox().poParent) return;
        if (!oParagraph().bIsEmpty()) oParagraph().Append(TEXT_END);
        mRenderer.mCurrentBox = oBox().poParent;
        oParagraph().Reopen();
    }

    void SetBorder(CTag&) { oBox().anInsets = ReadInsets(mArguments); }

    template <SDrawCommand::EKind kind>
    void AddDrawCommand(CTag&) {
        CGxString token;
        const auto bNextToken = [&] { return mArguments.bExtractToken(CGxString::kBlanks, token); };
        if (!bNextToken()) return;
        const bool bOver = bGxEqualNoCase(token, "over");
        if (bOver && !bNextToken()) return;

        SDrawCommand command{kind};
        for (size_t i = 0; i < command.anCoordinates.size(); ++i)
            if (!bGetCoordinate(token, command.anCoordinates[i], command.abPercent[i]) || !bNextToken()) return;
        command.nColor = nColorOrNone(token + mArguments);
        (bOver ? oBox().oOverCommands : oBox().oCommands).push_back(command);
    }

    // Flow breaks

    template <SFlowBreak::EKind kind>
    void Break(CTag&) {
        oParagraph().AddFlowBreak(kind);
    }

    template <SFlowBreak::EKind kind>
    void MoveTo(CTag&) {
        if (kind == SFlowBreak::kY) mRenderer.mRoot->bHeightDependent = true;
        int32_t value = 0;
        if (bool bPercent = false; bGetCoordinate(mArguments, value, bPercent))
            oParagraph().AddFlowBreak(kind, value, bPercent ? SFlowBreak::kPositionIsPercent : 0);
    }

    void Tab(CTag&) {
        if (oStyle().nAlign == EGxAlign::kLeft) oParagraph().AddFlowBreak(SFlowBreak::kTab);
    }

    void SetTab(CTag&) {
        int32_t value = 0;
        uint32_t flags = 0;
        if (bool bPercent = false; bGetCoordinate(mArguments, value, bPercent))
            flags = SFlowBreak::kTabHasValue | (bPercent ? SFlowBreak::kTabIsPercent : 0);
        oParagraph().AddFlowBreak(SFlowBreak::kSetTab, value, flags);
    }

    // Objects

    void FindImage(CTag& tag) {
        const CGxString source = tag.sGetAttribute("src");
        mObject = mRenderer.mObjects.poFind(source);
        CGxResourceFile* const pack = CGxResourceFile::poGetInstance();
        CGxString name = source;
        if (mObject || !pack || !name.bCutPrefix("res:", /*bCaseSensitive=*/false)) return;
        if (CGxSimpleFrameBuffer* const image = pack->poGetImage(name)) {
            auto object = std::make_unique<CGxTextObjectSimpleFrameBuffer>(source, image);
            mRenderer.mObjects.bSet(source, object.get());
            mObject = object.release();
        }
    }

    void PlaceObject(const CTag& tag) {
        SObjectInstance instance{uint32_t(oParagraph().sGetText().size()), mObject};
        tag.sGetAttribute("border").bGetUInt(instance.nBorder);
        instance.nAlign = nReadAlignment(tag.sGetAttribute("align"), "top", EGxAlign::kTop, EGxAlign::kBottom);
        tag.sGetAttribute("elevation").bGetInt(instance.nElevation);
        oParagraph().oObjects.push_back(instance);
        oParagraph().Append(' ');
    }

    // Conditions and scripts

    void ChooseBranch(CTag& tag) {
        const bool bFirstBranch = mRenderer.bEvaluateCondition(tag);
        const SSection section = FindSection(mText, mAt);
        if (!bFirstBranch) {
            mAt = section.nElse != kNone ? section.nElse + kElseTag.size() : section.nBehindEnd;
        } else if (section.nElse != kNone) {
            // The branch moves up to what follows the section, so that the rest of the text stays where it is.
            mAt = std::copy_backward(mBuffer + mAt, mBuffer + section.nElse, mBuffer + section.nBehindEnd) - mBuffer;
            mNextEndTag = 0;
        }
    }

    void ReadScript(CTag& tag) {
        if (mNextEndTag < mAt) mNextEndTag = std::min(mText.find("</", mAt), mText.size());
        const CGxString endTag = "</" + tag.sName + ">";
        if (!bBeginsWith(mText.substr(mNextEndTag), endTag)) return;
        CGxString script(mText.substr(mAt, mNextEndTag - mAt));
        mRenderer.bHandleScript(tag, script);
        mAt = mNextEndTag + endTag.nGetLength();
    }

    CGxTextRenderer& mRenderer;
    char* const mBuffer;
    const std::string_view mText; ///< of that buffer
    size_t mAt = 0;
    size_t mNextEndTag = 0; ///< kept, so that scripts without an end don't search the same text again and again
    // Of the tag at hand:
    CGxString mArguments;
    CGxTextObject* mObject = nullptr;
};

bool CGxTextRenderer::Parse(const CGxString& text) {
    CGxString localized = text;
    CGxLocalizationDictionary::poGetInstance()->LocalizeQuotedKeys(localized);
    if (!CMarkupReader(*this, localized).bRead()) return false;
    mNeedsLayout = true;
    OnContentChanged();
    return true;
}
