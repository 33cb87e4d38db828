#pragma once

#include "foundation/GxString.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

/// What CGxXMLFile throws at a fault in its text.
class CGxXMLParseError {
public:
    CGxXMLParseError(const CGxString& message, uint32_t line, uint32_t column)
        : sMessage(message), nLine(line), nColumn(column) {}

    /// The message, and below it "Line: 3 Column: 7".
    CGxString sGetText() const;

    CGxString sMessage; ///< localised
    uint32_t nLine;
    uint32_t nColumn;
};

/** Reads the engine's stored formats, one tag at a time.
 *
 *  The language is a small subset of XML: elements without attributes or entities. A start tag may be followed by a
 *  value, either between double quotes (any text but a double quote) or bare on one line. All that begins with "<!" or
 *  "<?" is skipped up to the next '>'. Names compare without regard to case, and the text ends at its first zero byte.
 *
 *  The reader of an element whose start tag has been read goes like this:
 *
 *      while (reader.bReadChild()) {
 *          if (reader.bIsTag("name")) name = reader.sGetValue();
 *          reader.bSkipElement();
 *      }
 *
 *  A fault throws CGxXMLParseError, after which only bOpen is of use. One thread at a time. */
class CGxXMLFile {
public:
    CGxXMLFile() = default;
    virtual ~CGxXMLFile() = default;
    CGxXMLFile(const CGxXMLFile&) = delete;
    CGxXMLFile& operator=(const CGxXMLFile&) = delete;

    /** Starts over with a copy of the text `source`, or with `isFile` with the content of the file of that name.
     *  False, and closed, for a file that is empty or cannot be read. */
    bool bOpen(const CGxString& source, bool isFile);

    /** Reads the next tag, and behind a start tag its value. An end tag makes the enclosing element the current tag and
     *  leaves the value as it was. Behind the last element this only sets bIsEndOfText(). */
    void ReadTag(bool& isEndTag);

    /// ReadTag as the condition of a loop: true at a start tag, false at an end tag and at the end of the text.
    bool bReadChild();

    /// Skips the rest of the innermost open element, with its children and its end tag. False at the end of the text.
    bool bSkipElement();

    /// The name hash of the current tag, to dispatch on; bIsTag confirms it. Leaves sGetTag() in upper case.
    uint32_t nGetTagCRC();
    /// The reference holds until the next tag is read.
    const CGxString& sGetTag() const;
    /// Whether the current tag has this name, in any case.
    bool bIsTag(std::string_view name) const;

    /// Whether the last start tag was followed by a value. Two double quotes are a value, though an empty one.
    bool bHasValue() const { return mValue.data() != nullptr; }
    /// The value behind the last start tag, or an empty text. The reference holds until the next start tag.
    const CGxString& sGetValue();
    /// The same without a copy, for long values. It holds until the next bOpen, and no zero follows it.
    std::string_view ValueView() const { return mValue; }

    bool bIsEndOfText() const { return mEndOfText; }
    /// The read position: lines count from 1, columns in bytes from 0. CR LF and LF CR are one line break.
    uint32_t nGetLine() const { return mLine; }
    uint32_t nGetColumn() const { return static_cast<uint32_t>(mNext - mLineStart); }
    /// The name of the file last opened, for error reports.
    const CGxString& sGetSourceName() const { return mSourceName; }

private:
    void Start(std::unique_ptr<char[]> text);
    void PassLineBreak();
    bool bPassLinesUpTo(char stop);
    void SkipBlanksAndDeclarations();
    std::string_view ReadName();
    void CloseElement(std::string_view name);
    void ReadValue();
    void ReadQuotedValue();
    void ReadBareValue();
    void SetTag(std::string_view name);
    [[noreturn]] void Fail(const char* key, std::string_view suffix = {}) const;
    [[noreturn]] void FailAtEnd(std::string_view missing);

    CGxString mSourceName;
    std::unique_ptr<char[]> mText; ///< ends in a zero; all pointers and views below point into it
    const char* mNext = nullptr;
    const char* mLineStart = nullptr;
    uint32_t mLine = 1;
    bool mEndOfText = false;
    std::vector<std::string_view> mOpenElements;
    std::string_view mTag;
    mutable CGxString mTagCopy; ///< empty until it is asked for: most readers need only the hash
    std::optional<uint32_t> mTagHash;
    std::string_view mValue;
    CGxString mValueCopy;
    bool mValueIsCopied = false;
};
