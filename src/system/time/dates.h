// How dates are written for users.
#pragma once

#include <kiv/systime.h>

#include <string>

// "Today" or "Yesterday", or null for any other date.
const char* name_of_day(const t_datetime& today, const t_datetime& date);

// A locale's format for times, as strftime takes it, without the seconds. The second format is what "%r" stands for.
std::string without_seconds(std::string format, const char* twelve_hours);
