#pragma once

#include <cfloat>
#include <climits>
#include <cstdarg>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

class CGxTime;
class CGxTimeCode;
template <class T>
class CGxList;

/// Asks a new string for room for so many bytes.
struct CGxReserve {
    unsigned nSize;
};

/// Four 8-bit channels: red in the lowest byte, then green, blue and alpha.
struct CGxColor {
    uint32_t nRGBA;
};

/** The engine's text: bytes, as a rule UTF-8, that end at their first zero byte and are always terminated.
 *
 *  Lengths and positions count bytes, and a search that finds nothing answers -1. Letter case is that of ASCII and
 *  numbers have a decimal point, whatever the locale. Copies are deep; an empty or short string allocates nothing.
 *  A string that would outgrow 32 bits throws std::length_error and stays as it was.
 *
 *  A string converts to std::string_view, so every argument of that type takes a string or a literal, also the
 *  string's own text. Threads may read one string together; changing it needs the caller's lock. */
class CGxString {
public:
    /// As a count or a position: up to the end of the text.
    static constexpr unsigned kAll = 0xFFFFFFFF;
    /// What the parsers trim.
    static constexpr char kBlanks[] = "\n\t \r";

    // Construction. From values, the text is that of the matching Set operation.

    CGxString() = default;
    CGxString(const char* pcText, unsigned n = kAll) { Set(pcText, n); }
    explicit CGxString(std::string_view text) { Set(text); }
    explicit CGxString(CGxReserve reserve);
    /// `nCount` copies of `c`.
    explicit CGxString(char c, unsigned nCount = 1);
    explicit CGxString(const char16_t* pwcText, unsigned n = kAll) { SetUTF16(pwcText, n); }
    explicit CGxString(uint8_t nValue) { SetUInt8(nValue); }
    explicit CGxString(int nValue) { SetInt(nValue); }
    explicit CGxString(unsigned nValue) { SetUInt(nValue); }
    explicit CGxString(int64_t nValue) { SetInt64(nValue); }
    explicit CGxString(uint64_t nValue) { SetUInt64(nValue); }
    /// A template, so that no pointer is taken for a bool.
    template <class Bool>
    requires std::is_same_v<Bool, bool>
    explicit CGxString(Bool bValue) { SetBool(bValue); }
    CGxString(double fValue, unsigned nDecimals, bool bNoLeadingZero, bool bTrimZeros) {
        SetDouble(fValue, nDecimals, bNoLeadingZero, bTrimZeros);
    }
    explicit CGxString(CGxColor color) { SetColor(color); }
    explicit CGxString(const int (&pair)[2]) { SetIntPair(pair); }
    explicit CGxString(const int (&quad)[4]) { SetIntQuad(quad); }
    explicit CGxString(const double (&pair)[2]) { SetDoublePair(pair); }
    explicit CGxString(const double (&triple)[3]) { SetDoubleTriple(triple); }
    explicit CGxString(const float (&values)[4]) { SetFloat4(values); }
    /// Local time in the user's format, or UTC as SetTime writes it.
    CGxString(const CGxTime& time, bool bLocal);

    CGxString(const CGxString& other) { Set(other.View()); }
    /// A string that was moved from is empty.
    CGxString(CGxString&& other) noexcept;
    CGxString& operator=(const CGxString& other);
    CGxString& operator=(CGxString&& other) noexcept;
    void Swap(CGxString& other) noexcept;

    /// One empty string that lives as long as the process.
    static const CGxString& sEmpty();

    // Reading. Pointers and views hold until the string changes or moves.

    unsigned nGetLength() const { return mLength; }
    bool bIsEmpty() const { return mLength == 0; }
    /// The bytes that the string holds on to, the terminator included.
    unsigned nGetCapacity() const { return static_cast<unsigned>(mBuffer.size()) + 1; }
    /// Never null.
    const char* pcGetText() const { return mBuffer.data() + mStart; }
    std::string_view View() const { return {pcGetText(), mLength}; }
    operator std::string_view() const { return View(); }
    /// 0 at and behind the end.
    char operator[](size_t nPosition) const { return nPosition < mLength ? pcGetText()[nPosition] : '\0'; }

