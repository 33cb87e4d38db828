/*
 * Converts timecodes between fields, frame counts and several packed forms, and calculates with
 * them. Counting holds the frames in each stretch of a day and serves both directions, so
 * splitting a count into fields and adding the fields up again agree. Arithmetic goes through a
 * signed 64-bit frame count and back through FromFrames, which wraps at a day. Faulty input still
 * yields an object, with the fault kept in its error text.
 */
#include "services/GxTimeCode.h"

#include "foundation/GxSaturate.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kRateTolerance = 1e-9;
// At 256 the highest frame number is 255, the last one that the 8-bit frame field can hold.
constexpr double kHighestRate = 256;
constexpr double kDropFrameRate = 30;
// Drop frame skips the numbers 0 and 1 at the start of each minute that is no multiple of ten; no
// picture is lost.
constexpr int64_t kDroppedFrames = 2;

constexpr uint32_t kPackedCountMask = 0xFFFFFF;
constexpr uint32_t kPackedRateShift = 24;
constexpr uint32_t kPackedRateMask = 0xF;
constexpr uint32_t kPackedDropFrame = 1u << 28;
constexpr double kPackedRates[] = {25, 24, 30, 60}; // by code; the first also stands for all others

bool IsSameRate(double a, double b) { return std::abs(a - b) < kRateTolerance; }

// Rounds to whole frames, so 29.97 counts as 30. The minimum of 1 keeps the divisions in
// FromFrames defined.
uint32_t WholeRate(double fps) { return static_cast<uint32_t>(std::max(nGxSaturateToInt(std::abs(fps) + 0.5), 1)); }

/// How many frames the stretches of a day have.
struct Counting {
    // The other members are initialised from these two, so the order of declaration matters. Drop
    // frame at 30 gives 1798 a minute, 17982 in ten minutes, 107892 an hour and 2589408 a day.
    Counting(double fps, bool dropFrame) : second(WholeRate(fps)), dropped(dropFrame ? kDroppedFrames : 0) {}

    int64_t second;
    int64_t dropped;
    int64_t minute = second * 60 - dropped;
    int64_t tenMinutes = minute * 10 + dropped; // every tenth minute drops nothing
    int64_t hour = tenMinutes * 6;
    int64_t day = hour * 24;
};

/// Two decimal digits: the units at bit `units`, the tens at bit `tens`.
uint32_t ReadDigits(uint64_t word, int units, int tens, uint32_t tensMask = 0xF) {
    return static_cast<uint32_t>((word >> tens & tensMask) * 10 + (word >> units & 0xF));
}

// Byte 0 is the lowest; a byte of 0x59 reads as 59.
uint32_t ReadBCDByte(uint32_t word, int byte) { return ReadDigits(word, 8 * byte, 8 * byte + 4); }

/// More than 8 bits for a field above 159.
uint32_t ToBCD(uint32_t field) { return field / 10 << 4 | field % 10; }

CGxString WithNumber(const CGxString& message, uint32_t number) { return message + "(" + CGxString(number) + ")"; }

// Lends the rate and drop flag of the operand that has a rate to the one that has none, before
// either is counted. Two operands with rates keep their own.
void AgreeOnRate(CGxTimeCode& a, CGxTimeCode& b) {
    if (a.bHasRate() && !b.bHasRate()) b.SetFPS(a.dGetFPS(), a.bIsDropFrame());
    if (b.bHasRate() && !a.bHasRate()) a.SetFPS(b.dGetFPS(), b.bIsDropFrame());
}

} // namespace

// Out-of-range fields are reported but not corrected. The checks look at the arguments because the
// members keep just the low 8 bits: hour 300 is stored as 44, yet the message says 300.
CGxTimeCode::CGxTimeCode(uint32_t hours, uint32_t minutes, uint32_t seconds, uint32_t frames, double fps,
                         bool dropFrame, bool negative)
    : mNegative(negative),
      mHours(static_cast<uint8_t>(hours)),
      mMinutes(static_cast<uint8_t>(minutes)),
      mSeconds(static_cast<uint8_t>(seconds)),
      mFrames(static_cast<uint8_t>(frames)),
      mDropFrame(dropFrame),
      mFps(std::abs(fps) <= kRateTolerance ? 0 : fps) {
    if (hours > 23) AddError(WithNumber("TimeCode's Hour value exceeds 23 ", hours));
    if (minutes > 59) AddError(WithNumber("TimeCode's Minute value exceeds 59 ", minutes));
    if (seconds > 59) AddError(WithNumber("TimeCode's Second value exceeds 59 ", seconds));
    if (bHasRate() && frames >= nGetFPS())
        AddError(WithNumber("TimeCode's Frame value outside range 0.." + CGxString(nGetFPS() - 1), frames));
    if (mFps < 0) AddError("TimeCode's fps value is < 0 - invalid");
    // In drop frame 00:01:00:00 and 00:01:00:01 do not exist, whereas 00:10:00:00 does.
    if (dropFrame && seconds == 0 && minutes % 10 != 0 && frames < kDroppedFrames)
        AddError(WithNumber("TimeCode's Frame value outside range valid for drop frame TimeCode ", frames));
    WarnOfDropFrameRate();
}

