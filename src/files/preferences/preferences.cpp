#include "files/preferences/preferences.h"

#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/attributes/attribute.h"
#include "core/containers/dictionary.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "files/search/search_path.h"

namespace {

constexpr const char* file_name = "kivpreferences.kivpref";

struct Preference {
    t_preference_getter getter;
    t_preference_setter setter;
    char* option;
    t_preference_notifier notifier;
    t_symbol* attribute;      // of the same object, which has the value
    bool is_kept_elsewhere = false;
};

t_class* owner_class;
t_dictionary* file;      // {"preferences": {...}}, as it was read
struct ByName {
    bool operator()(const t_symbol* a, const t_symbol* b) const { return std::strcmp(a->name, b->name) < 0; }
};
std::map<t_symbol*, Preference, ByName> preferences;
std::vector<PreferencesListener> listeners;

t_object* owner() { return sym::kiv->thing; }

t_dictionary* read_values() { return dictionary_in(file, sym::preferences); }

int32_t get_preference(void* x, t_attribute* a, int32_t* argc, t_atom** argv)
{
    auto& p = preferences[a->name];
    if (p.attribute)
        return object_attr_getvalueof(x, p.attribute, argc, argv);
    if (p.getter)
        return p.getter(argc, argv);
    t_atom value;
    atom_setlong(&value, p.option ? *p.option : 0);
    return atoms_copyout(argc, argv, 1, &value);
}

int32_t set_preference(void* x, t_attribute* a, int32_t argc, t_atom* argv)
{
    auto& p = preferences[a->name];
    if (p.attribute)
        return object_attr_setvalueof(x, p.attribute, argc, argv);
    if (p.setter)
        return p.setter(argc, argv);
    if (!p.option || argc < 1)
        return -1;
    *p.option = char(atom_getlong(argv));
    if (p.notifier)
        p.notifier(*p.option);
    return 0;
}

void take_value(t_symbol* name)
{
    auto* values = read_values();
    auto known = preferences.find(name);
    bool is_kept_elsewhere = known != preferences.end() && known->second.is_kept_elsewhere;
    if (!is_kept_elsewhere && values && owner() && dictionary_hasentry(values, name))
        dictionary_getattribute(values, name, name, owner());
}

struct Description {
    const char* name;
    const char* type;
    const char* label;
    const char* style;
    const char* category;
    int32_t flags;                    // of the attribute
    const char* value = nullptr;      // the initial value
};

// The attribute either stores its value or passes it to the preference of its name.
int32_t define(t_class* c, const Description& d, bool is_stored_here)
{
    if (!c)
        return -1;
    t_symbol* name = gensym(d.name);
    if (!class_attr_get(c, name)) {
        if (is_stored_here)
            class_addattr(c, attribute_new(d.name, gensym(d.type), d.flags, nullptr, nullptr));
        else
            kiv::Members<t_object>(c).attribute<get_preference, set_preference>(d.name, d.flags, gensym(d.type));
        class_attr_describe(c, d.name, { .marks = "save" });
        ReceivedAtoms first([&](int32_t* argc, t_atom** argv) { atom_setparse(argc, argv, d.value ? d.value : ""); });
        if (d.value)
            class_attr_get(c, name)->set(nullptr, first.argc, first.argv);
    }
    class_attr_describe(c, d.name, { .label = d.label, .category = d.category, .style = d.style });
    return 0;
}

int32_t define(const Description& d, Preference preference, int32_t flags)
{
    t_symbol* name = gensym(d.name);
    preference.is_kept_elsewhere = flags & PREFERENCE_KEPT_ELSEWHERE;
    preferences.emplace(name, preference);
    bool is_stored_here = !preference.getter && !preference.setter && !preference.option && !preference.attribute;
    if (define(owner_class, d, is_stored_here) != 0)
        return -1;
    if (flags & PREFERENCE_INVISIBLE)
        class_attr_describe(owner_class, d.name, { .marks = "invisible" });
    take_value(name);
    return 0;
}

void notify_observers(PreferencesEvent event)
{
    t_pathid folder;
    if (preferences_getfolder(nullptr, 1, &folder) != 0)
        return;
    for (auto listener : std::vector(listeners))
        listener(event, folder);
}

}

