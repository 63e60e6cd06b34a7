// Dictionaries: values under symbols, in the order in which their keys were first stored. A dictionary owns the objects
// stored in it, unless flags say otherwise (OBJPTR_KEEP and OBJPTR_DATA, linklist.h). Results are 0, or an error; what
// a missing key should have given stays as it was.
#pragma once

#include <stdarg.h>

#include <kiv/binbuf.h>
#include <kiv/object.h>

typedef struct t_dictionary_entry {
    t_object ob;
    t_symbol* key;
    t_atom value;
    int32_t flags;
} t_dictionary_entry;

typedef t_word (*t_dictionary_function)(t_dictionary_entry* entry, void* argument);

KIV_BEGIN

t_dictionary* dictionary_new(void) noexcept;
int32_t dictionary_clear(t_dictionary* d) noexcept;
int32_t dictionary_readonly(t_dictionary* d, int32_t flag) noexcept;      // turns the locking off

// ---- storing: an existing key keeps its place, its old value is freed --------------------------------------------
int32_t dictionary_appendlong(t_dictionary* d, t_symbol* key, int32_t value) noexcept;
int32_t dictionary_appendfloat(t_dictionary* d, t_symbol* key, double value) noexcept;
int32_t dictionary_appendsym(t_dictionary* d, t_symbol* key, t_symbol* value) noexcept;
int32_t dictionary_appendstring(t_dictionary* d, t_symbol* key, const char* text) noexcept;
int32_t dictionary_appendatom(t_dictionary* d, t_symbol* key, const t_atom* atom) noexcept;
int32_t dictionary_appendatom_flags(t_dictionary* d, t_symbol* key, const t_atom* atom, int32_t flags) noexcept;
int32_t dictionary_appendatoms(t_dictionary* d, t_symbol* key, int32_t argc, const t_atom* argv) noexcept;
int32_t dictionary_appendatoms_flags(t_dictionary* d, t_symbol* key, int32_t argc, const t_atom* argv, int32_t flags) noexcept;
int32_t dictionary_appendatomarray(t_dictionary* d, t_symbol* key, t_atomarray* value) noexcept;
int32_t dictionary_appenddictionary(t_dictionary* d, t_symbol* key, t_dictionary* value) noexcept;
int32_t dictionary_appendobject(t_dictionary* d, t_symbol* key, void* x) noexcept;
int32_t dictionary_appendobject_flags(t_dictionary* d, t_symbol* key, void* x, int32_t flags) noexcept;
int32_t dictionary_appendbinbuf(t_dictionary* d, t_symbol* key, t_binbuf* value) noexcept;

int32_t dictionary_deleteentry(t_dictionary* d, t_symbol* key) noexcept;
int32_t dictionary_chuckentry(t_dictionary* d, t_symbol* key) noexcept;      // the value is now the caller's

// ---- reading: a string read as an atom is a symbol from then on, also in the dictionary --------------------------
int32_t dictionary_getlong(t_dictionary* d, t_symbol* key, int32_t* value) noexcept;
int32_t dictionary_getfloat(t_dictionary* d, t_symbol* key, double* value) noexcept;
int32_t dictionary_getsym(t_dictionary* d, t_symbol* key, t_symbol** value) noexcept;
int32_t dictionary_getstring(t_dictionary* d, t_symbol* key, const char** text) noexcept;      // a string stays a string
int32_t dictionary_getatom(t_dictionary* d, t_symbol* key, t_atom* atom) noexcept;
int32_t dictionary_getatomarray(t_dictionary* d, t_symbol* key, t_atomarray** value) noexcept;
int32_t dictionary_getdictionary(t_dictionary* d, t_symbol* key, t_dictionary** value) noexcept;
int32_t dictionary_getobject(t_dictionary* d, t_symbol* key, t_object** value) noexcept;

// The dictionary's own atoms, until the entry changes; copied ones are the caller's.
int32_t dictionary_getatoms(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv) noexcept;
int32_t dictionary_getatoms_ext(t_dictionary* d, t_symbol* key, int32_t convert_strings, int32_t* argc, t_atom** argv) noexcept;
int32_t dictionary_copyatoms(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv) noexcept;

// A key may be a path such as patcher::box::rect[2]. Set argc to 0 first: a missing last key is no error. The error
// text may be null, or is a buffer of 2048 bytes.
int32_t dictionary_get_ex(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv, char* error_text) noexcept;

// The dictionary_getdef… functions give the fallback for a missing key, and still answer the error.
int32_t dictionary_getdeflong(t_dictionary* d, t_symbol* key, int32_t* value, int32_t fallback) noexcept;
int32_t dictionary_getdeffloat(t_dictionary* d, t_symbol* key, double* value, double fallback) noexcept;
int32_t dictionary_getdefsym(t_dictionary* d, t_symbol* key, t_symbol** value, t_symbol* fallback) noexcept;
int32_t dictionary_getdefstring(t_dictionary* d, t_symbol* key, const char** text, const char* fallback) noexcept;
int32_t dictionary_getdefatom(t_dictionary* d, t_symbol* key, t_atom* atom, const t_atom* fallback) noexcept;
int32_t dictionary_getdefatoms(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv, t_atom* fallback) noexcept;
int32_t dictionary_copydefatoms(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv,
    t_atom* fallback) noexcept;      // does not copy either

