/*
 * Converts a count of seconds since 1970 to and from calendar fields and text. Getters and setters
 * split the count with Fields, which yields nothing for a time it cannot represent, and setters
 * rebuild it with nSecondsOf, both in local time. Parsing walks a table of TextField entries, and
 * writing hands a TextForm to wcsftime_l. Text that cannot be read gives kInvalid, while a getter
 * on a time without fields falls back to a fixed low value.
 */
#include "foundation/GxTime.h"

#include "foundation/GxCLocale.h"
#include "foundation/GxSaturate.h"
#include "services/GxLocalizationDictionary.h"

#include <algorithm>
#include <ctime>
#include <cwchar>
#include <optional>
#include <span>

namespace {

// What `tm` counts from.
constexpr int kFirstYear = 1900;
constexpr int kFirstMonth = 1;

std::optional<tm> Fields(time_t nSeconds, bool bLocal) {
    tm fields;
    // Times before 1970 count as having no fields, just like those that the C library refuses.
    if (nSeconds < 0 || !(bLocal ? localtime_r : gmtime_r)(&nSeconds, &fields)) return std::nullopt;
    return fields;
}

// Takes the fields by value because mktime and timegm normalize them in place. Results below
// kInvalid are raised to it.
int64_t nSecondsOf(tm fields, bool bLocal) {
    return std::max<int64_t>((bLocal ? mktime : timegm)(&fields), CGxTime::kInvalid);
}

// Subtracts in double, where no pair of ints can overflow, and then saturates. With a negative
// first value it adds instead: nGetYear passes -1900, so 124 becomes 2024.
int nCountedFrom(int nFirst, int nValue) { return nGxSaturateToInt(static_cast<double>(nValue) - nFirst); }

// Without fields the result is 0, which the callers then shift into their own range: month 1,
// quarter 1.
int nGetField(int64_t nSeconds, int tm::*field) { return Fields(nSeconds, true).value_or(tm{}).*field; }

int64_t nSetField(int64_t& nSeconds, int tm::*field, int nValue) {
    if (std::optional<tm> fields = Fields(nSeconds, true)) {
        (*fields).*field = nValue;
        nSeconds = nSecondsOf(*fields, true);
    }
    return nSeconds;
}

/// One number of a date's text. An empty separator takes all that is left.
struct TextField {
    int tm::*field;
    const char* pcSeparator;
    unsigned nMin, nMax;
    int nFirst;
};
constexpr TextField kYear = {&tm::tm_year, "-", 0, INT_MAX, kFirstYear};
// The text counts months from 1 but `tm` from 0, so "12" is stored as 11.
constexpr TextField kMonth = {&tm::tm_mon, "-", 1, 12, kFirstMonth};
constexpr TextField kDate[] = {kYear, kMonth, {&tm::tm_mday, "", 1, 31, 0}};
constexpr TextField kDateAndTime[] = {
    kYear,
    kMonth,
    {&tm::tm_mday, " ", 1, 31, 0},
    {&tm::tm_hour, ":", 0, 23, 0},
    {&tm::tm_min, ":", 0, 59, 0},
    {&tm::tm_sec, "", 0, 59, 0},
};

tm FieldsOfUnknownSeason() {
    tm fields{};
    // A negative value lets mktime find out by itself whether daylight saving time applies at that
    // date.
    fields.tm_isdst = -1;
    return fields;
}

// Consumes `text` token by token, so callers pass a copy of their own.
CGxTime tParse(CGxString& text, std::span<const TextField> layout, bool bLocal) {
    text.Trim();
    tm fields = FieldsOfUnknownSeason();
    CGxString token;
    for (const TextField& part : layout) {
        unsigned nValue;
        // Each number is checked against its own limits, not against the others. 30 February
        // passes and is then normalized, in 2024 to 1 March.
        if (!text.bExtractToken(part.pcSeparator, token) || !token.bGetUInt(nValue, part.nMin, part.nMax))
            return CGxTime(CGxTime::kInvalid);
        fields.*part.field = static_cast<int>(nValue) - part.nFirst;
    }
    return CGxTime(nSecondsOf(fields, bLocal));
}

struct TextForm {
    const wchar_t* pwcFormat;
    // In characters, without the terminating null.
    size_t nLongest;
    bool bUserLocale;
};
constexpr size_t kLongestText = 255;
constexpr TextForm kDateTimeForm = {L"%Y-%m-%d %H:%M:%S", 19, false};
constexpr TextForm kDateForm = {L"%Y-%m-%d", 10, false};
constexpr TextForm k24HourForm = {L"%H:%M:%S", 8, false};
// The digits and colons take 9 characters, which leaves 2 for the locale's marker of the half of
// the day.
constexpr TextForm k12HourForm = {L"%I:%M:%S:%p", 11, true};
constexpr TextForm kLocaleDateForm = {L"%x", kLongestText, true};
constexpr TextForm kLocaleTimeForm = {L"%X", kLongestText, true};
constexpr TextForm kLocaleDateTimeForm = {L"%c", kLongestText, true};

// In wide characters, so that the text becomes UTF-8 also in a locale with another character set.
CGxString sWrite(int64_t nSeconds, const TextForm& form, bool bLocal) {
    const std::optional<tm> fields = Fields(nSeconds, bLocal);
    if (!fields) return {};
    // An empty name selects the locale of the user's environment. If it cannot be loaded, the C
    // locale serves instead.
    const locale_t user = form.bUserLocale ? newlocale(LC_TIME_MASK, "", nullptr) : nullptr;
    wchar_t wide[kLongestText + 1];
    // The limit includes the terminating null, hence the 1. Text that does not fit gives length 0
    // and so an empty string: year 10000 needs 20 characters where kDateTimeForm allows 19.
    const size_t nLength = wcsftime_l(wide, form.nLongest + 1, form.pwcFormat, &*fields, user ? user : GxCLocale());
    if (user) freelocale(user);

    uint32_t codePoints[kLongestText];
    // On Linux a wchar_t is 32 bits wide and holds a whole code point, so no surrogates need
    // joining.
    std::copy_n(wide, nLength, codePoints);
    CGxString text;
    text.SetUTF32(codePoints, nLength);
    return text;
}

} // namespace

