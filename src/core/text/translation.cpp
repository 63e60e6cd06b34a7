#include "core/text/translation.h"

#include <kiv/symbol.h>

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <deque>
#include <string>

static std::atomic<const Translation*> current = nullptr;

void set_translation(Translation translation)
{
    static auto& all = *new std::deque<Translation>;      // earlier translations are kept: any thread may be reading them
    current = &all.emplace_back(std::move(translation));
}

t_symbol* symbol_tr(t_symbol* s) noexcept
{
    const auto* translation = current.load();
    if (!translation)
        return s;
    auto found = translation->find(s);
    return found == translation->end() ? s : found->second;
}

t_symbol* gensym_tr(const char* text) noexcept { return symbol_tr(gensym(text)); }

const char* str_tr(const char* text) noexcept { return current.load() ? gensym_tr(text)->name : text; }

// What a format takes from its arguments: "%5.2f of %ld" gives "fld". How wide it is written may differ.
static std::string conversions(const char* format)
{
    std::string result;
    while ((format = std::strchr(format, '%'))) {
        ++format;
        for (; *format && std::strchr("-+ #0'123456789.*", *format); ++format) {
            if (*format == '*')
                result += '*';
        }
        for (; *format && std::strchr("hlLqjzt", *format); ++format)
            result += *format;
        if (!*format)
            return result + '%';
        if (*format != '%')
            result += *format;
        ++format;
    }
    return result;
}

const char* translated_format(const char* format)
{
    const char* translated = str_tr(format);
    return translated == format || conversions(translated) == conversions(format) ? translated : format;
}

int32_t sprintf_tr(char* buffer, const char* format, ...) noexcept
{
    va_list values;
    va_start(values, format);
    int32_t length = std::vsprintf(buffer, translated_format(format), values);
    va_end(values);
    return length;
}
