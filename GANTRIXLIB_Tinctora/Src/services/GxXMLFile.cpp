/*
 * Reads a simple form of XML one tag at a time, from a file or from a string. The whole text is
 * kept in memory behind a terminating zero, and names and values are cut out of it as views, so
 * the text must outlive them. ReadTag drives everything: it skips what lies between tags, keeps
 * the stack of open elements and reads the value that follows a start tag. Bad input throws
 * CGxXMLParseError with its position. A text must have been opened before the first tag is read.
 */
#include "services/GxXMLFile.h"

#include "foundation/GxAscii.h"
#include "foundation/GxCRC32CheckSum.h"
#include "services/GxLocalizationDictionary.h"
#include "services/GxPosixFile.h"

#include <array>
#include <cstdio>
#include <cstring>

namespace {

constexpr char kNotOpen[] = "$$$/Errors/XMLFileIsNotOpen=XML file is not open.";
constexpr char kUnexpectedEnd[] =
    "$$$/Errors/UnexpectedEndOfFileWhileLookingFor=Unexpected end of file while looking for";
constexpr char kExpected[] = "$$$/Errors/Expected=Expected";
constexpr char kBlankInTag[] = "$$$/Errors/WhitespaceUnexpectedInBrackets=Whitespace unexpected in < > brackets.";
constexpr char kNewlineInTag[] = "$$$/Errors/NewlineUnexpectedInBrackets=Newline unexpected in < > brackets.";
constexpr char kNewlineInValue[] =
    "$$$/Errors/UnexpectedNewlineInValue=Unexpected newline in value. Use \" \" to enclose values with newlines.";
constexpr char kUnexpectedEndTag[] = "$$$/Errors/UnexpectedEndTagAtRootLevel=Unexpected end tag at root level";

/// The kinds of characters at which a scan can stop, as bits.
enum Kind : uint8_t { kEnd = 1, kLineBreak = 2, kBlank = 4, kOpening = 8, kClosing = 16, kQuote = 32 };

// Characters without an entry have no bits, so scans run over them.
constexpr auto kKinds = [] {
    std::array<uint8_t, 256> kinds{};
    kinds['\0'] = kEnd;
    kinds['\r'] = kinds['\n'] = kLineBreak;
    kinds[' '] = kinds['\t'] = kBlank;
    kinds['<'] = kOpening;
    kinds['>'] = kClosing;
    kinds['"'] = kQuote;
    return kinds;
}();

// The cast keeps characters above 127 from becoming negative indexes where char is signed.
uint8_t KindOf(char c) { return kKinds[static_cast<uint8_t>(c)]; }

/// The first character of one of these kinds; at the latest the end of the line or the text.
const char* ScanLine(const char* text, uint8_t kinds) {
    while (!(KindOf(*text) & (kinds | kLineBreak | kEnd))) ++text;
    return text;
}

/// Null for a file that is empty, unreadable, or longer than a string can be.
std::unique_ptr<char[]> ReadWholeFile(const CGxString& path) {
    CGxPosixFile file;
    if (!file.bOpen(path, "rb") || std::fseek(file.pGetStream(), 0, SEEK_END) != 0) return nullptr;
    const long size = std::ftell(file.pGetStream());
    // A failed ftell answers -1, which the first test rejects as well.
    if (size <= 0 || size >= CGxString::kAll) return nullptr;
    std::rewind(file.pGetStream());
    std::unique_ptr<char[]> text(new (std::nothrow) char[size + 1]);
    // The file is read as a single item, so fread answers 1 only when all of it has arrived.
    if (!text || std::fread(text.get(), size, 1, file.pGetStream()) != 1) return nullptr;
    text[size] = '\0';
    return text;
}

std::unique_ptr<char[]> CopyText(const CGxString& source) {
    // Counts the terminating zero too, because the scans rely on it to stop.
    const size_t size = source.View().size() + 1;
    std::unique_ptr<char[]> text(new char[size]);
    std::memcpy(text.get(), source.pcGetText(), size);
    return text;
}

CGxString EndTag(std::string_view name) { return "</" + CGxString(name) + ">"; }

} // namespace

