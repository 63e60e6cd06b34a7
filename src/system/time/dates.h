// Names for recent days.
#pragma once

#include <kiv/systime.h>

// "Today" or "Yesterday", or null for any other date.
const char* name_of_day(const t_datetime& today, const t_datetime& date);
