/*
 * Reads timecodes from text and writes them. Bare digits are split by position, while text with
 * colons goes through a small parser that may also find a rate and a drop frame mark after the
 * time. What the text leaves out comes from the caller's arguments, and a fault ends up as an
 * error on the returned timecode.
 */
#include "services/GxTimeCode.h"

#include "foundation/GxAscii.h"

namespace {

constexpr unsigned kRateDecimals = 15;
constexpr unsigned kDigitCount = 8;
constexpr const char* kFieldNames[] = {"hours", "minutes", "seconds", "frames"};
constexpr size_t kFieldCount = std::size(kFieldNames);

/// Reads "-01:02:03:04 (30 fps, DropFrame)" up to its first fault.
class FormattedText {
public:
    FormattedText(const CGxString& text, double fps, bool dropFrame) : mText(text), mFps(fps), mDropFrame(dropFrame) {}

    CGxTimeCode Read() {
        CGxString rate = mText;
        CGxString time;
        rate.Trim();
        rate.bExtractToken(" ", time);
        // After a fault in the time the rate is not read, so the caller's rate and drop flag stay.
        // Fields read before the fault still reach the result.
        const bool read = ReadTime(time) && ReadRate(rate);

        CGxTimeCode result(mFields[0], mFields[1], mFields[2], mFields[3], mFps, mDropFrame, mNegative);
        if (!read) result.AddError(mFault);
        return result;
    }

private:
    bool Fail(const CGxString& message, const CGxString& quoted) {
        mFault = message + " '" + quoted + "'";
        return false;
    }

    bool ReadTime(CGxString time) {
        time.Trim();
        // The sign is cut off first because the fields are read as unsigned numbers.
        mNegative = time.bCutPrefix("-");
        for (size_t i = 0; i < kFieldCount; ++i) {
            CGxString field;
            // No colon follows the frames, so this field takes all that is left.
            if (i + 1 == kFieldCount)
                field = time;
            else if (!time.bExtractToken(":", field))
                return Fail("Invalid timecode format string:", mText);
            field.Trim();
            if (!field.bGetUInt(mFields[i]))
                return Fail(CGxString("Invalid timecode format string (") + kFieldNames[i] + "):", mText);
        }
        return true;
    }

    bool ReadRate(CGxString rest) {
        CGxString number;
        rest.Trim();
        // Without a rate in the text, the values given by the caller remain in force.
        if (!rest.bExtractToken("(), ", number)) return true;
        // Takes the unit off a number written as "30fps"; a unit standing apart is cut below.
        number.Trim("FPSfps");
        if (!number.bGetDouble(mFps, 0)) return Fail("Invalid fps specification in timecode format string:", mText);

        rest.bCutPrefix("fps", /*bCaseSensitive=*/false);
        rest.Trim(" ,)\n\t\r");
        if (!rest.bIsEmpty() && !bGxEqualNoCase(rest, "DropFrame"))
            return Fail("Invalid drop frame specification in timecode format string - expected DropFrame instead of",
                        rest);
        // A rate without DropFrame switches off a drop flag that the caller passed in.
        mDropFrame = !rest.bIsEmpty();
        return true;
    }

    // A reference, so the text must outlive the parser.
    const CGxString& mText;
    double mFps;
    bool mDropFrame;
    bool mNegative = false;
    uint32_t mFields[kFieldCount] = {};
    CGxString mFault;
};

} // namespace

// Digits count from the right: "304" is 00:00:03:04.
CGxTimeCode CGxTimeCode::FromDecimalText(const CGxString& text, double fps, bool dropFrame) {
    return FromDecimal(text.nGetInt(), fps, dropFrame);
}

CGxTimeCode CGxTimeCode::FromDigitText(const CGxString& text, double fps, bool dropFrame) {
    const bool negative = text[0] == '-';
    const CGxString given = text.sMid(negative || text[0] == '+' ? 1 : 0, kDigitCount);
    if (given.bIsEmpty()) {
        CGxTimeCode zero;
        zero.AddError("Empty timecode");
        return zero;
    }
    // Pads on the left, so "-12345" becomes "00012345" and gives a negative 00:01:23:45. The cut
    // to eight characters above keeps the pad length from going below zero.
    const CGxString digits = CGxString('0', kDigitCount - given.nGetLength()) + given;
    const auto field = [&](unsigned index) { return digits.sMid(2 * index, 2).nGetUInt(); };
    return CGxTimeCode(field(0), field(1), field(2), field(3), fps, dropFrame, negative);
}

CGxTimeCode CGxTimeCode::FromFormattedText(const CGxString& text, double fps, bool dropFrame) {
    return FormattedText(text, fps, dropFrame).Read();
}

// The short form drops the hours when they are 0, and then the minutes too: 00:00:05:10 becomes
// "05:10". FromFormattedText needs all four fields and does not accept that.
CGxString CGxTimeCode::sFormat(uint32_t mode) const {
    const char* sign = mNegative ? "-" : "";
    CGxString text;
    if (mode != kShort || mHours != 0)
        text.Format("%s%02i:%02i:%02i:%02i", sign, mHours, mMinutes, mSeconds, mFrames);
    else if (mMinutes != 0)
        text.Format("%s%02i:%02i:%02i", sign, mMinutes, mSeconds, mFrames);
    else
        text.Format("%s%02i:%02i", sign, mSeconds, mFrames);

    if (mode == kPlain || mode == kShort || !bHasRate()) return text;
    const CGxString rate(mFps, kRateDecimals, /*bNoLeadingZero=*/false, /*bTrimZeros=*/true);
    return text + " (" + rate + (mDropFrame ? " fps, DropFrame)" : " fps)");
}
