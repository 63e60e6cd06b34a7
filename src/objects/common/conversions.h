// What all boxes agree on when they read a message and pass it on. Numbers are read without a complaint: a text is 0 here,
// whereas atom_getlong tries to read one from it.
#pragma once

#include <kiv/box.h>

#include <atomic>

#include "core/atoms/atom.h"
#include "core/base/number.h"

inline bool is_number(const t_atom& a) { return a.type == ATOM_LONG || a.type == ATOM_FLOAT; }
inline bool is_symbol(const t_atom& a, const t_symbol* s) { return a.type == ATOM_SYMBOL && a.s == s; }

inline int32_t int_from(const t_atom& a) { return a.type == ATOM_LONG ? a.l : a.type == ATOM_FLOAT ? to_int(a.f) : 0; }
inline float float_from(const t_atom& a) { return a.type == ATOM_FLOAT ? a.f : a.type == ATOM_LONG ? float(a.l) : 0.f; }
inline t_symbol* symbol_from(const t_atom& a) { return a.type == ATOM_SYMBOL && a.s ? a.s : sym::empty; }

// The atom converted to the kind ATOM_LONG, ATOM_FLOAT or ATOM_SYMBOL.
inline t_atom converted(const t_atom& a, int16_t kind)
{
    return kind == ATOM_LONG ? as_atom(int_from(a)) : kind == ATOM_FLOAT ? as_atom(float_from(a)) : as_atom(symbol_from(a));
}

// A value that keeps its type, so one thread can set it as a whole while another reads it. The processor stalls when it reads at once
// what it has just written in parts.
inline t_atom held_value(const t_atom& a)
{
    return { a.type, { .s = std::atomic_ref(const_cast<t_symbol*&>(a.s)).load(std::memory_order_relaxed) } };
}
inline void hold_value(t_atom& held, const t_atom& value) { std::atomic_ref(held.s).store(value.s, std::memory_order_relaxed); }

inline void send_list(t_outlet* o, kiv::Atoms atoms) { outlet_list(o, sym::list, int32_t(atoms.size()), atoms.data()); }
inline void send_message(t_outlet* o, t_symbol* selector, kiv::Atoms atoms = {})
{
    outlet_anything(o, selector, int32_t(atoms.size()), atoms.data());
}

// Sends the message that atoms form: a number alone, a list, or what their first symbol says. No atoms form a bang.
inline void send_atoms(t_outlet* o, kiv::Atoms atoms)
{
    if (atoms.empty())
        outlet_bang(o);
    else if (atoms.size() == 1 && atoms[0].type == ATOM_LONG)      // the usual case, without a call in between
        outlet_int(o, atoms[0].l);
    else
        outlet_atoms(o, int32_t(atoms.size()), atoms.data());
}

// The receiver that the message "send" names: null when there is none, or when the name is missing, which is an error.
t_object* receiver_named(void* x, kiv::Atoms arguments);
void send_number_to(t_object* receiver, t_atom number);      // a receiver without a method for it gets nothing
