// The functions of a data view that need a component that shows it: columns on the screen, the selection, scrolling.
#include <kiv/dictionary.h>
#include <kiv/jbox.h>
#include <kiv/queue.h>

#include "core/object/object_range.h"
#include "dataview/table/cells.h"
#include "dataview/table/component.h"
#include "patcher/model/to_view.h"
#include "system/events/later.h"

void t_jdataview::notify(t_symbol* message, const void* data)
{
    for (auto* component : std::vector(components))
        if (std::find(components.begin(), components.end(), component) != components.end())
            component->handleNotification(message, data);
}

void t_jdataview::closed()
{
    if (changing)
        notify(sym::wantfree);
    while (!components.empty())
        components.back()->detach();
    for (auto* column : std::exchange(columns, {}))
        object_free(column);
}

static DataViewComponent* component_in(t_jdataview* dv, void* view)
{
    auto found = std::find_if(dv->components.begin(), dv->components.end(), [&](auto* c) { return !view || c->view() == view; });
    return found == dv->components.end() ? nullptr : *found;
}

// ---- views come and go --------------------------------------------------------------------------------------------------

void jdataview_patchervis(t_jdataview* dv, void* view, t_jbox* box) noexcept
{
    auto* component = new DataViewComponent(dv, static_cast<t_object*>(view), box);
    dv->components.push_back(component);
    if (to_view::setcontainedcomponent(view, box, component) != 0) {
        delete component;      // the view has no place for it
        return;
    }
    for (auto* message : { sym::canselectchanged, sym::update, sym::keyfocuschanged })
        component->handleNotification(message, nullptr);
    if (dv->scrollset)
        component->list().setScrollBarsShown(dv->showvscroll, dv->showhscroll);
    if (auto* column = std::exchange(dv->pendingsortcolumn, nullptr))
        component->handleNotification(sym::sortcolumn, column);
    auto find_canvases = [](t_jdataview* dv) {
        for (auto* c : std::vector(dv->components))
            c->listenToCanvas();
    };
    later<find_canvases>(dv);
}

// A box that is freed may have freed its table before its views go.
void jdataview_patcherinvis(t_jdataview* dv, void* view) noexcept
{
    if (auto* component = is_object(dv) ? component_in(dv, view) : nullptr)
        component->detach();
}

bool jdataview_isshownin(t_jdataview* dv, void* view) { return component_in(dv, view) != nullptr; }

// ---- columns ------------------------------------------------------------------------------------------------------------

t_jcolumn* jdataview_getnthcolumn(t_jdataview* dv, int32_t n) noexcept
{
    if (auto* component = component_in(dv, nullptr))
        if (auto* column = dv->column(component->list().getHeader().getColumnIdOfIndex(n, false)))
            return column;
    return n >= 0 && size_t(n) < dv->columns.size() ? dv->columns[size_t(n)] : nullptr;
}

void jdataview_savecolumnwidths(t_jdataview* dv, t_dictionary** widths) noexcept
{
    *widths = dictionary_new();
    if (auto* component = component_in(dv, nullptr))
        component->saveColumnWidths(*widths);
}

// ---- the selection ------------------------------------------------------------------------------------------------------

std::vector<void*> jdataview_getrowids(t_jdataview* dv)
{
    std::vector<void*> all;
    if (!dv->components.empty())
        for (auto& section : dv->sections) {
            auto ids = section->rows.ids();
            all.insert(all.end(), ids.begin(), ids.end());
        }
    return all;
}

std::vector<void*> jdataview_getselectedrows(t_jdataview* dv, void* view)
{
    auto* component = component_in(dv, view);
    return component ? component->getSelectedRowIds() : std::vector<void*>();
}

void jdataview_deleteselectedrows(t_jdataview* dv, void* view)
{
    auto ids = jdataview_getselectedrows(dv, view);
    if (ids.empty())
        return;
    for (auto& section : dv->sections)
        section->rows.remove(ids);
    jdataview_deselectall(dv, view);
    dv->notify(sym::numrowschanged);
}

void jdataview_selectall(t_jdataview* dv, void* view)
{
    if (auto* component = component_in(dv, view))
        component->list().selectRangeOfRows(0, component->list().countRows() - 1, true);
}

void jdataview_deselectall(t_jdataview* dv, void* view)
{
    if (auto* component = component_in(dv, view))
        component->list().deselectAllRows();
}

t_word jdataview_selectcellinview(t_jdataview* dv, void* view, t_symbol* column, void* id) noexcept
{
    auto* component = component_in(dv, view);
    if (auto cell = dv->cell(column, id); component && cell)
        component->list().selectRow(component->list().getRow(cell->section, cell->row));
    return jdataview_selectcell(dv, column, id);
}

// ---- scrolling ----------------------------------------------------------------------------------------------------------

void jdataview_forcecellvisible(t_jdataview* dv, t_symbol* column, void* id) noexcept
{
    auto cell = dv->cell(column, id);
    if (!cell)
        return;
    for (auto* component : dv->components) {
        auto& list = component->list();
        list.scrollToEnsureRowIsOnscreen(list.getRow(cell->section, cell->row));
        if (list.getHeader().isColumnVisible(cell->column))
            list.scrollToEnsureColumnIsOnscreen(cell->column);
    }
}

void jdataview_scrolltotop(t_jdataview* dv)
{
    for (auto* component : dv->components)
        component->list().scrollToSection(dv->sections[0].get());
}

void jdataview_setscrollvisible(t_jdataview* dv, int32_t vertical, int32_t horizontal) noexcept
{
    dv->showvscroll = vertical;
    dv->showhscroll = horizontal;
    dv->scrollset = true;
    for (auto* component : dv->components)
        component->list().setScrollBarsShown(dv->showvscroll, dv->showhscroll);
}

static juce::ScrollBar& scroll_bar(DataViewComponent& component, bool is_vertical)
{
    return is_vertical ? component.list().getVerticalScrollBar() : component.list().getHorizontalScrollBar();
}

static int32_t get_scroll_values(t_jdataview* dv, bool is_vertical, double* from, double* to, double* start, double* size)
{
    auto* component = component_in(dv, nullptr);
    if (!component)
        return -1;
    auto& bar = scroll_bar(*component, is_vertical);
    *from = bar.getMinimumRangeLimit();
    *to = bar.getMaximumRangeLimit();
    *start = bar.getCurrentRangeStart();
    *size = bar.getCurrentRangeSize();
    return 0;
}

int32_t jdataview_getvertscrollvalues(t_jdataview* dv, double* from, double* to, double* start, double* size) noexcept
{
    return get_scroll_values(dv, true, from, to, start, size);
}

int32_t jdataview_gethorizscrollvalues(t_jdataview* dv, double* from, double* to, double* start, double* size) noexcept
{
    return get_scroll_values(dv, false, from, to, start, size);
}

void jdataview_setvertscrollvalues(t_jdataview* dv, double start, double size) noexcept
{
    for (auto* component : dv->components)
        scroll_bar(*component, true).setCurrentRange(start, size);
}

void jdataview_sethorizscrollvalues(t_jdataview* dv, double start, double size) noexcept
{
    for (auto* component : dv->components)
        scroll_bar(*component, false).setCurrentRange(start, size);
}
