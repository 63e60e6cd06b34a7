// Plain values where the system wants atoms, for plug-ins in C. Each family exists once for every source of values,
// which its last word names: a value, an array of them, atoms, text (parse), message text (binbuf), what an object
// answers to "getvalueof" (objval), an object's attribute (attrval), or a format with its values. C++ authors have
// box.h instead. The second half is about attributes: what they carry, and the filters that their values pass.
#pragma once

#include <stdarg.h>

#include <kiv/binbuf.h>

// A filter is called before a value is set, or after it was read, and changes the atoms in place. Its result is ignored.
typedef int32_t (*t_attribute_filter)(void* x, t_attribute* attribute, int32_t argc, t_atom* argv);

KIV_BEGIN

// ---- arrays into atoms and back: -1 when not all values fit ------------------------------------------------------
int32_t atom_setlong_array(int32_t argc, t_atom* argv, int32_t count, const int32_t* values) noexcept;
int32_t atom_setchar_array(int32_t argc, t_atom* argv, int32_t count, const uint8_t* values) noexcept;
int32_t atom_setfloat_array(int32_t argc, t_atom* argv, int32_t count, const float* values) noexcept;
int32_t atom_setdouble_array(int32_t argc, t_atom* argv, int32_t count, const double* values) noexcept;
int32_t atom_setsym_array(int32_t argc, t_atom* argv, int32_t count, t_symbol* const* values) noexcept;
int32_t atom_setobj_array(int32_t argc, t_atom* argv, int32_t count, t_object* const* values) noexcept;
int32_t atom_setatom_array(int32_t argc, t_atom* argv, int32_t count, const t_atom* values) noexcept;

int32_t atom_getlong_array(int32_t argc, const t_atom* argv, int32_t count, int32_t* values) noexcept;
int32_t atom_getchar_array(int32_t argc, const t_atom* argv, int32_t count, uint8_t* values) noexcept;
int32_t atom_getfloat_array(int32_t argc, const t_atom* argv, int32_t count, float* values) noexcept;
int32_t atom_getdouble_array(int32_t argc, const t_atom* argv, int32_t count, double* values) noexcept;
int32_t atom_getsym_array(int32_t argc, const t_atom* argv, int32_t count, t_symbol** values) noexcept;
int32_t atom_getobj_array(int32_t argc, const t_atom* argv, int32_t count, t_object** values) noexcept;
int32_t atom_getatom_array(int32_t argc, const t_atom* argv, int32_t count, t_atom* values) noexcept;

// ---- atoms from every source -------------------------------------------------------------------------------------
// These functions fill the caller's array where it brings one, else make a new one that it frees with sysmem_freeptr.
int32_t atom_setparse(int32_t* argc, t_atom** argv, const char* text) noexcept;
int32_t atom_setbinbuf(int32_t* argc, t_atom** argv, t_binbuf* source) noexcept;
int32_t atom_setobjval(int32_t* argc, t_atom** argv, void* source) noexcept;
int32_t atom_setattrval(int32_t* argc, t_atom** argv, t_symbol* attribute, void* source) noexcept;

// The letters of a format, and what each takes. Other characters take nothing.
//   c l x  int32_t          C X  count, uint8_t* or int32_t*      b    t_binbuf*
//   f d    double           F D  count, float* or double*         p    const char*, parsed
//   s      t_symbol*        S    count, t_symbol**                v    an object, for what it answers to "getvalueof"
//   z      const char*      Z    count, const char**              @    t_symbol* and an object, for its attribute
//   o      an object        O    count, t_object**
//   a      t_atom*          A    count, t_atom*
int32_t atom_setformat(int32_t* argc, t_atom** argv, const char* format, ...) noexcept;
int32_t atom_setformat_va(int32_t* argc, t_atom** argv, const char* format, va_list values) noexcept;

// A small letter takes the address of such a value, or null to pass over the atom; c writes one byte, f a float. A
// capital takes a count and an array. There is no b, p, v or @.
int32_t atom_getformat(int32_t argc, const t_atom* argv, const char* format, ...) noexcept;

// ---- calling a function of the form int32_t (a, b, int32_t argc, t_atom* argv, c) --------------------------------
int32_t call_method_typed(t_method function, t_word a, t_word b, int32_t argc, t_atom* argv, t_word c) noexcept;
int32_t call_method_long(t_method function, t_word a, t_word b, int32_t value, t_word c) noexcept;
int32_t call_method_char(t_method function, t_word a, t_word b, uint8_t value, t_word c) noexcept;
int32_t call_method_float(t_method function, t_word a, t_word b, float value, t_word c) noexcept;
int32_t call_method_double(t_method function, t_word a, t_word b, double value, t_word c) noexcept;
int32_t call_method_sym(t_method function, t_word a, t_word b, t_symbol* value, t_word c) noexcept;
int32_t call_method_obj(t_method function, t_word a, t_word b, void* value, t_word c) noexcept;