int32_t preferences_define(const char* name, const char* type, const char* label, const char* style, const char* category,
    int32_t attribute_flags, t_preference_getter getter, t_preference_setter setter, int32_t flags) noexcept
{
    return define({ name, type, label, style, category, attribute_flags }, { getter, setter }, flags);
}

int32_t preferences_defineoption(const char* name, const char* label, const char* category, char* option,
    t_preference_notifier notifier, int32_t flags) noexcept
{
    return define({ name, "long", label, "onoff", category, 0 }, { .option = option, .notifier = notifier }, flags);
}

int32_t preferences_class_define(t_class* c, const char* name, const char* type, const char* label, const char* style,
    const char* category, int32_t attribute_flags) noexcept
{
    return define(c, { name, type, label, style, category, attribute_flags }, true);
}

int32_t preferences_definestored(
    const char* name, const char* type, const char* label, const char* style, const char* category, const char* value)
{
    return define({ name, type, label, style, category, 0, value }, {}, 0);
}

int32_t preferences_definealias(
    const char* name, const char* type, const char* label, const char* category, const char* attribute)
{
    return define({ name, type, label, nullptr, category, 0 }, { .attribute = gensym(attribute) }, 0);
}

int32_t preferences_getlong(const char* name) noexcept { return owner() ? object_attr_getlong(owner(), gensym(name)) : 0; }

int32_t preferences_getfolder(const char* subfolder, int32_t create, t_pathid* path) noexcept
{
    auto name = configuration_folder();
    if (subfolder && *subfolder)
        name.append("/").append(subfolder);
    FilePlace place;
    bool is_there = create ? make_folders(name, true) : is_folder(name);
    *path = is_there && place_of(name, place) ? place.path : t_pathid(0);
    return *path != 0 ? 0 : -1;
}

void preferences_setclass(t_class* kiv_class) { owner_class = kiv_class; }

void keep_damaged_file(const char* name, t_pathid folder)
{
    auto full_name = full_name_in(folder, name);
    if (std::rename(full_name.c_str(), (full_name + ".damaged").c_str()) == 0)
        error("%s can't be read, and is kept as %s.damaged", name, name);
}

void preferences_preload()
{
    t_pathid folder;
    if (!file && preferences_getfolder(nullptr, 0, &folder) == 0 && path_fileexists(file_name, folder)
        && dictionary_read(file_name, folder, &file) != 0)
        keep_damaged_file(file_name, folder);
}

// Gives the preferences their saved values. Those that are defined later take theirs when they are defined.
void preferences_startup()
{
    preferences_preload();
    if (auto* values = read_values()) {
        t_symbol** keys = nullptr;
        int32_t count = 0;
        dictionary_getkeys_ordered(values, &count, &keys);
        for (auto* key : std::span(keys, size_t(count)))
            if (owner_class && class_attr_get(owner_class, key))
                take_value(key);
        dictionary_freekeys(values, count, keys);
    }
    notify_observers(PREFERENCES_READ);
}

void preferences_listen(PreferencesListener listener) { listeners.push_back(listener); }

// Writes the preferences file. Entries of plug-ins that were not loaded in this run stay in it.
int32_t preferences_write()
{
    t_pathid folder;
    if (!owner())
        return -1;
    if (preferences_getfolder(nullptr, 1, &folder) != 0) {
        error("the settings can't be saved: %s is no folder", configuration_folder().c_str());
        return -1;
    }
    auto* written = dictionary_new();
    auto* values = dictionary_new();
    dictionary_appenddictionary(written, sym::preferences, values);
    for (auto& [name, preference] : preferences)
        if (!preference.is_kept_elsewhere)
            dictionary_appendattribute(values, name, name, owner());
    if (auto* old_values = read_values())
        dictionary_copyunique(values, old_values);
    int32_t result = dictionary_write(written, file_name, folder);
    object_free(written);
    notify_observers(PREFERENCES_WRITTEN);
    return result;
}

