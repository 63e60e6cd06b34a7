#include "files/search/dependencies.h"

#include <algorithm>
#include <utility>

#include "files/formats/file_types.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

void t_dependencylist::closed()
{
    for (auto* dependency : dependencies)
        object_free(dependency);
    dependencies.clear();
}

void dependencylist_initclass()
{
    if (!kiv::class_of<t_dependencylist>)
        kiv::Class<t_dependencylist>("dependencylist", sym::nobox);
}

void dependency_initclass()
{
    if (!kiv::class_of<t_dependency>)
        kiv::Class<t_dependency>("dependency", sym::nobox);
}

t_dependencylist* dependencylist_new() { return kiv::make<t_dependencylist>(); }

static void find_file(t_dependency& dependency, Types types)
{
    char name[name_size];
    bool is_located = dependency.path == 0;      // a folder then has its own path id
    if (is_located && put_name(name, dependency.name->name)) {
        int32_t result = dependency.is_folder ? nameinpath(name, &dependency.path)
                                              : kiv::locate_file(name, &dependency.path, &dependency.type, types);
        if (result == 0 && !dependency.is_folder)
            dependency.name = gensym(name);
    }
    if (is_collective(dependency.path))
        return;
    auto full_name = existing_name_in(dependency.path, is_located && dependency.is_folder ? "" : dependency.name->name);
    if (full_name.empty())
        return;
    file_time(full_name, dependency.time);
    if (dependency.type == 0)
        dependency.type = type_of_file(full_name, types);
}

t_dependency* dependencylist_adddependency(
    t_dependencylist* list, t_symbol* name, t_pathid path, const uint32_t* types, int32_t count, int32_t flags, t_symbol* owner)
{
    auto wanted = types_of(types, count);
    auto* made = kiv::make<t_dependency>();
    made->name = name;
    made->path = path;
    made->flags = flags;
    made->is_folder = std::find(wanted.begin(), wanted.end(), folder_type) != wanted.end();
    find_file(*made, wanted);
    auto same = std::find_if(list->dependencies.begin(), list->dependencies.end(),
        [=](auto* d) { return d->name == made->name && d->path == made->path; });
    if (same != list->dependencies.end())
        object_free(std::exchange(made, *same));
    else
        list->dependencies.push_back(made);
    if (owner && std::find(made->owners.begin(), made->owners.end(), owner) == made->owners.end())
        made->owners.push_back(owner);
    return made;
}

void dependencylist_addfile(t_dependencylist* list, int32_t flags, t_symbol* name, t_pathid path)
{
    if (!(flags & DEPENDENCY_IGNORED))
        dependencylist_adddependency(list, name, path, patcher_types, std::size(patcher_types), flags, nullptr);
}
