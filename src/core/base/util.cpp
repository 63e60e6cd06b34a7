#include <kiv/lowlevel.h>
#include <kiv/services.h>
#include <kiv/util.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/critical.h"

namespace {

struct QuitTask {
    void (*function)(void* argument);
    void* argument;
};

CriticalRegion quit_tasks_region;
std::vector<QuitTask> quit_tasks;

template<typename Matches> void remove_quit_task(Matches matches)
{
    Locked lock(quit_tasks_region);
    auto task = std::find_if(quit_tasks.rbegin(), quit_tasks.rend(), matches);
    if (task != quit_tasks.rend())
        quit_tasks.erase(std::next(task).base());
}

}

void quittask_install(void (*task)(void*), void* argument) noexcept
{
    Locked lock(quit_tasks_region);
    quit_tasks.push_back({ task, argument });
}

void quittask_remove(void (*task)(void*)) noexcept
{
    remove_quit_task([=](const QuitTask& t) { return t.function == task; });
}

void quittask_remove2(void (*task)(void*), void* argument) noexcept
{
    remove_quit_task([=](const QuitTask& t) { return t.function == task && t.argument == argument; });
}

void quittask_runall() noexcept
{
    for (;;) {
        QuitTask task;
        {
            Locked lock(quit_tasks_region);
            if (quit_tasks.empty())
                return;
            task = quit_tasks.back();
            quit_tasks.pop_back();
        }
        task.function(task.argument);
    }
}

// ---- random numbers ------------------------------------------------------------------------------------------------
namespace {

// The minimal standard generator of Park and Miller. Its seeds are 1 to 2147483646.
constexpr int64_t modulus = 2147483647;

int32_t next_seed(int32_t seed) { return 16807 * int64_t(seed) % modulus; }

struct {
    CriticalRegion region;
    int32_t seed, table[32], last;
} generator;

}

int32_t rerand(void) noexcept
{
    Locked lock(generator.region);
    rerand_withstate(&generator.seed, generator.table, &generator.last);
    return generator.last;
}

void rerand_reseed(void) noexcept
{
    using namespace std::chrono;
    Locked lock(generator.region);
    generator.seed = int32_t(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

// The seeds go through a table, from which a place that depends on its first entry is drawn.
void rerand_withstate(int32_t* seed, int32_t table[32], int32_t* last) noexcept
{
    if (*seed < 1 || *last == 0) {
        *seed = std::max<int64_t>(std::abs(int64_t(*seed)) % modulus, 1);
        for (int i = 39; i >= 0; --i) {
            *seed = next_seed(*seed);
            if (i < 32)
                table[i] = *seed;
        }
    }
    *seed = next_seed(*seed);
    int32_t& drawn = table[uint32_t(table[0]) >> 26 & 31];
    *last = drawn;
    drawn = *seed;
}

// ---- text ----------------------------------------------------------------------------------------------------------
namespace {

constexpr size_t longest_quoted = 2045;

constexpr char lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c; }
constexpr char upper(char c) { return c >= 'a' && c <= 'z' ? char(c + 'A' - 'a') : c; }

bool has_white_space(std::string_view text) { return text.find_first_of(" \t\n\v\f\r") != text.npos; }

}

int32_t snprintf_zero(char* buffer, size_t size, const char* format, ...) noexcept
{
    if (size == 0)
        return 0;
    va_list values;
    va_start(values, format);
    int length = vsnprintf(buffer, size, format, values);
    va_end(values);
    return length < 0 || size_t(length) > size ? -1 : length;
}

char* strncat_zero(char* destination, const char* source, int32_t size) noexcept
{
    if (!destination || !source || size <= 0)
        return nullptr;
    int32_t length = strnlen(destination, size);
    if (length + 1 >= size)
        return nullptr;
    strncpy_zero(destination + length, source, size - length);
    return destination;
}

char* strncpy_zero(char* destination, const char* source, int32_t size) noexcept
{
    if (!destination || !source || size <= 0)
        return nullptr;
    size_t length = strnlen(source, size - 1);
    memmove(destination, source, length);
    destination[length] = 0;
    return destination;
}

const char* quotestring(const char* text) noexcept
{
    static thread_local std::string quoted;
    std::string_view beginning(text, strnlen(text, longest_quoted));
    if (!has_white_space(beginning))
        return text;
    quoted = '"' + std::string(beginning) + '"';
    return quoted.c_str();
}

const char* mayquote(const char* text) noexcept
{
    static thread_local std::string quoted;
    if (!strchr(text, ' ') || (text[0] == '"' && text[strlen(text) - 1] == '"'))
        return text;
    quoted = '"' + std::string(text) + '"';
    return quoted.c_str();
}

// With the flag, a text that would be quoted anyway gets quotes that survive being read once more.
void quotestring_tobuf(char* destination, const char* text, int32_t flag) noexcept
{
    bool is_spaced = has_white_space(text);
    const char* opening = flag && is_spaced ? "\"\\\"" : flag || is_spaced ? "\"" : "";
    const char* closing = flag && is_spaced ? "\\\"\"" : opening;
    strcpy(stpcpy(stpcpy(destination, opening), text), closing);
}

int32_t strcmp_nocase(const char* a, const char* b) noexcept
{
    for (; *a && *b; ++a, ++b)
        if (lower(*a) != lower(*b))
            return int8_t(lower(*a) - lower(*b)) >= 0 ? 1 : -1;
    return *a ? 1 : *b ? -1 : 0;
}

int32_t strcmp_nocase_buf(const char* a, const char* b) noexcept
{
    while (*a && lower(*a) == lower(*b)) {
        ++a;
        ++b;
    }
    auto first = static_cast<unsigned char>(lower(*a)), second = static_cast<unsigned char>(lower(*b));
    return first < second ? -1 : first > second;
}

void str_tolower(char* text) noexcept
{
    for (; *text; ++text)
        *text = lower(*text);
}

void str_toupper(char* text) noexcept
{
    for (; *text; ++text)
        *text = upper(*text);
}

void debug_printf(const char*, ...) noexcept { }
void inspector_open(void) noexcept { }
void notify_free(void) noexcept { }
int32_t rescopy(void) noexcept { return -1; }
int32_t kivdebug_setvalue(t_symbol*, const char*, ...) noexcept { return 0; }      // nobody keeps statistics