// ---- other objects' attributes ------------------------------------------------------------------------------------
static bool has_default_value(t_object* x, t_symbol* attribute)
{
    auto* prototype = dictionary_prototypefromclass(object_class(x));
    int32_t argc = 0;
    t_atom* argv = nullptr;
    ReceivedAtoms value([&](int32_t* c, t_atom** v) { object_attr_getvalueof(x, attribute, c, v); });
    return prototype && dictionary_getatoms(prototype, attribute, &argc, &argv) == 0 && argc == value.argc
        && std::equal(argv, argv + argc, value.argv, [](auto& a, auto& b) { return atom_isequal(&a, &b); });
}

static bool is_saved(t_object* x, t_symbol* attribute)
{
    if (!object_attr_attr_get(x, attribute, sym::save))
        return false;
    ReceivedAtoms value([&](int32_t* argc, t_atom** argv) { object_attr_attr_getvalueof(x, attribute, sym::save, argc, argv); });
    return value.argc > 0 && atom_getlong(value.argv) != 0;
}

int32_t preferences_writeobjectattrs(int32_t flags, t_symbol* key, t_object* x, const char* name, t_pathid path)
{
    int32_t count = 0;
    t_symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    auto* written = dictionary_new();
    auto* values = dictionary_new();
    dictionary_appenddictionary(written, key, values);
    for (auto* attribute : std::span(names, size_t(count)))
        if ((flags & ALL_ATTRIBUTES || is_saved(x, attribute)) && !(flags & WITHOUT_DEFAULTS && has_default_value(x, attribute)))
            dictionary_appendattribute(values, attribute, attribute, x);
    sysmem_freeptr(names);
    int32_t result = dictionary_write(written, name, path);
    object_free(written);
    return result;
}

int32_t preferences_readobjectattrs(
    t_pathid path, const char* name, t_object* x, t_symbol* key, t_dictionary** read, t_dictionary** attributes)
{
    *attributes = nullptr;
    if (dictionary_read(name, path, read) != 0 || dictionary_getdictionary(*read, key, attributes) != 0 || !*attributes)
        return -1;
    int32_t count = 0;
    t_symbol** keys = nullptr;
    dictionary_getkeys_ordered(*attributes, &count, &keys);
    for (auto* attribute : std::span(keys, size_t(count))) {
        if (!object_attr_get(x, attribute)) {
            t_atom is_saved;
            atom_setlong(&is_saved, 1);
            object_addattr(x, attribute_new(attribute->name, sym::atom, 0, nullptr, nullptr));
            object_attr_addattr_atoms(x, attribute, "save", sym::long_, 0, 1, &is_saved);
        }
        dictionary_getattribute(*attributes, attribute, attribute, x);
    }
    dictionary_freekeys(*attributes, count, keys);
    return 0;
}

// ---- the search path's slots --------------------------------------------------------------------------------------
constexpr int32_t most_slots = 256;

static std::string name_of_slot(int32_t slot) { return "searchpath_" + std::to_string(slot + 1); }

// Saves a folder in a slot. A 0 behind the folder says that its subfolders are not searched.
void path_setprefstring(int32_t slot, t_symbol* folder, bool with_subfolders)
{
    if (slot < 0 || slot >= most_slots)
        return;
    auto name = name_of_slot(slot);
    preferences_define(name.c_str(), "atom", nullptr, nullptr, "Search Path", 0, nullptr, nullptr, PREFERENCE_INVISIBLE);
    auto value = atoms_of(folder, 0);
    if (owner())
        object_attr_setvalueof(owner(), gensym(name.c_str()), with_subfolders ? 1 : 2, value.data());
}

void path_searchprefs()
{
    auto* values = read_values();
    for (int32_t slot = 0; values && slot < most_slots; ++slot) {
        int32_t count = 0;
        t_atom* value = nullptr;
        if (dictionary_copyatoms(values, gensym(name_of_slot(slot).c_str()), &count, &value) == 0 && count > 0)
            search_folder(atom_getsym(value), count == 1 || atom_getlong(&value[1]) != 0);
        sysmem_freeptr(value);
    }
}