    /// Empty when `nStart` is not inside the text.
    CGxString sMid(unsigned nStart, unsigned nCount = kAll) const;
    CGxString sRight(unsigned n) const;

    // Assigning and appending. A null text is an empty one, and a zero byte ends a text before its count.

    void Set(const char* pcText, unsigned n = kAll);
    void Set(std::string_view text);
    void Append(const char* pcText, unsigned n = kAll);
    void Append(std::string_view text);
    CGxString& operator+=(std::string_view text);
    CGxString& operator+=(char c);
    /// Keeps the room.
    void Clear() { SetLength(0); }

    /// Neither moves a byte. More than the length empties the string.
    void CutLeft(unsigned n);
    void CutRight(unsigned n);

    /// As printf in the C locale. The arguments may point into the string. "%I64d" and "%I64u" are understood too,
    /// but the compiler's check of a literal format knows 64 bits only as "%ld" and "%lu".
    [[gnu::format(printf, 2, 3)]] void Format(const char* pcFormat, ...);
    void FormatV(const char* pcFormat, va_list arguments);

    // Writing in place

    /// Room for `nSize` bytes, the terminator included. The text stays; without `bKeep` it moves to a new buffer.
    void Reserve(unsigned nSize, bool bKeep = true);
    /// The text, with room for `nSize` bytes and a terminator behind them. Call UpdateLength after writing.
    char* pcGetBuffer(unsigned nSize);
    /// Takes the length from the first zero byte.
    void UpdateLength();

    // UTF-16 and UTF-32. A conversion ends, without a report, at the first unit or sequence that is malformed.

    void SetUTF16(const char16_t* pwcText, unsigned n = kAll);
    void SetUTF32(const uint32_t* puText, unsigned n = kAll);
    /// Terminated by 0.
    std::unique_ptr<char16_t[]> pwcCreateUTF16() const;
    std::unique_ptr<uint32_t[]> puCreateUTF32() const;
    /// The bytes of the sequence at `pcText`; 0 for a continuation byte and for a sequence that the terminator cuts.
    static unsigned nGetUTF8SequenceLength(const char* pcText);

    // Values as text

    void SetUInt8(uint8_t nValue);
    void SetInt(int nValue);
    void SetUInt(unsigned nValue);
    void SetInt64(int64_t nValue);
    void SetUInt64(uint64_t nValue);
    /// "1" or "0".
    void SetBool(bool bValue);
    /// Fixed notation. `bNoLeadingZero` makes ".25" of "0.25"; `bTrimZeros` runs TrimNumberZeros.
    void SetDouble(double fValue, unsigned nDecimals, bool bNoLeadingZero, bool bTrimZeros);
    /// "r,g,b", and ",a" unless the colour is opaque.
    void SetColor(CGxColor color);
    /// Parted by commas; doubles as "%g".
    void SetIntPair(const int pair[2]);
    void SetIntQuad(const int quad[4]);
    void SetDoublePair(const double pair[2]);
    void SetDoubleTriple(const double triple[3]);
    /// "%g, %g, %g, %g".
    void SetFloat4(const float values[4]);
    /// "2024-05-17 08:03:09" in UTC; empty for an invalid time.
    void SetTime(const CGxTime& time);
    /// Two upper-case hex digits a byte, or 'X' and four characters for three bytes.
    void SetBinary(const void* pData, unsigned nSize, bool bHex);
    /// "007.10" becomes "7.1", "2.00" "2"; "100" and "0.5" stay.
    void TrimNumberZeros();
    /// Rewrites what bGetVersion accepts as "1.2.3.4".
    void NormalizeVersion();
    /// "hh:mm:ss:ff" without dropped frames; hours don't wrap. A rate that is not positive gives all zeros.
    static CGxString sTimeCode(double fFrameRate, unsigned nFrame);

    // Text as values. A number may follow blanks and a sign, but nothing may follow it. An integer that its type cannot
    // hold becomes the type's limit, "-1" as unsigned wraps, and not-a-number always fails. False leaves `out` alone.