CGxString CGxXMLParseError::sGetText() const {
    return sMessage + "\nLine: " + CGxString(nLine) + " Column: " + CGxString(nColumn);
}

// An empty string opens and meets its end at the first ReadTag, whereas an empty file does not
// open. Only a file that was read sets mSourceName.
bool CGxXMLFile::bOpen(const CGxString& source, bool isFile) {
    Start(isFile ? ReadWholeFile(source) : CopyText(source));
    if (mText && isFile) mSourceName = source;
    return mText != nullptr;
}

// Views into the previous text are invalid once mText is replaced, so everything derived from it
// is reset here. A null text leaves the reader closed, and ReadTag then throws.
void CGxXMLFile::Start(std::unique_ptr<char[]> text) {
    mText = std::move(text);
    mNext = mLineStart = mText.get();
    mLine = 1;
    mEndOfText = false;
    mOpenElements.clear();
    SetTag("");
    mValue = {};
    mValueIsCopied = false;
}

// A start tag opens an element and reads its value, and an end tag closes the innermost one. At
// the end of the text isEndTag stays false, so callers must look at mEndOfText as well. Ending
// with an element still open throws instead.
void CGxXMLFile::ReadTag(bool& isEndTag) {
    isEndTag = false;
    if (!mText) throw CGxXMLParseError(sGxLocalize(kNotOpen), 0, 0);
    SkipBlanksAndDeclarations();
    if (*mNext == '\0') {
        if (!mOpenElements.empty()) FailAtEnd(" " + EndTag(mOpenElements.back()));
        mEndOfText = true;
        return;
    }
    const std::string_view name = ReadName();
    // The slash of an end tag arrives as the first character of the name.
    if (name.starts_with('/')) {
        CloseElement(name.substr(1));
        isEndTag = true;
    } else {
        mOpenElements.push_back(name);
        SetTag(name);
        ReadValue();
    }
}

// False for an end tag as well as at the end of the text. After a true answer the child is open,
// and its own end tag has to be read before the next sibling can be.
bool CGxXMLFile::bReadChild() {
    bool isEndTag;
    ReadTag(isEndTag);
    return !isEndTag && !mEndOfText;
}

// To be called when the start tag has already been read. The variable open counts the elements
// still to be closed, that one included: with a single child inside it goes 1, 2, 1, 0.
bool CGxXMLFile::bSkipElement() {
    for (size_t open = 1; open > 0 && !mEndOfText;) open = bReadChild() ? open + 1 : open - 1;
    return !mEndOfText;
}

// Asking for the hash also changes what sGetTag answers: until the next SetTag the copied name is
// in upper case, whether the copy was made before or is made afterwards.
uint32_t CGxXMLFile::nGetTagCRC() {
    if (!mTagHash) {
        mTagHash = nGxHashName(mTag);
        if (!mTagCopy.bIsEmpty()) mTagCopy.MakeUpper();
    }
    return *mTagHash;
}

const CGxString& CGxXMLFile::sGetTag() const {
    if (mTagCopy.bIsEmpty()) {
        mTagCopy.Set(mTag);
        if (mTagHash) mTagCopy.MakeUpper();
    }
    return mTagCopy;
}

bool CGxXMLFile::bIsTag(std::string_view name) const { return bGxEqualNoCase(mTag, name); }

const CGxString& CGxXMLFile::sGetValue() {
    // A flag is needed here because an empty copy may be the correct value and cannot signal that
    // none was made.
    if (!mValueIsCopied) mValueCopy.Set(mValue);
    mValueIsCopied = true;
    return mValueCopy;
}

void CGxXMLFile::PassLineBreak() {
    const char first = *mNext++;
    // Two different break characters in a row, such as CR LF, are one line break. Two equal ones
    // are two breaks, and the second is left for the next call.
    if (KindOf(*mNext) == kLineBreak && *mNext != first) ++mNext;
    mLineStart = mNext;
    ++mLine;
}

