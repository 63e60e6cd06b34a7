// The class "pv_fakedata": the client of a project view that was given none. It shows fixed sample data, and posts the clicks.
#include <kiv/box.h>
#include <kiv/fileformat.h>
#include <kiv/jdrag.h>
#include <kiv/post.h>

#include <algorithm>
#include <iterator>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "docs/project_window/to_project_view.h"
#include "docs/project_window/view.h"
#include "files/paths/names.h"

namespace {

// A category's reference is the address of its row.
constexpr struct Category {
    const char* title;
    const char* role;
} categories[] = {
    { "PATCHERS", "patcher" },
    { "MEDIA", "audiofile" },
    { "CODE", "javascript" },
    { "SETTINGS", "nothing-can-be-dragged-here" },
};
enum { PATCHERS, MEDIA, CODE, SETTINGS };

struct Item {
    const char* name;
    const char* kind;
    bool is_local = false;
    bool has_revision = false;
};

size_t position_of(const Category* category)
{
    auto* found = std::ranges::find_if(categories, [=](auto& row) { return &row == category; });
    return found == std::end(categories) ? 0 : size_t(found - categories);
}

const Category& known(const Category* category) { return categories[position_of(category)]; }

t_symbol* kind_of_file(const t_atom& file)
{
    t_symbol* kind = sym::file;
    filekind_getname(atom_getsym(&file)->name, 0, &kind);
    return kind;
}

class SampleClient : public kiv::Object {
public:
    static SampleClient* create(t_jbox* box) { return kiv::make<SampleClient>(box); }
    static void set_up();
    explicit SampleClient(t_jbox* box)
        : m_box(box)
    {
    }

private:
    std::vector<Item>& items(const Category* category) { return m_items[position_of(category)]; }
    Item* item_at(const Category* category, int32_t index)
    {
        return index >= 0 && index < std::ssize(items(category)) ? &items(category)[size_t(index)] : nullptr;
    }
    void insert(const Category* category, int32_t index, const Item& item)
    {
        auto& list = items(category);
        list.insert(list.begin() + std::clamp<ptrdiff_t>(index, 0, std::ssize(list)), item);
    }

    int32_t count_categories() { return std::size(categories); }
    const Category* category_at(int32_t position) { return &categories[std::clamp<int32_t>(position, PATCHERS, SETTINGS)]; }
    int32_t count_items(const Category* category) { return int32_t(items(category).size()); }
    void get_title(const Category* category, const char** title) { *title = known(category).title; }
    void get_icon(const Category*, const char** icon) { *icon = ""; }
    void get_item(const Category* category, int32_t index, const char** name, const char** kind, int32_t* flags);

    void click(const Category* category, int32_t index) { post("click on %s item index %d", known(category).title, index); }
    void double_click(const Category* category, int32_t index)
    {
        post("double-click on %s item index %d", known(category).title, index);
    }
    void get_menu(const Category* category, int32_t index, int32_t* count, t_symbol*** entries);
    void choose(const Category* category, int32_t index, int32_t choice);

    bool accepts_files(const Category* category, int32_t, int32_t count, t_atom* files);
    bool drop_files(const Category* category, int32_t index, int32_t count, t_atom* files);
    bool accepts_drag(const Category* category, int32_t, t_jdrag* drag, int32_t)
    {
        return jdrag_matchdragrole(drag, gensym(known(category).role), 0);
    }
    bool drop(const Category* category, int32_t index, t_jdrag* drag, int32_t);
    bool describe_drag(const Category* category, int32_t index, t_symbol** name, t_symbol** role);

