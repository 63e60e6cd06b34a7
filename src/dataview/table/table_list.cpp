#include "dataview/table/table_list.h"

#include <utility>

#include "core/text/translation.h"
#include "graphics/drawing/convert.h"
#include "system/events/event_context.h"
#include "ui/look/look_and_feel.h"

using Section = HierarchicalTableListBoxModel::Section;

// ---- the model's defaults -----------------------------------------------------------------------------------------------

juce::String HierarchicalTableListBoxModel::getShowMoreText(Section section)
{
    char text[200];
    int most = getMaxShownItems(section);
    if (showsAllItems(section))
        std::snprintf(text, sizeof text, translated_format("Show First %d Results"), most);
    else
        std::snprintf(
            text, sizeof text, translated_format("Show %d More"), hasHiddenItems(section) ? getNumItems(section) - most : 0);
    return text_of(text);
}

// ---- a section's header -------------------------------------------------------------------------------------------------

// A section's header is made as the component of the first column's cell, and covers the whole row.
class HTLBSectionHeaderComponent : public juce::Component {
public:
    HTLBSectionHeaderComponent(
        HierarchicalTableListBox& list, HierarchicalTableListBoxModel& model, Section section, bool isSelected)
        : m_list(list)
        , m_model(model)
        , m_section(section)
        , m_isSelected(isSelected && model.canSelectSectionHeader(section))
    {
    }

    void resized() override
    {
        int width = m_list.getHeader().getTotalWidth();
        if (getWidth() != width || getX() != 0)
            setBounds(0, getY(), width, getHeight());
    }

    void paint(juce::Graphics& g) override
    {
        auto colour = m_model.getSectionHeaderBackgroundColour(m_section, m_isSelected);
        auto text_colour = m_model.getSectionHeaderTextColour(m_section, m_isSelected);
        paintBackground(g, colour);
        KivLookAndFeel::drawDisclosureTriangle(g, text_colour, getHeight(), m_model.isSectionOpen(m_section));

        g.setFont(m_model.getSectionHeaderFont(m_section));
        int x = SectionedRows::titleStart;
        if (auto icon = m_model.getSectionIcon(m_section); icon.isValid()) {
            int size = getHeight() - 4;
            g.drawImageWithin(icon, 26, 2, size, size, juce::RectanglePlacement::stretchToFit);
            x += getHeight() + 6;
        }
        int end = getWidth();
        if (m_model.isSectionOpen(m_section) && m_model.hasHiddenItems(m_section)) {
            auto text = m_model.getShowMoreText(m_section);
            end = m_showMoreX = getWidth() - g.getCurrentFont().getStringWidth(text) - 5;
            g.drawText(text, end, 0, getWidth() - end, getHeight(), juce::Justification::centredLeft, true);
        }
        g.drawText(m_model.getSectionTitle(m_section), x, 0, end - x, getHeight(), juce::Justification::centredLeft, true);
    }

    void mouseDown(const juce::MouseEvent& e) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (e.x < SectionedRows::triangleEnd)
            m_list.toggleOpen(m_section);
        else if (m_model.hasHiddenItems(m_section) && e.x > m_showMoreX)
            m_list.toggleShowAll(m_section);
    }

    void mouseDoubleClick(const juce::MouseEvent&) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        m_list.toggleOpen(m_section);
    }

private:
    void paintBackground(juce::Graphics& g, juce::Colour colour)
    {
        float height = float(getHeight());
        juce::ColourGradient gradient(juce::Colour(244, 244, 244), 0, 0, juce::Colour(244, 244, 244), 0, height, false);
        gradient.addColour(0.5, colour);
        g.setGradientFill(gradient);
        g.fillAll();
        bool top = false, bottom = false;
        m_model.getHeaderLines(top, bottom);
        g.setColour(colour);
        if (top)
            g.fillRect(0, 0, getWidth(), 1);
        if (bottom)
            g.fillRect(0, getHeight() - 1, getWidth(), 1);
    }

    HierarchicalTableListBox& m_list;
    HierarchicalTableListBoxModel& m_model;
    Section m_section;
    bool m_isSelected;
    int m_showMoreX = 0;
};

// ---- JUCE's rows as sections and items ----------------------------------------------------------------------------------

class HierarchicalTableListBox::Rows : public juce::TableListBoxModel {
public:
    Rows(HierarchicalTableListBox& list, HierarchicalTableListBoxModel& model)
        : m_list(list)
        , m_model(model)
    {
    }

    int getNumRows() override { return m_list.countRows(); }

