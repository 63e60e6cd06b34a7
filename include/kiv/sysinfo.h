// What is known of the machine and of the program's own names.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

void sysinfo_acquire(void) noexcept;      // once, at the very start
const char* sysinfo_osversionstring(void) noexcept;
int32_t sysinfo_query(void) noexcept;      // kept for old plug-ins: says that it is gone, answers -1

KIV_END
