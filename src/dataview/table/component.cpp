#include "dataview/table/component.h"

#include <kiv/dictionary.h>
#include <kiv/post.h>

#include <cmath>

#include "dataview/table/cells.h"
#include "graphics/images/surface.h"
#include "graphics/text/typeface.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/view.h"

static t_jdataview_section* section_of(DataViewComponent::Section section) { return static_cast<t_jdataview_section*>(section); }

DataViewComponent::DataViewComponent(t_jdataview* dataview, t_object* view, t_jbox* box)
    : m_dataview(dataview)
    , m_view(view)
    , m_box(box)
{
    setWantsKeyboardFocus(true);
    m_list.setScrollBarsShown(true, !dataview->autosizerightcolumn);
    m_list.setHeaderHeight(int(dataview->headerheight));
    m_list.getHeader().addListener(this);
    addAndMakeVisible(m_list);
    rebuildFont(dataview->fontname);
    updateRowHeight();
    updateBorder();
}

DataViewComponent::~DataViewComponent()
{
    detach();
    object_free(m_drag);
}

void DataViewComponent::detach()
{
    if (m_canvas)
        m_canvas->removeComponentListener(this);
    m_canvas = nullptr;
    m_list.getHeader().removeListener(this);
    if (!m_dataview)
        return;
    std::erase(m_dataview->components, this);
    m_dataview = nullptr;
    m_list.updateContent();
}

// ---- notifications from the data view -----------------------------------------------------------------------------------

struct DataViewComponent::Notification {
    enum Ending { NOTHING, RELAYOUT, REPAINT };

    t_symbol* message;
    void (*act)(DataViewComponent& c, const void* data);
    Ending ending;
};

const DataViewComponent::Notification* DataViewComponent::findNotification(t_symbol* message)
{
    using C = DataViewComponent;
    using N = Notification;
    static constexpr auto column = [](const void* data) { return static_cast<t_jcolumn*>(const_cast<void*>(data)); };
    static constexpr auto cell = [](const void* data) -> auto& { return *static_cast<const t_jdataview_cell*>(data); };
    static constexpr auto nothing = [](C&, const void*) {};
    static constexpr auto renew = [](C& c, const void* data) { c.renewColumn(column(data)); };

    static const N notifications[] = {
        { sym::update, [](C& c, const void*) { c.addMissingColumns(); }, N::RELAYOUT },
        { sym::insetchanged, [](C& c, const void*) { c.resized(); }, N::RELAYOUT },
        { sym::numrowschanged, nothing, N::REPAINT },
        { sym::cellschanged, nothing, N::REPAINT },
        { sym::rowcolorchanged, nothing, N::REPAINT },
        { sym::columnadded, [](C& c, const void* data) { c.addColumn(column(data)); }, N::RELAYOUT },
        { sym::columnadded_hidden, [](C& c, const void* data) { c.addColumn(column(data)); }, N::NOTHING },
        { sym::columndeleted, [](C& c, const void* data) { c.m_list.getHeader().removeColumn(column(data)->id); }, N::RELAYOUT },
        { sym::columnnamechanged,
            [](C& c, const void* data) {
                c.m_list.getHeader().setColumnName(column(data)->id, text_of(column(data)->label->name));
            },
            N::RELAYOUT },
        { sym::columnwidthchanged,
            [](C& c, const void* data) { c.m_list.getHeader().setColumnWidth(column(data)->id, column(data)->width); },
            N::RELAYOUT },
        { sym::columnminmaxchanged, renew, N::NOTHING },
        { sym::hideablechanged, renew, N::NOTHING },
        { sym::sortablechanged, renew, N::NOTHING },
        { sym::draggablechanged, renew, N::NOTHING },
        { sym::visibilitychanged,
            [](C& c, const void* data) { c.m_list.getHeader().setColumnVisible(column(data)->id, !column(data)->hidden); },
            N::RELAYOUT },
        { sym::showallcolumns, [](C& c, const void*) { c.showAllColumns(); }, N::NOTHING },
        { sym::sortcolumn, [](C& c, const void* data) { c.setSortColumn(column(data)); }, N::RELAYOUT },
        { sym::resort, [](C& c, const void*) { c.m_list.getHeader().reSortTable(); }, N::RELAYOUT },
        { sym::rowheightchanged, [](C& c, const void*) { c.updateRowHeight(); }, N::RELAYOUT },
        { sym::fontnamechanged, [](C& c, const void*) { c.rebuildFont(c.m_dataview->fontname); }, N::REPAINT },
        { sym::fontsizechanged, [](C& c, const void*) { c.rebuildFont(c.m_dataview->fontname); }, N::REPAINT },
        { sym::usecharheight, [](C& c, const void*) { c.rebuildFont(c.m_dataview->fontname); }, N::NOTHING },
        { sym::borderchanged, [](C& c, const void*) { c.updateBorder(); }, N::NOTHING },
        { sym::canselectchanged, [](C& c, const void*) { c.m_list.setMultipleSelectionEnabled(c.m_dataview->canselect); },
            N::NOTHING },
        { sym::keyfocuschanged, [](C& c, const void*) { c.m_list.setWantsKeyboardFocus(c.m_dataview->keyfocusable); },
            N::NOTHING },
        { sym::showrow, [](C& c, const void* data) { c.showRow(data); }, N::NOTHING },
        { sym::selectcell,
            [](C& c, const void* data) { c.m_list.selectRow(c.m_list.getRow(cell(data).section, cell(data).row)); }, N::NOTHING },
        { sym::onecellchanged, [](C& c, const void* data) { c.refreshCell(cell(data)); }, N::NOTHING },
        { sym::rowchanged, [](C& c, const void* data) { c.refreshRow(cell(data)); }, N::NOTHING },
        { sym::cellenabled,
            [](C& c, const void* data) {
                if (auto* component = c.cellComponent(cell(data)))
                    component->setEnabled(cell(data).value);
                c.m_dataview->redraw_soon();      // once, however many cells there are
            },
            N::NOTHING },
        { sym::rowenabled, [](C& c, const void* data) { c.enableRow(cell(data)); }, N::NOTHING },
        { sym::editcell, [](C& c, const void* data) { c.editCell(cell(data)); }, N::NOTHING },
        { sym::wantfree, [](C& c, const void*) { c.m_wantsFree = true; }, N::NOTHING },
    };
    auto* found = std::find_if(std::begin(notifications), std::end(notifications), [&](auto& n) { return n.message == message; });
    return found == std::end(notifications) ? nullptr : found;
}