CGxTimeCode CGxTimeCode::FromFrames(int64_t frames, double fps, bool dropFrame) {
    // Written as a negation so that NaN is refused too.
    if (!(fps > 0)) {
        CGxTimeCode zero;
        zero.AddError("Invalid frames per second value (must be greater than 0)");
        return zero;
    }
    const Counting framesOf(fps, dropFrame);
    // The remainder wraps the count at a day and its sign is dropped here; the sign travels
    // separately into the result.
    const int64_t inDay = std::abs(frames % framesOf.day);
    const int64_t inTenMinutes = inDay % framesOf.tenMinutes;
    // With the frames that only the first of ten minutes has taken off, all minutes are of one length.
    const int64_t lead = std::min(inTenMinutes, framesOf.dropped);
    // Frame 1800 in drop frame at 30: lead is 2 and 1798 / 1798 gives minute 1; inMinute is then 2
    // + 0, so the result is 00:01:00:02. Frame 1799 still gives minute 0 and ends as 00:00:59:29.
    const int64_t minutes = inDay % framesOf.hour / framesOf.tenMinutes * 10 + (inTenMinutes - lead) / framesOf.minute;
    const int64_t inMinute = lead + (inTenMinutes - lead) % framesOf.minute;
    return CGxTimeCode(static_cast<uint8_t>(inDay / framesOf.hour), static_cast<uint8_t>(minutes),
                       static_cast<uint8_t>(inMinute / framesOf.second),
                       static_cast<uint8_t>(inMinute % framesOf.second), fps, dropFrame, frames < 0);
}

// The low 24 bits are the count, the next four the rate code, and bit 28 the drop flag. 0x12000708
// has code 2 for 30 fps, the flag and count 1800, hence 00:01:00:02.
CGxTimeCode CGxTimeCode::FromPackedFrames(uint32_t packed) {
    const uint32_t code = packed >> kPackedRateShift & kPackedRateMask;
    return FromFrames(packed & kPackedCountMask, kPackedRates[code < std::size(kPackedRates) ? code : 0],
                      (packed & kPackedDropFrame) != 0);
}

CGxTimeCode CGxTimeCode::FromDecimal(int32_t value, double fps, bool dropFrame) {
    // Widened first, since the absolute value of INT32_MIN does not fit in 32 bits. 1020304 splits
    // into 01:02:03:04.
    const auto digits = static_cast<uint32_t>(std::abs(int64_t{value}));
    return CGxTimeCode(digits / 1000000, digits / 10000 % 100, digits / 100 % 100, digits % 100, fps, dropFrame,
                       value < 0);
}

// Hours are in the top byte: 0x01020304 is 01:02:03:04. With a rate of 0 the frame field goes
// unchecked.
CGxTimeCode CGxTimeCode::FromBCD(uint32_t value) {
    return CGxTimeCode(ReadBCDByte(value, 3), ReadBCDByte(value, 2), ReadBCDByte(value, 1), ReadBCDByte(value, 0), 0);
}

CGxTimeCode CGxTimeCode::FromReversedBCD(int32_t value, double fps, bool dropFrame) {
    // Here the hours are in the lowest byte. As an unsigned word, the top bit belongs to the tens
    // of the frames and is no sign.
    const auto word = static_cast<uint32_t>(value);
    return CGxTimeCode(ReadBCDByte(word, 0), ReadBCDByte(word, 1), ReadBCDByte(word, 2), ReadBCDByte(word, 3), fps,
                       dropFrame);
}

CGxTimeCode CGxTimeCode::FromSmpteWord(uint64_t word, double fps, bool dropFrame, uint32_t* userBits) {
    if (userBits) {
        *userBits = 0;
        // The upper half of each byte is a user group; the one at bits 4 to 7 lands in bits 0 to 3
        // of the result.
        for (int group = 0; group < 8; ++group)
            *userBits |= static_cast<uint32_t>(word >> (8 * group + 4) & 0xF) << (4 * group);
    }
    // The tens share their four bits with the flags.
    return CGxTimeCode(ReadDigits(word, 48, 56, 0x3), ReadDigits(word, 32, 40, 0x7), ReadDigits(word, 16, 24, 0x7),
                       ReadDigits(word, 0, 8, 0x3), fps, dropFrame);
}

uint32_t CGxTimeCode::nGetFramesPerDay(double fps, bool dropFrame) {
    // Very high rates exceed 32 bits, so the result stops at UINT32_MAX.
    return static_cast<uint32_t>(std::min<int64_t>(Counting(fps, dropFrame).day, UINT32_MAX));
}

bool CGxTimeCode::bHasRate() const { return mFps > kRateTolerance; }

uint32_t CGxTimeCode::nGetFPS() const { return WholeRate(mFps); }

double CGxTimeCode::dGetEffectiveFPS() const { return bHasRate() ? mFps : kAssumedFPS; }

