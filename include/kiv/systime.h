// Dates and times of day. Seconds are counted from 1904 in local time without summer time, in 32 bits: files and
// databases hold them so. Time that music depends on comes from the scheduler instead.
#pragma once

#include <kiv/api.h>

typedef struct t_datetime {
    int32_t year;
    int32_t month;      // 1 to 12
    int32_t day;
    int32_t hour;
    int32_t minute;
    int32_t second;
    int32_t millisecond;
} t_datetime;

enum { SYSDATEFORMAT_RELATIVE = 0x10 };      // "Today" and "Yesterday"

KIV_BEGIN

uint32_t systime_ms(void) noexcept;         // since the machine started; begins again after 49 days
uint32_t systime_ticks(void) noexcept;      // systime_ms in sixtieths of a second
uint32_t systime_seconds(void) noexcept;
void systime_datetime(t_datetime* date) noexcept;
uint32_t systime_datetoseconds(const t_datetime* date) noexcept;
void systime_secondstodate(uint32_t seconds, t_datetime* date) noexcept;

// Reads "2013-07-04 18:30:05".
void sysdateformat_strftimetodatetime(const char* text, t_datetime* date) noexcept;
// Takes a date in UTC, and turns it into local time on the way.
void sysdateformat_formatdatetime(t_datetime* date, int32_t flags, int32_t unused, char* text, int32_t size) noexcept;

KIV_END
