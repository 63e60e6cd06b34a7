#include "docs/project_files/consolidation.h"

#include <kiv/post.h>

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "docs/project_files/safe_files.h"
#include "files/paths/directory.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

static void report(const std::string& file, const char* verb, const std::string& folder, int reason = 0)
{
    auto why = reason == 0 ? std::string() : std::string(" (") + std::strerror(reason) + ')';
    error("project: %s stays where it is, as it can't be %s to the folder %s%s", file.c_str(), verb,
        std::string(last_component(folder)).c_str(), why.c_str());
}

Consolidator::Consolidator(ConsolidationPlan& plan, const std::string& project_folder)
    : m_plan(plan)
    , m_root(project_folder)
    , m_leftovers(plan.leftovers())
{
}

// The folder of this name in the project folder. A file or a link that has the name is set aside.
TargetFolder& Consolidator::target(const std::string& folder)
{
    auto [known, is_new] = m_targets.try_emplace(folder, folder);
    auto& place = known->second;
    if (!is_new || folder == m_root || is_plain_folder(folder))
        return place;
    if (!target(folder_of(folder)).name().empty() && m_leftovers.contains(folder))
        put_aside(folder);
    m_touched_folders.insert(folder);
    if (make_subfolder(folder_of(folder), std::string(last_component(folder))).empty())
        place = TargetFolder({});
    return place;
}

// Only what the project has no use for gives way.
bool Consolidator::deliver(const std::string& file, const std::string& folder, const std::string& name)
{
    auto& place = target(folder);
    auto namesake = place.name().empty() ? std::string() : place.namesake_of(name);
    if (place.name().empty() || !(namesake.empty() || m_leftovers.contains(namesake))
        || !place.receive_in_place(file, name, m_root)) {
        m_failed.insert(name_key(name));
        return false;
    }
    if (m_leftovers.erase(namesake) > 0)
        m_moved.add_unneeded(m_root + '/' + deleted_items_name);
    return true;
}

// All copies are whole before anything changes: a full disk leaves the project as it was.
bool Consolidator::make_copies()
{
    bool is_whole = true;
    for (auto& copy : m_plan.copies()) {
        auto present = copy.folder + '/' + copy.name;
        if (!copy.collective && is_plain_file(present) && m_plan.own_name(present) == present
            && have_same_bytes(copy.source, present)) {
            m_leftovers.erase(present);
            continue;
        }
        errno = 0;
        if (!m_work)
            m_work.emplace(m_root + '/' + consolidation_folder_name);
        auto pending = std::make_unique<PendingCopy>(copy.collective, copy.source, *m_work);
        if (!pending->is_whole()) {
            report(copy.source, "copied", copy.folder, errno);
            is_whole = false;
        }
        m_pending.emplace_back(&copy, std::move(pending));
    }
    return is_whole;
}

bool Consolidator::move_files()
{
    bool is_done = true;
    for (auto* file : m_plan.moves())
        if (auto folder = m_plan.category_folder(*file->category); deliver(file->full_name(), folder, file->name)) {
            m_moved.add(file->full_name(), folder + '/' + file->name);
            m_touched_folders.insert(file->folder);
        } else {
            report(file->full_name(), "moved", folder);
            is_done = false;
        }
    for (auto& [copy, pending] : m_pending)
        if (!deliver(pending->name(), copy->folder, copy->name)) {
            report(copy->source, "copied", copy->folder);
            is_done = false;
        }
    m_pending.clear();
    return is_done;
}

// The user is told of them all in one line.
bool Consolidator::put_aside(const std::string& file)
{
    bool is_aside = !set_aside(m_root, file).empty();
    if (is_aside)
        m_moved.add_unneeded(m_root + '/' + deleted_items_name);
    return is_aside;
}

// Of a folder in which nothing is left, the hidden files go, too. One that was empty before stays: the song may write its recordings there.
bool Consolidator::clear(const std::string& folder)
{
    bool is_cleared = true;
    FolderContents contents(folder);
    bool was_empty = contents.files.empty() && contents.folders.empty() && !m_touched_folders.contains(folder);
    for (auto& name : contents.files)
        if (auto file = folder + '/' + name; m_leftovers.contains(file))
            is_cleared &= put_aside(file);
    for (auto& name : contents.folders)
        if (m_plan.may_change(folder + '/' + name))
            is_cleared &= clear(folder + '/' + name);
    FolderContents rest(folder);
    if (folder == m_root || !rest.files.empty() || !rest.folders.empty())
        return is_cleared;
    std::vector<std::string> hidden;
    for (Directory directory(folder); auto* entry = directory.next();)
        if (auto file = folder + '/' + entry->d_name; entry->d_name[0] == '.' && (is_plain_file(file) || is_link(file)))
            hidden.push_back(file);
    if (hidden.empty() ? was_empty : !m_plan.clears_folders())
        return is_cleared;
    for (auto& file : hidden)
        is_cleared &= !set_aside(m_root, file).empty();
    rmdir(folder.c_str());
    return is_cleared;
}

// An item whose file could not come or move is looked for as before.
void Consolidator::change_items()
{
    for (auto& planned : m_plan.items()) {
        if (m_failed.contains(name_key(planned.file.name)))
            continue;
        planned.item->is_local = planned.is_local;
        planned.item->path = planned.path;
        planned.item->has_scope_mismatch = false;
    }
}

bool Consolidator::carry_out()
{
    if (m_plan.is_refused())
        error("project: %s stays as it is, since names in it might stand for other files", m_root.c_str());
    for (auto& file : m_plan.refused())
        error("project: %s isn't copied, since names would stand for other files then", file.c_str());
    if (!make_copies()) {
        m_pending.clear();
        return false;
    }
    bool is_done = move_files() && m_failed.empty() && m_plan.refused().empty();
    if (!m_failed.empty())      // an item that didn't come may be reached through one
        std::erase_if(m_leftovers, [](auto& file) { return is_link(file); });
    change_items();
    return clear(m_root) && is_done;
}
