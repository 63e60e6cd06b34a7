// Attributes: named, typed values of a class's objects, or of one object alone, read and written as atoms. Whoever is
// attached to an object hears "attr_modified" when one is set. In C++ the layer of box.h declares them from fields.
//
// A clock may set an attribute on its own thread while the main one reads it. Fields take no lock, so a list that is sent or drawn
// needs accessors of its own, which copy it under a lock; and what follows from a value (a picture, a layout, a cord) is made by the
// main thread, which a kiv::QueueElement or jbox_redraw asks for it.
#pragma once

#include <kiv/object.h>

enum {
    ATTR_FLAG_NOGET = 0x1,
    ATTR_FLAG_NOSET = 0x2,             // described as read-only; code can still set it
    ATTR_FLAG_USER_NOGET = 0x100,      // can't be read by message
    ATTR_FLAG_USER_NOSET = 0x200,
    ATTR_FLAG_NODICT = 0x10000000      // never taken from a dictionary
};

KIV_BEGIN

// Types are "char", "long", "float32", "float64", "symbol", "object", "pointer", "atom" and "filepath". A field behind an
// offset is int8_t, int32_t, float, double, a pointer, t_atom or int16_t accordingly. An accessor is a function
// (object, attribute, int32_t* argc, t_atom** argv) or (object, attribute, int32_t argc, t_atom* argv); null: the usual one.
t_attribute* attribute_new(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter) noexcept;
t_attribute* attr_offset_new(
    const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter, int32_t offset) noexcept;
t_attribute* attr_offset_array_new(const char* name, t_symbol* type, int32_t size, int32_t flags, t_method getter,
    t_method setter, int32_t count_offset, int32_t offset) noexcept;

int32_t class_addattr(t_class* c, t_attribute* attribute) noexcept;
t_attribute* class_attr_get(t_class* c, t_symbol* name) noexcept;
t_method class_attr_method(t_class* c, t_symbol* selector, t_attribute** attribute, int32_t* is_get) noexcept;

int32_t object_addattr(void* x, t_attribute* attribute) noexcept;
int32_t object_deleteattr(void* x, t_symbol* name) noexcept;
int32_t object_chuckattr(void* x, t_symbol* name) noexcept;
int32_t object_attrhash_apply(void* attribute, t_hashtab* attributes) noexcept;

t_attribute* object_attr_get(void* x, t_symbol* name) noexcept;
t_method object_attr_method(void* x, t_symbol* selector, t_attribute** attribute, int32_t* is_get) noexcept;
int32_t object_attr_getnames(void* x, int32_t* count, t_symbol*** names) noexcept;
int32_t object_attr_usercanget(void* x, t_symbol* name) noexcept;
int32_t object_attr_usercanset(void* x, t_symbol* name) noexcept;

// Fills the caller's atoms; where it brings none, new ones, which it frees with sysmem_freeptr.
int32_t object_attr_getvalueof(void* x, t_symbol* name, int32_t* argc, t_atom** argv) noexcept;
int32_t object_attr_setvalueof(void* x, t_symbol* name, int32_t argc, t_atom* argv) noexcept;
int32_t object_attr_touch(void* x, t_symbol* name) noexcept;
int32_t object_attr_touch_parse(void* x, const char* names) noexcept;
int32_t object_attr_getdump(void* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;
int32_t attr_typedfun_set(void* x, t_attribute* attribute, int32_t argc, t_atom* argv) noexcept;

// A missing attribute reads as 0 or null.
int32_t object_attr_getlong(void* x, t_symbol* name) noexcept;
int32_t object_attr_setlong(void* x, t_symbol* name, int32_t value) noexcept;
char object_attr_getchar(void* x, t_symbol* name) noexcept;
int32_t object_attr_setchar(void* x, t_symbol* name, char value) noexcept;
float object_attr_getfloat(void* x, t_symbol* name) noexcept;
int32_t object_attr_setfloat(void* x, t_symbol* name, float value) noexcept;
t_symbol* object_attr_getsym(void* x, t_symbol* name) noexcept;
int32_t object_attr_setsym(void* x, t_symbol* name, t_symbol* value) noexcept;
t_object* object_attr_getobj(void* x, t_symbol* name) noexcept;
int32_t object_attr_setobj(void* x, t_symbol* name, void* value) noexcept;

// The array getters answer how many values the attribute has, which may be more than `capacity`.
int32_t object_attr_getlong_array(void* x, t_symbol* name, int32_t capacity, int32_t* values) noexcept;
int32_t object_attr_setlong_array(void* x, t_symbol* name, int32_t count, const int32_t* values) noexcept;
int32_t object_attr_getchar_array(void* x, t_symbol* name, int32_t capacity, uint8_t* values) noexcept;
int32_t object_attr_setchar_array(void* x, t_symbol* name, int32_t count, const uint8_t* values) noexcept;
int32_t object_attr_getfloat_array(void* x, t_symbol* name, int32_t capacity, float* values) noexcept;
int32_t object_attr_setfloat_array(void* x, t_symbol* name, int32_t count, const float* values) noexcept;
int32_t object_attr_getdouble_array(void* x, t_symbol* name, int32_t capacity, double* values) noexcept;
int32_t object_attr_setdouble_array(void* x, t_symbol* name, int32_t count, const double* values) noexcept;
int32_t object_attr_getsym_array(void* x, t_symbol* name, int32_t capacity, t_symbol** values) noexcept;
int32_t object_attr_setsym_array(void* x, t_symbol* name, int32_t count, t_symbol* const* values) noexcept;

int32_t object_attr_setdisabled(void* x, t_symbol* name, int32_t flag) noexcept;
int32_t object_attr_getdisabled(void* x, t_symbol* name) noexcept;
int32_t object_attr_enforcelocal(void* x, t_symbol* name) noexcept;      // gives the object a copy of its own

KIV_END
