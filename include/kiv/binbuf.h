// Message text: a stream of atoms that can be run as messages, written as text and read again. It belongs to one thread
// at a time, is freed with object_free, and owns nothing that its atoms point to.
#pragma once

#include <kiv/atom.h>
#include <kiv/memory.h>

typedef struct t_binbuf t_binbuf;

KIV_BEGIN

t_binbuf* binbuf_new(void) noexcept;

// Symbols that begin with ";", "," or "$" and a digit become separators and arguments.
int32_t binbuf_set(t_binbuf* x, t_symbol* unused, int32_t argc, const t_atom* argv) noexcept;
int32_t binbuf_append(t_binbuf* x, t_symbol* unused, int32_t argc, const t_atom* argv) noexcept;

// binbuf_insert and binbuf_vinsert append one whole message and its semicolon. In it "#" and a digit become an argument.
int32_t binbuf_insert(t_binbuf* x, t_symbol* unused, int32_t argc, const t_atom* argv) noexcept;
int32_t binbuf_vinsert(t_binbuf* x, const char* format, ...) noexcept;      // l int32_t, f double, s symbol, o object

// Walks the atoms. The two positions begin at 0 and are only to be handed back. binbuf_getatom answers 1 at the end.
int32_t binbuf_getatom(t_binbuf* x, int32_t* type_index, int32_t* value_offset, t_atom* atom) noexcept;
void binbuf_delete(t_binbuf* x, int32_t first_type, int32_t end_type, int32_t first_value, int32_t end_value) noexcept;

int32_t binbuf_text(t_binbuf* x, char** text, int32_t length) noexcept;         // replaces the contents
int32_t binbuf_addtext(t_binbuf* x, char** text, int32_t length) noexcept;      // appends; ";" and "," become symbols
int32_t binbuf_parsetext(t_binbuf* x, const char* text, int32_t length, int32_t keep_separators) noexcept;      // appends
int32_t binbuf_totext(t_binbuf* x, t_handle text, int32_t* size) noexcept;

// The integers behind a first symbol `name`, as int32_t; 1 when the text begins otherwise.
int32_t binbuf_gethandle(t_binbuf* x, t_handle* integers, int32_t* count, t_symbol* name) noexcept;
int32_t binbuf_inshandle(t_binbuf* x, t_handle integers, int32_t count) noexcept;

int32_t binbuf_read(t_binbuf* x, const char* name, int16_t path, int32_t binary) noexcept;
int32_t binbuf_write(t_binbuf* x, const char* name, int16_t path, int32_t binary) noexcept;
int32_t binbuf_writefile(t_binbuf* x, const char* name, int16_t path, int32_t binary) noexcept;      // the same as binbuf_write
int32_t readtohandle(const char* name, int16_t path, t_handle* text, int32_t* size) noexcept;

// These functions send the messages and answer the last one's result. Without a receiver, the first atom names it. For
// binbuf_eval "$1" is argv[0], and what is missing up to "$9" is 0; for binbuf_make "$1" is argv[1].
t_word binbuf_eval(t_binbuf* x, int32_t argc, const t_atom* argv, void* receiver) noexcept;
t_word binbuf_make(t_binbuf* x, int32_t argc, const t_atom* argv, void* receiver) noexcept;

KIV_END
