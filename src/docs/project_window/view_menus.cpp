// The menus that a project offers for its items and categories. The array that is handed out holds until the next menu is asked for.
#include <kiv/translation.h>

#include <array>
#include <string>
#include <vector>

#include "app/loading/loader.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "docs/project_files/lookup.h"
#include "docs/project_window/to_project_view.h"
#include "docs/project_window/view_answers.h"
#include "docs/project_window/window.h"
#include "docs/project_window/workspace.h"
#include "docs/projects/opening.h"

namespace {

using Category = const t_projectcategory;

enum ItemChoice { OPEN, REVEAL, SEPARATOR, MEMBERSHIP, OPEN_AT_LOAD, SWITCH_SCOPE, LOCAL_COPY, UPDATE_DEPENDENCIES };
enum HeaderChoice { ADD_EXISTING, ADD_NEW };

struct Entry {
    const char* text;
    bool is_enabled = true;
};

constexpr Entry create_local { "Create Project-Local Version" };
constexpr Entry overwrite_local { "Overwrite Project-Local Version" }, nothing_to_overwrite { overwrite_local.text, false };

void hand_out(const std::vector<Entry>& menu, int32_t* count, t_symbol*** entries)
{
    static std::array<t_symbol*, UPDATE_DEPENDENCIES + 1> symbols;
    *count = 0;
    for (auto& [text, is_enabled] : menu)
        symbols.at(size_t((*count)++)) = gensym((std::string(is_enabled ? "" : "(") + str_tr(text)).c_str());
    *entries = symbols.data();
}

// The entries SWITCH_SCOPE and LOCAL_COPY.
std::array<Entry, 2> scope_entries(t_project* x, t_projectitem* item)
{
    const char* name = item->name->name;
    if (item->is_local)
        return { Entry { "Use Global Version", project_globallookup(name).has_value() },
            project_treeholds(x->files(), x->project_folder(), name) ? nothing_to_overwrite : create_local };
    if (!project_cachelookup(x->files(), name))
        return { create_local, nothing_to_overwrite };
    if (project_treeholds(x->files(), x->project_folder(), name))
        return { Entry { "Use Project-Local Version" }, overwrite_local };
    return { Entry { "Use Project-Searchpath Version" }, create_local };
}

std::vector<Entry> menu_of(t_project* x, t_projectitem* item)
{
    if (item->embedded_patcher)
        return { { "Open" } };
    bool has_file = x->has_path() && !item->is_missing;
    std::vector<Entry> menu { { "Open", has_file }, { "Reveal in Explorer", has_file }, { "-" },
        { item->is_explicit ? "Remove From Project" : "Include in Project" } };
    if (!has_file)
        return menu;
    bool can_open_at_load = item->is_explicit && item->is_patcher_like();
    auto [switch_scope, local_copy] = scope_entries(x, item);
    menu.insert(menu.end(),
        { { can_open_at_load && item->is_toplevel ? "Don't Open on Project Load" : "Open on Project Load", can_open_at_load },
            switch_scope, local_copy, { "Update Dependencies", item->is_patcher_like() } });
    return menu;
}

void get_item_menu(t_project* x, Category* category, int32_t index, int32_t* count, t_symbol*** entries)
{
    auto* item = project_itemat(x, category, index);
    hand_out(item ? menu_of(x, item) : std::vector<Entry>(), count, entries);
}

void switch_membership(t_project* x, t_projectitem* item)
{
    to_project_view::deselect(ProjectViewWindow::of(x).view_box());
    if (item->is_explicit)
        return x->remove_item(item);
    item->is_explicit = true;
    x->scan_dependencies(item);
}

void choose_for_item(t_project* x, Category* category, int32_t index, int32_t choice)
{
    auto* item = project_itemat(x, category, index);
    if (!item || (item->embedded_patcher && choice != OPEN))
        return;
    AwaitedDocument awaited;
    switch (choice) {
    case OPEN: open_chosen_item(x, item); return;
    case REVEAL:
        if (auto file = x->locate(item))
            reveal_file(file->path, item->name->name);
        return;
    case MEMBERSHIP: switch_membership(x, item); break;
    case OPEN_AT_LOAD: item->is_toplevel = !item->is_toplevel; break;
    case SWITCH_SCOPE: x->switch_scope(item); break;
    case LOCAL_COPY: x->make_local_copy(item); break;
    case UPDATE_DEPENDENCIES: x->update_dependencies(item); break;
    default: return;
    }
    if (is_object(x))
        x->refresh();
}

void get_header_menu(t_project*, Category* category, int32_t* count, t_symbol*** entries)
{
    if (is_project_category(category))
        hand_out({ { "Add Existing File..." }, { "Add New File..." } }, count, entries);
}

void choose_for_header(t_project* x, Category* category, int32_t choice)
{
    AwaitedDocument awaited;
    if (is_project_category(category) && choice == ADD_EXISTING)
        x->add_existing_file();
    else if (is_project_category(category) && choice == ADD_NEW)
        x->add_new_file(category);
}

}

void project_addviewmenus(kiv::Members<t_project>& c)
{
    c.on<get_item_menu>(to_project_client::getcontextualmenu)
        .on<choose_for_item>(to_project_client::contextualmenuresult)
        .on<get_header_menu>(to_project_client::getheadercontextualmenu)
        .on<choose_for_header>(to_project_client::headercontextualmenuresult);
}