CGxTime::CGxTime() : mSeconds(time(nullptr)) {}

CGxTime::CGxTime(CGxFileTime fileTime) {
    constexpr int64_t kTicksPerSecond = 10'000'000;
    constexpr int64_t kSecondsFrom1601To1970 = 11'644'473'600;
    // Ticks of 100 ns since 1601 are cut to whole seconds before the epoch moves:
    // 116'444'736'000'000'000 ticks give 11'644'473'600 seconds and thus 0.
    mSeconds = std::max(static_cast<int64_t>(fileTime.nTicks) / kTicksPerSecond - kSecondsFrom1601To1970, kInvalid);
}

// Parts are local time and may lie out of range: month 13 of 2023 is stored as 12 and becomes
// January 2024.
CGxTime::CGxTime(int nYear, int nMonth, int nDay, int nHour, int nMinute, int nSecond) {
    tm fields = FieldsOfUnknownSeason();
    fields.tm_year = nCountedFrom(kFirstYear, nYear);
    fields.tm_mon = nCountedFrom(kFirstMonth, nMonth);
    fields.tm_mday = nDay;
    fields.tm_hour = nHour;
    fields.tm_min = nMinute;
    fields.tm_sec = nSecond;
    mSeconds = nSecondsOf(fields, true);
}

CGxTime CGxTime::tFromDateTimeUTC(CGxString sText) { return tParse(sText, kDateAndTime, false); }
// Gives local midnight, as the fields for the time of day stay 0.
CGxTime CGxTime::tFromDate(CGxString sText) { return tParse(sText, kDate, true); }