void DataViewComponent::handleNotification(t_symbol* message, const void* data)
{
    SafePointer component(this);
    auto* notification = findNotification(message);
    if (notification)
        notification->act(*this, data);
    else
        post("DataViewComponent::handleNotification: unknown notification [%s]", message->name);
    if (component && notification && notification->ending != Notification::NOTHING) {
        updateRows();
        autosizeLastColumn();      // a scroll bar may have come or gone
        if (notification->ending == Notification::REPAINT)
            m_list.repaint();
    }
    if (component && m_dataview)
        object_notify(m_dataview, message, const_cast<void*>(data));
}

// ---- columns ------------------------------------------------------------------------------------------------------------

void DataViewComponent::addColumn(t_jcolumn* column, int index)
{
    using Header = juce::TableHeaderComponent;
    auto& header = m_list.getHeader();
    if (header.getIndexOfColumnId(column->id, false) >= 0)
        return;
    auto* next = m_dataview->column(column->insertbefore);
    if (index < 0 && next)
        index = header.getIndexOfColumnId(next->id, false);
    int flags = column->hidden ? 0 : Header::visible;
    flags |= column->minwidth < column->maxwidth ? Header::resizable : 0;
    flags |= column->draggable ? Header::draggable : 0;
    flags |= column->hideable ? Header::appearsOnColumnMenu : 0;
    flags |= column->sortable ? Header::sortable : 0;
    flags |= column->initiallysorted && column->sortable ? Header::sortedForwards : 0;
    header.addColumn(
        text_of(column->label->name), column->id, std::max(1, column->width), column->minwidth, column->maxwidth, flags, index);
}

void DataViewComponent::addMissingColumns()
{
    for (auto* column : std::vector(m_dataview->columns))
        addColumn(column);
}

// JUCE can't change the flags of a column, so the column is replaced by a new one.
void DataViewComponent::renewColumn(t_jcolumn* column)
{
    auto& header = m_list.getHeader();
    int index = header.getIndexOfColumnId(column->id, false);
    if (index < 0)
        return;
    int width = header.getColumnWidth(column->id);
    bool isSorted = header.getSortColumnId() == column->id, isForwards = header.isSortedForwards();
    header.removeColumn(column->id);
    addColumn(column, index);
    header.setColumnWidth(column->id, width);
    if (isSorted)
        header.setSortColumnId(column->id, isForwards);
}

void DataViewComponent::showAllColumns()
{
    for (auto* column : m_dataview->columns) {
        column->hidden = false;
        m_list.getHeader().setColumnVisible(column->id, true);
    }
}

void DataViewComponent::setSortColumn(t_jcolumn* column)
{
    auto& header = m_list.getHeader();
    bool isForwards = column->sortdirection == 1;
    if (header.getSortColumnId() == column->id && header.isSortedForwards() == isForwards)
        header.reSortTable();
    else
        header.setSortColumnId(column->id, isForwards);
}