    bool bGetUInt8(uint8_t& out, uint8_t nMin = 0, uint8_t nMax = UINT8_MAX) const;
    bool bGetInt(int& out, int nMin = INT_MIN, int nMax = INT_MAX) const;
    bool bGetUInt(unsigned& out, unsigned nMin = 0, unsigned nMax = UINT_MAX) const;
    /// These two ignore what follows the number, and read a text without one as 0.
    bool bGetInt64(int64_t& out, int64_t nMin = INT64_MIN, int64_t nMax = INT64_MAX) const;
    bool bGetUInt64(uint64_t& out, uint64_t nMin = 0, uint64_t nMax = UINT64_MAX) const;
    bool bGetDouble(double& out, double fMin = -DBL_MAX, double fMax = DBL_MAX) const;
    /// "1", "true", "on", "yes" and "0", "false", "off", "no", in either case.
    bool bGetBool(bool& out) const;
    /// Exactly so many numbers, parted by commas. The numbers before a bad one are written.
    bool bGetIntPair(int out[2]) const;
    bool bGetIntQuad(int out[4]) const;
    bool bGetDoublePair(double out[2]) const;
    bool bGetDoubleTriple(double out[3]) const;
    /// "grey", "grey, alpha", "r, g, b" or "r, g, b, alpha"; a missing alpha is 1.
    bool bGetFloat4(float out[4]) const;
    /// In this order: components ("255,128,0", "1.0, 0.5, 0x00, 64"), binary text ("FF8000", also "12"), a packed
    /// number, a name ("transparent light blue"). Binary text of more than four bytes fails with opaque black.
    bool bGetColor(uint32_t& rgba) const;
    /// Four numbers up to 255, parted by dots. `out` may be null.
    bool bGetVersion(uint8_t out[4]) const;
    bool bGetTime(CGxTime& out) const;
    /// The bytes that the text stands for as SetBinary writes them; 0 for any other text.
    unsigned nGetBinarySize() const;
    /// Writes nGetBinarySize bytes. False when that is 0 or more than `nSize`.
    bool bGetBinary(void* pOut, unsigned nSize) const;

    /// 0 or false for a text that the parser refuses.
    uint8_t nGetUInt8() const;
    int nGetInt() const;
    unsigned nGetUInt() const;
    int64_t nGetInt64() const;
    double fGetDouble() const;
    uint32_t nGetColor() const;
    bool bIsTrue() const;

    // Searching. An empty text is never found. A reverse search finds what begins at or before `nStart`.

    int nFindChar(char c, unsigned nStart = 0) const;
    int nFind(std::string_view text, unsigned nStart = 0, bool bCaseSensitive = true) const;
    int nFindOneOf(std::string_view chars, unsigned nStart = 0) const;
    int nReverseFindChar(char c, unsigned nStart = kAll) const;
    int nReverseFind(std::string_view text, unsigned nStart = kAll, bool bCaseSensitive = true) const;
    int nReverseFindOneOf(std::string_view chars, unsigned nStart = kAll) const;
    unsigned nCount(char c) const;

    /// An empty prefix or suffix matches only an empty string.
    bool bStartsWith(std::string_view prefix, bool bCaseSensitive = true) const;
    bool bEndsWith(std::string_view suffix, bool bCaseSensitive = true) const;
    bool bCutPrefix(std::string_view prefix, bool bCaseSensitive = true);
    /// True for an empty string.
    bool bConsistsOf(std::string_view chars) const;
    /// Whether one of the patterns, parted by ';' or ',', matches; case is ignored. '?' is any byte. '*' reaches to the
    /// first place where the text behind it fits and tries no other: "*a" does not match "aba".
    bool bMatchWildcards(std::string_view patterns) const;

    // Comparing

    enum CompareMode : unsigned {
        kCompareExact = 0,
        kCompareNoCase = 1,
        kComparePaths = 2, ///< exactly, after NormalizePath and without one closing backslash
    };
    /// Negative, 0 or positive. With `bNumeric`, texts that differ only in their numbers are ordered by these.
    int nCompare(std::string_view other, unsigned nMode = kCompareExact, bool bNumeric = false) const;
    /// nGxHashName when case is ignored, else nGxHashBytes.
    uint32_t nGetHash(bool bIgnoreCase) const;

    friend bool operator==(const CGxString& a, const CGxString& b) { return a.View() == b.View(); }
    friend bool operator==(const CGxString& a, std::string_view b) { return a.View() == b; }
    friend bool operator==(const CGxString& a, const char* b) { return a.View() == (b ? b : ""); }
    friend bool operator<(const CGxString& a, const CGxString& b) { return a.View() < b.View(); }

