#include "objects/common/assistance.h"

#include <cstdarg>
#include <cstdio>
#include <iterator>

void write_assistance(char* text, const char* format, ...)
{
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, 512, format, values);
    va_end(values);
}

void write_assistance(char* text, const Assistance& texts, int32_t kind, int32_t index)
{
    auto& list = kind == ASSIST_INLET ? texts.inlets : texts.outlets;
    bool is_there = index >= 0 && index < int32_t(std::size(list)) && list[index];
    write_assistance(text, "%s", is_there ? list[index] : "");
}
