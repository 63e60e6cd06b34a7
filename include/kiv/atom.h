// Atoms: the typed values that messages, attributes and dictionaries are made of. An atom owns nothing: an object in one
// is not kept alive by it.
#pragma once

#include <kiv/symbol.h>

enum {
    ATOM_NONE,      // no value; ends a list of argument types
    ATOM_LONG,
    ATOM_FLOAT,
    ATOM_SYMBOL,
    ATOM_OBJECT,
    ATOM_OPTLONG,      // from here to ATOM_CANT, and ATOM_GIMMEBACK: only how a method declares its arguments
    ATOM_OPTFLOAT,
    ATOM_OPTSYMBOL,
    ATOM_GIMME,          // selector, count and atoms
    ATOM_CANT,           // bare words: no message from a patcher reaches the method
    ATOM_SEMICOLON,      // from here to ATOM_DOLLARSYMBOL: only in stored message text
    ATOM_COMMA,
    ATOM_DOLLAR,
    ATOM_DOLLARSYMBOL,
    ATOM_GIMMEBACK      // selector, count, atoms and an atom for the result
};

struct t_atom {
    int16_t type;
    union {
        int32_t l;
        float f;
        t_symbol* s;
        t_object* o;
    };
};

KIV_BEGIN

// The getters accept null and convert: a text gives the number it begins with, and a warning when there is none.
int32_t atom_gettype(const t_atom* a) noexcept;
int32_t atom_getlong(const t_atom* a) noexcept;
float atom_getfloat(const t_atom* a) noexcept;
t_symbol* atom_getsym(const t_atom* a) noexcept;      // never null
t_object* atom_getobj(const t_atom* a) noexcept;
int32_t atom_getcharfix(const t_atom* a) noexcept;      // 0 to 255, where the float 1 is 255

int32_t atom_setlong(t_atom* a, int32_t value) noexcept;
int32_t atom_setfloat(t_atom* a, double value) noexcept;
int32_t atom_setsym(t_atom* a, t_symbol* value) noexcept;
int32_t atom_setobj(t_atom* a, void* value) noexcept;

int32_t atomisstring(const t_atom* a) noexcept;
int32_t atomisdictionary(const t_atom* a) noexcept;
int32_t atomisatomarray(const t_atom* a) noexcept;

// The atom_arg_get… functions leave `value` as it is, and answer -1, when the message has no such argument.
int32_t atom_arg_getlong(int32_t* value, int32_t index, int32_t argc, const t_atom* argv) noexcept;
int32_t atom_arg_getfloat(float* value, int32_t index, int32_t argc, const t_atom* argv) noexcept;
int32_t atom_arg_getdouble(double* value, int32_t index, int32_t argc, const t_atom* argv) noexcept;
int32_t atom_arg_getsym(t_symbol** value, int32_t index, int32_t argc, const t_atom* argv) noexcept;

// Provides atoms for an answer: the caller's own where it brought some, else new ones that it frees with sysmem_freeptr.
int32_t atom_alloc(int32_t* argc, t_atom** argv, char* was_allocated) noexcept;
int32_t atom_alloc_array(int32_t least, int32_t* argc, t_atom** argv, char* was_allocated) noexcept;
t_atom* atom_dynamic_start(t_atom* fixed, int32_t capacity, int32_t needed) noexcept;
void atom_dynamic_end(t_atom* fixed, t_atom* used) noexcept;

KIV_END