    // Tokens

    /** Cuts the next token off the front, with the separators before and behind it. False when none is left; `token`
     *  is then emptied, unless the string was empty already. A separator behind `cEscape`, or with `bQuotes` inside
     *  the first pair of double quotes, belongs to the token, as do the escape and the quotes. */
    bool bExtractToken(std::string_view separators, CGxString& token, bool bQuotes = false, char cEscape = 0);
    /// Keeps the first of the tokens that differ only in case, in the order of their hashes, each followed by all of
    /// `separators`.
    void RemoveDuplicateTokens(std::string_view separators);
    /// Removes each run of digits and appends its value, modulo 2^32, to `numbers` in place of an element's address.
    void StripDigitRuns(CGxList<void>& numbers);

    // Editing

    void Trim(std::string_view chars = kBlanks);
    /// From left to right, without overlap. False when there is nothing to replace.
    bool bReplace(std::string_view find, std::string_view with, bool bCaseSensitive = true);
    bool bReplaceFirst(std::string_view find, std::string_view with, bool bCaseSensitive = true);
    bool bReplaceLast(std::string_view find, std::string_view with, bool bCaseSensitive = true);
    /// Answers how many it replaced.
    unsigned nReplaceChar(char from, char to);
    void RemoveChars(std::string_view chars);
    void RemoveCharsNoCase(std::string_view chars);
    void RemoveDigits();
    void ReplaceCharsNotIn(std::string_view allowed, char c);
    void MakeLower();
    void MakeUpper();
    /// Each byte takes the case of the pattern's byte at its position, or of the pattern's last. What is no letter
    /// counts as upper case there.
    void CopyCase(std::string_view pattern);

    /// Spaces before the text and behind every line feed.
    void Indent(unsigned n);
    /// Also drops empty lines and ends the last with a line feed. Answers whether there was a tab. Width 0 changes
    /// nothing.
    bool ExpandTabs(unsigned nTabWidth);
    enum LineEndings : unsigned {
        kCollapseDoubleCR = 1, ///< CR CR becomes CR; 0 does the same
        kCRLF = 2,             ///< CR, LF, CR LF and LF CR become CR LF; so do higher numbers
    };
    void ConvertLineEndings(unsigned nMode);
    /// Makes one line of comma-separated fields of columns that tabs or several spaces part.
    void ConvertToCommaSeparated();

    /// "%01d" to "%015d" become "#".
    void ConvertNumberFormatsToHashes();
    /// "frame0012.dpx" gives "frame%04i.dpx" and 12; a text without digits itself and 0. `pNumber` may be null.
    /// Other percent signs stay as they are, so the result is no format for Format: fill it in with bReplace.
    CGxString sGetNumberFormat(unsigned* pNumber) const;
    /// Cuts the text at its last `cSeparator` when an unsigned number follows that.
    void RemoveNumberSuffix(char cSeparator);

    // Safe names. A name holds letters, digits and "_-."; a file name also "^&'@()[],$=!#{}%+ " and whole UTF-8
    // sequences; a path also backslashes and the colon of a drive.

    bool bIsNameSafe() const;
    bool bIsFileNameSafe() const;
    bool bIsPathSafe() const;
    void ReplaceNonNameChars(char c);
    /// `c` takes the place of each forbidden character; bytes that are no UTF-8 are removed.
    void MakeFileNameSafe(char c);
    void MakePathSafe(char c);

    // Paths, which compare exactly

    /// Slashes become backslashes, "\.\" one backslash, and "name\..\" nothing. A ".." without a name before it, or at
    /// the very end, stays.
    void NormalizePath();
    /// Whether the path is `folder` or lies below it.
    bool bIsSubPathOf(std::string_view folder) const;
    /// False, and no change, unless both are absolute and have the same root.
    bool bMakeRelativeTo(const CGxString& base);
    /// False, and no change, when the path has an extension.
    bool bAddDefaultExtension(const CGxString& extension);
    /// With its dot. A last extension that is a number is skipped: "clip.tar.001" gives ".tar".
    CGxString sGetFileExtension() const;
    /// Replaces each %NAME%, by nothing when it is not set. Values are not expanded again.
    void ExpandEnvironmentVariables();

