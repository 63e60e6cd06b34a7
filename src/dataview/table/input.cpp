// What the user does in a data view, as the messages that its client hears.
#include <kiv/atomtext.h>

#include <utility>

#include "app/lifecycle/waiting.h"
#include "app/services/clues.h"
#include "core/object/object_range.h"
#include "dataview/table/cells.h"
#include "dataview/table/component.h"
#include "graphics/drawing/convert.h"
#include "patcher/box/drag.h"
#include "system/scheduler/systimer.h"

static constexpr double typing_pause = 1000;      // milliseconds after which typed letters begin a new word

void DataViewComponent::selectRow(t_jdataview_section* section, void* id, juce::ModifierKeys modifiers)
{
    auto index = section->rows.index_of(id);
    if (int row = index ? m_list.getRow(section, *index) : -1; row >= 0)
        m_list.selectRowsBasedOnModifierKeys(row, modifiers, false);
}

template<class Message> void DataViewComponent::notifyClient(const Message& message, Section section, int row, int column_id)
{
    auto* column = m_dataview ? m_dataview->column(column_id) : nullptr;
    if (auto* id = static_cast<t_jdataview_section*>(section)->rows.id_at(row); column && id)
        message(m_dataview->client, column->name, id);
}

// ---- clues --------------------------------------------------------------------------------------------------------------

// The texts are a clue's category and name, or its headline and text.
static void show_clue(const char* first, const char* second, bool is_name, bool is_annotation)
{
    if (is_name)
        jclue_settextbyname(second, first);
    else
        jclue_settext(first, is_annotation, second);
}

void DataViewComponent::cellMouseMoved(Section s, int row, int column_id)
{
    auto* section = static_cast<t_jdataview_section*>(s);
    if (m_clueCell.row == row && m_clueCell.column == column_id && m_clueCell.section == section)
        return;
    m_clueCell = { row, column_id, section, 0 };
    auto* column = m_dataview->column(column_id);
    auto* id = section->rows.id_at(row);
    if (!column || !column->cellcluemsg || !id)
        return;
    const char *first = "", *second = "";
    char is_name = 0, is_annotation = 0;
    to_client::cellclue.named(column->cellcluemsg)(
        m_dataview->client, column->name, id, &first, &second, &is_name, &is_annotation);
    show_clue(first, second, is_name, is_annotation);
}

void DataViewComponent::headerMouseMoved(int column_id)
{
    auto* column = m_dataview ? m_dataview->column(column_id) : nullptr;
    if (!column || (!m_clueCell.section && m_clueCell.column == column_id))
        return;
    m_clueCell = { -1, column_id, nullptr, 0 };
    const char *first = "", *second = "";
    char is_name = 0, is_annotation = 0;
    to_client::columnclue.named(m_dataview->headercluemsg)(
        m_dataview->client, column->name, &first, &second, &is_name, &is_annotation);
    show_clue(first, second, is_name, is_annotation);
}

void DataViewComponent::cellMouseExited()
{
    if (m_clueCell.column >= 0)
        jclue_settext("", -1, "");
    m_clueCell = { -1, -1, nullptr, 0 };
}

// ---- the mouse ----------------------------------------------------------------------------------------------------------

void DataViewComponent::cellClicked(Section section, int row, int column_id, const juce::MouseEvent& e)
{
    SafePointer component(this);
    auto* column = m_dataview->column(column_id);
    auto* id = static_cast<t_jdataview_section*>(section)->rows.id_at(row);
    if (!column || !id)
        return;
    if (e.mods.isPopupMenu())
        return notifyClient(to_client::contextualclick, section, row, column_id);
    if (column->cellmenumsg)
        showCellMenu(column, id, m_list.getCellPosition(column_id, m_list.getRow(section, row), true));
    if (component && m_dataview && m_dataview->section_of(id))      // the menu's choice may have removed it
        notifyClient(to_client::selected, section, row, column_id);
}

void DataViewComponent::cellDoubleClicked(Section section, int row, int column_id, const juce::MouseEvent&)
{
    notifyClient(to_client::doubleclick, section, row, column_id);
}

