#include "system/services/services.h"

#include <kiv/util.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "system/system.h"

int16_t typelist_contains(int16_t count, const uint32_t* types, uint32_t type)
{
    return count < 1 || std::find(types, types + count, type) != types + count;
}

void stdinletinfo(void*, void*, int32_t index, char* is_cold) noexcept
{
    if (index > 0)
        *is_cold = 1;
}

// The text comes from a file, so nothing but whole numbers may be asked of the caller's arguments.
static bool only_asks_for_numbers(const char* format)
{
    while ((format = strchr(format, '%'))) {
        ++format;
        if (*format == '%') {
            ++format;
            continue;
        }
        format += strspn(format, "0123456789-+ ");
        format += *format == 'l';
        if (!*format || !strchr("dixXu", *format))
            return false;
    }
    return true;
}

void assist_string(int32_t list, int32_t kind, int32_t index, int32_t first_inlet, int32_t first_outlet, char* text, ...) noexcept
{
    constexpr size_t capacity = 256;      // of the buffer that callers pass
    const char* format = system_hooks.assistance(list, index + (kind == 1 ? first_inlet : first_outlet));
    if (!only_asks_for_numbers(format)) {
        strncpy_zero(text, format, capacity);
        return;
    }
    va_list values;
    va_start(values, text);
    vsnprintf(text, capacity, format, values);
    va_end(values);
}

void appbuilder_keyword() noexcept { }
void appbuilder_register() noexcept { }
void startup_loadhook() noexcept { }
int32_t recent_add() noexcept { return 0; }
int32_t kivdebug_setvalue(t_symbol*, const char*, ...) noexcept { return 0; }
