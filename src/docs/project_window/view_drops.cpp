// Files that are dropped on a project's view, and drags into it, out of it and within it.
#include <kiv/dictionary.h>
#include <kiv/fileformat.h>
#include <kiv/jdrag.h>
#include <kiv/string.h>

#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "app/loading/loader.h"
#include "core/atoms/known_symbols.h"
#include "docs/project_window/to_project_view.h"
#include "docs/project_window/view_answers.h"
#include "docs/project_window/window.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

using Category = const t_projectcategory;

const char* text_in(t_atom& a)
{
    return atomisstring(&a) ? string_getptr(reinterpret_cast<t_string*>(a.o)) : atom_getsym(&a)->name;
}

// ---- files -----------------------------------------------------------------------------------------------------------------

bool accepts_files(t_project*, Category* category, int32_t index, int32_t count, t_atom* files)
{
    if (!category)
        return index != 0;
    return is_project_category(category) && std::all_of(files, files + count, [=](t_atom& file) {
        t_symbol* kind = sym::file;
        filekind_getname(text_in(file), 0, &kind);
        return category->holds(kind);
    });
}

bool drop_files(t_project* x, Category* category, int32_t index, int32_t count, t_atom* files)
{
    AwaitedDocument awaited;
    bool has_added = false;
    for (auto& file : std::span(files, size_t(std::max(count, 0)))) {
        char name[name_size];
        t_pathid folder = 0;
        if (path_frompathname(text_in(file), &folder, name) != 0)
            continue;
        if (!*name) {
            has_added |= x->add_folder(folder) == 0;
        } else if (x->add_file(name, folder, category ? index : -1)) {
            has_added = true;
            ++index;      // the files keep their order
        }
    }
    return has_added;
}

// ---- drags -----------------------------------------------------------------------------------------------------------------

bool takes_drag(Category& category, t_jdrag* drag)
{
    auto is_role = [=](const char* kind) { return jdrag_matchdragrole(drag, gensym(kind), 0); };
    return (category.included.empty() || std::ranges::any_of(category.included, is_role))
        && std::ranges::none_of(category.excluded, is_role);
}

Category* first_to_take(t_jdrag* drag)
{
    for (auto& category : project_categories())
        if (takes_drag(category, drag))
            return &category;
    return nullptr;
}

bool accepts_drag(t_project*, Category* category, int32_t, t_jdrag* drag, int32_t)
{
    return category ? is_project_category(category) && takes_drag(*category, drag) : first_to_take(drag) != nullptr;
}

// What is dragged has a file's own name, or its full one.
FilePlace dragged_file(t_jdrag* drag)
{
    std::string text = jdrag_getitemstring(drag, 0, 0, 0);
    FilePlace place;
    return is_full_name(text) && place_of(text, place) ? place : FilePlace { 0, text };
}

bool drop(t_project* x, Category* category, int32_t index, t_jdrag* drag, int32_t)
{
    if (!category) {
        category = first_to_take(drag);
        index = -1;
    }
    auto* source = jdrag_getobject(drag, 0);
    if (!is_project_category(category) || !source)
        return false;
    bool is_own = source == ProjectViewWindow::of(x).view_box();
    if (!is_own && index >= 0)
        ++index;
    auto [folder, name] = dragged_file(drag);
    auto* item = x->find_item(name);
    if (item) {
        if (item->category == category)
            x->move_item(item, index);
        item->is_explicit = item->is_explicit || !is_own;
        return true;
    }
    bool is_first_patcher = category == &project_patchercategory() && x->items().in(*category).empty();
    auto made = x->make_item({ .name = gensym(name.c_str()),
        .kind = object_attr_getsym(source, sym::dragrole),
        .path = folder,
        .is_toplevel = is_first_patcher });
    if (made && (item = x->list_item(std::move(made), index)))
        x->scan_dependencies(item);
    return true;
}

bool describe_drag(t_project* x, Category* category, int32_t index, t_symbol** name, t_symbol** kind)
{
    auto* item = project_itemat(x, category, index);
    if (item) {
        *name = item->name;
        *kind = item->kind;
    }
    return item;
}

}

void project_addviewdrops(kiv::Members<t_project>& c)
{
    c.on<accepts_files>(to_project_client::candropfiles)
        .on<drop_files>(to_project_client::dropfiles)
        .on<accepts_drag>(to_project_client::acceptsdrag)
        .on<drop>(to_project_client::dragdrop)
        .on<describe_drag>(to_project_client::getdragdescription);
}