    // Whole files

    /// The file up to its first zero byte; unless `bBinary`, CR CR becomes CR. False leaves the string as it was.
    bool bReadFile(CGxString path, bool bBinary);
    /// Unless `bBinary`, each line feed is written as CR LF. False leaves the file as it was.
    bool bWriteFile(CGxString path, bool bBinary) const;

    // XML

    /// Ampersand, double quote and angle brackets to their entities, and back in one pass.
    static CGxString sEscapeXML(std::string_view text);
    static CGxString sUnescapeXML(std::string_view text);
    /// Cuts the first element of that name, in either case, with its indentation and line break.
    void RemoveXMLElement(std::string_view name, CGxString* pRemoved = nullptr);

    /// The line `<name>"value"</name>` behind `nIndent` spaces. The value is not escaped.
    static CGxString sXMLElement(std::string_view name, unsigned nIndent, std::string_view value);
    static CGxString sXMLElementText(std::string_view name, unsigned nIndent, const char* pcValue);
    static CGxString sXMLElementUInt(std::string_view name, unsigned nIndent, unsigned nValue);
    static CGxString sXMLElementUInt8(std::string_view name, unsigned nIndent, uint8_t nValue);
    static CGxString sXMLElementInt(std::string_view name, unsigned nIndent, int nValue);
    static CGxString sXMLElementBool(std::string_view name, unsigned nIndent, bool bValue);
    /// Zeros are trimmed.
    static CGxString sXMLElementDouble(std::string_view name, unsigned nIndent, double fValue, unsigned nDecimals,
                                       bool bNoLeadingZero);
    static CGxString sXMLElementDoublePair(std::string_view name, unsigned nIndent, const double pair[2]);
    static CGxString sXMLElementDoubleTriple(std::string_view name, unsigned nIndent, const double triple[3]);
    static CGxString sXMLElementIntPair(std::string_view name, unsigned nIndent, const int pair[2]);
    static CGxString sXMLElementIntQuad(std::string_view name, unsigned nIndent, const int quad[4]);
    static CGxString sXMLElementFloat4(std::string_view name, unsigned nIndent, const float values[4]);
    static CGxString sXMLElementColor(std::string_view name, unsigned nIndent, CGxColor color);
    static CGxString sXMLElementTime(std::string_view name, unsigned nIndent, const CGxTime& time);
    static CGxString sXMLElementTimeCode(std::string_view name, unsigned nIndent, const CGxTimeCode& timeCode);

    // Reports in HTML

    /// Escapes the text and makes a paragraph of each line.
    void ConvertToHTMLParagraphs();
    /// Up to the opening body tag. `styleSheet` is the address to link to, or empty. Neither is escaped.
    static CGxString sHTMLHead(std::string_view title, std::string_view styleSheet);
    static CGxString sGetHTMLStyleSheet();
    /// "_d", the local date, "_t", the local time, fit for a file name.
    static CGxString sGetTimeStamp();

private:
    char* pcGetWritableText() { return mBuffer.data() + mStart; }
    /// There must be room.
    void SetLength(size_t nLength) {
        mLength = static_cast<unsigned>(nLength);
        pcGetWritableText()[nLength] = '\0';
    }
    /// Room for `nLength` bytes from the start of the text.
    void MakeRoom(size_t nLength);
    void Reallocate(size_t nLength);
    /// Set for a text that is known to hold no zero byte.
    void Assign(std::string_view text);
    void Splice(size_t nStart, size_t nCount, std::string_view with);

    std::string mBuffer; ///< its size is the room, not the length
    unsigned mStart = 0; ///< what CutLeft has passed over
    unsigned mLength = 0;
};

/// A null text adds nothing.
CGxString operator+(CGxString a, const CGxString& b);
CGxString operator+(CGxString a, const char* b);
CGxString operator+(const char* a, const CGxString& b);

/// The boundary between the engine's paths, with backslashes, and those of the system and the host, with slashes.
/// Only the separators turn; all other bytes stay, also ".." and those that are no UTF-8.
std::string ToSystemPath(std::string_view path);
CGxString FromSystemPath(std::string_view path);