// Does not use nGetField, whose 0 for a time without fields would read as 1900.
int CGxTime::nGetYear() const {
    const std::optional<tm> fields = Fields(mSeconds, true);
    return fields ? nCountedFrom(-kFirstYear, fields->tm_year) : 0;
}

int CGxTime::nGetMonth() const { return nGetField(mSeconds, &tm::tm_mon) + kFirstMonth; }
// April is stored as 3, and 3 / 3 + 1 gives quarter 2.
int CGxTime::nGetQuarter() const { return nGetField(mSeconds, &tm::tm_mon) / 3 + 1; }
// Days are the one field that `tm` counts from 1, so the 0 of a time without fields is raised.
int CGxTime::nGetDay() const { return std::max(nGetField(mSeconds, &tm::tm_mday), 1); }
int CGxTime::nGetDayOfWeek() const { return nGetField(mSeconds, &tm::tm_wday); }
int CGxTime::nGetDayOfYear() const { return nGetField(mSeconds, &tm::tm_yday); }
int CGxTime::nGetHour() const { return nGetField(mSeconds, &tm::tm_hour); }
int CGxTime::nGetMinute() const { return nGetField(mSeconds, &tm::tm_min); }
int CGxTime::nGetSecond() const { return nGetField(mSeconds, &tm::tm_sec); }

int64_t CGxTime::SetYear(int nYear) { return nSetField(mSeconds, &tm::tm_year, nCountedFrom(kFirstYear, nYear)); }
int64_t CGxTime::SetMonth(int nMonth) { return nSetField(mSeconds, &tm::tm_mon, nCountedFrom(kFirstMonth, nMonth)); }
int64_t CGxTime::SetDay(int nDay) { return nSetField(mSeconds, &tm::tm_mday, nDay); }
int64_t CGxTime::SetHour(int nHour) { return nSetField(mSeconds, &tm::tm_hour, nHour); }
int64_t CGxTime::SetMinute(int nMinute) { return nSetField(mSeconds, &tm::tm_min, nMinute); }
int64_t CGxTime::SetSecond(int nSecond) { return nSetField(mSeconds, &tm::tm_sec, nSecond); }

CGxString CGxTime::sGetDateTimeUTC() const { return sWrite(mSeconds, kDateTimeForm, false); }
CGxString CGxTime::sGetDate(bool bLocal) const { return sWrite(mSeconds, kDateForm, bLocal); }
CGxString CGxTime::sGetTime(bool b24Hour, bool bLocal) const {
    return sWrite(mSeconds, b24Hour ? k24HourForm : k12HourForm, bLocal);
}
CGxString CGxTime::sGetLocaleDate() const { return sWrite(mSeconds, kLocaleDateForm, true); }
CGxString CGxTime::sGetLocaleTime() const { return sWrite(mSeconds, kLocaleTimeForm, true); }
CGxString CGxTime::sGetLocaleDateTime() const { return sWrite(mSeconds, kLocaleDateTimeForm, true); }

CGxString CGxTime::sGetMonthName(int nMonth) {
    constexpr const char* kKeys[] = {
        "$$$/Months/Invalid=Invalid Month",
        "$$$/Months/January=January",
        "$$$/Months/February=February",
        "$$$/Months/March=March",
        "$$$/Months/April=April",
        "$$$/Months/May=May",
        "$$$/Months/June=June",
        "$$$/Months/July=July",
        "$$$/Months/August=August",
        "$$$/Months/September=September",
        "$$$/Months/October=October",
        "$$$/Months/November=November",
        "$$$/Months/December=December",
    };
    // Entry 0 stands in for each number outside 1 to 12.
    return CGxLocalizationDictionary::poGetInstance()->sLocalize(kKeys[nMonth >= 1 && nMonth <= 12 ? nMonth : 0]);
}