int32_t dictionary_hasentry(t_dictionary* d, t_symbol* key) noexcept;
int32_t dictionary_entryisstring(t_dictionary* d, t_symbol* key) noexcept;
int32_t dictionary_entryisatomarray(t_dictionary* d, t_symbol* key) noexcept;
int32_t dictionary_entryisdictionary(t_dictionary* d, t_symbol* key) noexcept;

// ---- all entries -------------------------------------------------------------------------------------------------
int32_t dictionary_getentrycount(t_dictionary* d) noexcept;
int32_t dictionary_getkeys(t_dictionary* d, int32_t* count, t_symbol*** keys) noexcept;
int32_t dictionary_getkeys_ordered(t_dictionary* d, int32_t* count, t_symbol*** keys) noexcept;      // as dictionary_getkeys
void dictionary_freekeys(t_dictionary* d, int32_t count, t_symbol** keys) noexcept;
void dictionary_funall(t_dictionary* d, t_dictionary_function function, void* argument) noexcept;

t_dictionary_entry* dictionary_entry_new(t_symbol* key, const t_atom* atom) noexcept;
t_symbol* dictionary_entry_getkey(t_dictionary_entry* entry) noexcept;
void dictionary_entry_getvalue(t_dictionary_entry* entry, t_atom* atom) noexcept;
void dictionary_entry_getvalues(t_dictionary_entry* entry, int32_t* argc, t_atom** argv) noexcept;

// Copies hold clones of the objects that the source owns, and the same objects where it doesn't.
t_dictionary* dictionary_clone(t_dictionary* d) noexcept;
int32_t dictionary_clone_to_existing(t_dictionary* source, t_dictionary* destination) noexcept;
int32_t dictionary_copyentries(t_dictionary* source, t_dictionary* destination, t_symbol** keys_and_null) noexcept;
int32_t dictionary_copyunique(t_dictionary* destination, t_dictionary* source) noexcept;      // only keys it lacks

// A dictionary as JSON and back. The text is a new handle for the caller; size 0 reads up to the text's end.
int32_t dictionary_serializeblob(t_dictionary* d, t_handle* text) noexcept;
int32_t dictionary_deserializeblob(t_dictionary* d, int32_t size, const char* text) noexcept;
int32_t dictionary_dump(t_dictionary* d, int32_t recurse, int32_t to_debugger) noexcept;

// JSON files; with path 0 the name is a full one. A dictionary that was read is the caller's, and null when it can't be.
int32_t dictionary_read(const char* name, int16_t path, t_dictionary** d) noexcept;
int32_t dictionary_write(t_dictionary* d, const char* name, int16_t path) noexcept;

// ---- classes and attributes --------------------------------------------------------------------------------------
t_dictionary* dictionary_prototypefromclass(t_class* c) noexcept;      // the class's own: never free it
int32_t dictionary_prototype_withdefaults(t_dictionary* d, t_class* c) noexcept;

int32_t dictionary_appendattribute(t_dictionary* d, t_symbol* key, t_symbol* attribute, void* x) noexcept;
int32_t dictionary_appendattribute_ex(void* x, t_symbol* attribute, t_dictionary* d, t_symbol* key, int32_t frozen) noexcept;
int32_t dictionary_getattribute(t_dictionary* d, t_symbol* key, t_symbol* attribute, void* x) noexcept;      // sets the attribute

// Sets an attribute from the entry of its name, else from the first entry whose value has the shape of the present one.
int32_t object_attr_setfromdictionary(t_dictionary* d, void* x, t_symbol* attribute) noexcept;

// Puts arguments in the place of "#1" and its like in the entry itself, where "#1" is argv[1]. Answers 1, and the atoms
// as they were, when that changed anything.
int32_t dictionary_getatoms_poundargs(
    t_dictionary* d, t_symbol* key, int32_t argc, const t_atom* argv, int32_t* old_argc, t_atom** old_argv) noexcept;

// ---- text such as "@kivclass newobj @text foo", and boxes made from it ------------------------------------------
// Never format text from outside: a blank and an "@" in it would set other attributes. Store it in the dictionary.
t_dictionary* dictionary_fromtext(const char* text) noexcept;
t_dictionary* dictionary_sprintf(const char* format, ...) noexcept KIV_FORMAT(1, 2);
t_dictionary* dictionary_vsprintf(const char* format, va_list arguments) noexcept KIV_FORMAT(1, 0);
t_dictionary* boxtext_todictionary(const char* text) noexcept;      // what a user typed into an object box

void* newobject_fromdictionary(void* patcher, t_dictionary* d) noexcept;      // the box stands in d under "box"
void* newobject_sprintf(void* patcher, const char* format, ...) noexcept KIV_FORMAT(2, 3);
void* newobject_fromboxtext(const char* text, void* patcher) noexcept;

KIV_END
