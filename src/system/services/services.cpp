#include <kiv/services.h>
#include <kiv/util.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>
#include <string>
#include <vector>

void stdinletinfo(void*, void*, int32_t index, char* is_cold) noexcept
{
    if (index > 0)
        *is_cold = 1;
}

constexpr size_t text_size = 256;      // of the buffers that callers pass

static std::mutex lists_lock;
static auto& string_lists = *new std::map<int32_t, std::vector<std::string>>;

void assist_register(int32_t list, int32_t count, const char* const* texts) noexcept
{
    std::lock_guard guard(lists_lock);
    string_lists[list].assign(texts, texts + std::max(count, 0));
}

int32_t assist_lookup(char* text, int32_t list, int32_t number) noexcept
{
    std::lock_guard guard(lists_lock);
    auto found = string_lists.find(list);
    bool is_there = found != string_lists.end() && number >= 1 && size_t(number) <= found->second.size();
    strncpy_zero(text, is_there ? found->second[size_t(number) - 1].c_str() : "", text_size);
    return is_there ? 0 : -1;
}

// The text may come from a file, so nothing but whole numbers may be asked of the caller's arguments.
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
    char format[text_size];
    assist_lookup(format, list, index + (kind == 1 ? first_inlet : first_outlet));
    if (!only_asks_for_numbers(format)) {
        strncpy_zero(text, format, text_size);
        return;
    }
    va_list values;
    va_start(values, text);
    vsnprintf(text, text_size, format, values);
    va_end(values);
}

void appbuilder_keyword() noexcept { }
void appbuilder_register() noexcept { }
void finder_addclass() noexcept { }
void startup_loadhook() noexcept { }
int32_t recent_add() noexcept { return 0; }
