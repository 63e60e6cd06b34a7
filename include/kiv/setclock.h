// Clocks that wait for the time of a "setclock" object instead of the scheduler's: the user sets that time, or lets it run at
// a speed of its own. Null, or anything else, stands for the scheduler.
#pragma once

#include <kiv/clock.h>

KIV_BEGIN

void setclock_fdelay(void* x, t_clock* c, double milliseconds) noexcept;
void setclock_delay(void* x, t_clock* c, int32_t milliseconds) noexcept;
void setclock_unset(void* x, t_clock* c) noexcept;

double setclock_fgettime(void* x) noexcept;
int32_t setclock_gettime(void* x) noexcept;
void setclock_getftime(void* x, double* time) noexcept;

KIV_END