void DataViewComponent::showCellMenu(t_jcolumn* column, void* id, juce::Rectangle<int> cell)
{
    int32_t count = 0;
    t_atom* items = nullptr;
    char* ticks = nullptr;
    to_client::cellmenu.named(column->cellmenumsg)(m_dataview->client, column->name, id, &count, &items, &ticks);
    juce::PopupMenu menu;
    for (int32_t i = 0; items && i < count; ++i) {
        auto text = text_of(atom_string(&items[i]));
        if (text == "-")
            menu.addSeparator();
        else
            menu.addItem(i + 1, text, true, ticks && ticks[i]);
    }
    SafePointer component(this);
    t_symbol *name = column->name, *message = column->cellmenuresultmsg;
    isMenuShowing = true;
    int chosen = wait_for_choice(menu, juce::PopupMenu::Options().withTargetScreenArea(m_list.localAreaToGlobal(cell)));
    if (!component)
        return;
    isMenuShowing = false;
    if (chosen > 0 && m_dataview && m_dataview->section_of(id))
        to_client::cellmenuresult.named(message)(m_dataview->client, name, id, int32_t(chosen));
}

juce::String DataViewComponent::getCellTooltip(Section section, int row, int column_id)
{
    auto* column = m_dataview->column(column_id);
    auto* id = static_cast<t_jdataview_section*>(section)->rows.id_at(row);
    if (!column || !id)
        return {};
    auto cell = m_list.getCellPosition(column_id, m_list.getRow(section, row), true).toDouble();
    t_rect rect { cell.getX(), cell.getY(), cell.getWidth(), cell.getHeight() };
    char text[2048] = "";
    to_client::getcelltooltip(m_dataview->client, column->name, id, &rect, text, int32_t(sizeof text));
    return text_of(text);
}

juce::var DataViewComponent::getDragSourceDescription()
{
    auto ids = m_dataview && m_dataview->dragenabled ? getSelectedRowIds() : std::vector<void*>();
    auto* item = ids.empty() ? nullptr : to_client::getrowobject(m_dataview->client, ids[0]);
    if (!is_object(item) || (zgetfn(item, sym::candrag) && !to_row_object::candrag(item)))      // method_false refuses, too
        return {};
    auto* drag = jdrag_new();
    jdrag_additem(drag, item);
    object_free(std::exchange(m_drag, drag));
    return juce::String(jdrag_tostring(drag));
}

void DataViewComponent::itemSelected(Section section, int row)
{
    if (auto* id = static_cast<t_jdataview_section*>(section)->rows.id_at(row))
        to_client::selectedrow(m_dataview->client, id);
}

// ---- keys ---------------------------------------------------------------------------------------------------------------

void DataViewComponent::returnKeyPressed(Section section, int row)
{
    SafePointer component(this);
    auto& header = m_list.getHeader();
    auto begins_edit = [&](int column) {
        auto* cell = cellComponent({ row, column, static_cast<t_jdataview_section*>(section), 0 });
        return cell && cell->beginEdit();
    };
    if (auto* column = m_dataview->returneditcolumn) {
        begins_edit(column->id);
        return;
    }
    for (int i = 0; component && i < header.getNumColumns(true); ++i)
        if (begins_edit(header.getColumnIdOfIndex(i, true)))
            return;
}

void DataViewComponent::deleteKeyPressed(Section, int)
{
    if (m_dataview->deletekeyenabled)
        jdataview_deleteselectedrows(m_dataview, m_view);
}

bool DataViewComponent::keyPressedOnItem(const juce::KeyPress& key, Section, int)
{
    auto character = key.getTextCharacter();
    auto modifiers = key.getModifiers();
    if (!m_dataview->searchcolumn || character < ' ' || character == 127 || modifiers.isCtrlDown() || modifiers.isAltDown())
        return false;
    double now = raw_time();
    if (now - std::exchange(m_lastKeyTime, now) > typing_pause) {
        m_typed.clear();
        jdataview_typeahead(m_dataview, m_typed);
    }
    if (character == ' ' && !m_typed.empty())
        return true;
    m_typed += juce::String::charToString(character).toStdString();
    jdataview_typeahead(m_dataview, m_typed);
    return true;
}
