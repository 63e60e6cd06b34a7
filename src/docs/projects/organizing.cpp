#include "docs/projects/organizing.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/object/object_range.h"
#include "docs/project_files/lookup.h"
#include "docs/project_files/moved_files.h"
#include "docs/project_files/own_folders.h"
#include "docs/project_files/search_entries.h"
#include "docs/project_files/tidying.h"
#include "docs/project_files/users_folders.h"
#include "docs/projects/project.h"
#include "files/io/file_watcher.h"
#include "files/paths/names.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"
#include "system/events/event_context.h"

namespace {

constexpr const char* watched_folders[] { "", "patchers", "media", "data", "code", "other" };

}

bool t_project::may_move_files(bool is_asked_for)
{
    t_pathid folder = has_path() ? project_folder() : t_pathid(0);
    if (folder == 0)
        return false;
    if (auto name = full_name_in(folder, ""); !is_folder(name)) {      // renamed, perhaps
        if (is_asked_for)
            error("unable to locate %s", name.c_str());
        return false;
    }
    // Nothing would be needed then. The document may have a misprint, or another name than it says.
    auto is_missing = [this](auto* item) { return !locate(item); };
    if (is_asked_for && std::ranges::all_of(m_items.all(), is_missing)) {
        error("The project '%s' lists no file that can be found, so its folder stays as it is.", m_name->name);
        return false;
    }
    const char* kind = shared_folder_kind(folder);
    if (kind && (!std::exchange(m_has_refused_tidying, true) || is_asked_for))
        (is_asked_for ? error : post_warn)(
            "The project '%s' lies in %s, so no files are moved for it. Please give it a folder of its own.", m_name->name, kind);
    return !kind;
}

// The user hears of it once, or whenever something was asked for.
bool t_project::has_lost_link(bool is_asked_for)
{
    auto link = lost_link_in(full_name_in(project_folder(), ""));
    if (std::exchange(m_known_lost_link, link) == link && !is_asked_for)
        return !link.empty();
    if (!link.empty())
        (is_asked_for ? error : post_warn)(
            "The link %s leads nowhere, so the files of the project '%s' stay where they are.", link.c_str(), m_name->name);
    return !link.empty();
}

void t_project::tell_of_namesakes(const std::vector<const ListedFile*>& namesakes)
{
    for (auto* file : namesakes)
        object_bug(this,
            "Multiple files named %s were found in the project folder (this one in %s). Please remove or rename any unused "
            "copies.",
            file->name.c_str(), std::string(last_component(file->folder)).c_str());
}

bool t_project::organize(Organizing which)
{
    if (m_use == ProjectUse::COPY || !may_move_files(false))
        return false;
    OwnChanges changes(this);
    rebuild_search();
    Tidying tidying(files(), project_folder(), which);
    if (tidying.plan().moves.empty()) {
        tell_of_namesakes(tidying.plan().namesakes);
        return false;
    }
    if (has_lost_link(false))
        return false;
    MovedFiles moved;
    auto gone = tidying.carry_out();
    tell_of_namesakes(tidying.plan().namesakes);
    if (gone.empty())
        return false;
    for (auto* file : gone)
        moved.add(file->full_name(), tidying.new_name(*file));
    moved.tell();
    rebuild_search();
    for (auto* file : gone)
        if (auto* item = find_item(file->name))
            locate_again(item);
    refresh();
    return true;
}

void t_project::allow_organizing(bool is_allowed)
{
    autoorganize = is_allowed;
    m_waits_to_organize = false;
    keep_organized(Organizing::ITEMS);
}

void t_project::keep_organized(Organizing files)
{
    if (autoorganize)
        organize(files);
    else
        unwatch_folders();
}

// ---- watching -------------------------------------------------------------------------------------------------------

void t_project::watch_folders()
{
    unwatch_folders();
    t_pathid folder = autoorganize && m_use != ProjectUse::COPY ? project_folder() : t_pathid(0);
    if (folder == 0)
        return;
    take_folder_reports();      // those of the changes so far would reach the new watchers
    for (size_t i = 0; i < m_folder_watchers.size(); ++i) {
        if (!path_isfolder(folder, watched_folders[i]))
            continue;
        m_folder_watchers[i] = filewatcher_new(this, folder, watched_folders[i]);
        filewatcher_start(m_folder_watchers[i]);
    }
}

void t_project::unwatch_folders()
{
    for (auto& watcher : m_folder_watchers)
        object_free(std::exchange(watcher, nullptr));
}

OwnChanges::OwnChanges(t_project* x)
    : m_project(x)
{
    x->unwatch_folders();
}

OwnChanges::~OwnChanges() { m_project->watch_folders(); }

void t_project::update_path_ids()
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    if (is_object(m_device_patcher))
        jpatcher_updatepathids(static_cast<t_jpatcher*>(m_device_patcher));
}

void t_project::file_changed(const char* name)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    if (!name || !*name) {
        if (!autoorganize || !organize(Organizing::ITEMS))
            rebuild_search();
        return update_path_ids();
    }
    auto* item = find_item(name);
    if (!item)
        return;
    refresh();
    auto file = locate(item);
    if (item->is_missing || !file
        || (file->path < 0 && !path_fileexists(file->name.c_str(), file->path))) {      // gone, or back again
        rebuild_search();
        locate_again(item);
    } else {
        watch_item(item);      // it may lie elsewhere now
    }
    rescan_dependencies(item);
    if ((item = find_item(name)))
        tell_of_item(sym::modified, item);
}
