#pragma once

#include "foundation/GxString.h"

#include <array>
#include <atomic>
#include <cstdint>

class CGxTimeCode;

using GxIntPair = std::array<int32_t, 2>;
using GxIntQuad = std::array<int32_t, 4>;

/** One named value of a settings store, a property list or a grading.
 *
 *  It is held as text, in the forms that the settings file stores. Only a double is held as a number; its text, with at
 *  most five decimals, is made when it is first needed. A getter answers its `fallback` when the text does not parse.
 *  Any number of threads may read and copy a value, as long as none changes it. */
class CGxValue {
public:
    CGxValue() = default;
    explicit CGxValue(const CGxString& name);
    CGxValue(const CGxString& name, const CGxString& text);
    CGxValue(const CGxString& name, const char* text);
    CGxValue(const CGxString& name, int32_t value);
    CGxValue(const CGxString& name, uint32_t value);
    CGxValue(const CGxString& name, uint8_t value);
    CGxValue(const CGxString& name, uint64_t value);
    CGxValue(const CGxString& name, bool value);
    CGxValue(const CGxString& name, double value);
    CGxValue(const CGxString& name, const GxIntPair& value);
    CGxValue(const CGxString& name, const GxIntQuad& value);
    CGxValue(const CGxString& name, const CGxTimeCode& value);
    CGxValue(const CGxString& name, const void* data, uint32_t size);
    /** All of `source`, its default and weak flag too, under another name. */
    CGxValue(const CGxString& name, const CGxValue& source);
    CGxValue(const CGxValue& other);
    CGxValue& operator=(const CGxValue& other);

    const CGxString& sGetName() const { return mName; }
    void SetName(const CGxString& name) { mName = name; }

    void SetString(const CGxString& text);
    void SetInt(int32_t value);
    void SetUInt(uint32_t value);
    void SetByte(uint8_t value);
    void SetUInt64(uint64_t value);
    void SetBool(bool value);
    /** Red is the lowest byte, alpha the highest. */
    void SetColor(uint32_t rgba);
    void SetIntPair(const GxIntPair& value);
    void SetIntQuad(const GxIntQuad& value);
    void SetTimeCode(const CGxTimeCode& value);
    /** As upper-case hexadecimal digits. */
    void SetBinary(const void* data, uint32_t size);
    void SetDouble(double value);
    /** Takes the text or number alone: name, default and weak flag stay. */
    void SetValue(const CGxValue& source);

    /** Whether the value is held as a number. */
    bool bIsDouble() const { return mIsDouble; }
    /** Valid until the value is changed. */
    const CGxString& sGetString() const;
    uint32_t nGetUInt(uint32_t fallback) const;
    int32_t nGetInt(int32_t fallback) const;
    uint8_t nGetByte(uint8_t fallback) const;
    uint64_t nGetUInt64(uint64_t fallback) const;
    bool bGetBool(bool fallback) const;
    uint32_t nGetColor(uint32_t fallback) const;
    /** A value held as a number comes back exactly. */
    double dGetDouble(double fallback) const;
    /** The components before one that does not parse are taken, the others are the fallback's. */
    GxIntPair GetIntPair(const GxIntPair& fallback) const;
    GxIntQuad GetIntQuad(const GxIntQuad& fallback) const;
    /** A text that names no rate gets that of the fallback. */
    CGxTimeCode GetTimeCode(const CGxTimeCode& fallback) const;
    /** How many bytes the text decodes to: 0 when it is no binary text. */
    uint32_t nGetBinarySize() const;
    /** Fills the whole buffer with `fill`, then decodes into it. False for no bytes, or more than `size`. */
    bool bGetBinary(void* buffer, uint32_t size, uint8_t fill) const;

    /** The default only travels with the value: no getter above looks at it. */
    const CGxString& sGetDefault() const { return mDefault; }
    bool bIsDefaultDouble() const { return mIsDefaultDouble; }
    double dGetDefault() const { return mDefaultNumber; }
    /** Sets the default's text, and its number when the text is one. */
    void SetDefault(const CGxString& text);
    void SetDefault(const CGxString& text, bool isDouble, double number);

    /** A weak entry gives way to a strong one when property lists are merged. */
    bool bIsWeak() const { return mIsWeak; }
    void SetWeak(bool weak) { mIsWeak = weak; }

    /** The text as far as it has been made: empty for a number that nobody has read as text yet. */
    const CGxString& sGetStoredText() const;
    /** One line with every field but the weak flag. */
    CGxString sGetDebugText() const;

private:
    CGxString& sBecomeText();
    void CopyStoredValue(const CGxValue& source);

    CGxString mName;
    mutable CGxString mText;
    CGxString mDefault;
    double mNumber = 0;
    double mDefaultNumber = 0;
    /** While this is set, only the reader who makes the text touches `mText`. */
    mutable std::atomic<bool> mTextPending = false;
    bool mIsDouble = false;
    bool mIsDefaultDouble = false;
    bool mIsWeak = false;
};