int32_t call_method_long_array(t_method function, t_word a, t_word b, int32_t count, const int32_t* values, t_word c) noexcept;
int32_t call_method_char_array(t_method function, t_word a, t_word b, int32_t count, const uint8_t* values, t_word c) noexcept;
int32_t call_method_float_array(t_method function, t_word a, t_word b, int32_t count, const float* values, t_word c) noexcept;
int32_t call_method_double_array(t_method function, t_word a, t_word b, int32_t count, const double* values, t_word c) noexcept;
int32_t call_method_sym_array(t_method function, t_word a, t_word b, int32_t count, t_symbol* const* values, t_word c) noexcept;
int32_t call_method_obj_array(t_method function, t_word a, t_word b, int32_t count, t_object* const* values, t_word c) noexcept;

int32_t call_method_parse(t_method function, t_word a, t_word b, const char* text, t_word c) noexcept;
int32_t call_method_binbuf(t_method function, t_word a, t_word b, t_binbuf* source, t_word c) noexcept;
int32_t call_method_objval(t_method function, t_word a, t_word b, void* source, t_word c) noexcept;
int32_t call_method_attrval(t_method function, t_word a, t_word b, t_symbol* attribute, void* source, t_word c) noexcept;
int32_t call_method_format(t_method function, t_word a, t_word b, t_word c, const char* format, ...) noexcept;

// ---- sending a message: the result may be null -------------------------------------------------------------------
int32_t object_method_long(void* x, t_symbol* selector, int32_t value, t_atom* result) noexcept;
int32_t object_method_char(void* x, t_symbol* selector, uint8_t value, t_atom* result) noexcept;
int32_t object_method_float(void* x, t_symbol* selector, float value, t_atom* result) noexcept;
int32_t object_method_double(void* x, t_symbol* selector, double value, t_atom* result) noexcept;
int32_t object_method_sym(void* x, t_symbol* selector, t_symbol* value, t_atom* result) noexcept;
int32_t object_method_obj(void* x, t_symbol* selector, void* value, t_atom* result) noexcept;

int32_t object_method_long_array(void* x, t_symbol* selector, int32_t count, const int32_t* values, t_atom* result) noexcept;
int32_t object_method_char_array(void* x, t_symbol* selector, int32_t count, const uint8_t* values, t_atom* result) noexcept;
int32_t object_method_float_array(void* x, t_symbol* selector, int32_t count, const float* values, t_atom* result) noexcept;
int32_t object_method_double_array(void* x, t_symbol* selector, int32_t count, const double* values, t_atom* result) noexcept;
int32_t object_method_sym_array(void* x, t_symbol* selector, int32_t count, t_symbol* const* values, t_atom* result) noexcept;
int32_t object_method_obj_array(void* x, t_symbol* selector, int32_t count, t_object* const* values, t_atom* result) noexcept;

int32_t object_method_parse(void* x, t_symbol* selector, const char* text, t_atom* result) noexcept;
int32_t object_method_binbuf(void* x, t_symbol* selector, t_binbuf* source, t_atom* result) noexcept;
int32_t object_method_objval(void* x, t_symbol* selector, void* source, t_atom* result) noexcept;
int32_t object_method_attrval(void* x, t_symbol* selector, t_symbol* attribute, void* source, t_atom* result) noexcept;
int32_t object_method_format(void* x, t_symbol* selector, t_atom* result, const char* format, ...) noexcept;

// ---- making an object, with its arguments ------------------------------------------------------------------------
void* object_new_parse(t_symbol* name_space, t_symbol* name, const char* text) noexcept;
void* object_new_binbuf(t_symbol* name_space, t_symbol* name, t_binbuf* source) noexcept;
void* object_new_objval(t_symbol* name_space, t_symbol* name, void* source) noexcept;
void* object_new_attrval(t_symbol* name_space, t_symbol* name, t_symbol* attribute, void* source) noexcept;
void* object_new_format(t_symbol* name_space, t_symbol* name, const char* format, ...) noexcept;

// Puts the arguments of x's patcher in the place of "#1" and its like.
int32_t object_replaceargs(void* x, int32_t argc, t_atom* argv, int32_t keep_unmatched, int32_t keep_objects) noexcept;

