// The object behind defaults.h. Each of its attributes describes one default; the values are kept in the object, since
// an attribute can't own a list.
#pragma once

#include <kiv/atomarray.h>
#include <kiv/box.h>
#include <kiv/dictionary.h>

#include <unordered_map>

#include "patcher/settings/defaults.h"

struct DefaultDescription {
    t_symbol* class_name;
    t_symbol* attribute;
    t_symbol* label = sym::empty;
    t_symbol* style = sym::empty;
    kiv::Atoms choices = {};
};

struct Defaults : kiv::Object {
    static Defaults* create();
    static void set_up();
    void closed();

    t_atomarray* value(t_symbol* name) const;
    void set_value(t_symbol* name, kiv::Atoms atoms);
    void define(t_symbol* name, const DefaultDescription& about, kiv::Atoms value);
    void complete(t_symbol* name, t_class* c, t_attribute* attribute, kiv::Atoms usual);
    int32_t change(t_attribute* a, kiv::Atoms atoms);

    void reset();
    void init_named(t_symbol* name);
    t_dictionary* overridden_prototype(t_class* c);

    void dump_class(t_symbol* name, kiv::Optional<t_symbol*> name_space);
    void load_skin(t_symbol*, kiv::Atoms atoms);
    void save_skin();
    bool read(const char* file_name, int16_t folder);

    static inline bool has_changed = false;      // since the program's defaults were read

private:
    std::unordered_map<t_symbol*, t_atomarray*> m_values;
};

t_symbol* default_name(t_symbol* class_name, t_symbol* attribute);
kiv::Atoms atoms_in(t_atomarray* array);
