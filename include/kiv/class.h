// Classes: what every kind of object is made from. A class is made, given its methods and attributes, then registered by
// name: in "box" when its objects can stand in a patcher, else in "nobox". A class is never freed. C++ authors write their
// classes with box.h, which calls these functions.
#pragma once

#include <kiv/atom.h>

// How a class answers one message.
struct t_messlist {
    t_symbol* selector;
    t_method function;
    int8_t types[8];      // ATOM_… of the declared arguments, ended by 0
};

enum {
    CLASS_FLAG_BOX = 0x1,             // set by registering in "box"
    CLASS_FLAG_DICTIONARY = 0x4,      // the constructor takes a dictionary made from the arguments
    CLASS_FLAG_UNLISTED = 0x8,        // methods added now are described, but answer no message
    CLASS_FLAG_UI = 0x10,
    CLASS_FLAG_COPY = 0x20,               // shares everything with another class
    CLASS_FLAG_ALL_ARGUMENTS = 0x80,      // "stdargs" gets the attribute arguments too
    CLASS_FLAG_NO_CLEAR = 0x100,          // the constructor sets every field, so new memory is not cleared
    CLASS_FLAG_NO_ATTR_MESSAGES = 0x10000,
    CLASS_FLAG_PARAMETER = 0x40000
};

// A class. Plug-ins may read these fields; the rest of the record is private to the system.
struct t_class {
    t_symbol* name;
    uint32_t flags;
};

KIV_BEGIN

// The argument types end with a 0. A class takes six for its constructor, a method seven.
t_class* class_new(const char* name, t_method create, t_method free, int32_t size, t_method menu, ...) noexcept;
int32_t class_addmethod(t_class* c, t_method function, const char* selector, ...) noexcept;
int32_t class_addtypedwrapper(t_class* c, t_method function, const char* selector, ...) noexcept;
t_messlist* class_typedwrapper_get(t_class* c, t_symbol* selector) noexcept;
int32_t class_register(t_symbol* name_space, t_class* c) noexcept;
int32_t class_alias(t_class* c, t_symbol* name) noexcept;
int32_t class_copy(t_symbol* source_space, t_symbol* source, t_symbol* space, t_symbol* name) noexcept;
int32_t class_subclass(t_class* superclass, t_class* subclass) noexcept;
int32_t class_free(t_class* c) noexcept;

// Finding by name loads the class's plug-in when nobody has registered it yet.
t_class* class_findbyname(t_symbol* name_space, t_symbol* name) noexcept;
t_class* class_findbyname_nocase(t_symbol* name_space, t_symbol* name) noexcept;

t_symbol* class_nameget(const t_class* c) noexcept;
t_symbol* class_namespace(t_class* c) noexcept;
int32_t class_is_box(const t_class* c) noexcept;
int32_t class_is_ui(const t_class* c) noexcept;
int32_t class_clonable(t_class* c) noexcept;
int16_t class_getpath(t_class* c) noexcept;
int32_t class_setpath(t_class* c, int16_t path) noexcept;
int32_t class_obexoffset_get(const t_class* c) noexcept;
void class_obexoffset_set(t_class* c, int32_t offset) noexcept;

// Entry and function of a message. "free" is always there; a missing function is method_false.
t_messlist* class_mess(t_class* c, t_symbol* selector) noexcept;
t_method class_method(t_class* c, t_symbol* selector) noexcept;
void* class_getmethod_object(t_class* c, t_symbol* selector) noexcept;
t_word method_true(void) noexcept;
t_word method_false(void) noexcept;

// Values that stand with the class under a name. The flags say who frees them (OBJPTR_…, hashtab.h).
int32_t class_extra_store(t_class* c, t_symbol* key, void* value) noexcept;
int32_t class_extra_storeflags(t_class* c, t_symbol* key, void* value, int32_t flags) noexcept;
void* class_extra_lookup(t_class* c, t_symbol* key) noexcept;

// A sticky object is given to every method ("sticky_method") or attribute ("sticky_attr") that is added afterwards.
int32_t class_sticky(t_class* c, t_symbol* table, t_symbol* name, void* object) noexcept;
int32_t class_sticky_clear(t_class* c, t_symbol* table, t_symbol* name) noexcept;
int32_t class_addadornment(t_class* c, void* adornment) noexcept;
void* class_adornment_get(t_class* c, t_symbol* name) noexcept;

// Commands: what menus ask an object to do, and whether it can.
int32_t class_addcommand(t_class* c, t_method command, t_method enabler, t_method method, const char* name) noexcept;
int32_t object_getcommand(void* x, t_symbol* name, t_method* command) noexcept;
int32_t object_getenabler(void* x, t_symbol* name, t_method* enabler) noexcept;
int32_t object_commandenabled(void* x, t_symbol* name) noexcept;
t_word object_handlecommand(void* x, t_symbol* name, t_word a, t_word b, t_word c) noexcept;

int32_t class_buildprototype(t_class* c) noexcept;
t_dictionary* class_cloneprototype(t_class* c) noexcept;
int32_t class_dumpout_wrap(t_class* c) noexcept;

KIV_END