/// Goes to just behind the next `stop`. False, at the end of the text, when there is none.
bool CGxXMLFile::bPassLinesUpTo(char stop) {
    // ScanLine also halts at line breaks, so each is counted before the search goes on. The stop
    // must be the only character of its kind, because whatever else halts the scan before the end
    // is passed as a line break.
    for (mNext = ScanLine(mNext, KindOf(stop)); *mNext != stop; mNext = ScanLine(mNext, KindOf(stop))) {
        if (*mNext == '\0') return false;
        PassLineBreak();
    }
    ++mNext;
    return true;
}

// Whatever starts with an exclamation or question mark behind the opening bracket is passed up to
// the next closing bracket, comments included. If that is missing, mNext is left at the end of the
// text.
void CGxXMLFile::SkipBlanksAndDeclarations() {
    for (;;) {
        while (KindOf(*mNext) == kBlank) ++mNext;
        if (KindOf(*mNext) == kLineBreak)
            PassLineBreak();
        else if (mNext[0] == '<' && (mNext[1] == '!' || mNext[1] == '?'))
            bPassLinesUpTo('>');
        else
            return;
    }
}

// A tag may hold nothing but its name: a blank or a line break before the closing bracket is an
// error, which rules out attributes.
std::string_view CGxXMLFile::ReadName() {
    if (*mNext != '<') Fail(kExpected, " <");
    const char* const start = mNext + 1;
    mNext = ScanLine(start, kBlank | kClosing);
    if (*mNext == '\0') FailAtEnd(" >");
    if (*mNext != '>') Fail(KindOf(*mNext) == kBlank ? kBlankInTag : kNewlineInTag);
    // The size is taken before mNext moves on, so it excludes the closing bracket while mNext ends
    // up behind it.
    return {start, static_cast<size_t>(mNext++ - start)};
}

// Only the innermost open element can be closed, and case is ignored. The current tag goes back to
// the parent, or to empty at root level, but mValue keeps the last value read.
void CGxXMLFile::CloseElement(std::string_view name) {
    if (mOpenElements.empty() || !bGxEqualNoCase(name, mOpenElements.back()))
        Fail(kUnexpectedEndTag, ": " + EndTag(name));
    mOpenElements.pop_back();
    SetTag(mOpenElements.empty() ? "" : mOpenElements.back());
}

// The value may begin on a later line than its tag. When another tag follows directly, the value
// stays empty.
void CGxXMLFile::ReadValue() {
    mValue = {};
    mValueIsCopied = false;
    SkipBlanksAndDeclarations();
    if (*mNext == '"')
        ReadQuotedValue();
    else if (*mNext != '<' && *mNext != '\0') // at the end, the next ReadTag names the element that was left open
        ReadBareValue();
}

void CGxXMLFile::ReadQuotedValue() {
    const char* const start = ++mNext;
    if (!bPassLinesUpTo('"')) FailAtEnd(" '\"'");
    // mNext is already behind the closing quote, hence the - 1. Line breaks inside the quotes stay
    // part of the value.
    mValue = {start, static_cast<size_t>(mNext - 1 - start)};
}

void CGxXMLFile::ReadBareValue() {
    const char* const start = mNext;
    // An unquoted value has to end at an opening bracket on the same line.
    mNext = ScanLine(start, kOpening);
    if (*mNext == '\0') FailAtEnd(" '<'");
    if (*mNext != '<') Fail(kNewlineInValue);
    mValue = {start, static_cast<size_t>(mNext - start)};
    while (KindOf(mValue.back()) == kBlank) mValue.remove_suffix(1); // its first character is no blank
}

// The copy and the hash are dropped together with the old name, or they would go on describing the
// previous tag.
void CGxXMLFile::SetTag(std::string_view name) {
    mTag = name;
    mTagCopy.Clear();
    mTagHash.reset();
}

void CGxXMLFile::Fail(const char* key, std::string_view suffix) const {
    throw CGxXMLParseError(sGxLocalize(key) + CGxString(suffix), nGetLine(), nGetColumn());
}

void CGxXMLFile::FailAtEnd(std::string_view missing) {
    // Set before the throw, so that a caller who catches the error still finds the reader at its
    // end.
    mEndOfText = true;
    Fail(kUnexpectedEnd, missing);
}