// ---- setting an attribute ----------------------------------------------------------------------------------------
int32_t object_attr_setparse(void* x, t_symbol* name, const char* text) noexcept;
int32_t object_attr_setbinbuf(void* x, t_symbol* name, t_binbuf* source) noexcept;
int32_t object_attr_setobjval(void* x, t_symbol* name, void* source) noexcept;
int32_t object_attr_setattrval(void* x, t_symbol* name, t_symbol* attribute, void* source) noexcept;
int32_t object_attr_setformat(void* x, t_symbol* name, const char* format, ...) noexcept;

// ---- making an attribute that holds its value, and adding it to an object, a class or another attribute ----------
t_attribute* attribute_new_atoms(const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept;
t_attribute* attribute_new_parse(const char* name, t_symbol* type, int32_t flags, const char* text) noexcept;
t_attribute* attribute_new_binbuf(const char* name, t_symbol* type, int32_t flags, t_binbuf* source) noexcept;
t_attribute* attribute_new_objval(const char* name, t_symbol* type, int32_t flags, void* source) noexcept;
t_attribute* attribute_new_attrval(const char* name, t_symbol* type, int32_t flags, t_symbol* attribute, void* source) noexcept;
t_attribute* attribute_new_format(const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept;

int32_t object_addattr_atoms(void* x, const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept;
int32_t object_addattr_parse(void* x, const char* name, t_symbol* type, int32_t flags, const char* text) noexcept;
int32_t object_addattr_format(void* x, const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept;

int32_t class_addattr_atoms(t_class* c, const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept;
int32_t class_addattr_parse(t_class* c, const char* name, t_symbol* type, int32_t flags, const char* text) noexcept;
int32_t class_addattr_format(t_class* c, const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept;

// An attribute's own attributes, such as "label" and "style". Adding one to an object's attribute gives the object a
// copy of that attribute; setting one does not, so all objects of the class see the change.
int32_t object_attr_addattr(void* x, t_symbol* attribute, t_attribute* added) noexcept;
int32_t object_attr_addattr_atoms(
    void* x, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept;
int32_t object_attr_addattr_parse(
    void* x, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, const char* text) noexcept;
int32_t object_attr_addattr_format(
    void* x, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept;

int32_t class_attr_addattr(t_class* c, t_symbol* attribute, t_attribute* added) noexcept;
int32_t class_attr_addattr_atoms(
    t_class* c, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept;
int32_t class_attr_addattr_parse(
    t_class* c, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, const char* text) noexcept;
int32_t class_attr_addattr_format(
    t_class* c, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept;

t_attribute* object_attr_attr_get(void* x, t_symbol* attribute, t_symbol* name) noexcept;
int32_t object_attr_attr_getvalueof(void* x, t_symbol* attribute, t_symbol* name, int32_t* argc, t_atom** argv) noexcept;
int32_t object_attr_attr_setvalueof(void* x, t_symbol* attribute, t_symbol* name, int32_t argc, t_atom* argv) noexcept;
t_attribute* class_attr_attr_get(t_class* c, t_symbol* attribute, t_symbol* name) noexcept;
int32_t class_attr_attr_getvalueof(t_class* c, t_symbol* attribute, t_symbol* name, int32_t* argc, t_atom** argv) noexcept;
int32_t class_attr_attr_setvalueof(t_class* c, t_symbol* attribute, t_symbol* name, int32_t argc, t_atom* argv) noexcept;

// ---- filters: one for setting and one for getting, which the attribute owns --------------------------------------
int32_t attr_addfilterset_proc(t_attribute* attribute, t_attribute_filter function) noexcept;
int32_t attr_addfilterget_proc(t_attribute* attribute, t_attribute_filter function) noexcept;

// A limit counts when its `use` is not 0. The scale comes first, then the limits.
int32_t attr_addfilterset_clip(t_attribute* attribute, double min, double max, int32_t use_min, int32_t use_max) noexcept;
int32_t attr_addfilterget_clip(t_attribute* attribute, double min, double max, int32_t use_min, int32_t use_max) noexcept;
int32_t attr_addfilterset_clip_scale(
    t_attribute* attribute, double scale, double min, double max, int32_t use_min, int32_t use_max) noexcept;
int32_t attr_addfilterget_clip_scale(
    t_attribute* attribute, double scale, double min, double max, int32_t use_min, int32_t use_max) noexcept;

int32_t attr_addfilter_clip(t_attribute* attribute, double min, double max, int32_t use_min, int32_t use_max) noexcept;
int32_t attr_addfilter_clip_scale(t_attribute* attribute, double scale, double min, double max, int32_t use_min,
    int32_t use_max) noexcept;      // reads back what was set

void* attr_filter_proc_new(t_attribute_filter function) noexcept;
void* attr_filter_clip_new(void) noexcept;

KIV_END
