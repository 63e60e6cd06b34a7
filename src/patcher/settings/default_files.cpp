// Defaults in files: what may be changed ("default-definitions"), what the user has changed, and sets of them by name.
#include <kiv/attribute.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/preferences.h>

#include <algorithm>
#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "files/paths/names.h"
#include "files/preferences/preferences.h"
#include "files/search/search_path.h"
#include "patcher/hooks.h"
#include "patcher/model/patcher.h"
#include "patcher/settings/defaults_object.h"

constexpr const char* own_file = "defaults.kivdefaults";

// ---- definitions ----------------------------------------------------------------------------------------------------

static std::vector<t_pathid> definition_folders() { return folders_of_packages("default-definitions", 1); }

static std::vector<std::string> documents_in(t_pathid path)
{
    std::vector<std::string> names;
    auto* folder = path_openfolder(path);
    char name[name_size];
    uint32_t type;
    int32_t is_folder;
    while (folder && path_foldernextfile(folder, &type, name, &is_folder))
        if (!is_folder && type == kiv::file_type("JSON"))
            names.push_back(name);
    path_closefolder(folder);
    std::sort(names.begin(), names.end());
    return names;
}

static void define_from(Defaults* defaults, t_dictionary* d)
{
    auto symbol_in = [&](t_symbol* key) {
        auto atoms = entry_atoms(d, key);
        return atoms.size() == 1 && atoms[0].type == ATOM_SYMBOL ? atoms[0].s : sym::empty;
    };
    if (!dictionary_hasentry(d, sym::class_) || !dictionary_hasentry(d, sym::attr))
        return;
    t_atom zero = as_atom(0);
    auto value = entry_atoms(d, sym::default_);
    if (value.empty() || std::any_of(value.begin(), value.end(), [](auto& a) { return a.type == ATOM_OBJECT; }))
        value = { &zero, 1 };
    DefaultDescription about { symbol_in(sym::class_), symbol_in(sym::attr), symbol_in(sym::label), symbol_in(sym::style),
        entry_atoms(d, sym::enumvals) };
    defaults->define(default_name(about.class_name, about.attribute), about, value);
}

static void read_definitions(Defaults* defaults)
{
    for (auto folder : definition_folders())
        for (auto& name : documents_in(folder)) {
            t_dictionary* file = nullptr;
            if (dictionary_read(name.c_str(), folder, &file) != 0 || !file)
                continue;
            for (auto& atom : entry_atoms(file, sym::definitions))
                if (atomisdictionary(&atom))
                    define_from(defaults, reinterpret_cast<t_dictionary*>(atom.o));
            object_free(file);
        }
}

void Defaults::dump_class(t_symbol* name, kiv::Optional<t_symbol*> name_space)
{
    auto* c = class_findbyname(name_space == sym::empty ? sym::box : name_space, name);
    if (!c)
        return error("defaults dump: unknown class %s", name->name);
    auto folders = definition_folders();
    if (folders.empty())
        return error("defaults dump: no default-definitions folder");
    AtomList definitions;
    auto add = [&](t_attribute* a) {
        if (!object_attr_get(a, sym::defaultname))
            return;
        auto* d = dictionary_new();
        dictionary_appendattribute(d, sym::default_, sym::defaultname, a);
        dictionary_appendsym(d, sym::class_, c->name);
        dictionary_appendsym(d, sym::attr, a->name);
        for (auto* key : { sym::label, sym::style, sym::enumvals })
            if (object_attr_get(a, key))
                dictionary_appendattribute(d, key, key, a);
        definitions.append(as_atom(static_cast<t_object*>(d)));
    };
    hashtab_objfunall(
        real(c)->attributes,
        [](void* a, void* function) -> t_word {
            (*static_cast<decltype(add)*>(function))(static_cast<t_attribute*>(a));
            return 0;
        },
        &add);
    auto* file = dictionary_new();
    dictionary_appendatoms(file, sym::definitions, definitions.size(), definitions.data());
    auto file_name = std::string(c->name->name) + ".kivdefines";
    if (int32_t result = dictionary_write(file, file_name.c_str(), folders[0]))
        error("error %d writing %s", result, file_name.c_str());
    object_free(file);
}

// ---- values ---------------------------------------------------------------------------------------------------------

// Values for a class that is not registered yet are kept until it is.
bool Defaults::read(const char* file_name, t_pathid folder)
{
    t_dictionary *file = nullptr, *values = nullptr;
    if (dictionary_read(file_name, folder, &file) != 0 || !file)
        return false;
    if (dictionary_getdictionary(file, sym::defaults, &values) == 0 && values) {
        DictionaryWalk walk(values);
        while (auto* entry = walk.next()) {
            auto atoms = entry_atoms(values, entry->key);
            if (atoms.empty() || std::any_of(atoms.begin(), atoms.end(), [](auto& a) { return a.type == ATOM_OBJECT; }))
                continue;
            if (object_attr_get(this, entry->key))
                object_attr_setvalueof(this, entry->key, static_cast<int32_t>(atoms.size()), atoms.data());
            else
                define(entry->key, { sym::empty, sym::empty }, atoms);
        }
    }
    object_free(file);
    return true;
}

bool defaults_startup()
{
    auto* defaults = static_cast<Defaults*>(defaults_getobject());
    read_definitions(defaults);
    t_pathid folder;
    if (preferences_getfolder(nullptr, 0, &folder) == 0 && !defaults->read(own_file, folder))
        keep_damaged_file(own_file, folder);
    Defaults::has_changed = false;
    return true;
}

void defaults_save()
{
    t_pathid folder;
    if (Defaults::has_changed && preferences_getfolder(nullptr, 1, &folder) == 0)
        preferences_writeobjectattrs(ALL_ATTRIBUTES | WITHOUT_DEFAULTS, sym::defaults, defaults_getobject(), own_file, folder);
}

// ---- sets by name ---------------------------------------------------------------------------------------------------

static std::string skin_file(const char* name) { return std::string(name) + ".kivdefaults"; }

// Where the search path has no folder for the sets, they are kept with the user's preferences.
static bool find_skin_folder(bool creates, t_pathid* folder)
{
    constexpr const char* name = "default-settings";
    return path_sysnameinpath(name, folder) == 0 || preferences_getfolder(name, creates, folder) == 0;
}

void Defaults::load_skin(t_symbol*, kiv::Atoms atoms)
{
    const char* name = atoms.empty() ? "" : atom_string(&atoms[0]);
    t_pathid folder;
    if (is_own_name(name) && find_skin_folder(false, &folder))
        read(skin_file(name).c_str(), folder);
}

void Defaults::save_skin()
{
    std::string name = "untitled";
    if (!patcher_hooks.ask_for_text("Settings Filename", name))
        return;
    auto file_name = skin_file(name.c_str());
    t_pathid folder;
    if (!is_own_name(name.c_str()) || !find_skin_folder(true, &folder))
        return error("%s: could not be saved", file_name.c_str());
    preferences_writeobjectattrs(ALL_ATTRIBUTES, sym::defaults, this, file_name.c_str(), folder);
    patcher_hooks.menu_command_changed("loadskin");
}
