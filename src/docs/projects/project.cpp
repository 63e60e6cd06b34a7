// A project's life, and where it lies.
#include "docs/projects/project.h"

#include <algorithm>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "docs/project_files/default_folders.h"
#include "docs/project_files/document_values.h"
#include "docs/project_files/folder_rules.h"
#include "docs/project_files/safe_files.h"
#include "docs/projects/answering.h"
#include "docs/projects/devices.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "graphics/drawing/display.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"
#include "system/events/later.h"
#include "ui/windows/window_change.h"

namespace {

std::vector<t_project*> open_projects;      // those of project_open

bool is_folder_path(t_pathid path) { return path != 0 && path != embedded_path; }
bool is_same_folder(const std::string& a, const std::string& b) { return real_name(a) == real_name(b); }

bool is_inappropriate(const std::string& folder)
{
    return real_name(folder) == "/" || last_component(folder) == "Desktop" || is_same_folder(folder, home_folder())
        || is_same_folder(folder, desktop_folder());
}

// "Song" for "Song.kivproj"; empty for the name of any other file.
t_symbol* project_name_of(const std::string& file_name)
{
    auto suffix = suffix_of(file_name);
    return name_key(suffix) == project_suffix ? gensym(file_name.substr(0, file_name.size() - suffix.size()).c_str())
                                              : sym::empty;
}

// A link to a document is a shortcut. The folder in which it lies is not the project's, and must not be tidied.
void follow_link_to_document(FilePlace& place)
{
    auto name = existing_name_in(place.path, place.name);
    if (FilePlace target; is_link(name) && place_of(real_name(name), target) && project_name_of(target.name) != sym::empty)
        place = target;
}

bool has_valid_name(t_project* x, const char* function)
{
    if (x->name() == sym::empty)
        post_warn("project has invalid name (%s()): what went wrong?", function);
    return x->name() != sym::empty;
}

}

// ---- life -----------------------------------------------------------------------------------------------------------

t_project::t_project(t_symbol* name, t_pathid path, ProjectUse use)
    : m_name(name)
    , m_path(path)
    , m_use(use)
    , m_window(project_hooks.make_window(this))
{
    systime_datetime(&creation_date);
    modification_date = creation_date;
}

t_project* t_project::create(t_symbol* name, int32_t path, kiv::Optional<int32_t> does_not_open)
{
    return project_new(name, t_pathid(path), does_not_open != 0 ? ProjectUse::UNOPENED : ProjectUse::ORDINARY);
}

static t_project* make_empty_project(t_symbol* name, t_pathid path, ProjectUse use)
{
    if (auto folder = path < 0 ? full_name_in(path, "") : std::string(); !folder.empty() && is_inappropriate(folder)) {
        error("The project '%s' appears to have been moved to an inappropriate location (%s).", name_of(name), folder.c_str());
        error("Please put the %s.kivproj file back in its original enclosing folder and try again.", name_of(name));
        return nullptr;
    }
    if (!name || name == sym::empty) {
        post_warn("a project without a name is like a day without sunshine. fatal.");
        return nullptr;
    }
    auto* x = kiv::make<t_project>(name, path, use);
    object_register(sym::nobox, symbol_unique(), x);
    object_attach_byptr(x, x);
    return x;
}

void t_project::read()
{
    if (m_path != embedded_path) {
        m_search_entries.set_project_folder(project_folder());
        remove_unfinished_copies();
        read_document();
    }
    if (!m_search_cache.is_built())
        rebuild_search();
}

t_project* project_new(t_symbol* name, t_pathid path, ProjectUse use)
{
    auto* x = make_empty_project(name, path, use);
    if (!x)
        return nullptr;
    x->read();
    if (use == ProjectUse::COPY)
        project_beginanswers(x);
    return x;
}

// ---- opening --------------------------------------------------------------------------------------------------------

// Called before the project is read, so that its patchers open in front of the window.
static void show_first_window(t_project* x)
{
    if (!x->hideprojectwindow && has_display())
        x->window().show();
}

// Called after the patchers have been asked to open. A project of which nothing could be seen would stay for good.
static void end_opening(t_project* x)
{
    if (!x->is_used() && has_display())
        x->window().show();
    x->free_when_unused();
}

