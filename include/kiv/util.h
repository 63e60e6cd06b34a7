// Small services: tasks to run at quitting, random numbers, and helpers for C strings, which code in C++ doesn't need.
#pragma once

#include <stdarg.h>

#include <kiv/api.h>

KIV_BEGIN

// The task installed last is run first.
void quittask_install(void (*task)(void* argument), void* argument) noexcept;
void quittask_remove(void (*task)(void* argument)) noexcept;
void quittask_remove2(void (*task)(void* argument), void* argument) noexcept;

int32_t rerand(void) noexcept;      // 1 to 2147483646
void rerand_reseed(void) noexcept;
void rerand_withstate(int32_t* seed, int32_t table[32], int32_t* last) noexcept;

// snprintf whose text is always terminated. The result is negative when the text did not fit.
int32_t snprintf_zero(char* buffer, size_t size, const char* format, ...) noexcept KIV_FORMAT(3, 4);
char* strncat_zero(char* destination, const char* source, int32_t size) noexcept;
char* strncpy_zero(char* destination, const char* source, int32_t size) noexcept;

// The text itself, or a copy between double quotes that lasts until the thread's next call.
const char* quotestring(const char* text) noexcept;
const char* mayquote(const char* text) noexcept;
void quotestring_tobuf(char* destination, const char* text, int32_t flag) noexcept;      // needs seven bytes more than the text

int32_t strcmp_nocase(const char* a, const char* b) noexcept;      // only tests for equality; gives no order
int32_t strcmp_nocase_buf(const char* a, const char* b) noexcept;
void str_tolower(char* text) noexcept;
void str_toupper(char* text) noexcept;

// Kept for old plug-ins; they do nothing.
void debug_printf(const char* format, ...) noexcept;
void inspector_open(void) noexcept;
void notify_free(void) noexcept;
int32_t rescopy(void) noexcept;

KIV_END
