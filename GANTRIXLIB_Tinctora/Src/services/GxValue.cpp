/*
 * Holds a named value as text, or as a double whose text is made when first asked for. Typed
 * setters other than the one for doubles write text, and typed getters parse it and return the
 * caller's fallback on failure. mTextPending tells whether the text of a double is still to be
 * made, and const readers on several threads may race to make it. Changing a value needs exclusive
 * access, since the setters take no lock.
 */
#include "services/GxValue.h"

#include "services/GxTimeCode.h"

#include <cstring>
#include <mutex>

namespace {

// Applies to the text alone; dGetDouble still returns the full number.
constexpr unsigned kStoredDecimals = 5;

/// Taken only while the text of a number is made, which is too rare for each value to carry a lock.
std::mutex gNumberTextLock;

} // namespace

CGxValue::CGxValue(const CGxString& name) : mName(name) {}
CGxValue::CGxValue(const CGxString& name, const CGxString& text) : mName(name), mText(text) {}
CGxValue::CGxValue(const CGxString& name, const char* text) : mName(name), mText(text) {}
CGxValue::CGxValue(const CGxString& name, int32_t value) : mName(name) { SetInt(value); }
CGxValue::CGxValue(const CGxString& name, uint32_t value) : mName(name) { SetUInt(value); }
CGxValue::CGxValue(const CGxString& name, uint8_t value) : mName(name) { SetByte(value); }
CGxValue::CGxValue(const CGxString& name, uint64_t value) : mName(name) { SetUInt64(value); }
CGxValue::CGxValue(const CGxString& name, bool value) : mName(name) { SetBool(value); }
CGxValue::CGxValue(const CGxString& name, double value) : mName(name) { SetDouble(value); }
CGxValue::CGxValue(const CGxString& name, const GxIntPair& value) : mName(name) { SetIntPair(value); }
CGxValue::CGxValue(const CGxString& name, const GxIntQuad& value) : mName(name) { SetIntQuad(value); }
CGxValue::CGxValue(const CGxString& name, const CGxTimeCode& value) : mName(name) { SetTimeCode(value); }
CGxValue::CGxValue(const CGxString& name, const void* data, uint32_t size) : mName(name) { SetBinary(data, size); }

// Takes over everything but the name. SetValue makes the source's text first, so the new value
// starts with finished text, unlike a plain copy.
CGxValue::CGxValue(const CGxString& name, const CGxValue& source) : mName(name), mIsWeak(source.mIsWeak) {
    SetValue(source);
    SetDefault(source.mDefault, source.mIsDefaultDouble, source.mDefaultNumber);
}

CGxValue::CGxValue(const CGxValue& other) { *this = other; }

CGxValue& CGxValue::operator=(const CGxValue& other) {
    mName = other.mName;
    CopyStoredValue(other);
    SetDefault(other.mDefault, other.mIsDefaultDouble, other.mDefaultNumber);
    mIsWeak = other.mIsWeak;
    return *this;
}

void CGxValue::CopyStoredValue(const CGxValue& source) {
    // While the flag is set, another thread may be writing source.mText in sGetString, so the text
    // is not touched and the copy makes its own later. The acquire pairs with the release there
    // and makes a finished text visible.
    const bool pending = source.mTextPending.load(std::memory_order_acquire);
    mText = pending ? CGxString::sEmpty() : source.mText;
    mTextPending.store(pending, std::memory_order_relaxed);
    mIsDouble = source.mIsDouble;
    mNumber = source.mNumber;
}

// Ends the double state and hands out the text for overwriting. mNumber keeps its old content,
// which dGetDouble ignores once mIsDouble is false.
CGxString& CGxValue::sBecomeText() {
    mIsDouble = false;
    mTextPending.store(false, std::memory_order_relaxed);
    return mText;
}

void CGxValue::SetString(const CGxString& text) { sBecomeText() = text; }
void CGxValue::SetInt(int32_t value) { sBecomeText().SetInt(value); }
void CGxValue::SetUInt(uint32_t value) { sBecomeText().SetUInt(value); }
void CGxValue::SetByte(uint8_t value) { sBecomeText().SetUInt8(value); }
void CGxValue::SetUInt64(uint64_t value) { sBecomeText().SetUInt64(value); }
void CGxValue::SetBool(bool value) { sBecomeText().SetBool(value); }
void CGxValue::SetColor(uint32_t rgba) { sBecomeText().SetColor(CGxColor{rgba}); }
void CGxValue::SetIntPair(const GxIntPair& value) { sBecomeText().SetIntPair(value.data()); }
void CGxValue::SetIntQuad(const GxIntQuad& value) { sBecomeText().SetIntQuad(value.data()); }
// The rate goes into the text, so GetTimeCode can restore it without help from its fallback.
void CGxValue::SetTimeCode(const CGxTimeCode& value) { sBecomeText() = value.sFormat(CGxTimeCode::kWithRate); }
void CGxValue::SetBinary(const void* data, uint32_t size) { sBecomeText().SetBinary(data, size, /*bHex=*/true); }

