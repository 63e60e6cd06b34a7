#include <kiv/systime.h>

#include <langinfo.h>

#include <algorithm>
#include <clocale>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>

#include <kiv/charset.h>
#include <kiv/memory.h>

#include "system/time/dates.h"

static constexpr int64_t from_1904_to_1970 = 2082844800;

static tm fields_of(const t_datetime& date)
{
    tm fields = {};
    fields.tm_year = date.year - 1900;
    fields.tm_mon = date.month - 1;
    fields.tm_mday = date.day;
    fields.tm_hour = date.hour;
    fields.tm_min = date.minute;
    fields.tm_sec = date.second + date.millisecond / 1000;
    fields.tm_isdst = -1;
    return fields;
}

static t_datetime date_of(const tm& fields, int32_t millisecond)
{
    return { fields.tm_year + 1900, fields.tm_mon + 1, fields.tm_mday, fields.tm_hour, fields.tm_min, fields.tm_sec,
        millisecond };
}

static t_datetime local_date(time_t seconds, int32_t millisecond = 0)
{
    tm fields = {};
    localtime_r(&seconds, &fields);
    return date_of(fields, millisecond);
}

// From local time to UTC, as it was in one winter: no summer time enters the count of seconds.
static int64_t local_offset()
{
    tm local = fields_of({ 2012, 1, 0, 0, 0, 0, 0 }), utc = local;
    return mktime(&local) - timegm(&utc);
}

uint32_t systime_ms() noexcept
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return uint32_t(now.tv_sec * 1000 + now.tv_nsec / 1'000'000);
}

uint32_t systime_ticks() noexcept { return uint32_t(systime_ms() * 0.06); }
uint32_t systime_seconds() noexcept { return uint32_t(time(nullptr) - local_offset() + from_1904_to_1970); }

void systime_datetime(t_datetime* date) noexcept
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    *date = local_date(now.tv_sec, int32_t(now.tv_nsec / 1'000'000));
}

uint32_t systime_datetoseconds(const t_datetime* date) noexcept
{
    tm fields = fields_of(*date);
    return uint32_t(mktime(&fields) - local_offset() + from_1904_to_1970);
}

void systime_secondstodate(uint32_t seconds, t_datetime* date) noexcept
{
    *date = local_date(seconds + local_offset() - from_1904_to_1970);
}

// ---- text ----------------------------------------------------------------------------------------------------------------

void sysdateformat_strftimetodatetime(const char* text, t_datetime* date) noexcept
{
    *date = {};
    std::sscanf(text, "%d-%d-%d %d:%d:%d", &date->year, &date->month, &date->day, &date->hour, &date->minute, &date->second);
}

const char* name_of_day(const t_datetime& today, const t_datetime& date)
{
    auto is_same = [&](const t_datetime& day) { return day.year == date.year && day.month == date.month && day.day == date.day; };
    if (is_same(today))
        return "Today";
    tm before = fields_of({ today.year, today.month, today.day - 1, 12, 0, 0, 0 });
    timegm(&before);
    return is_same(date_of(before, 0)) ? "Yesterday" : nullptr;
}

std::string without_seconds(std::string format, const char* twelve_hours)
{
    constexpr const char* usual = "%H:%M";
    if (format == "%r")
        format = twelve_hours;
    size_t seconds = format.find("%S"), end = seconds + 2;
    if (seconds == format.npos
        || (end < format.size() && format.compare(end, 2, " %") != 0))      // "%T", or a word for them follows
        return usual;
    size_t begin = format.find_last_not_of(":. ", seconds - 1) + 1;
    return format.erase(begin, end - begin);
}

// The user's own locale, which the rest of the program ignores.
static locale_t users_locale()
{
    static const locale_t users = newlocale(LC_TIME_MASK | LC_CTYPE_MASK, "", nullptr);
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return users ? users : plain;
}

static std::string written(const t_datetime& date, const char* format, const char* otherwise)
{
    tm fields = fields_of(date);
    char text[200];
    size_t length = strftime_l(text, sizeof text, format, &fields, users_locale());
    return length > 0 && charset_isvalidutf8(text, int32_t(length), nullptr) ? std::string(text, length) : otherwise;
}

static std::string short_date(const t_datetime& date) { return written(date, "%x", R"(????-??-??)"); }

static std::string short_time(const t_datetime& date)
{
    auto format = without_seconds(nl_langinfo_l(T_FMT, users_locale()), nl_langinfo_l(T_FMT_AMPM, users_locale()));
    return written(date, format.c_str(), R"(??:??)");
}

// Copies as much as fits, but no half character.
static void copy_text(const std::string& from, char* text, size_t size)
{
    size_t length = std::min(from.size(), size - 1);
    while (length < from.size() && length > 0 && (from[length] & 0xc0) == 0x80)
        --length;
    std::memcpy(text, from.data(), length);
    text[length] = 0;
}

void sysdateformat_formatdatetime(t_datetime* date, int32_t flags, int32_t, char* text, int32_t size) noexcept
{
    int32_t millisecond = date->millisecond >= 1000 ? 0 : date->millisecond;
    date->millisecond = 0;
    tm utc = fields_of(*date);
    *date = local_date(timegm(&utc), millisecond);
    if (!text || size < 1)
        return;
    t_datetime today;
    systime_datetime(&today);
    auto* day = flags & SYSDATEFORMAT_RELATIVE ? name_of_day(today, *date) : nullptr;
    copy_text((day ? day : short_date(*date)) + ' ' + short_time(*date), text, size_t(size));
}
