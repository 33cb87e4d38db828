#include "foundation/GxString.h"

#include "foundation/GxCLocale.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <stdexcept>
#include <utility>

namespace {

/// With the terminator, the most that 32 bits count.
constexpr size_t kMaxLength = 0xFFFFFFFE;

std::string_view UpToZero(const char* pcText, size_t n) {
    return pcText ? std::string_view(pcText, strnlen(pcText, n)) : std::string_view();
}

bool bLiesIn(const char* p, std::string_view range) {
    return !std::less<>()(p, range.data()) && std::less<>()(p, range.data() + range.size());
}

/// The format with the size "I64" of its conversions spelled "ll".
std::string StandardFormat(std::string format) {
    for (size_t at = format.find('%'); at != std::string::npos; at = format.find('%', at + 1)) {
        at = format.find_first_not_of("-+ #0123456789.*", at + 1);
        if (at == std::string::npos) break;
        if (format.compare(at, 3, "I64") == 0) format.replace(at, 3, "ll");
    }
    return format;
}

/// vsnprintf in the C locale, which leaves `arguments` for another try.
int nPrint(char* pcOut, size_t nSize, const char* pcFormat, va_list arguments) {
    va_list copy;
    va_copy(copy, arguments);
    const locale_t previous = uselocale(GxCLocale());
    const int nLength = vsnprintf(pcOut, nSize, pcFormat, copy);
    uselocale(previous);
    va_end(copy);
    return nLength;
}

} // namespace

CGxString::CGxString(CGxReserve reserve) { MakeRoom(reserve.nSize); }

CGxString::CGxString(char c, unsigned nCount) {
    if (c == '\0') return;
    MakeRoom(nCount);
    memset(pcGetWritableText(), c, nCount);
    SetLength(nCount);
}

CGxString::CGxString(CGxString&& other) noexcept
    : mBuffer(std::move(other.mBuffer)),
      mStart(std::exchange(other.mStart, 0)),
      mLength(std::exchange(other.mLength, 0)) {
    other.mBuffer.clear();
}

CGxString& CGxString::operator=(const CGxString& other) {
    Set(other.View());
    return *this;
}

CGxString& CGxString::operator=(CGxString&& other) noexcept {
    CGxString(std::move(other)).Swap(*this);
    return *this;
}

void CGxString::Swap(CGxString& other) noexcept {
    mBuffer.swap(other.mBuffer);
    std::swap(mStart, other.mStart);
    std::swap(mLength, other.mLength);
}

const CGxString& CGxString::sEmpty() {
    // Never destroyed: the destructors of other process-wide objects may still ask for it. Not on the heap, where an
    // unloaded plug-in would leave it.
    alignas(CGxString) static char storage[sizeof(CGxString)];
    static const CGxString& empty = *new (storage) CGxString;
    return empty;
}

void CGxString::Reallocate(size_t nLength) {
    if (nLength > kMaxLength) throw std::length_error("CGxString: a text of more than 32 bits");
    std::string buffer(std::clamp(mBuffer.size() * 3 / 2, nLength, kMaxLength), '\0');
    buffer.resize(buffer.capacity());
    View().copy(buffer.data(), mLength);
    mBuffer.swap(buffer);
    mStart = 0;
}

void CGxString::MakeRoom(size_t nLength) {
    if (mStart + nLength <= mBuffer.size()) return;
    if (nLength > mBuffer.size()) return Reallocate(nLength);
    Assign(View());
}

void CGxString::Reserve(unsigned nSize, bool bKeep) {
    const unsigned nLength = std::max(nSize, mLength + 1) - 1;
    bKeep ? MakeRoom(nLength) : Reallocate(nLength);
}

char* CGxString::pcGetBuffer(unsigned nSize) {
    MakeRoom(nSize);
    pcGetWritableText()[nSize] = '\0';
    return pcGetWritableText();
}

void CGxString::UpdateLength() { SetLength(strnlen(pcGetText(), mBuffer.size() - mStart)); }

void CGxString::Assign(std::string_view text) {
    // A part of the string's own text always fits, so it is never freed before it is copied.
    if (text.size() > mBuffer.size()) Reallocate(text.size());
    mStart = 0;
    std::char_traits<char>::move(mBuffer.data(), text.data(), text.size());
    SetLength(text.size());
}

void CGxString::Set(const char* pcText, unsigned n) { Assign(UpToZero(pcText, n)); }

void CGxString::Set(std::string_view text) { Assign(UpToZero(text.data(), text.size())); }

void CGxString::Append(const char* pcText, unsigned n) { Append(UpToZero(pcText, n)); }

void CGxString::Append(std::string_view text) {
    text = UpToZero(text.data(), text.size());
    const size_t nLength = mLength + text.size();
    if (mStart + nLength > mBuffer.size()) {
        if (bLiesIn(text.data(), mBuffer)) return Append(std::string(text));
        MakeRoom(nLength);
    }
    std::char_traits<char>::move(pcGetWritableText() + mLength, text.data(), text.size());
    SetLength(nLength);
}

CGxString& CGxString::operator+=(std::string_view text) {
    Append(text);
    return *this;
}

CGxString& CGxString::operator+=(char c) {
    if (c == '\0') return *this;
    MakeRoom(size_t{mLength} + 1);
    pcGetWritableText()[mLength] = c;
    SetLength(mLength + 1);
    return *this;
}

void CGxString::Splice(size_t nStart, size_t nCount, std::string_view with) {
    CGxString result(View().substr(0, nStart));
    result += with;
    result += View().substr(nStart + nCount);
    Swap(result);
}

void CGxString::CutLeft(unsigned n) {
    n = std::min(n, mLength);
    mStart += n;
    mLength -= n;
}

void CGxString::CutRight(unsigned n) { SetLength(mLength - std::min(n, mLength)); }

CGxString CGxString::sMid(unsigned nStart, unsigned nCount) const {
    return CGxString(View().substr(std::min(nStart, mLength), nCount));
}

CGxString CGxString::sRight(unsigned n) const { return sMid(mLength - std::min(n, mLength)); }

void CGxString::Format(const char* pcFormat, ...) {
    va_list arguments;
    va_start(arguments, pcFormat);
    FormatV(pcFormat, arguments);
    va_end(arguments);
}

void CGxString::FormatV(const char* pcFormat, va_list arguments) {
    std::string standard;
    if (strstr(pcFormat, "I64")) pcFormat = (standard = StandardFormat(pcFormat)).c_str();

    // Printed beside the string, because the format and the arguments may lie in it.
    char shortText[1024] = "";
    const int nLength = nPrint(shortText, sizeof shortText, pcFormat, arguments);
    if (nLength < static_cast<int>(sizeof shortText)) return Set(shortText, sizeof shortText);
    CGxString longText;
    nPrint(longText.pcGetBuffer(nLength), static_cast<size_t>(nLength) + 1, pcFormat, arguments);
    longText.UpdateLength();
    Swap(longText);
}

CGxString operator+(CGxString a, const CGxString& b) {
    a.Append(b);
    return a;
}

CGxString operator+(CGxString a, const char* b) {
    a.Append(b);
    return a;
}

CGxString operator+(const char* a, const CGxString& b) { return CGxString(a) + b; }