// Formatting is put off until sGetString, so a number that is set often and read as a double costs
// no text.
void CGxValue::SetDouble(double value) {
    mText.Clear();
    mNumber = value;
    mIsDouble = true;
    mTextPending.store(true, std::memory_order_relaxed);
}

void CGxValue::SetValue(const CGxValue& source) {
    // Called for its side effect: the text exists before the copy, so the copy receives both text
    // and number. The name, default and weak flag of this value stay.
    source.sGetString();
    CopyStoredValue(source);
}

void CGxValue::SetDefault(const CGxString& text) {
    double number = 0;
    // Remembers whether the default also reads as a number, so text and number are kept side by
    // side.
    const bool isDouble = text.bGetDouble(number);
    SetDefault(text, isDouble, number);
}

void CGxValue::SetDefault(const CGxString& text, bool isDouble, double number) {
    mDefault = text;
    mIsDefaultDouble = isDouble;
    mDefaultNumber = number;
}

const CGxString& CGxValue::sGetString() const {
    if (!mTextPending.load(std::memory_order_acquire)) return mText;

    // Formatted before taking the lock, which all values share, to keep the locked part short.
    CGxString text(mNumber, kStoredDecimals, /*bNoLeadingZero=*/false, /*bTrimZeros=*/true);
    const std::lock_guard lock(gNumberTextLock);
    // Checked again because another thread may have finished first; its text then stays and this
    // one is dropped. Otherwise references already returned would see the string change. The
    // release store comes last so that whoever sees the cleared flag also sees the text.
    if (mTextPending.load(std::memory_order_relaxed)) {
        mText = std::move(text);
        mTextPending.store(false, std::memory_order_release);
    }
    return mText;
}

// Gives an empty string for a double whose text has not been made, and does not make it.
const CGxString& CGxValue::sGetStoredText() const {
    return mTextPending.load(std::memory_order_acquire) ? CGxString::sEmpty() : mText;
}

uint32_t CGxValue::nGetUInt(uint32_t fallback) const {
    // Parses straight into the fallback, which relies on a parser that leaves it alone on failure.
    // The getters below work the same way, except for the colour.
    sGetString().bGetUInt(fallback);
    return fallback;
}

int32_t CGxValue::nGetInt(int32_t fallback) const {
    sGetString().bGetInt(fallback);
    return fallback;
}

uint8_t CGxValue::nGetByte(uint8_t fallback) const {
    sGetString().bGetUInt8(fallback);
    return fallback;
}

uint64_t CGxValue::nGetUInt64(uint64_t fallback) const {
    sGetString().bGetUInt64(fallback);
    return fallback;
}

bool CGxValue::bGetBool(bool fallback) const {
    sGetString().bGetBool(fallback);
    return fallback;
}

uint32_t CGxValue::nGetColor(uint32_t fallback) const {
    uint32_t color = 0; // this parser may write and then fail
    return sGetString().bGetColor(color) ? color : fallback;
}

double CGxValue::dGetDouble(double fallback) const {
    // Returns the number itself rather than its text rounded to five decimals. Below this line no
    // text can be pending, so mText is read directly.
    if (mIsDouble) return mNumber;
    mText.bGetDouble(fallback);
    return fallback;
}

GxIntPair CGxValue::GetIntPair(const GxIntPair& fallback) const {
    GxIntPair result = fallback;
    sGetString().bGetIntPair(result.data());
    return result;
}

GxIntQuad CGxValue::GetIntQuad(const GxIntQuad& fallback) const {
    GxIntQuad result = fallback;
    sGetString().bGetIntQuad(result.data());
    return result;
}

CGxTimeCode CGxValue::GetTimeCode(const CGxTimeCode& fallback) const {
    const bool hasRate = fallback.bHasRate();
    // Text without a rate takes the rate and drop flag of the fallback. With any error the
    // fallback is returned whole, not mixed with fields already read.
    const CGxTimeCode read = CGxTimeCode::FromFormattedText(sGetStoredText(), hasRate ? fallback.dGetFPS() : 0,
                                                            hasRate && fallback.bIsDropFrame());
    return read.bHasError() ? fallback : read;
}

uint32_t CGxValue::nGetBinarySize() const { return sGetString().nGetBinarySize(); }

bool CGxValue::bGetBinary(void* buffer, uint32_t size, uint8_t fill) const {
    // Filling first gives the buffer defined content even if no binary data can be read. Size 0 is
    // left out because memset must not get a null pointer even then.
    if (size != 0) std::memset(buffer, fill, size);
    return sGetString().bGetBinary(buffer, size);
}

CGxString CGxValue::sGetDebugText() const {
    CGxString text;
    // Uses the stored text so that printing does not change the state: an empty Value beside
    // IsDouble=1 means the text is still pending.
    text.Format("Name=\"%s\" Value=\"%s\" IsDouble=%d dValue=%g | Default=\"%s\" IsDefaultDouble=%d dDefault=%g",
                mName.pcGetText(), sGetStoredText().pcGetText(), mIsDouble, mNumber, mDefault.pcGetText(),
                mIsDefaultDouble, mDefaultNumber);
    return text;
}
