// Copies of files in a project's category folders. A file of the same name that lies there already goes to "_DeletedItems".
#include <kiv/post.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "core/atoms/known_symbols.h"
#include "docs/project_files/document_values.h"
#include "docs/project_files/lookup.h"
#include "docs/project_files/own_folders.h"
#include "docs/project_files/safe_files.h"
#include "docs/projects/opening.h"
#include "docs/projects/organizing.h"
#include "docs/projects/project.h"
#include "files/paths/names.h"
#include "files/search/dependencies.h"

namespace {

// What has the name in the folder gives way only when the copy is whole.
bool copy_file(const std::string& project_folder, const char* name, t_pathid source, TargetFolder target)
{
    auto namesake = target.namesake_of(name);
    if (is_plain_file(namesake) && !is_collective(source) && have_same_bytes(existing_name_in(source, name), namesake))
        return true;
    WorkFolder work(project_folder + '/' + consolidation_folder_name);
    PendingCopy copy(source, name, work);
    return copy.is_whole() && target.receive_in_place(copy.name(), name, project_folder);
}

// ---- the messages of a dependency list ------------------------------------------------------------------------------

void copy_dependency(t_project* x, int32_t flags, t_symbol* name, int32_t path)
{
    if (flags & DEPENDENCY_IGNORED)
        return;
    if (!is_own_name(name->name))
        return error("project: error adding dataspec for %s (invalid data type)", name->name);
    t_symbol* kind = nullptr;
    filekind_getname(name->name, t_pathid(path), &kind);
    auto* category = project_categoryforkind(kind);
    if (t_pathid folder = category ? x->category_folder(*category) : t_pathid(0);
        folder != 0 && !path_fileexists(name->name, folder))
        x->copy_into_category(*category, name->name, t_pathid(path));
}

void copy_named_dependency(t_project* x, int32_t flags, t_symbol* name)
{
    if (auto file = project_locatefile_extended(x->files(), name->name, {}, ProjectScope::GLOBAL))
        copy_dependency(x, flags, gensym(file->name.c_str()), file->path);
}

void ignore(t_object*, t_symbol*, int32_t, t_atom*) { }

// Takes the same messages, and only notes the files.
struct t_project_cx : kiv::Object {
    static t_project_cx* create(void* value) { return kiv::make<t_project_cx>(value); }
    explicit t_project_cx(void* value)
        : value(value)
    {
    }
    void closed() { object_free(list); }

    void add_file(int32_t flags, t_symbol* name, int32_t path) { dependencylist_addfile(list, flags, name, t_pathid(path)); }
    void add_name(int32_t flags, t_symbol* name) { add_file(flags, name, 0); }
    void add_typed_file(int32_t flags, t_symbol* name, int32_t path, t_symbol* type_name)
    {
        uint32_t type = 0;
        fileformat_symtotype(type_name, &type);
        dependencylist_adddependency(list, name, t_pathid(path), &type, 1, flags, nullptr);
    }

    void* value;      // its maker's
    t_dependencylist* list = dependencylist_new();
};

}

void t_project::remove_unfinished_copies()
{
    if (t_pathid folder = project_folder(); folder != 0)
        WorkFolder::clean(full_name_in(folder, consolidation_folder_name), PendingCopy::prefix);
}

t_pathid t_project::category_folder(const t_projectcategory& category)
{
    t_pathid folder = has_path() ? project_folder() : t_pathid(0);
    if (folder == 0)
        return 0;
    auto root = full_name_in(folder, "");
    auto name = category_folder_name(root, category);
    if (is_plain_folder(root + '/' + name))
        return path_newid(root + '/' + name);
    OwnChanges changes(this);
    auto made = make_subfolder(root, name);
    if (made.empty())
        error("project: %s/%s can't be made (%s)", root.c_str(), name.c_str(), std::strerror(errno));
    return folder_named(made.c_str());
}

t_pathid t_project::copy_into_category(const t_projectcategory& category, const char* name, t_pathid folder)
{
    t_pathid target = is_own_name(name) ? category_folder(category) : t_pathid(0);
    OwnChanges changes(this);
    if (target != 0 && copy_file(full_name_in(project_folder(), ""), name, folder, TargetFolder(full_name_in(target, ""))))
        return target;
    if (target != 0)
        error("project: %s can't be copied to the folder %s of the project %s (%s)", name, category.folder_name, m_name->name,
            std::strerror(errno));
    return 0;
}

void t_project::set_scope(t_projectitem* item, bool is_local, t_pathid pin)
{
    item->is_local = is_local;
    item->path = pin;
    item->has_scope_mismatch = false;
    watch_item(item);
    tell_of_item(sym::modified, item);
}

void t_project::switch_scope(t_projectitem* item)
{
    if (item->path == embedded_path)
        return;
    if (item->is_local)
        set_scope(item, false, project_globallookup(item->name->name) ? t_pathid(0) : item->path.load());
    else if (project_cachelookup(files(), item->name->name))
        set_scope(item, true, 0);
    else
        make_local_copy(item);
}

void t_project::make_local_copy(t_projectitem* item)
{
    if (item->path == embedded_path)
        return;
    auto file = locate(item);
    if (!file)
        return error("unable to locate %s", item->name->name);
    OpenItems open(this);
    t_pathid folder = copy_into_category(*item->category, file->name.c_str(), file->path);
    if (folder == 0)
        return;
    if (item->is_explicit && !item->is_local)
        error(R"(project: when it is opened again, the copy of %s counts only if %s.kivproj lists it with "local": 1)",
            file->name.c_str(), m_name->name);
    auto first = project_cachelookup(files(), file->name);      // may be a namesake elsewhere in the project
    set_scope(item, true, first && first->path == folder ? t_pathid(0) : folder);
}

void project_addcopymessages(kiv::Class<t_project>& c)
{
    c.on<copy_dependency>("addfile").on<copy_dependency>("addfiletype").on<copy_named_dependency>("addfilename");
    for (auto* name : { "addpathname", "copyfolder", "makefolder" })
        c.on<ignore>(name);
}

void project_cx_initclass()
{
    kiv::Class<t_project_cx>("project_cx", sym::nobox)
        .on<&t_project_cx::add_file>("addfile")
        .on<&t_project_cx::add_typed_file>("addfiletype")
        .on<&t_project_cx::add_name>("addfilename")
        .on<&t_project_cx::add_name>("addpathname")
        .on<ignore>("copyfolder")
        .on<ignore>("makefolder");
}
