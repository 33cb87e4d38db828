#pragma once

#include "foundation/GxString.h"

#include <cstdint>

/** Hours, minutes, seconds and frames, with a frame rate, a drop-frame flag and a sign.
 *
 *  Nothing here refuses or throws: whatever is wrong with the input is noted in the value's own error text, and the
 *  value stays usable. A rate of 0 means that none is known. Arithmetic and equality then take 24, while `nGetFrames`
 *  counts one frame a second. Drop frame leaves out two frame numbers a minute at every rate. */
class CGxTimeCode {
public:
    /** The modes of `sFormat`. */
    static constexpr uint32_t kPlain = 0;    ///< 01:02:03:04
    static constexpr uint32_t kWithRate = 1; ///< 01:02:03:04 (30 fps, DropFrame): the stored form
    static constexpr uint32_t kShort = 2;    ///< without leading hours and minutes that are 0
    /** Stands in where a rate is needed and none is known. */
    static constexpr double kAssumedFPS = 24;

    /** 00:00:00:00 without a rate. */
    CGxTimeCode() = default;
    /** The fields are checked as given, and then kept in 8 bits each. */
    CGxTimeCode(uint32_t hours, uint32_t minutes, uint32_t seconds, uint32_t frames, double fps, bool dropFrame = false,
                bool negative = false);

    /** Wraps at 24 hours. A rate that is not above 0 gives a zero value with an error. */
    static CGxTimeCode FromFrames(int64_t frames, double fps, bool dropFrame);
    /** Reads what `nGetPackedFrames` gives. */
    static CGxTimeCode FromPackedFrames(uint32_t packed);
    /** The decimal digits HHMMSSFF, with a sign. */
    static CGxTimeCode FromDecimal(int32_t value, double fps, bool dropFrame);
    /** As `FromDecimal`. A text that is no number counts as 0. */
    static CGxTimeCode FromDecimalText(const CGxString& text, double fps, bool dropFrame);
    /** 0xHHMMSSFF. The result has no rate. */
    static CGxTimeCode FromBCD(uint32_t value);
    /** 0xFFSSMMHH. */
    static CGxTimeCode FromReversedBCD(int32_t value, double fps, bool dropFrame);
    /** The 64 data bits of SMPTE ST 12-1. Its flag bits are ignored; its eight binary groups go to `userBits`. */
    static CGxTimeCode FromSmpteWord(uint64_t word, double fps, bool dropFrame, uint32_t* userBits = nullptr);
    /** An optional sign and the first eight digits, filled with zeros on the left: "102" is 00:00:01:02. */
    static CGxTimeCode FromDigitText(const CGxString& text, double fps, bool dropFrame);
    /** Reads what `sFormat` writes in its first two modes. The arguments hold where the text names no rate. */
    static CGxTimeCode FromFormattedText(const CGxString& text, double fps, bool dropFrame);

    static uint32_t nGetFramesPerDay(double fps, bool dropFrame);

    uint8_t nGetHour() const { return mHours; }
    uint8_t nGetMinute() const { return mMinutes; }
    uint8_t nGetSecond() const { return mSeconds; }
    /** The frame within its second. */
    uint8_t nGetFrame() const { return mFrames; }
    bool bIsNegative() const { return mNegative; }
    bool bIsDropFrame() const { return mDropFrame; }
    bool bHasRate() const;
    double dGetFPS() const { return mFps; }
    /** The rate as a whole number, at least 1. */
    uint32_t nGetFPS() const;

    /** The count of frames since 00:00:00:00, with the sign. It saturates at absurd rates. */
    int32_t nGetFrames() const;
    /** The count without its sign in bits 0 to 23, the rate in bits 24 and 25 (1: 24, 2: 30, 3: 60, 0: 25 or any
     *  other), drop frame in bit 28. */
    uint32_t nGetPackedFrames() const;
    uint32_t nGetBCD() const;
    uint32_t nGetBCDReversed() const;
    CGxString sFormat(uint32_t mode) const;

    /** The time fields stay as they are. A rate below 0 or above 256 is stored, with an error. */
    void SetFPS(double fps, bool dropFrame);

    /** Set by every message but the warning about drop frame at another rate than 30. */
    bool bHasError() const { return mError; }
    /** The messages so far, each ended by a line feed. */
    const CGxString& sGetErrorText() const { return mErrorText; }
    void AddError(const CGxString& message);

    /** The same count, rate and drop-frame flag. */
    bool operator==(const CGxTimeCode& other) const;
    /** The order looks at the fields and the sign alone. */
    bool operator<(const CGxTimeCode& other) const { return nGetOrderKey() < other.nGetOrderKey(); }
    bool operator>(const CGxTimeCode& other) const { return other < *this; }
    bool operator<=(const CGxTimeCode& other) const { return !(other < *this); }
    bool operator>=(const CGxTimeCode& other) const { return !(*this < other); }

    /** These three wrap at 24 hours. An argument with its top bit set is a negative offset. */
    CGxTimeCode& operator+=(uint32_t frames);
    CGxTimeCode& operator-=(uint32_t frames);
    void AddSeconds(uint32_t seconds);
    /** An operand without a rate takes the other's. The result has a's rate and b's drop-frame flag. */
    friend CGxTimeCode operator+(CGxTimeCode a, CGxTimeCode b);
    /** An operand without a rate takes the other's. The result has a's rate and a's drop-frame flag. */
    friend CGxTimeCode operator-(CGxTimeCode a, CGxTimeCode b);

private:
    double dGetEffectiveFPS() const;
    int64_t nGetWideFrames() const;
    int64_t nGetOrderKey() const;
    void WarnOfDropFrameRate();
    void Advance(int64_t frames);

    bool mNegative = false;
    uint8_t mHours = 0;
    uint8_t mMinutes = 0;
    uint8_t mSeconds = 0;
    uint8_t mFrames = 0;
    bool mDropFrame = false;
    bool mError = false;
    double mFps = 0;
    CGxString mErrorText;
};
