// The class "project": its messages, commands and attributes, and the hooks through which the layers below reach projects.
#include <kiv/menus.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "app/loading/loader.h"
#include "app/menus/command_table.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/classes/class.h"
#include "core/object/object_range.h"
#include "docs/project_files/consolidation.h"
#include "docs/project_files/default_folders.h"
#include "docs/project_files/lookup.h"
#include "docs/projects/answering.h"
#include "docs/projects/archives.h"
#include "docs/projects/context.h"
#include "docs/projects/devices.h"
#include "docs/projects/messages.h"
#include "docs/projects/project.h"
#include "files/hooks.h"
#include "files/paths/names.h"
#include "patcher/hooks.h"
#include "patcher/model/to_project.h"
#include "patcher/settings/to_inspected.h"
#include "system/events/later.h"
#include "ui/windows/window_change.h"

namespace {

// ---- commands -------------------------------------------------------------------------------------------------------

void reload(t_project* x)
{
    AwaitedDocument awaited;
    auto name = project_documentname(x->name());
    t_pathid path = x->path();
    if (!path_fileexists(name.c_str(), path))      // the open one would be lost
        return error("unable to locate %s", full_name_in(path, name).c_str());
    bool had_window = x->window().is_open();
    WindowChange change;
    std::vector<t_symbol*> closed;
    if (!x->close_patchers(closed)) {
        if (is_object(x))
            std::ranges::for_each(closed, [x](auto* name) { x->open_item_later(name); });
        return;
    }
    object_free(x);
    if (auto* reloaded = project_open(name.c_str(), path); reloaded && had_window)
        reloaded->window().show();
}

bool has_folder(t_project& x) { return x.has_path(); }
bool has_document(t_project& x) { return has_folder(x) && !x.device_patcher(); }

constexpr Command<t_project> commands[] {
    { "snapshot", [](t_project& x) { x.take_snapshot(); }, has_folder },
    { "showprojectinspector", [](t_project& x) { object_new(sym::nobox, sym::singleinspector, &x); } },
    { "projectsearchpaths", [](t_project& x) { x.show_search_paths(); } },
    { "showopenactions", [](t_project& x) { x.show_open_actions(); }, has_folder },
    { "consolidate", [](t_project& x) { x.consolidate(Consolidation::LOCAL); }, has_folder },
    { "deconsolidate", [](t_project& x) { x.consolidate(Consolidation::GLOBAL); }, has_folder },
    { "savecoll", [](t_project&) {} },
    { "addnewfile", [](t_project& x) { x.add_new_file(nullptr); } },
    { "addexistingfile", [](t_project& x) { x.add_existing_file(); } },
    { "reloadproject", [](t_project& x) { later<reload>(&x); }, has_document },
};

// ---- messages -------------------------------------------------------------------------------------------------------

int32_t add_file(t_project* x, const char* name, int32_t path) { return x->add_file(name, t_pathid(path)) ? 0 : -1; }
int32_t add_folder(t_project* x, int32_t path) { return x->add_folder(t_pathid(path)); }

int32_t add_top_level_patcher(t_project* x, const char* name, int32_t path)
{
    t_projectitem* item = nullptr;
    if (!x->add_file(name, t_pathid(path), -1, &item) || !item)
        return 0;
    item->is_toplevel = true;
    x->open_item(item);
    return 1;
}

void set_wants_global(t_project* x, const char* name, int32_t flag)
{
    if (auto* item = x->find_item(name))
        item->is_local = flag == 0;
}

int32_t wants_global(t_project* x, const char* name)
{
    auto* item = x->find_item(name);
    return item && !item->is_local;
}

t_pathid default_folder(t_project* x)
{
    return project_defaultfolder(x->is_device() ? DefaultFolder::DEVICES : DefaultFolder::PROJECTS);
}
void update(t_project* x) { x->refresh(); }
void get_folder_name(t_project* x, char* name) { put_name(name, x->folder_name()); }
t_word do_nothing(t_project*) { return 0; }

t_symbol* inspector_title(t_project*) { return gensym_tr("Project Inspector"); }
void customize_inspector(t_project*, t_object* inspector) { object_attr_setlong(inspector, sym::name_width, 260); }

void size_inspector(t_project*, t_rect* rect)
{
    rect->width = 400;
    rect->height = 280;
}

void add_messages(kiv::Class<t_project>& c)
{
    c.raw<add_file>("add")
        .raw<add_folder>("addfolder")
        .raw<add_top_level_patcher>("addtoplevelpatcher")
        .raw<update>("update")
        .raw<default_folder>("getdefaultpath")
        .raw<get_folder_name>("getfoldername")
        .raw<set_wants_global>("setfilewantsglobal")
        .raw<wants_global>("filewantsglobal")
        .on<inspector_title>(to_inspected::inspector_title)
        .on<customize_inspector>(to_inspected::inspector_customize)
        .on<size_inspector>(to_inspected::inspector_rect)
        .raw<&t_project::notify>("notify")
        .raw<&t_project::file_changed>("filechanged")
        .on<&t_project::serialize>(to_project::serialize)
        .raw<&t_project::deserialize>("deserialize")
        .raw<&t_project::unwatch_folders>("releaseresources");
    for (auto* name : { "vis", "buildtohandle", "parentpatcher_changed" })
        c.raw<do_nothing>(name);
    add_commands<commands>(c);
}

// ---- attributes -----------------------------------------------------------------------------------------------------

void set_autoorganize(t_project* x, kiv::Atoms atoms) { x->allow_organizing(is_on(atoms)); }

void set_showdependencies(t_project* x, kiv::Atoms atoms) { x->show_dependencies(is_on(atoms)); }

}

