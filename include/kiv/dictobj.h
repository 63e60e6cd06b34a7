// Dictionaries that objects share by name. They travel in messages as "dictionary" and the name, never as pointers.
// Whoever registered or found one holds a reference and gives it back with dictobj_release.
#pragma once

#include <kiv/atom.h>

KIV_BEGIN

// Answers the dictionary that now has the name: d, or the one that had it before, and then d is freed. Null, and d is freed
// too, when the name is another kind of object's. An empty name is replaced by a new one.
t_dictionary* dictobj_register(t_dictionary* d, t_symbol** name) noexcept;
int32_t dictobj_unregister(t_dictionary* d) noexcept;
t_dictionary* dictobj_findregistered_retain(t_symbol* name) noexcept;
t_dictionary* dictobj_findregistered_clone(t_symbol* name) noexcept;      // a copy without a name, the caller's own
int32_t dictobj_release(t_dictionary* d) noexcept;
t_symbol* dictobj_namefromptr(t_dictionary* d) noexcept;

// Sends atoms to an outlet: a dictionary goes by its name, any other object as a symbol that names its kind.
t_word dictobj_outlet_atoms(t_outlet* o, int32_t argc, t_atom* argv) noexcept;
int32_t dictobj_atom_safety(t_atom* atom) noexcept;

// Where a path such as a::b::c[3] is to be written. `create` makes the dictionaries that it lacks. The index is written
// only when the path has one.
int32_t dictobj_key_parse(void* owner, t_dictionary* d, const t_atom* key, int32_t create, t_dictionary** found,
    t_symbol** last_key, int32_t* index) noexcept;

// 1 when the candidate has all of the validator's keys, with the same values; "*" stands for any.
int32_t dictobj_validate(t_dictionary* validator, t_dictionary* candidate) noexcept;

// ---- text: JSON, or the short form "name : tone size : 3 4 sub : { a : 1 }" --------------------------------------
// A dictionary already in *d is freed first. The error text may be null, or is a buffer of 2048 bytes.
int32_t dictobj_dictionaryfromstring(t_dictionary** d, const char* text, int32_t is_json, char* error_text) noexcept;
int32_t dictobj_dictionaryfromatoms(t_dictionary** d, int32_t argc, const t_atom* argv) noexcept;

// The caller frees what it gets. Atoms that it brings are a block from sysmem_newptr, which may be replaced.
int32_t dictobj_dictionarytoatoms(t_dictionary* d, int32_t* argc, t_atom** argv) noexcept;
int32_t dictobj_jsonfromstring(int32_t* length, char** json, const char* text) noexcept;

KIV_END
