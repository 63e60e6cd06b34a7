// Consolidating a project: its patchers are closed meanwhile, and opened again from where their files lie then.
#include "docs/project_files/consolidation.h"

#include <kiv/dialogs.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <algorithm>
#include <cstdio>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/text/translation.h"
#include "docs/project_files/safe_files.h"
#include "docs/projects/opening.h"
#include "docs/projects/organizing.h"
#include "docs/projects/project.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "graphics/drawing/display.h"
#include "system/events/event_context.h"
#include "ui/windows/window_change.h"

// Posts one line that names all listed files that can't be found, but not the one that the caller knows already.
void t_project::tell_of_missing(const t_projectitem* known)
{
    std::set<std::string> names;
    for (auto* item : m_items.all())
        if (item->is_missing && item->is_explicit && item != known)
            names.insert(item->name->name);
    if (!names.empty())
        error("The project '%s' lists files that can't be found: %s", m_name->name, listed_names(names).c_str());
}

ConsolidationPlan t_project::plan_consolidation(Consolidation aim, std::optional<FileNames> may_go)
{
    locate_all();      // one that was missing may be there now, and only then is its category known
    std::vector<PlannedItem> items;
    for (auto* item : m_items.all())
        if (auto file = locate(item))
            items.push_back({ item, *file });
    return { files(), project_folder(), m_search_entries, std::move(items), aim, std::move(may_go) };
}

// False when the user cancels. While somebody's work is in no file yet, nobody can tell what it needs, so all stays.
bool t_project::ask_what_may_go(Consolidation aim, std::optional<FileNames>& may_go)
{
    enum { LEAVE = 1, MOVE, CANCEL };
    may_go.emplace();
    if (has_unsaved_work(this))
        return true;
    auto unneeded = plan_consolidation(aim, std::nullopt).unneeded();
    if (unneeded.empty())
        return true;
    char question[name_size];
    std::string example(last_component(*std::ranges::min_element(unneeded)));
    if (unneeded.size() == 1)
        std::snprintf(question, sizeof question,
            translated_format("\"%s\" doesn't seem to need the file %s of its folder. Move it to %s?"), m_name->name,
            example.c_str(), deleted_items_name);
    else
        std::snprintf(question, sizeof question,
            translated_format("\"%s\" doesn't seem to need %d files of its folder, such as %s. Move them to %s?"), m_name->name,
            int(unneeded.size()), example.c_str(), deleted_items_name);
    int32_t answer = advise_explain(
        question, nullptr, str_tr(unneeded.size() == 1 ? "Leave It" : "Leave Them"), str_tr("Move"), str_tr("Cancel"));
    if (answer == MOVE)
        may_go = std::move(unneeded);
    return answer != CANCEL && is_object(this);
}

bool t_project::carry_out(Consolidation aim, std::optional<FileNames> may_go)
{
    OwnChanges changes(this);
    remove_unfinished_copies();
    auto plan = plan_consolidation(aim, std::move(may_go));
    if (auto* item = plan.missing_patcher())
        error(
            "The patcher %s of the project '%s' can't be found, so files that it may need stay.", item->name->name, m_name->name);
    tell_of_missing(plan.missing_patcher());
    Consolidator consolidator(plan, full_name_in(project_folder(), ""));
    bool is_done = consolidator.carry_out();
    if (m_use != ProjectUse::COPY)
        consolidator.moved().tell();
    tell_of_namesakes(plan.namesakes());
    locate_all();
    return is_done;
}

bool t_project::consolidate(Consolidation aim)
{
    if (!may_move_files(true) || has_lost_link(true))
        return false;
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    std::optional<FileNames> may_go;      // all, where nobody can be asked
    if (aim == Consolidation::SNAPSHOT)
        may_go.emplace();
    else if (has_display() && !ask_what_may_go(aim, may_go))
        return false;
    WindowChange change;
    std::vector<t_symbol*> closed;
    bool is_done = false;
    bool is_edited = m_use != ProjectUse::COPY;
    if (close_patchers(closed) && (!is_edited || offer_to_save_texts(this))) {
        std::optional<OpenItems> open;
        if (is_edited)
            open.emplace(this);
        is_done = carry_out(aim, std::move(may_go));
        open.reset();
        keep_organized(Organizing::ITEMS);
        update_path_ids();
    }
    if (!is_object(this))
        return false;
    for (auto* name : closed)
        open_item_later(name);
    refresh();
    return is_done;
}
