// Which rows an inspector shows, under which headings, and in which order.
#include <kiv/translation.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <set>
#include <string_view>

#include "dataview/inspector/inspector.h"
#include "dataview/inspector/recent.h"
#include "dataview/inspector/to_inspector_window.h"
#include "graphics/images/surface.h"
#include "graphics/images/svg.h"

using Row = t_attreditor;

namespace {

struct ByText {
    bool operator()(const t_symbol* a, const t_symbol* b) const { return std::strcmp(a->name, b->name) < 0; }
};

std::map<t_symbol*, t_symbol*>& views_by_class()
{
    static auto& all = *new std::map<t_symbol*, t_symbol*>;
    return all;
}

bool contains_in_any_case(std::string_view text, std::string_view part)
{
    auto upper = [](char c) { return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c; };
    return part.empty() || !std::ranges::search(text, part, {}, upper, upper).empty();
}

bool matches(const Row& row, t_symbol* search)
{
    return contains_in_any_case(row.name->name, search->name) || contains_in_any_case(row.label()->name, search->name);
}

bool is_hidden_parameter(const Row& row)
{
    return row.name != sym::parameter_enable && row.is_parameter() && !object_attr_getlong(row.first(), sym::parameter_enable);
}

t_jsurface* render_drawing(t_symbol* file)
{
    auto* drawing = jsvg_getcached(file);
    auto size = drawing ? drawing->getDrawableBounds().getBottomRight().roundToInt() : juce::Point<int>();
    if (size.x < 1 || size.y < 1 || !can_be_held(size.x, size.y))
        return nullptr;
    juce::Image image(juce::Image::ARGB, size.x, size.y, true);
    juce::Graphics g(image);
    drawing->draw(g, 1);
    return jgraphics_surface_from_juceimage(image);
}

}

t_symbol* inspector_view_name(InspectorView view)
{
    constexpr const char* names[] = { "Basic", "Common", "Recent", "All ▼" };
    return gensym_tr(names[view]);
}

CategoryLook category_look(t_symbol* category)
{
    static auto& icons = *new std::map<t_symbol*, t_jsurface*>;
    std::string text = category->name;
    if (text.find(".svg") == text.npos)
        return { category, nullptr };
    auto*& icon = icons[category];
    if (!icon)
        icon = render_drawing(category);
    return { gensym(text.substr(0, text.size() - 4).c_str()), icon };
}

// Positive orders come first, then rows without an order, then negative ones from -1 downward; equal ones by their labels.
t_word name_sort(Row* a, Row* b)
{
    auto rank = [](Row* row) {
        int64_t order = object_attr_getlong(row->attribute(), sym::order);
        return std::pair(order > 0 ? 0 : order == 0 ? 1 : 2, std::abs(order));
    };
    auto first = rank(a), second = rank(b);
    bool is_after = first != second ? first > second : std::strcmp(a->label()->name, b->label()->name) > 0;
    return is_after != a->inspector->sorts_ascending;
}

bool t_inspector::is_in_view(const Row& row, AttributeFilter common) const
{
    if (m_view == VIEW_BASIC)
        return row.basic;
    if (m_view == VIEW_COMMON)
        return !common || common(row.first(), row.name);
    if (m_view == VIEW_RECENT)
        return row.name != sym::patching_rect && is_recent_attribute(row.recent_list(), row.name);
    if (is_hidden_parameter(row))
        return false;
    if (m_view == VIEW_ALL)
        return true;
    if (m_category == gensym_tr("Color"))
        return row.style() == sym::rgba;
    return row.category() == m_category || (m_category == object_classname(inspected[0]) && are_of_one_class(inspected));
}

void t_inspector::refill()
{
    if (m_view < 0 || !dv)
        return;
    auto common = to_inspector_window::getcommontabfiltermethod(controller);
    std::map<t_symbol*, std::vector<void*>, ByText> sections;
    for (auto [name, row] : std::map<t_symbol*, Row*, ByText>(rows.begin(), rows.end()))
        if (row->attribute() && is_in_view(*row, common) && matches(*row, searchtext))
            sections[row->category()].push_back(row);

    auto* table = dataview();
    double from = 0, to = 0, top = 0, height = 0;
    jdataview_getvertscrollvalues(table, &from, &to, &top, &height);
    jdataview_deselectall(table);
    jdataview_clear(table);
    for (auto& [category, ids] : sections) {
        auto look = category_look(category);
        jdataview_addsection(table, look.title, look.icon, true)->rows.append(ids);
    }
    auto* sorted = table->column(table->sortedcolumn ? table->sortedcolumn : sym::name);
    jdataview_sort(table, sorted->name, sorted->sortdirection);
    if (top > 0)
        jdataview_setvertscrollvalues(table, top, height);
}

void t_inspector::select_view(int32_t index)
{
    if (index < VIEW_BASIC || index > VIEW_CATEGORY || !dv)
        return;
    m_view = index;
    refill();
    jdataview_scrolltotop(dataview());
    if (index == VIEW_CATEGORY)
        remember_view(m_category);
    else if (index == VIEW_COMMON && controller)
        remember_view(to_inspector_window::getcommontabname(controller));
    else
        remember_view(inspector_view_name(InspectorView(index)));
}

void t_inspector::select_category(t_symbol* name)
{
    for (auto view : { VIEW_BASIC, VIEW_COMMON, VIEW_RECENT, VIEW_ALL })
        if (name == inspector_view_name(view))
            return select_view(view);
    m_category = name ? name : sym::empty;
    select_view(VIEW_CATEGORY);
}

void t_inspector::remember_view(t_symbol* name)
{
    if (!inspected.empty() && are_of_one_class(inspected))
        views_by_class()[object_classname(inspected[0])] = name;
    if (inspected.size() == 1)
        object_obex_storesym(inspected[0], sym::inspector_tab, name);
}

t_symbol* remembered_view(Inspectees objects)
{
    t_symbol* name = nullptr;
    if (objects.size() == 1)
        object_obex_lookupsym(objects[0], sym::inspector_tab, &name);
    if (name || objects.empty() || !are_of_one_class(objects))
        return name;
    auto found = views_by_class().find(object_classname(objects[0]));
    return found == views_by_class().end() ? nullptr : found->second;
}

std::vector<t_symbol*> t_inspector::categories() const
{
    std::set<t_symbol*, ByText> all;
    for (auto [name, row] : rows)
        all.insert(row->category());
    return { all.begin(), all.end() };
}

void t_inspector::open_only(t_symbol* category)
{
    auto* title = category_look(category).title;
    jdataview_deselectall(dataview());
    for (auto& section : dataview()->sections)
        jdataview_setsectionopen(dataview(), section.get(), !section->hasheader || section->name == title);
    jdataview_scrolltotop(dataview());
}
