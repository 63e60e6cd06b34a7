// Lists of atoms as objects, for dictionaries, attributes and atoms that hold a list. An array has no lock. It frees
// the objects in it only when it was set to own them, and only when it is freed itself.
#pragma once

#include <kiv/atom.h>

enum { ATOMARRAY_FLAG_OWNER = 1 };

// What the messages "getatoms64" and "setatoms64" carry.
typedef struct t_atom64 {
    int16_t type;
    union {
        double f;
        int32_t l;
        t_symbol* s;
        t_object* o;
    };
} t_atom64;

typedef t_word (*t_atomarray_function)(t_atom* atom, void* argument);

KIV_BEGIN

t_atomarray* atomarray_new(int32_t argc, const t_atom* argv) noexcept;
t_atomarray* atomarray_duplicate(t_atomarray* x) noexcept;      // the copy owns no objects

int32_t atomarray_getflags(t_atomarray* x) noexcept;
int32_t atomarray_flags(t_atomarray* x, int32_t flags) noexcept;

int32_t atomarray_getsize(t_atomarray* x) noexcept;
int32_t atomarray_getindex(t_atomarray* x, int32_t index, t_atom* atom) noexcept;
int32_t atomarray_getatoms(t_atomarray* x, int32_t* argc, t_atom** argv) noexcept;       // the array's own, until it changes
int32_t atomarray_copyatoms(t_atomarray* x, int32_t* argc, t_atom** argv) noexcept;      // a copy that the caller frees
void atomarray_funall(t_atomarray* x, t_atomarray_function function, void* argument) noexcept;

int32_t atomarray_setatoms(t_atomarray* x, int32_t argc, const t_atom* argv) noexcept;
int32_t atomarray_appendatom(t_atomarray* x, const t_atom* atom) noexcept;
int32_t atomarray_appendatoms(t_atomarray* x, int32_t argc, const t_atom* argv) noexcept;
int32_t atomarray_chuckindex(t_atomarray* x, int32_t index) noexcept;
void atomarray_clear(t_atomarray* x) noexcept;

KIV_END