// The inverse of the split in FromFrames: 00:01:00:02 in drop frame at 30 is 1798 + 2 = 1800.
int64_t CGxTimeCode::nGetWideFrames() const {
    const Counting framesOf(mFps, mDropFrame);
    const int64_t frames = mHours * framesOf.hour + mMinutes / 10 * framesOf.tenMinutes +
                           mMinutes % 10 * framesOf.minute + mSeconds * framesOf.second + mFrames;
    return mNegative ? -frames : frames;
}

int32_t CGxTimeCode::nGetFrames() const {
    return static_cast<int32_t>(std::clamp<int64_t>(nGetWideFrames(), INT32_MIN, INT32_MAX));
}

// The sign is lost and the count is cut to 24 bits. A rate outside the table leaves code 0, which
// FromPackedFrames reads as 25.
uint32_t CGxTimeCode::nGetPackedFrames() const {
    uint32_t packed = static_cast<uint32_t>(std::abs(nGetWideFrames())) & kPackedCountMask;
    for (uint32_t code = 0; code < std::size(kPackedRates); ++code)
        if (IsSameRate(mFps, kPackedRates[code])) packed |= code << kPackedRateShift;
    return mDropFrame ? packed | kPackedDropFrame : packed;
}

uint32_t CGxTimeCode::nGetBCD() const {
    uint32_t word = 0;
    // The mask keeps a frame number above 159 from spilling into the seconds.
    for (const uint8_t field : {mHours, mMinutes, mSeconds, mFrames}) word = word << 8 | (ToBCD(field) & 0xFF);
    return word;
}

uint32_t CGxTimeCode::nGetBCDReversed() const {
    return ToBCD(mHours) | ToBCD(mMinutes) << 8 | ToBCD(mSeconds) << 16 | ToBCD(mFrames) << 24;
}

// The fields stay as they are, so the same displayed time may stand for another number of frames
// afterwards.
void CGxTimeCode::SetFPS(double fps, bool dropFrame) {
    mFps = fps;
    mDropFrame = dropFrame;
    if (fps < -kRateTolerance) AddError("TimeCode's FPS value is < 0 - invalid");
    if (fps > kHighestRate) AddError("FPS > 256 is not supported");
    WarnOfDropFrameRate();
}

// Adds text but leaves mError alone, so this is a warning and not an error.
void CGxTimeCode::WarnOfDropFrameRate() {
    if (mDropFrame && !IsSameRate(mFps, kDropFrameRate))
        mErrorText += "Drop frame unspecified for FPS values other than 30\n";
}

void CGxTimeCode::AddError(const CGxString& message) {
    mErrorText += message;
    mErrorText += '\n';
    mError = true;
}

// Compares positions by count, so a negative zero equals zero.
bool CGxTimeCode::operator==(const CGxTimeCode& other) const {
    return nGetWideFrames() == other.nGetWideFrames() && mDropFrame == other.mDropFrame &&
           IsSameRate(dGetEffectiveFPS(), other.dGetEffectiveFPS());
}

// Orders by the displayed fields without regard to the rate; 01:02:03:04 gives 0x01020304.
int64_t CGxTimeCode::nGetOrderKey() const {
    const int64_t key = mHours << 24 | mMinutes << 16 | mSeconds << 8 | mFrames;
    return mNegative ? -key : key;
}

void CGxTimeCode::Advance(int64_t frames) {
    *this = FromFrames(nGetWideFrames() + frames, dGetEffectiveFPS(), mDropFrame);
}

CGxTimeCode& CGxTimeCode::operator+=(uint32_t frames) {
    // The argument is taken as signed: 0xFFFFFFFF moves back by one frame.
    Advance(static_cast<int32_t>(frames));
    return *this;
}

CGxTimeCode& CGxTimeCode::operator-=(uint32_t frames) {
    // Widening before the negation keeps INT32_MIN representable.
    Advance(-int64_t{static_cast<int32_t>(frames)});
    return *this;
}

// Advances by frames, not by displayed time: 60 seconds from zero in drop frame at 30 are 1800
// frames, shown as 00:01:00:02.
void CGxTimeCode::AddSeconds(uint32_t seconds) { Advance(int64_t{static_cast<int32_t>(seconds)} * nGetFPS()); }

// The operands are copies, so AgreeOnRate may change them. If both have rates, each is counted at
// its own and the sum is expressed at that of a.
CGxTimeCode operator+(CGxTimeCode a, CGxTimeCode b) {
    AgreeOnRate(a, b);
    return CGxTimeCode::FromFrames(a.nGetWideFrames() + b.nGetWideFrames(), a.dGetEffectiveFPS(), b.mDropFrame);
}

CGxTimeCode operator-(CGxTimeCode a, CGxTimeCode b) {
    AgreeOnRate(a, b);
    return CGxTimeCode::FromFrames(a.nGetWideFrames() - b.nGetWideFrames(), a.dGetEffectiveFPS(), a.mDropFrame);
}
