#pragma once

#include "foundation/GxString.h"

#include <compare>
#include <cstdint>

/// A time as Windows file systems keep it: steps of 100 ns since 1601-01-01 UTC.
struct CGxFileTime {
    uint64_t nTicks;
};

/** A moment, in seconds since 1970-01-01 00:00:00 UTC. Nothing throws or reports: what fails gives the invalid time.
 *
 *  A time before 1970 cannot be converted to or from the calendar. Its texts are empty, its getters answer their
 *  lowest value (the year 0), and its setters change nothing. A text that outgrows its form is empty too. */
class CGxTime {
public:
    static constexpr int64_t kInvalid = -1;

    /// Now.
    CGxTime();
    constexpr explicit CGxTime(int64_t nSeconds) : mSeconds(nSeconds) {}
    explicit CGxTime(CGxFileTime fileTime);
    /// Local time; months count from 1. Fields out of range roll over: 32 January is 1 February.
    CGxTime(int nYear, int nMonth, int nDay, int nHour, int nMinute, int nSecond);

    static CGxTime tGetCurrentTime() { return CGxTime(); }
    /// "2024-05-17 08:03:09", as UTC.
    static CGxTime tFromDateTimeUTC(CGxString sText);
    /// "2024-05-17", as local midnight.
    static CGxTime tFromDate(CGxString sText);

    constexpr int64_t nGetValue() const { return mSeconds; }
    constexpr bool bIsValid() const { return mSeconds != kInvalid; }
    friend constexpr auto operator<=>(const CGxTime&, const CGxTime&) = default;

    // The local calendar

    int nGetYear() const;
    int nGetMonth() const;     ///< 1 to 12
    int nGetQuarter() const;   ///< 1 to 4
    int nGetDay() const;       ///< 1 to 31
    int nGetDayOfWeek() const; ///< 0 is Sunday
    int nGetDayOfYear() const; ///< 0 is 1 January
    int nGetHour() const;
    int nGetMinute() const;
    int nGetSecond() const;

    /// Each replaces one field, which may roll over, and answers the new value. The fields are read with the old time's
    /// daylight saving, so a step from winter to summer moves the hour.
    int64_t SetYear(int nYear);
    int64_t SetMonth(int nMonth);
    int64_t SetDay(int nDay);
    int64_t SetHour(int nHour);
    int64_t SetMinute(int nMinute);
    int64_t SetSecond(int nSecond);

    // Text

    /// "2024-05-17 08:03:09"
    CGxString sGetDateTimeUTC() const;
    /// "2024-05-17"
    CGxString sGetDate(bool bLocal) const;
    /// "15:04:05" or "03:04:05:PM"
    CGxString sGetTime(bool b24Hour, bool bLocal) const;
    /// Local time in the format of the locale that the environment names, as UTF-8.
    CGxString sGetLocaleDate() const;
    CGxString sGetLocaleTime() const;
    CGxString sGetLocaleDateTime() const;
    /// From the localisation dictionary; months count from 1.
    static CGxString sGetMonthName(int nMonth);

private:
    int64_t mSeconds;
};
