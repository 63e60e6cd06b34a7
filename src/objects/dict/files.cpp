// Named dictionaries in files.
#include <kiv/filedialog.h>
#include <kiv/post.h>

#include "core/atoms/known_symbols.h"
#include "core/containers/yaml_bridge.h"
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

int32_t t_dict::read(t_symbol* file)
{
    auto again = +[](t_dict* x, t_symbol* file) { x->read(file); };
    if (is_deferred(reinterpret_cast<t_method>(again), file))
        return 0;
    char name[name_size];
    t_pathid path = 0;
    uint32_t type = 0;
    if (file == sym::empty) {
        if (int32_t result = open_dialog(name, &path, &type, nullptr, 0); result != 0 || !is_object(this))      // freed meanwhile
            return result != 0 ? result : -1;
    } else {
        put_name(name, file->name);
        dictfile_fixname(name, &type);
        if (locatefile_extended(name, &path, &type, nullptr, 0) != 0) {
            object_error(this, "file not found: %s", file->name);
            return -1;
        }
    }

    t_dictionary* contents = nullptr;
    int32_t result = type == yaml_file ? yaml_bridge_read(name, path, &contents) : dictionary_read(name, path, &contents);
    if (result != 0 || !contents) {
        object_error(this, "cannot read dictionary: %d", result);
        return -1;
    }
    dictionary_clone_to_existing(contents, reference().get());
    object_free(contents);
    notify_modified();
    return 0;
}

int32_t t_dict::write(t_symbol* file)
{
    auto again = +[](t_dict* x, t_symbol* file) { x->write(file); };
    if (is_deferred(reinterpret_cast<t_method>(again), file))
        return 0;
    char name[name_size] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    if (file == sym::empty) {
        constexpr uint32_t types[] = { json_file, yaml_file };
        saveas_promptset("Export as file...");
        if (int32_t result = saveasdialog_extended(name, &path, &type, types, 2); result != 0 || !is_object(this))
            return result != 0 ? result : -1;
    } else {
        put_name(name, file->name);
    }
    dictfile_fixname(name, &type);

    auto* contents = dictionary_clone(reference().get());      // others may change it meanwhile
    int32_t result = type == yaml_file ? yaml_bridge_write(contents, name, path) : dictionary_write(contents, name, path);
    if (result != 0 && type == yaml_file)      // dictionary_write posts its own errors
        object_error(this, "error %d writing %s", result, name);
    object_free(contents);
    return result;
}
