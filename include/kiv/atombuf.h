// The words typed into a box: a counted array of atoms in one block, replaced as a whole when its length changes. So
// whatever may replace it takes the address of the holder's pointer.
#pragma once

#include <kiv/atom.h>
#include <kiv/memory.h>

typedef struct t_atombuf {
    int32_t count;
    t_atom atoms[1];      // as many as `count` says
} t_atombuf;

KIV_BEGIN

t_atombuf* atombuf_new(int32_t argc, const t_atom* argv) noexcept;
void atombuf_free(t_atombuf* x) noexcept;

int32_t atombuf_count(const t_atombuf* x) noexcept;
int32_t atombuf_firstatom(const t_atombuf* x, t_atom* atom) noexcept;                 // 1 when there is none
int32_t atombuf_next(const t_atombuf* x, int32_t* index, t_atom* atom) noexcept;      // 1 at the end
int32_t atombuf_misc(const t_atombuf* x) noexcept;      // 1: begins with "patcher" or "p"; 2: holds several messages

t_atombuf* atombuf_text(t_atombuf** x, char** text, int32_t length) noexcept;
int32_t atombuf_totext(const t_atombuf* x, t_handle text, int32_t* size) noexcept;

// The atoms given are stored as by binbuf_set.
int32_t atombuf_append(t_atombuf** x, t_symbol* unused, int32_t argc, const t_atom* argv) noexcept;
int32_t atombuf_prepend(t_atombuf** x, t_symbol* unused, int32_t argc, const t_atom* argv) noexcept;
int32_t atombuf_replace(t_atombuf** x, t_symbol* unused, int32_t argc, const t_atom* argv) noexcept;

void atombuf_subst(t_atombuf* x, const t_atom* atom, int32_t index) noexcept;
void atombuf_set(t_atombuf* x, int32_t first, int32_t count) noexcept;             // converts in place; 0, 0: all of them
void atombuf_save(const t_atombuf* x, t_atom* atoms, int32_t count) noexcept;      // converts back, into the caller's array

int32_t atombuf_replacepoundargs(t_atombuf* x, int32_t argc, const t_atom* argv) noexcept;         // "#1" is argv[1]
t_word atombuf_eval(t_atombuf* x, int32_t argc, const t_atom* argv, void* receiver) noexcept;      // "$1" is argv[0]

KIV_END