void DataViewComponent::sortOrderChanged(int id, bool isForwards)
{
    if (auto* column = m_dataview ? m_dataview->column(id) : nullptr)
        jdataview_sort(m_dataview, column->name, isForwards);
}

// The user has hidden or shown columns here: the other views follow.
void DataViewComponent::tableColumnsChanged(juce::TableHeaderComponent* header)
{
    if (!m_dataview)
        return;
    SafePointer component(this);
    for (auto* column : std::vector(m_dataview->columns))
        if (component && header->getIndexOfColumnId(column->id, false) >= 0)
            jcolumn_setvisible(column, header->isColumnVisible(column->id));
    if (component)
        autosizeLastColumn();
}

void DataViewComponent::saveColumnWidths(t_dictionary* widths) const
{
    auto& header = m_list.getHeader();
    for (int i = 0; i < header.getNumColumns(false); ++i) {
        int id = header.getColumnIdOfIndex(i, false);
        if (auto* column = m_dataview->column(id))
            dictionary_appendlong(widths, column->name, header.isColumnVisible(id) ? header.getColumnWidth(id) : 0);
    }
}

void DataViewComponent::autosizeLastColumn()
{
    auto& header = m_list.getHeader();
    int count = header.getNumColumns(true);
    if (!m_dataview || !m_dataview->autosizerightcolumn || count == 0)
        return;
    int id = header.getColumnIdOfIndex(count - 1, true);
    auto* column = m_dataview->column(id);
    int others = m_dataview->inset + 1 + header.getTotalWidth() - header.getColumnWidth(id);
    int space = m_list.getVisibleContentWidth() - others;
    if (column && space > 0 && space >= column->minwidth)
        header.setColumnWidth(id, std::min(space, column->maxwidth));
}

int DataViewComponent::getColumnAutoSizeWidth(Section, int id)
{
    auto* column = m_dataview ? m_dataview->column(id) : nullptr;
    int width = column && column->width > 0 ? column->width : 100;
    return m_view ? int(width * static_cast<t_patcherview*>(m_view)->zoom()) : width;
}

// ---- rows and cells -----------------------------------------------------------------------------------------------------

int DataViewComponent::getNumSections() { return m_dataview ? int(m_dataview->sections.size()) : 0; }
DataViewComponent::Section DataViewComponent::getSection(int index)
{
    return index < getNumSections() ? m_dataview->sections[size_t(index)].get() : nullptr;
}
juce::String DataViewComponent::getSectionTitle(Section section) { return text_of(section_of(section)->name->name); }
juce::Image DataViewComponent::getSectionIcon(Section section)
{
    auto* icon = section_of(section)->icon;
    return icon ? icon->image : juce::Image();
}
bool DataViewComponent::sectionHasHeader(Section section) { return section_of(section)->hasheader; }
bool DataViewComponent::isSectionOpen(Section section) { return section_of(section)->open; }
void DataViewComponent::setSectionOpen(Section section, bool isOpen)
{
    jdataview_setsectionopen(m_dataview, section_of(section), isOpen);
}
int DataViewComponent::getNumItems(Section section) { return section_of(section)->rows.count(); }
void DataViewComponent::getHeaderLines(bool& top, bool& bottom)
{
    top = false;
    bottom = true;
}

DataTableComponent* DataViewComponent::cellComponent(const t_jdataview_cell& cell)
{
    int row = m_list.getRow(cell.section, cell.row);
    return row < 0 ? nullptr : dynamic_cast<DataTableComponent*>(m_list.getCellComponent(cell.column, row));
}

juce::Component* DataViewComponent::refreshComponentForCell(Section section, int row, int id, bool, juce::Component* existing)
{
    std::unique_ptr<DataTableComponent> old(dynamic_cast<DataTableComponent*>(existing));
    if (!old)
        delete existing;
    auto* column = m_dataview->column(id);
    auto* row_id = section_of(section)->rows.id_at(row);
    return column && row_id ? make_cell(*this, std::move(old), section_of(section), column, row_id).release() : nullptr;
}

void DataViewComponent::refreshCell(const t_jdataview_cell& cell)
{
    int row = m_list.getRow(cell.section, cell.row);
    if (auto* component = cellComponent(cell))
        component->refresh();
    m_list.repaint(m_list.getCellPosition(cell.column, row, true));
}

void DataViewComponent::refreshRow(const t_jdataview_cell& cell)
{
    int row = m_list.getRow(cell.section, cell.row);
    if (row < 0)
        return;
    SafePointer component(this);
    for (auto* column : std::vector(m_dataview->columns)) {
        if (auto* in_cell = cellComponent({ cell.row, column->id, cell.section, 0 }))
            in_cell->refresh();
        if (!component)
            return;
    }
    m_list.repaintRow(row);
}

