// Attributes inside the program. All kinds share one record and differ in where the value lives. A constant table of
// functions handles that, since nothing that begins with an object's header may be virtual. Values are read and written
// through get() and set(), which pass the filters; access.h finds attributes by name.
#pragma once

#include <kiv/attribute.h>
#include <kiv/box.h>

#include <functional>
#include <mutex>
#include <vector>

#include "core/attributes/element.h"

using AttributeGetter = int32_t (*)(void* x, t_attribute* a, int32_t* argc, t_atom** argv);
using AttributeSetter = int32_t (*)(void* x, t_attribute* a, int32_t argc, t_atom* argv);

struct AttributeKind {
    AttributeGetter get;
    AttributeSetter set;
    int32_t (*size)(const t_attribute* a);      // how many values there can be
    t_attribute* (*clone)(t_attribute* a);
    Element (*element)(t_symbol* type);
};

// Pass the atoms through the attribute's filter, on their way out or in (filters.cpp).
int32_t get_filtered(void* x, t_attribute* a, int32_t* argc, t_atom** argv);
int32_t set_filtered(void* x, t_attribute* a, int32_t argc, t_atom* argv);

struct t_attribute : kiv::Object {
    t_attribute(const AttributeKind& kind, const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter);
    t_attribute(const t_attribute&) = default;      // the filters are still the other's: clone replaces them
    ~t_attribute();

    int32_t get(void* x, int32_t* argc, t_atom** argv) { return getter_in_use()(x, this, argc, argv); }
    int32_t set(void* x, int32_t argc, t_atom* argv) { return setter_in_use()(x, this, argc, argv); }
    AttributeGetter getter_in_use() const { return get_filter ? get_filtered : getter; }
    AttributeSetter setter_in_use() const { return set_filter ? set_filtered : setter; }
    bool user_can_get() const { return !(flags & ATTR_FLAG_USER_NOGET); }
    bool user_can_set() const { return !(flags & ATTR_FLAG_USER_NOSET); }
    void set_type(t_symbol* type);

    const AttributeKind* kind;
    t_symbol* name;
    t_symbol* type;
    Element element;
    int32_t flags;
    AttributeGetter getter;
    AttributeSetter setter;
    t_object* get_filter = nullptr;      // owned
    t_object* set_filter = nullptr;
};

// An attribute that stores the value itself: all objects of a class see the same.
struct StoredAttribute : t_attribute {
    StoredAttribute(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter);
    StoredAttribute(const StoredAttribute& other);
    std::vector<t_atom> values() const;

    std::vector<t_atom> atoms;      // converted to the type when they are read
    mutable std::mutex lock;
};

// An attribute for a field or an array in the object. Where `count_offset` is not 0, an int32_t there counts the used values.
struct FieldAttribute : t_attribute {
    FieldAttribute(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter, int32_t offset);

    char* field(void* x) const { return static_cast<char*>(x) + offset; }
    int32_t count(const void* x) const;

    int32_t offset;
    int32_t size = 1;
    int32_t count_offset = 0;

protected:
    using t_attribute::t_attribute;
};

struct FieldArrayAttribute : FieldAttribute {
    FieldArrayAttribute(const char* name, t_symbol* type, int32_t size, int32_t flags, t_method getter, t_method setter,
        int32_t count_offset, int32_t offset);
};

// An integer attribute with a separate value for each thread.
struct ThreadAttribute : t_attribute {
    ThreadAttribute(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter);
    ThreadAttribute(const ThreadAttribute& other);

    int32_t number;      // never used again, so a freed attribute's values are never found
};

t_attribute* attribute_threadspecific_new(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter);
int32_t attribute_typesize(t_symbol* type);

// The usual accessor of both kinds of fields. An attribute that has it, and no filter, can be read without a call.
int32_t get_field(void* x, t_attribute* a, int32_t* argc, t_atom** argv);
inline const FieldAttribute* plain_field(const t_attribute* a)
{
    return a->getter == get_field && !a->get_filter ? static_cast<const FieldAttribute*>(a) : nullptr;
}

t_hashtab* own_attributes(const void* x);      // those of this object alone, or null

// "object_clone" for a class with a copy constructor: the copy gets copies of the object's own attributes, too.
template<class T> T* clone_object(T* x)
{
    T* copy = kiv::make<T>(std::cref(*x));
    if (copy)
        object_attrhash_apply(copy, own_attributes(x));
    return copy;
}

void add_attribute_messages(t_class* c);      // messages.cpp

// Makes the classes of attributes and of filters, after those of method objects and atom arrays.
void attribute_initclass();
void make_filter_classes();