    void paintRowBackground(juce::Graphics& g, int row, int width, int height, bool isSelected) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_PAINT);
        if (auto item = m_list.getItemForRow(row))
            m_model.paintRowBackground(g, item->section, item->index, width, height, isSelected);
    }

    void paintCell(juce::Graphics& g, int row, int column, int width, int height, bool isSelected) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_PAINT);
        if (auto item = m_list.getItemForRow(row))
            m_model.paintCell(g, item->section, item->index, column, width, height, isSelected);
    }

    juce::Component* refreshComponentForCell(int row, int column, bool isSelected, juce::Component* existing) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_PAINT);
        auto place = m_list.getSectionForRow(row);
        bool isItem = place && !place->is_header();
        if (existing && (!isItem || dynamic_cast<HTLBSectionHeaderComponent*>(existing)))
            delete std::exchange(existing, nullptr);
        if (isItem)
            return m_model.refreshComponentForCell(place->section, place->index, column, isSelected, existing);
        if (!place || m_list.getHeader().getIndexOfColumnId(column, true) != 0)
            return nullptr;
        return new HTLBSectionHeaderComponent(m_list, m_model, place->section, isSelected);
    }

    void cellClicked(int row, int column, const juce::MouseEvent& e) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (auto item = m_list.getItemForRow(row))
            m_model.cellClicked(item->section, item->index, column, e);
    }

    void cellDoubleClicked(int row, int column, const juce::MouseEvent& e) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        if (auto item = m_list.getItemForRow(row))
            m_model.cellDoubleClicked(item->section, item->index, column, e);
    }

    void backgroundClicked(const juce::MouseEvent&) override { m_model.backgroundClicked(); }

    void sortOrderChanged(int column, bool isForwards) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        m_model.sortOrderChanged(column, isForwards);
    }

    int getColumnAutoSizeWidth(int column) override
    {
        int width = 0;
        for (int i = 0; i < m_model.getNumSections(); ++i)
            width = std::max(width, m_model.getColumnAutoSizeWidth(m_model.getSection(i), column));
        return width;
    }

    juce::String getCellTooltip(int row, int column) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        auto item = m_list.getItemForRow(row);
        return item ? m_model.getCellTooltip(item->section, item->index, column) : juce::String();
    }

    void selectedRowsChanged(int last) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        m_model.selectionChanged();
        if (auto item = m_list.getItemForRow(last))
            m_model.itemSelected(item->section, item->index);
    }

    void deleteKeyPressed(int last) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_KEYBOARD);
        if (auto place = m_list.getSectionForRow(last))
            m_model.deleteKeyPressed(place->section, place->index);
    }

    void returnKeyPressed(int last) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_KEYBOARD);
        if (auto place = m_list.getSectionForRow(last))
            m_model.returnKeyPressed(place->section, place->index);
    }

    juce::var getDragSourceDescription(const juce::SparseSet<int>&) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        return m_model.getDragSourceDescription();
    }

private:
    HierarchicalTableListBox& m_list;
    HierarchicalTableListBoxModel& m_model;
};

// Sees the mouse wherever it is in the list, also over what stands in a cell.
class HierarchicalTableListBox::MouseTracker : public juce::MouseListener {
public:
    MouseTracker(HierarchicalTableListBox& list, HierarchicalTableListBoxModel& model)
        : m_list(list)
        , m_model(model)
    {
    }

    void mouseEnter(const juce::MouseEvent& e) override { mouseMove(e); }
    void mouseExit(const juce::MouseEvent& e) override { mouseMove(e); }
    void mouseMove(const juce::MouseEvent& e) override
    {
        EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_MOUSE);
        auto position = e.getEventRelativeTo(&m_list).getPosition();
        bool isInside = m_list.getLocalBounds().contains(position) && position.y >= m_list.getHeader().getBottom();
        auto item = m_list.getItemForRow(isInside ? m_list.getRowContainingPosition(position.x, position.y) : -1);
        int column = m_list.getHeader().getColumnIdAtX(position.x - m_list.getHeader().getX());
        if (item && column != 0)
            m_model.cellMouseMoved(item->section, item->index, column);
        else if (column != 0 && m_list.getHeader().getBounds().contains(position))
            m_model.headerMouseMoved(column);
        else
            m_model.cellMouseExited();
    }

private:
    HierarchicalTableListBox& m_list;
    HierarchicalTableListBoxModel& m_model;
};

// ---- the list -----------------------------------------------------------------------------------------------------------

HierarchicalTableListBox::HierarchicalTableListBox(HierarchicalTableListBoxModel& model)
    : SectionedRows(*this, model)
    , m_model(model)
    , m_rows(std::make_unique<Rows>(*this, model))
    , m_tracker(std::make_unique<MouseTracker>(*this, model))
{
    setRowHeight(std::max(1, model.getRowHeight()));
    setColour(backgroundColourId, juce::Colours::transparentBlack);      // an opaque one would hide the empty area
    setModel(m_rows.get());
    addMouseListener(m_tracker.get(), true);
    setScrollBarsShown(true, true);
}

HierarchicalTableListBox::~HierarchicalTableListBox()
{
    removeMouseListener(m_tracker.get());
    setModel(nullptr);
}

void HierarchicalTableListBox::setScrollBarsShown(bool vertical, bool horizontal)
{
    m_scrollBars.reset();
    getViewport()->setScrollBarsShown(vertical, horizontal);
    m_scrollBars = std::make_unique<DynamicScrollBarManager>(*getViewport());
}

void HierarchicalTableListBox::paint(juce::Graphics& g)
{
    TableListBox::paint(g);
    auto* viewport = getViewport();
    int rows_end = viewport->getY() + countRows() * getRowHeight() - viewport->getViewPositionY();
    auto area = viewport->getBounds().withTop(std::max(rows_end, viewport->getY()));
    if (!area.isEmpty())
        m_model.paintEmptyArea(g, area);
}

bool HierarchicalTableListBox::keyPressed(const juce::KeyPress& key)
{
    EventContext context(EVENTCONTEXT_UI, nullptr, EVENTVARIANT_KEYBOARD);
    if (m_model.leavesKeysToParent())
        return false;
    auto place = getSectionForRow(getLastRowSelected());
    bool isEnding = key.isKeyCode(juce::KeyPress::returnKey) || key.isKeyCode(juce::KeyPress::deleteKey)
        || key.isKeyCode(juce::KeyPress::backspaceKey);
    if (!place && m_model.keyPressedWithoutItem(key))
        return true;
    if (key == juce::KeyPress::downKey)
        selectNextRow();
    else if (place && key == juce::KeyPress::upKey)
        selectPreviousRow();
    else if (!place || isEnding || !m_model.keyPressedOnItem(key, place->section, place->index))
        return TableListBox::keyPressed(key);
    return true;
}
