#include "dataview/browsers/category_browser.h"

#include <kiv/memory.h>

#include <algorithm>
#include <utility>

#include "patcher/box/drag.h"

void DraggedObject::pass_on_creation(t_object* made) { to_drag_item::dragobjectcreated(browser, made); }

CategoryBrowser::CategoryBrowser(OpenStates& remembered, DraggedObject* dragged)
    : m_remembered(remembered)
    , m_dragged(dragged)
{
    dragged->browser = this;
}

void CategoryBrowser::closed()
{
    views.clear();
    object_free(std::exchange(m_drag, nullptr));
    object_free(m_dragged);
}

ShownCategory* CategoryBrowser::find(t_symbol* name)
{
    auto found = std::ranges::find(categories, name, &ShownCategory::name);
    return found == categories.end() ? nullptr : &*found;
}

void CategoryBrowser::perform_filter(
    objdata_filterproc filter, void* data, int32_t flags, int32_t source_count, t_object** sources)
{
    std::vector<ShownCategory> found;
    for (auto& category : objdata_filtercategories(filter, data, flags, { sources, sources ? size_t(source_count) : 0 })) {
        auto& shown = found.emplace_back(ShownCategory { std::move(category) });
        if (auto* before = find(shown.name)) {
            shown.is_open = before->is_open;
            shown.shows_all = before->shows_all;
        } else if (auto remembered = m_remembered.find(shown.name); remembered != m_remembered.end()) {
            shown.is_open = remembered->second;
        }
    }
    categories = std::move(found);
    views.each([](auto& view) { view.categoriesReplaced(); });
    select(sym::empty);      // the views show no selection either
}

void CategoryBrowser::get_categories(int32_t* count, t_symbol*** names)
{
    *count = int32_t(categories.size());
    *names = categories.empty() ? nullptr : static_cast<t_symbol**>(sysmem_newptr(categories.size() * sizeof **names));
    std::ranges::transform(categories, *names, &ShownCategory::name);
}

void CategoryBrowser::get_name(t_symbol** name) { *name = selectedname; }

int32_t CategoryBrowser::count_items(size_t most_while_shortened) const
{
    size_t count = 0;
    for (auto& category : categories)
        if (category.is_open)
            count += category.shows_all ? category.entries.size() : std::min(category.entries.size(), most_while_shortened);
    return int32_t(count);
}

// ---- opening and closing ----------------------------------------------------------------------------------------------------

void CategoryBrowser::set_open(ShownCategory& category, bool is_open)
{
    m_remembered[category.name] = category.is_open = is_open;
}

void CategoryBrowser::change_layout()
{
    views.each([](auto& view) { view.layoutChanged(); });
    object_notify(this, sym::countchanged, nullptr);
}

void CategoryBrowser::scroll_to(t_symbol* name)
{
    if (auto* category = find(name))
        views.each([=](auto& view) { view.scrollToCategory(*category); });
}

void CategoryBrowser::disclose(t_symbol* name)
{
    if (name != sym::empty && !find(name))
        return;
    for (auto& category : categories)
        set_open(category, name == sym::empty || name == category.name);
    change_layout();
    scroll_to(name);
}

// ---- choosing ---------------------------------------------------------------------------------------------------------------

void CategoryBrowser::select(t_symbol* name)
{
    if (name != selectedname)
        object_attr_setsym(this, sym::selectedname, name);
}

juce::String CategoryBrowser::describe_drag_of(t_symbol* name)
{
    m_dragged->name = name;
    m_dragged->dragrole = m_drag_role;
    object_free(std::exchange(m_drag, jdrag_new()));
    jdrag_additem(m_drag, m_dragged);
    return jdrag_tostring(m_drag);
}
