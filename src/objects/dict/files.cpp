// Named dictionaries in files.
#include <kiv/deferred.h>
#include <kiv/filedialog.h>
#include <kiv/missingfile.h>
#include <kiv/post.h>

#include "core/atoms/known_symbols.h"
#include "core/base/thread_state.h"
#include "core/containers/yaml_bridge.h"
#include "core/messages/working_for.h"
#include "core/object/object_range.h"
#include "files/paths/names.h"
#include "objects/dict/dict.h"

static constexpr uint32_t json_file = kiv::file_type("JSON"), yaml_file = kiv::file_type("YAML");

void dictfile_fixname(char* name, uint32_t* type)
{
    if (!*name)
        return;
    auto suffix = suffix_of(name);
    bool is_json = suffix == ".json", is_yaml = suffix == ".yaml" || suffix == ".yml";
    if (*type == 0)
        *type = is_yaml ? yaml_file : json_file;
    if (*type == json_file && !is_json)
        put_name(name, name + std::string(".json"));
    else if (*type == yaml_file && !is_yaml)
        put_name(name, name + std::string(".yaml"));
}

static void read_file_into(t_dict* x, t_symbol* file) { x->read(file); }

static bool find_file(t_symbol* file, char* name, t_pathid& path, uint32_t& type)
{
    put_name(name, file->name);
    dictfile_fixname(name, &type);
    return locatefile_extended(name, &path, &type, nullptr, 0) == 0;
}

// Where the box finds the file of its text now, also in a collective: the folder's number and the file's own name. Empty when there is none.
std::string t_dict::place_of_file()
{
    char name[name_size];
    t_pathid path = 0;
    uint32_t type = 0;
    WorkingFor asker(this);
    bool is_found = m_file != sym::empty && on_main_thread() && find_file(m_file, name, path, type);
    return is_found ? std::to_string(path) + ' ' + name : "";
}

int32_t t_dict::read(t_symbol* file)
{
    if (!on_main_thread()) {
        kiv::in_order<read_file_into>(this, file);
        return 0;
    }
    char name[name_size];
    t_pathid path = 0;
    uint32_t type = 0;
    if (file == sym::empty) {
        if (int32_t result = open_dialog(name, &path, &type, nullptr, 0); result != 0 || !is_object(this))      // freed meanwhile
            return result != 0 ? result : -1;
    } else if (!find_file(file, name, path, type)) {
        object_error(this, "file not found: %s%s", file->name, kiv::hint_at_quotes(file->name));
        return -1;
    }

    t_dictionary* contents = nullptr;
    int32_t result = type == yaml_file ? yaml_bridge_read(name, path, &contents) : dictionary_read(name, path, &contents);
    if (result != 0 || !contents) {
        object_error(this, "cannot read dictionary: %d", result);
        return -1;
    }
    replace_entries(contents);
    object_free(contents);
    notify_modified();
    return 0;
}

int32_t t_dict::write(t_symbol* file)
{
    if (file != sym::empty)
        return m_writes.write(file, OwnedDictionary(dictionary_clone(reference().get())));
    if (on_main_thread())
        return write_chosen();
    kiv::asks_for_file<&t_dict::ask_and_write>(this);
    return 0;
}

void t_dict::write_by_message(kiv::Optional<t_symbol*> file)
{
    if (file == sym::empty)
        kiv::asks_for_file<&t_dict::ask_and_write>(this);
    else
        write(file);
}

int32_t t_dict::write_chosen()
{
    constexpr uint32_t types[] = { json_file, yaml_file };
    char name[name_size] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    saveas_promptset("Export as file...");
    if (int32_t result = saveasdialog_extended(name, &path, &type, types, 2); result != 0 || !is_object(this))
        return result != 0 ? result : -1;
    OwnedDictionary contents(dictionary_clone(reference().get()));      // others may change it meanwhile
    return write_to(name, path, type, contents);
}

int32_t t_dict::write_named(t_symbol* file, const OwnedDictionary& contents)
{
    char name[name_size] = "";
    put_name(name, file->name);
    return write_to(name, 0, 0, contents);
}

int32_t t_dict::write_to(char* name, t_pathid path, uint32_t type, const OwnedDictionary& contents)
{
    dictfile_fixname(name, &type);
    if (type != yaml_file)
        return dictionary_write(contents.get(), name, path);      // posts its own errors
    int32_t result = yaml_bridge_write(contents.get(), name, path);
    if (result != 0)
        object_error(this, "error %d writing %s", result, name);
    return result;
}
