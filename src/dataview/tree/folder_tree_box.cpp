// The box "jdatatreetest", for trying the data tree by hand: it shows the first folder of the search path, and posts whatever the
// tree asks of it.
#include <kiv/deferred.h>
#include <kiv/post.h>
#include <kiv/uibox.h>

#include <algorithm>
#include <map>
#include <string_view>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "dataview/tree/data_tree.h"
#include "dataview/tree/trees.h"
#include "files/paths/folder_walk.h"
#include "patcher/box/to_box.h"
#include "patcher/model/to_view.h"

namespace {

using Item = t_jdatatreeitem;      // its data is the path id of a folder, else null

bool is_shown(const FolderEntry& entry) { return !entry.name.starts_with('.'); }
bool is_named(Item* item, std::string_view name) { return item->name->name == name; }

void get_text_style(t_object*, Item* item, int32_t* style, int32_t* justification)
{
    post("jdatatreetest: gettextstyle callback for %s (%d)", item->name->name, *style);
    if (is_named(item, "root")) {
        *style = juce::Font::bold;
        *justification = juce::Justification::horizontallyCentred;
    } else if (is_named(item, "child3")) {
        *style = juce::Font::italic | juce::Font::underlined;
        *justification = juce::Justification::right;
    }
}

void get_text_color(t_object*, Item* item, t_jrgba* color)
{
    bool is_coloured = is_named(item, "child1") || is_named(item, "child2");
    post("jdatatreetest: gettextcolor callback for %s (%d)", item->name->name, is_coloured);
    if (is_coloured)
        *color = is_named(item, "child1") ? t_jrgba { 1, 0, 0, 1 } : t_jrgba { 0, 0, 1, 0.5 };
}

void has_sub_items(t_object*, Item* item, char* answer)
{
    post("jdatatreetest: subitem callback for %s", item->name->name);
    *answer = item->data && std::ranges::any_of(entries_of_folder(t_pathid(t_word(item->data))), is_shown);
}

constexpr DataTreeCallbacks callbacks {
    .open_close = [](t_object*, Item* item,
                      int32_t is_open) { post("jdatatreetest: openclose callback for %s (%d)", item->name->name, is_open); },
    .click = [](t_object*, Item* item, int32_t x,
                 int32_t y) { post("jdatatreetest: click callback for %s (%d %d)", item->name->name, x, y); },
    .double_click = [](t_object*, Item* item, int32_t x,
                        int32_t y) { post("jdatatreetest: dblclick callback for %s (%d %d)", item->name->name, x, y); },
    .selection = [](t_object*, Item* item,
                     int32_t is_selected) { post("jdatatreetest: select callback for %s (%d)", item->name->name, is_selected); },
    .get_text_style = get_text_style,
    .get_text_color = get_text_color,
    .has_sub_items = has_sub_items,
};

class FolderTreeBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH;

    static void set_up();
    void closed();

private:
    void add_view(t_object* view);
    void remove_view(t_object* view);
    void show_root(int32_t flag);
    int32_t notify(t_symbol* name, t_symbol* message, void* sender, void* data);
    Item* make_item(t_jdatatree* tree, const char* name, t_pathid folder, const FolderStep* above);

    std::map<t_object*, t_jdatatree*> m_trees;      // by view
};

Item* FolderTreeBox::make_item(t_jdatatree* tree, const char* name, t_pathid folder, const FolderStep* above)
{
    auto* item = kiv::make<Item>(tree, gensym(name), reinterpret_cast<void*>(t_word(folder)));
    object_attach_byptr_register(this, item, sym::nobox);
    if (folder == 0)
        return item;
    FolderStep step(folder, above);
    for (auto& entry : step.may_enter() ? entries_of_folder(folder) : std::vector<FolderEntry>()) {
        t_pathid inner = is_shown(entry) && entry.is_folder ? folder_on_walk(folder, entry.name) : t_pathid(0);
        if (is_shown(entry) && (!entry.is_folder || inner != 0))
            item->add(make_item(tree, entry.name.c_str(), inner, &step));
    }
    return item;
}

void FolderTreeBox::add_view(t_object* view)
{
    remove_view(view);
    auto* tree = m_trees[view] = kiv::make<t_jdatatree>(static_cast<t_object*>(this));
    t_pathid first = 0;
    path_getnext(path_getsearchlist(), &first);
    tree->set_root(make_item(tree, "root", first, nullptr));
    tree->callbacks = callbacks;
    auto component = tree->make_component();
    if (to_view::setcontainedcomponent(view, this, component.get()) == 0)
        component.release();      // the view has taken it
}

void FolderTreeBox::remove_view(t_object* view)
{
    if (auto node = m_trees.extract(view))
        object_free(node.mapped());
}

void FolderTreeBox::closed()
{
    while (!m_trees.empty())
        remove_view(m_trees.begin()->first);
}

void FolderTreeBox::show_root(int32_t flag)
{
    for (auto [view, tree] : m_trees)
        if (tree->component)
            tree->component->setRootItemVisible(flag != 0);
}

int32_t FolderTreeBox::notify(t_symbol* name, t_symbol* message, void* sender, void* data)
{
    if (message == sym::free && object_class(sender) == kiv::class_of<Item>)
        post("jdatatreetest: free called for %s", static_cast<Item*>(static_cast<t_object*>(sender))->name->name);
    return jbox_notify(this, name, message, sender, data);
}

void FolderTreeBox::set_up()
{
    kiv::BoxClass<FolderTreeBox> c("jdatatreetest");
    c.on<&FolderTreeBox::add_view>(to_box::newpatcherview)
        .on<&FolderTreeBox::remove_view>(to_box::freepatcherview)
        .raw<&FolderTreeBox::notify>("notify")
        .raw<method_false>("paint")
        .on<kiv::on_main_thread<&FolderTreeBox::show_root>>("showroot")
        .about("patching_rect", { .default_value = "0. 0. 200. 200." });
}

}

void jdatatreetest_initclass() { FolderTreeBox::set_up(); }