    t_jbox* m_box;
    t_symbol* m_menu[4] {};
    std::vector<Item> m_items[std::size(categories)] {
        { { "toplevel.kivpat", "patcher" }, { "subpatcher1.kivpat", "patcher", false, true },
            { "utility.kivpat", "patcher", true } },
        { { "scream.aiff", "audiofile", true }, { "bball.mov", "moviefile" }, { "dogbark.wav", "audiofile" },
            { "sweater.png", "imagefile" } },
        { { "manipulator.js", "javascript" }, { "celery.js", "javascript" }, { "argon.js", "javascript", false, true },
            { "grub.js", "javascript", false, true }, { "shell.js", "javascript" } },
        { { "Open Actions", "file" }, { "Search Paths", "file" }, { "Preview Image", "imagefile" } },
    };
};

void SampleClient::get_item(const Category* category, int32_t index, const char** name, const char** kind, int32_t* flags)
{
    auto* item = item_at(category, index);
    if (!item)
        return;
    *name = item->name;
    *kind = item->kind;
    *flags =
        (item->is_local ? PROJECTVIEW_EXPLICIT : 0) | (item->has_revision ? PROJECTVIEW_OPENS_AT_LOAD | PROJECTVIEW_LOCAL : 0);
}

void SampleClient::get_menu(const Category* category, int32_t index, int32_t* count, t_symbol*** entries)
{
    auto* item = item_at(category, index);
    if (!item)
        return;
    const char* texts[] { "Open", "-", "Remove From Project",
        item->has_revision ? "Use Global Revision" : "Create Local Revision" };
    std::ranges::transform(texts, m_menu, [](auto* text) { return gensym(text); });
    *count = position_of(category) == SETTINGS ? 3 : 4;
    *entries = m_menu;
}

void SampleClient::choose(const Category* category, int32_t index, int32_t choice)
{
    enum { OPEN, REMOVE = 2, SWITCH_REVISION };
    auto* item = item_at(category, index);
    if (item && choice == OPEN)
        post("opening the item %s", item->name);
    if (!item || (choice != REMOVE && choice != SWITCH_REVISION))
        return;
    if (choice == REMOVE)
        items(category).erase(items(category).begin() + index);
    else
        item->has_revision = !item->has_revision;
    object_method(m_box, sym::refresh);
}

bool SampleClient::accepts_files(const Category* category, int32_t, int32_t count, t_atom* files)
{
    auto* role = gensym(known(category).role);
    return std::all_of(files, files + count, [=](auto& file) { return kind_of_file(file) == role; });
}

bool SampleClient::drop_files(const Category* category, int32_t index, int32_t count, t_atom* files)
{
    for (auto& file : std::span(files, size_t(count))) {
        std::string name(last_component(atom_getsym(&file)->name));
        insert(category, ++index, { gensym(name.c_str())->name, kind_of_file(file)->name, true });
    }
    return true;
}

bool SampleClient::drop(const Category* category, int32_t index, t_jdrag* drag, int32_t)
{
    Item item { gensym(jdrag_getitemstring(drag, 0, 0, 0))->name, known(category).role, true };
    bool is_moved = jdrag_getobject(drag, 0) == m_box;
    for (auto& list : m_items) {
        auto old = std::ranges::find_if(list, [&](auto& other) { return std::string_view(other.name) == item.name; });
        if (!is_moved || old == list.end())
            continue;
        item = { item.name, item.kind, old->is_local, old->has_revision };
        list.erase(old);
        break;
    }
    insert(category, is_moved ? index : index + 1, item);
    return true;
}

bool SampleClient::describe_drag(const Category* category, int32_t index, t_symbol** name, t_symbol** role)
{
    auto* item = item_at(category, index);
    if (!item || position_of(category) == SETTINGS)
        return false;
    *name = gensym(item->name);
    *role = gensym(item->kind);
    return true;
}

void SampleClient::set_up()
{
    using C = SampleClient;
    kiv::Class<C>("pv_fakedata", sym::nobox)
        .on<&C::count_categories>(to_project_client::getnumcategories)
        .on<&C::category_at>(to_project_client::getcategoryreference)
        .on<&C::count_items>(to_project_client::getnumitemsforcategory)
        .on<&C::get_title>(to_project_client::getcategoryheadername)
        .raw<&C::get_icon>("getcategoryheadericon")
        .on<&C::get_item>(to_project_client::getitemincategory)
        .on<&C::click>(to_project_client::categoryitemclicked)
        .on<&C::double_click>(to_project_client::categoryitemdoubleclicked)
        .on<&C::get_menu>(to_project_client::getcontextualmenu)
        .on<&C::choose>(to_project_client::contextualmenuresult)
        .on<&C::accepts_files>(to_project_client::candropfiles)
        .on<&C::drop_files>(to_project_client::dropfiles)
        .on<&C::accepts_drag>(to_project_client::acceptsdrag)
        .on<&C::drop>(to_project_client::dragdrop)
        .on<&C::describe_drag>(to_project_client::getdragdescription);
}

}

void pv_fakedata_initclass() { SampleClient::set_up(); }
