#include "services/GxError.h"

#include "services/GxLocalizationDictionary.h"

#include <algorithm>

namespace {

struct SeverityTexts {
    const char* word;
    const char* summaryOfOne;
    const char* summaryOfSeveral;
};

constexpr SeverityTexts kSeverityTexts[] = {
    {"$$$/Errors/Result/Information=Information", "$$$/Errors/Result/InformationWasReported=Information was reported.",
     "$$$/Errors/Result/InformationsWereReported=Informations were reported."},
    {"$$$/Errors/Result/Warning=Warning", "$$$/Errors/Result/WarningWasReported=Warning was reported.",
     "$$$/Errors/Result/WarningsWereReported=Warnings were reported."},
    {"$$$/Errors/Result/Error=Error", "$$$/Errors/Result/ErrorWasReported=Error was reported.",
     "$$$/Errors/Result/ErrorsWereReported=Errors were reported."},
    {"$$$/Errors/Result/InternalUnexpectedError=Internal Unexpected Error",
     "$$$/Errors/Result/InternalUnexpectedErrorWasReported=Internal Unexpected Error was reported.",
     "$$$/Errors/Result/InternalUnexpectedErrorsWereReported=Internal Unexpected Errors were reported."},
};

constexpr char kFileLabel[] = "$$$/Errors/Description/File=File";
constexpr char kLineLabel[] = "$$$/Errors/Description/Line=Line";
constexpr char kColumnLabel[] = "$$$/Errors/Description/Column=Column";
constexpr char kDetailsLabel[] = "$$$/Errors/Description/SeeDetailsBellow=See details below";

/// Between tags, where a double quote needs no entity.
CGxString EscapeHTMLText(CGxString text) {
    text.bReplace("&", "&amp;");
    text.bReplace("<", "&lt;");
    text.bReplace(">", "&gt;");
    return text;
}

} // namespace

CGxError::CGxError(const CGxString& text, const CGxString& file, uint32_t line, uint32_t column, int32_t severity,
                   const CGxString& details)
    : mText(text), mFile(file), mLine(line), mColumn(column), mSeverity(severity), mDetails(details) {}

CGxError::CGxError(const CGxString& text, int32_t severity, const CGxString& details)
    : CGxError(text, CGxString(), 0, 0, severity, details) {}

CGxError::CGxError(std::unique_ptr<CGxError> nested, const CGxString& text, const CGxString& file, uint32_t line,
                   uint32_t column, int32_t severity, const CGxString& details)
    : CGxError(text, file, line, column, severity, details) {
    AddNested(std::move(nested));
}

CGxError::CGxError(std::unique_ptr<CGxError> nested, const CGxString& text, int32_t severity, const CGxString& details)
    : CGxError(std::move(nested), text, CGxString(), 0, 0, severity, details) {}

CGxError::CGxError(const CGxError& other)
    : CGxError(other.mText, other.mFile, other.mLine, other.mColumn, other.mSeverity, other.mDetails) {
    for (const auto& nested : other.mNested) AddNested(nested->poClone());
}

CGxError::~CGxError() = default;

std::unique_ptr<CGxError> CGxError::poClone() const { return std::make_unique<CGxError>(*this); }

CGxString CGxError::sGetText() const { return mText; }

CGxString CGxError::sGetFile() const { return mFile; }

uint32_t CGxError::nGetLine() const { return mLine; }

uint32_t CGxError::nGetColumn() const { return mColumn; }

int32_t CGxError::nGetSeverity() const {
    int32_t severity = mSeverity;
    for (const auto& nested : mNested) severity = std::max(severity, nested->nGetSeverity());
    return severity;
}

CGxString CGxError::sGetHTMLText(bool isNested) const {
    CGxString html = "<h4>" + sGetHeading();
    if (mText.nFindChar('\n') >= 0) {
        CGxString paragraphs = mText;
        paragraphs.ConvertToHTMLParagraphs();
        html += "</h4>" + paragraphs;
    } else {
        if (!mText.bIsEmpty()) html += " " + EscapeHTMLText(mText);
        html += "</h4>";
    }
    if (!mFile.bIsEmpty()) {
        const CGxString file = CGxString::sEscapeXML(mFile);
        html += "<p>" + sGxLocalize(kFileLabel) + ": <a href=\"" + file + "\">" + file + "</a>";
        html += sGetPosition("<br>", "<b>", "</b>") + "</p>";
    }
    if (!mNested.empty()) {
        if (!isNested) html += "<h4>" + sGxLocalize(kDetailsLabel) + ":</h4>";
        html += "<blockquote>";
        for (const auto& nested : mNested) html += nested->sGetHTMLText(true);
        html += "</blockquote>";
    }
    return html;
}

CGxString CGxError::sGetPlainText(uint32_t indent, bool isNested) const {
    CGxString text = sGetHeading() + "\n" + mText;
    if (!text.bEndsWith("\n")) text += '\n';
    if (!mFile.bIsEmpty()) text += sGxLocalize(kFileLabel) + ": " + mFile + sGetPosition("\n", "", "") + "\n";
    if (!mNested.empty() && !isNested) text += sGxLocalize(kDetailsLabel) + ":\n";
    for (const auto& nested : mNested) text += nested->sGetPlainText(indent + 2, true);
    text += "\n\n";
    text.Indent(indent);
    return text;
}

CGxString CGxError::sGetDetailsChain() const {
    CGxString chain = mDetails.bIsEmpty() ? CGxString() : "_" + mDetails;
    for (const auto& nested : mNested) chain += nested->sGetDetailsChain();
    return chain;
}

void CGxError::AddNested(std::unique_ptr<CGxError> nested) {
    if (nested) mNested.push_back(std::move(nested));
}

/// The severity as a word, or as a sentence where there is no message.
CGxString CGxError::sGetHeading() const {
    const SeverityTexts& texts = kSeverityTexts[std::min<uint32_t>(nGetSeverity(), kInternalError)];
    if (!mText.bIsEmpty()) return sGxLocalize(texts.word);
    return sGxLocalize(mNested.empty() ? texts.summaryOfOne : texts.summaryOfSeveral);
}

CGxString CGxError::sGetPosition(const char* lineBreak, const char* beforeNumber, const char* behindNumber) const {
    const auto labelled = [&](const char* label, uint32_t number) {
        return sGxLocalize(label) + ": " + beforeNumber + CGxString(number) + behindNumber;
    };
    if (mLine == 0) return CGxString();
    const CGxString line = lineBreak + labelled(kLineLabel, mLine);
    return mColumn == 0 ? line : line + " " + labelled(kColumnLabel, mColumn);
}