void DataViewComponent::enableRow(const t_jdataview_cell& cell)
{
    for (auto* column : m_dataview->columns)
        if (auto* component = cellComponent({ cell.row, column->id, cell.section, 0 }))
            component->setEnabled(cell.value);
}

void DataViewComponent::editCell(const t_jdataview_cell& cell)
{
    auto* component = cellComponent(cell);
    if (!component) {
        m_list.scrollToEnsureRowIsOnscreen(m_list.getRow(cell.section, cell.row));
        component = cellComponent(cell);
    }
    if (component)
        component->beginEdit();
}

void DataViewComponent::showRow(const void* id)
{
    int index = 0;
    auto* section = m_dataview->section_of(const_cast<void*>(id), &index);
    if (int row = section ? m_list.getRow(section, index) : -1; row >= 0)
        m_list.scrollToEnsureRowIsOnscreen(row);
}

// The list knows its selection by numbers, and other rows may have these now. What was selected stays so, unless all of it is gone.
void DataViewComponent::updateRows()
{
    auto selected = m_selectedIds;
    m_list.updateContent();
    if (!m_dataview || getSelectedRowIds() == selected)
        return;
    juce::SparseSet<int> rows;
    bool are_all_gone = true;
    for (auto* id : selected) {
        int index = 0;
        auto* section = m_dataview->section_of(id, &index);
        are_all_gone &= !section;
        if (int row = section ? m_list.getRow(section, index) : -1; row >= 0)
            rows.addRange({ row, row + 1 });
    }
    if (!are_all_gone)
        m_list.setSelectedRows(rows, juce::dontSendNotification);
    selectionChanged();
}

std::vector<void*> DataViewComponent::getSelectedRowIds() const
{
    std::vector<void*> ids;
    for (auto& item : m_list.getSelectedItems())
        if (auto* id = section_of(item.section)->rows.id_at(item.index))
            ids.push_back(id);
    return ids;
}

// ---- layout -------------------------------------------------------------------------------------------------------------

void DataViewComponent::resized()
{
    // The list makes a component for each row that has a place, so a box that is taller than any screen shows no more of them.
    constexpr int tallest = 16384;
    auto bounds = getLocalBounds().reduced(m_dataview ? m_dataview->inset : 0);
    m_list.setBounds(bounds.withHeight(std::min(bounds.getHeight(), tallest)));
    autosizeLastColumn();
}

void DataViewComponent::updateRowHeight() { m_list.setRowHeight(std::max(1, int(m_dataview->rowheight))); }

void DataViewComponent::updateBorder()
{
    m_list.setOutlineThickness(m_dataview->borderthickness);
    if (m_dataview->hasbordercolor)
        m_list.setColour(juce::ListBox::outlineColourId, color_of(m_dataview->bordercolor));
}

void DataViewComponent::rebuildFont(t_symbol* name)
{
    m_font = make_font(text_of(name->name), false, false, float(m_dataview->fontsize));
    auto* typeface = dynamic_cast<KivTypeface*>(m_font.getTypefacePtr().get());
    if (m_dataview->usecharheightfont && typeface)
        m_font.setHeight(m_font.getHeight() * float(typeface->lineHeightRatio()));
}

void DataViewComponent::lookAndFeelChanged()
{
    if (m_dataview && m_dataview->usesystemfont)
        rebuildFont(system_fontname());
}

void DataViewComponent::focusGained(FocusChangeType)
{
    if (m_dataview && !m_dataview->keepfocus)
        m_list.grabKeyboardFocus();
}

void DataViewComponent::listenToCanvas()
{
    if (!m_dataview || !m_view || m_canvas)
        return;
    if (auto* view = as_view(m_view))
        m_canvas = view->canvas.get();
    if (!m_canvas)
        return;
    m_canvas->addComponentListener(this);
    autosizeToCanvas();
}

void DataViewComponent::componentMovedOrResized(juce::Component&, bool, bool wasResized)
{
    if (wasResized)
        autosizeToCanvas();
}

void DataViewComponent::componentBeingDeleted(juce::Component&) { m_canvas = nullptr; }

void DataViewComponent::autosizeToCanvas()
{
    if (!m_dataview || !(m_dataview->autosizeright || m_dataview->autosizebottom))
        return;
    double width = m_canvas->getWidth(), height = m_canvas->getHeight();
    double own_width = getWidth(), own_height = getHeight();
    SafePointer component(this);
    bool isSized = to_box::containersizechange(
        m_box, width, height, &own_width, &own_height, int32_t(m_dataview->autosizeright), int32_t(m_dataview->autosizebottom));
    if (!component)
        return;
    if (!isSized && m_dataview->autosizeright)
        own_width = width;
    if (!isSized && m_dataview->autosizebottom)
        own_height = height;
    setSize(int(own_width), int(own_height));
    autosizeLastColumn();
}
