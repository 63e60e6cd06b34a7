// How a message with atoms reaches its method: the atoms are converted to the declared types, then the method is called as
// the plain function that it is.
#pragma once

#include <kiv/object.h>

// An entry's function under its real type. The compiler must not see through it (see kiv::call).
template<class F> F launder(t_method function)
{
    asm volatile("" : "+r"(function));
    return reinterpret_cast<F>(function);
}

// Whether an entry's function can be called with one bare argument of this type (ATOM_NONE: with none; ATOM_GIMME: with a
// selector, a count and atoms): when it declares just that, or nothing at all.
bool takes_directly(const t_messlist& entry, int8_t type);

// The entry that will handle a message, or null; the second one posts an error then. Not strict, an "anything" method
// stands in.
t_messlist* find_entry(t_object* x, t_symbol* selector, bool is_strict);
t_messlist* typedmess_lookup(void* x, t_symbol* selector, bool is_strict);
t_word typedmess_callmethod(t_atom* argv, int32_t argc, t_messlist* entry, t_symbol* selector, t_object* x);

t_word call_constructor(t_class* c, int32_t argc, t_atom* argv);

// The object maker, the thing of "#N", makes objects of the older classes: its methods are their constructors, and take no
// object in front.
inline bool is_object_maker(const void* x) { return x && x == sym::hash_N->thing; }
t_messlist* maker_entry_of(t_symbol* name);
extern t_object* newest_object;      // the object that the object maker made last

// Which class's method is running for an object, for calls along the chain of superclasses.
struct RunningMethod {
    t_object* object;
    t_class* c;
    RunningMethod* outer;
};
