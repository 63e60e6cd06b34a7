// Dates and times of day, in several time zones.
#include <gtest/gtest.h>
#include <kiv/systime.h>

#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>

#include "system/time/dates.h"

namespace {

class Dates : public testing::TestWithParam<const char*> {
protected:
    Dates() { use_zone(GetParam()); }
    ~Dates() { use_zone(nullptr); }
    static void use_zone(const char* name)
    {
        name ? setenv("TZ", name, 1) : unsetenv("TZ");
        tzset();
    }
};

bool operator==(const t_datetime& a, const t_datetime& b) { return std::memcmp(&a, &b, sizeof a) == 0; }

TEST_P(Dates, AreSecondsAndBack)
{
    for (t_datetime date : { t_datetime { 2013, 7, 4, 18, 30, 5, 0 }, { 2013, 1, 4, 18, 30, 5, 0 }, { 1904, 1, 2, 0, 0, 0, 0 },
             { 2012, 2, 29, 23, 59, 59, 0 }, { 2039, 12, 31, 0, 0, 0, 0 } }) {
        t_datetime back;
        systime_secondstodate(systime_datetoseconds(&date), &back);
        EXPECT_TRUE(date == back) << date.year;
    }
    t_datetime now, counted;
    uint32_t seconds;
    do {      // once more when a second ends in between
        seconds = systime_seconds();
        systime_datetime(&now);
    } while (seconds != systime_seconds());
    systime_secondstodate(seconds, &counted);
    now.millisecond = 0;
    EXPECT_TRUE(now == counted);
}

INSTANTIATE_TEST_SUITE_P(
    InAllTheWorld, Dates, testing::Values("UTC0", "CET-1CEST,M3.5.0,M10.5.0/3", "NST3:30NDT,M3.2.0,M11.1.0"));

TEST(DatesInText, CountFrom1904)
{
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    t_datetime january { 2013, 1, 4, 18, 30, 5, 0 }, july { 2013, 7, 4, 18, 30, 5, 0 }, first { 1904, 1, 1, 0, 0, 7, 0 };
    EXPECT_EQ(7u, systime_datetoseconds(&first));
    EXPECT_EQ(181 * 86400u - 3600, systime_datetoseconds(&july) - systime_datetoseconds(&january));
    unsetenv("TZ");
    tzset();
}

TEST(DatesInText, AreRead)
{
    t_datetime date;
    sysdateformat_strftimetodatetime("2013-07-04 18:30:05", &date);
    EXPECT_TRUE((t_datetime { 2013, 7, 4, 18, 30, 5, 0 }) == date);
    sysdateformat_strftimetodatetime("2013-07", &date);
    EXPECT_TRUE((t_datetime { 2013, 7, 0, 0, 0, 0, 0 }) == date);
}

TEST(DatesInText, KnowYesterday)
{
    struct Case {
        t_datetime today, date;
        const char* expected;
    };
    for (auto& each : std::initializer_list<Case> {
             { { 2012, 3, 1 }, { 2012, 2, 29 }, "Yesterday" },
             { { 2013, 3, 1 }, { 2013, 2, 28 }, "Yesterday" },
             { { 2013, 1, 1 }, { 2012, 12, 31 }, "Yesterday" },
             { { 2013, 1, 1, 23 }, { 2013, 1, 1 }, "Today" },
             { { 2013, 1, 1 }, { 2013, 1, 2 }, nullptr },
             { { 2013, 1, 3 }, { 2013, 1, 1 }, nullptr },
         })
        EXPECT_STREQ(each.expected, name_of_day(each.today, each.date));
}

TEST(DatesInText, HaveTheUsersHours)
{
    struct {
        const char *format, *twelve_hours, *expected;
    } cases[] {
        { "%r", "%I:%M:%S %p", "%I:%M %p" },
        { "%I:%M:%S %p", "", "%I:%M %p" },
        { "%p %I.%M.%S", "", "%p %I.%M" },
        { "%H.%M.%S", "", "%H.%M" },
        { "%H h %M min %S s", "", "%H:%M" },
        { "%H時%M分%S秒", "", "%H:%M" },
        { "%T", "%I:%M:%S %p", "%H:%M" },
        { "", "", "%H:%M" },
    };
    for (auto& c : cases)
        EXPECT_EQ(without_seconds(c.format, c.twelve_hours), c.expected) << c.format;
}

TEST(DatesInText, AreWritten)
{
    time_t now = time(nullptr);
    tm utc;
    gmtime_r(&now, &utc);
    t_datetime date { utc.tm_year + 1900, utc.tm_mon + 1, utc.tm_mday, utc.tm_hour, utc.tm_min, utc.tm_sec, 1000 };
    auto given = date;
    char text[100];
    sysdateformat_formatdatetime(&date, SYSDATEFORMAT_RELATIVE, 0, text, sizeof text);
    char expected[20];
    snprintf(expected, sizeof expected, "Today %02d:%02d", date.hour, date.minute);
    EXPECT_STREQ(expected, text);
    EXPECT_EQ(0, date.millisecond);
    date = given;
    sysdateformat_formatdatetime(&date, SYSDATEFORMAT_RELATIVE, 0, text, 8);
    EXPECT_EQ(std::string(expected).substr(0, 7), text);
    date = given;
    text[0] = 'x';
    sysdateformat_formatdatetime(&date, 0, 0, text, 0);
    EXPECT_EQ('x', text[0]);
}

}
