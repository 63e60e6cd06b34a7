#include "docs/project_window/view_answers.h"

#include <kiv/dictionary.h>
#include <kiv/string.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <string>
#include <string_view>

#include "core/atoms/known_symbols.h"
#include "core/text/translation.h"
#include "docs/project_files/lookup.h"
#include "docs/project_window/to_project_view.h"
#include "docs/project_window/view.h"
#include "docs/project_window/window.h"
#include "docs/projects/opening.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "ui/markup/to_markup.h"

bool is_project_category(const t_projectcategory* reference)
{
    return std::ranges::any_of(project_categories(), [=](auto& category) { return &category == reference; });
}

t_projectitem* project_itemat(t_project* x, const t_projectcategory* reference, int32_t index)
{
    return is_project_category(reference) ? x->items().at(*reference, index) : nullptr;
}

namespace {

using Category = const t_projectcategory;

// ---- what the view shows ---------------------------------------------------------------------------------------------------

int32_t count_categories(t_project*) { return project_category_count; }

Category* category_at(t_project*, int32_t index)
{
    return index >= 0 && size_t(index) < project_category_count ? &project_categories()[size_t(index)] : nullptr;
}

int32_t count_items(t_project* x, Category* category)
{
    return is_project_category(category) ? int32_t(x->items().in(*category).size()) : 0;
}

void get_item(t_project* x, Category* category, int32_t index, const char** name, const char** kind, int32_t* flags)
{
    auto* item = project_itemat(x, category, index);
    if (!item)
        return;
    *name = item->name->name;
    *kind = item->kind->name;
    *flags = item->is_toplevel * PROJECTVIEW_OPENS_AT_LOAD | item->is_explicit * PROJECTVIEW_EXPLICIT
        | item->is_local * PROJECTVIEW_LOCAL | item->is_missing * PROJECTVIEW_MISSING
        | item->has_scope_mismatch * PROJECTVIEW_SCOPE_MISMATCH | item->is_highlighted * PROJECTVIEW_HIGHLIGHTED;
}

void get_header_name(t_project*, Category* category, const char** name)
{
    if (!is_project_category(category))
        return;
    std::string title = category->folder_name;
    title[0] = char(std::toupper(title[0]));
    *name = gensym(title.c_str())->name;
}

void get_header_icon(t_project*, const char** icon) { *icon = ""; }

// The text holds until the next item is asked for.
void get_location(t_project* x, Category* category, int32_t index, const char** answer)
{
    enum { NATIVE_STYLE = 4, FROM_THE_ROOT = 3 };
    static char text[name_size];
    auto* item = project_itemat(x, category, index);
    if (!item)
        return;
    const char* name = item->name->name;
    if (item->is_missing || item->embedded_patcher)
        std::snprintf(text, sizeof text, "%s", name);
    else if (auto file = x->locate(item))
        path_nameconform(full_name_in(file->path, name).c_str(), text, NATIVE_STYLE, FROM_THE_ROOT);
    else
        std::snprintf(text, sizeof text, translated_format("unable to locate %s"), name);
    *answer = text;
}

// ---- clicks, keys and the selection ----------------------------------------------------------------------------------------

void open_item(t_project* x, Category* category, int32_t index)
{
    if (auto* item = project_itemat(x, category, index))
        open_chosen_item(x, item);
}

// The device patcher stays: the project lives inside it.
void delete_item(t_project* x, Category* category, int32_t index)
{
    auto* item = project_itemat(x, category, index);
    if (!item || !item->is_explicit || item->embedded_patcher)
        return;
    x->remove_item(item);
    x->refresh();
}

void select_item(t_project* x, Category* category, int32_t index)
{
    if (!ProjectViewWindow::of(x).keeps_selection())
        for (auto* item : x->items().all())
            item->is_highlighted = false;
    ProjectViewWindow::of(x).show_details(project_itemat(x, category, index));
}

void select_header(t_project* x, Category* category)
{
    if (is_project_category(category))
        ProjectViewWindow::of(x).show_details(nullptr, category->folder_name);
}

void cache_selection(t_project* x, Category* category, int32_t index)
{
    ProjectViewWindow::of(x).keep_selection(project_itemat(x, category, index));
}

void restore_selection(t_project* x) { ProjectViewWindow::of(x).restore_selection(); }

void follow_link(t_project* x, int32_t argc, t_atom* argv)
{
    auto* view_box = ProjectViewWindow::of(x).view_box();
    if (argc < 1 || !view_box)
        return;
    std::string_view word = atomisstring(argv) ? string_getptr(reinterpret_cast<t_string*>(argv->o)) : atom_getsym(argv)->name;
    void* category = nullptr;
    int32_t index = 0;
    to_project_view::getselection(view_box, &category, &index);
    auto* item = project_itemat(x, static_cast<Category*>(category), index);
    if (word != "showparents" || !item)
        return;
    for (auto* parent : item->parents)
        parent->is_highlighted = true;
    x->refresh();
}

}

void project_addviewanswers(kiv::Members<t_project>& c)
{
    c.on<count_categories>(to_project_client::getnumcategories)
        .on<category_at>(to_project_client::getcategoryreference)
        .on<count_items>(to_project_client::getnumitemsforcategory)
        .on<get_item>(to_project_client::getitemincategory)
        .on<get_header_name>(to_project_client::getcategoryheadername)
        .raw<get_header_icon>("getcategoryheadericon")
        .on<get_location>(to_project_client::getitempathname)
        .on<method_false>(to_project_client::categoryitemclicked)
        .on<method_false>(to_project_client::headeritemclicked)
        .on<open_item>(to_project_client::categoryitemdoubleclicked)
        .on<delete_item>(to_project_client::deleteitem)
        .on<select_item>(to_project_client::categoryitemselected)
        .on<select_header>(to_project_client::headeritemselected)
        .on<cache_selection>(to_project_client::regenerate_cacheselection)
        .on<restore_selection>(to_project_client::regenerate_restoreselection)
        .on<follow_link>(to_markup_listener::linkaction, "linkaction");
    project_addviewmenus(c);
    project_addviewdrops(c);
}