void t_project::add_attributes(kiv::Class<t_project>& c)
{
    auto labelled = [](const char* label) { return kiv::About { .label = label, .category = "Project", .style = "onoff" }; };
    c.attribute<&t_project::autoorganize, set_autoorganize>("autoorganize")
        .about(labelled("Keep Project Folder Organized"))
        .attribute<&t_project::hideprojectwindow>("hideprojectwindow")
        .about(labelled("Hide Project Window After Opening"))
        .attribute<&t_project::showdependencies, set_showdependencies>("showdependencies")
        .about(labelled("Show Patcher Dependencies"))
        .attribute<&t_project::autolocalize>("autolocalize")
        .about(labelled("Always Localize Project Items"))
        .attribute<&t_project::m_name>("name", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET)
        .about({ .marks = "invisible" });
}

namespace {

// ---- hooks ----------------------------------------------------------------------------------------------------------

bool answer(std::optional<LocatedFile> file, FoundFile& found)
{
    if (file)
        found = std::move(*file);
    return file.has_value();
}

bool find_in_project(const Place& place, std::string_view name, Types types, FoundFile& found)
{
    return answer(project_answer(place, name, types), found);
}

bool locate_for_project(t_object* project, std::string_view name, Types types, FoundFile& found)
{
    return answer(project_locatefile_extended(static_cast<t_project*>(project)->files(), name, types), found);
}

// The user has opened the project, and would otherwise wait for its patchers in vain.
void warn_if_nothing_opens(t_project* x)
{
    if (!x || x->has_open_patcher())
        return;
    auto marked = x->items().all();
    std::erase_if(marked, [](auto* item) { return !item->is_toplevel || !(item->is_patcher_like() || item->is_missing); });
    if (x->items().in(project_patchercategory()).empty() && marked.empty())
        post_warn("The project '%s' opens no patcher: it lists none.", x->name()->name);
    else if (marked.empty())
        post_warn("The project '%s' opens no patcher: none of its patchers is marked \"toplevel\".", x->name()->name);
    else if (std::ranges::all_of(marked, &t_projectitem::is_missing))
        post_warn("The project '%s' opens no patcher: its patcher %s can't be found.", x->name()->name, marked[0]->name->name);
}

}

void project_initclass()
{
    project_cx_initclass();
    project_itemwatcher_initclass();
    kiv::Class<t_project> c("project", sym::nobox);
    real(c.get())->is_kept_for_senders = true;      // other threads may be looking a file up in it
    add_messages(c);
    t_project::add_attributes(c);
    project_addsearchmessages(c);
    project_addcopymessages(c);

    later<project_removeunfinished>();
    file_hooks.asker_of = asker_of;
    file_hooks.find_in_project = find_in_project;
    file_hooks.locate_for_project = locate_for_project;
    patcher_hooks.context_project = []() -> t_object* { return project_getcontextproject(); };
    loader_hooks.open_project = [](const char* name, t_pathid path) { warn_if_nothing_opens(project_open(name, path)); };
    loader_hooks.open_project_archive = [](const char* name, t_pathid path) {
        warn_if_nothing_opens(project_openzip(name, path));
    };
    patcher_hooks.read_device_project = [](t_object* patcher, t_dictionary* d) { project_newdeviceproject(patcher, d); };
}
