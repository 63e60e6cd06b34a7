// Lines for the console window. Any thread may post: a line is copied and shown within a fifth of a second. Formatted text
// is cut at 2047 bytes. A name or a key is never a format itself: pass it behind "%s".
#pragma once

#include <kiv/atom.h>

enum { POST_MESSAGE, POST_ERROR, POST_WARNING, POST_BUG };

// How the texts of object_poststring become rows. All the other functions give each text a row of its own: 7.
enum {
    POSTROW_BEGIN = 1,      // ends the row before
    POSTROW_TEXT = 2,
    POSTROW_END = 4,             // shows what there is; a text that begins no row is still added to it
    POSTROW_BEGIN_OTHER = 8      // ends the row before when another object posted it
};

KIV_BEGIN

void post(const char* format, ...) noexcept KIV_FORMAT(1, 2);
void cpost(const char* format, ...) noexcept KIV_FORMAT(1, 2);      // to the debugger output; the text ends its own line
void object_post(void* x, const char* format, ...) noexcept KIV_FORMAT(2, 3);
void object_warn(void* x, const char* format, ...) noexcept KIV_FORMAT(2, 3);
void object_error(void* x, const char* format, ...) noexcept KIV_FORMAT(2, 3);
void object_error_obtrusive(void* x, const char* format, ...) noexcept KIV_FORMAT(2, 3);      // in the patcher's window
void object_bug(void* x, const char* format, ...) noexcept KIV_FORMAT(2, 3);
void object_poststring(void* x, int32_t kind, int32_t level, const char* text) noexcept;

void poststring(const char* text) noexcept;
void postatom(const t_atom* a) noexcept;
void xsetpost(void) noexcept;
void post_displayrecent(t_word unused) noexcept;
void post_getpos(int16_t* a, int16_t* b) noexcept;
int32_t errorcount_get(void) noexcept;
int32_t errorcount_set(int32_t count) noexcept;

#ifndef __cplusplus
void kiv_error(const char* format, ...) KIV_FORMAT(1, 2);
#define error kiv_error
#endif

KIV_END

#ifdef __cplusplus
// The C library has a function of this name, so the program exports this one as kiv_error.
__attribute__((visibility("default"))) void error(const char* format, ...) noexcept asm("kiv_error") KIV_FORMAT(1, 2);
#endif