bool t_project::has_new_document() const
{
    int64_t time = 0;
    return file_time(full_name_in(m_path, project_documentname(m_name)), time) && time != m_document_time;
}

// What could not be found before may be there now.
static t_project* open_again(t_project* x)
{
    for (auto* item : x->items().all())
        if (item->is_toplevel && !x->has_open_patcher()) {
            x->locate_again(item);
            if (item->is_patcher_like() && !item->is_missing)
                x->open_item_later(item->name);
        }
    if (has_display())
        x->window().show();
    return x;
}

t_project* project_open(const char* file_name, t_pathid path)
{
    FilePlace place { path, file_name };
    if (path == 0)
        place_of(full_name_in(0, file_name), place);
    follow_link_to_document(place);
    auto* name = project_name_of(place.name);
    auto found = std::ranges::find_if(open_projects, [&](t_project* x) {
        return x->name() == name && is_same_folder(full_name_in(x->path(), ""), full_name_in(place.path, ""));
    });
    WindowChange change;      // the old window may be the last
    if (found != open_projects.end()) {
        if ((*found)->has_open_patcher() || !(*found)->has_new_document())
            return open_again(*found);
        object_free(*found);
    }
    auto* x = make_empty_project(name, place.path, ProjectUse::ORDINARY);
    if (!x)
        return nullptr;
    open_projects.push_back(x);
    later<show_first_window>(x);
    x->read();
    project_beginanswers(x);
    later<end_opening>(x);
    return x;
}

static void free_unused(t_project* x)
{
    if (x->is_used())
        return;
    WindowChange change;      // its inspector or its search paths may be the last window
    object_free(x);
}

void t_project::free_when_unused() { later<free_unused>(this); }

void t_project::notify(t_symbol*, t_symbol* message, t_object* sender, void* data)
{
    if (message == sym::willfree && sender == this) {      // the last moment at which its listeners hear "delete"
        m_window->close();
        return free_items(m_items.all());
    }
    if (m_window->notify(message, sender, data) || forget_freed(message, sender, m_search_window))
        return;
    if (message == sym::free && is_patcher(sender))
        forget_patcher(sender);
}

void t_project::closed()
{
    autoorganize = 0;
    unwatch_folders();
    std::erase(open_projects, this);
    project_endanswers(this);
    m_window->close();
    auto* closing = m_search_window;
    watch(this, m_search_window, nullptr);
    object_free(closing);
    free_items(m_items.all());
    object_free(std::exchange(m_item_watcher, nullptr));
    m_search_cache.clear();
    jpatcher_forgetproject(this);
}

// Patchers that are still open end with the program, as all others do: it is too late to ask the user about them.
void project_shutdown()
{
    while (!open_projects.empty()) {
        auto* x = open_projects.back();
        open_projects.pop_back();
        for (auto* item : x->items().all())
            x->abandon_patcher(item, false);
        object_free(x);
    }
    project_removeemptydefaultfolders();
}

// ---- where it lies --------------------------------------------------------------------------------------------------

bool t_project::has_path() { return has_valid_name(this, "project_has_path") && is_folder_path(m_path); }

t_pathid t_project::project_folder()
{
    if (!has_valid_name(this, "project_getprojectfolder"))
        return 0;
    t_pathid folder = m_path;
    if (auto name = folder_name(); !is_folder_path(folder)) {
        auto around = project_getprojectsfolder(is_device() ? DefaultFolder::DEVICES : DefaultFolder::PROJECTS);
        folder = is_own_name(name) ? folder_named((around + '/' + name).c_str()) : t_pathid(0);
    }
    if (folder >= 0 || is_same_folder(full_name_in(folder, ""), project_getprojectsfolder(DefaultFolder::PROJECTS)))
        return 0;
    return folder;
}

std::string t_project::folder_name()
{
    std::string name = m_name->name;
    return is_device() ? without_device_suffix(name) + " Project" : name;
}

bool t_project::is_device()
{
    t_object* owner = nullptr;
    if (!is_object(m_device_patcher) || reinterpret_cast<t_word>(sym::host_flag->thing) != 1)
        return false;
    object_obex_lookup(m_device_patcher, sym::plugdevice, &owner);
    return is_object(owner) && object_classname(owner) == sym::ostrinowner;
}
