#include "files/search/object_names.h"

#include <mutex>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/classes/class.h"
#include "core/hooks.h"
#include "core/messages/working_for.h"
#include "core/plugins/plugin.h"
#include "files/formats/collective.h"
#include "files/formats/file_formats.h"
#include "files/formats/file_types.h"
#include "files/formats/plugin_properties.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/search_path.h"
#include "system/events/later.h"

namespace {

struct Place {
    t_symbol* file_name = nullptr;
    t_symbol* help_name = nullptr;
};

// Objects are made on any thread. This guards all that follows, and is not held while a plug-in loads.
std::mutex lock;

struct {
    std::unordered_map<t_symbol*, Place> places;
    std::unordered_map<t_symbol*, std::vector<t_symbol*>> names;      // by file
} table;

// Plug-ins that could not be loaded, or lack the class that goes by their name, until the main thread's next service: a patcher with many boxes of a class that is
// broken tries the file, and complains, once.
class FailedFiles {
public:
    bool contains(const std::string& name)
    {
        std::lock_guard guard(lock);
        return m_names.contains(name);
    }
    void insert(const std::string& name)
    {
        std::lock_guard guard(lock);
        m_names.insert(name);
    }
    void clear()
    {
        std::lock_guard guard(lock);
        m_names.clear();
    }

private:
    std::unordered_set<std::string> m_names;
} failed_files;

// Files whose main has run. Who looks for another class in one, or for the same in capitals, must not have its classes set up
// anew.
std::set<std::pair<t_pathid, std::string>> loaded_files;

}

void nametab_add(t_symbol* help_name, t_symbol* object_name, t_symbol* file_name)
{
    Place given { file_name, *help_name->name ? help_name : file_name };
    std::lock_guard guard(lock);
    auto& place = table.places[object_name];
    if (place.file_name != file_name) {
        if (place.file_name)
            std::erase(table.names[place.file_name], object_name);
        table.names[file_name].push_back(object_name);
    }
    place = given;
}

int32_t nametab_filename(char* file_name, t_symbol* class_name)
{
    std::lock_guard guard(lock);
    auto found = table.places.find(class_name);
    bool is_known = found != table.places.end();
    put_name(file_name, is_known ? found->second.file_name->name : class_name->name, 512);
    return is_known;
}

void nametab_namefromfilename(const char* file_name, t_symbol** class_name)
{
    std::string name(last_component(file_name));
    fileformat_stripsuffixfortypes(name.data(), patcher_types, std::size(patcher_types), 0);
    *class_name = gensym(name.c_str());
}

int32_t nametab_helpname(t_symbol* name, char* help_name)
{
    std::lock_guard guard(lock);
    auto found = table.places.find(name);
    bool is_known = found != table.places.end();
    put_name(help_name, is_known ? found->second.help_name->name : "", 512);
    return is_known;
}

int32_t nametab_namesforfile(t_symbol* file_name)
{
    std::lock_guard guard(lock);
    auto found = table.names.find(file_name);
    return found == table.names.end() ? 0 : int32_t(found->second.size());
}

std::vector<t_symbol*> nametab_objectnames()
{
    std::lock_guard guard(lock);
    std::vector<t_symbol*> names;
    for (auto& [name, place] : table.places)
        names.push_back(name);
    return names;
}

static void remember_failure(const std::string& full_name)
{
    failed_files.insert(full_name);
    later<[] { failed_files.clear(); }>();
}

static int32_t load_file(const char* file_name, t_pathid path, t_symbol* class_name)
{
    if (is_collective(path))
        return xpcoll_loadexternal(path, file_name, class_name);
    auto full_name = full_name_in(path, file_name);
    if (failed_files.contains(full_name))
        return -1;
    if (load_plugin(full_name.c_str(), class_name, path)) {
        external_checkversion(path, file_name, class_name->name, true);
        return 0;
    }
    remember_failure(full_name);
    return -1;
}

int32_t loader_loadexternal(const char* file_name, t_pathid path, t_symbol* class_name)
{
    std::pair file(path, std::string(file_name));
    if (std::lock_guard guard(lock); loaded_files.contains(file))
        return 0;
    int32_t result = load_file(file_name, path, class_name);
    if (std::lock_guard guard(lock); result == 0)
        loaded_files.insert(file);
    return result;
}

// A library beside a document, or in a project, serves only patchers, and never takes the place of one of the program's own.
static bool locate_plugin(char (&name)[name_size], t_pathid& path)
{
    constexpr uint32_t plugin[] = { plugin_type };
    FoundFile found;
    bool is_own = collectives_find(name, plugin, found) || locate_own_file(name, plugin, found);
    if (!is_own && working_for())
        return kiv::locate_file(name, &path, nullptr, plugin) == 0;
    if (!is_own && !locatefile_globally(name, plugin, found, take_folder_reports()))
        return false;
    path = found.path;
    return put_name(name, found.name);
}

static void complain_without_class(t_symbol* class_name, const char* file_name, t_pathid path)
{
    auto full_name = full_name_in(path, file_name);
    bool is_there = class_namespace_lookup_nocase(class_name, sym::box) || class_namespace_lookup_nocase(class_name, sym::nobox);
    if (is_there || failed_files.contains(full_name))
        return;
    error("%s has no class %s", file_name, class_name->name);
    remember_failure(full_name);
}

bool load_class_from_file(t_symbol* class_name)
{
    char name[name_size];
    t_pathid path;
    nametab_filename(name, class_name);
    if (!is_own_name(name) || !locate_plugin(name, path) || loader_loadexternal(name, path, class_name) != 0)
        return false;
    complain_without_class(class_name, name, path);
    return true;
}
