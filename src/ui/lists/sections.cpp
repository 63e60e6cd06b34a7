#include "ui/lists/sections.h"

#include "graphics/text/typeface.h"

bool SectionedModel::hasHiddenItems(Section section)
{
    int most = getMaxShownItems(section);
    return most != 0 && most < getNumItems(section);
}

juce::Font SectionedModel::getSectionHeaderFont(Section) { return make_font("Arial", true, false, 13); }

// ---- rows and places ------------------------------------------------------------------------------------------------------

int SectionedRows::countRows(Section section) const
{
    int rows = m_sections.sectionHasHeader(section);
    if (!m_sections.isSectionOpen(section))
        return rows;
    int items = m_sections.getNumItems(section), most = m_sections.getMaxShownItems(section);
    return rows + (most > 0 && most < items && !m_sections.showsAllItems(section) ? most : items);
}

int SectionedRows::countRows() const
{
    int rows = 0;
    for (int i = 0; i < m_sections.getNumSections(); ++i)
        rows += countRows(m_sections.getSection(i));
    return rows;
}

std::optional<SectionedRows::Place> SectionedRows::getSectionForRow(int row) const
{
    if (row < 0)
        return std::nullopt;
    for (int i = 0; i < m_sections.getNumSections(); ++i) {
        auto section = m_sections.getSection(i);
        int rows = countRows(section);
        if (row < rows)
            return Place { section, row - m_sections.sectionHasHeader(section) };
        row -= rows;
    }
    return std::nullopt;
}

std::optional<SectionedRows::Place> SectionedRows::getItemForRow(int row) const
{
    auto place = getSectionForRow(row);
    return place && !place->is_header() ? place : std::nullopt;
}

int SectionedRows::getRow(Section wanted, int index) const
{
    int first = 0;
    for (int i = 0; i < m_sections.getNumSections(); ++i) {
        auto section = m_sections.getSection(i);
        int rows = countRows(section);
        if (section == wanted) {
            int row = index + m_sections.sectionHasHeader(section);
            return row >= 0 && row < rows ? first + row : -1;
        }
        first += rows;
    }
    return -1;
}

std::vector<SectionedRows::Place> SectionedRows::getSelectedItems() const
{
    std::vector<Place> items;
    auto selected = m_list.getSelectedRows();
    for (int i = 0; i < selected.size(); ++i)
        if (auto item = getItemForRow(selected[i]))
            items.push_back(*item);
    return items;
}

// ---- scrolling, selecting, toggling ---------------------------------------------------------------------------------------

void SectionedRows::scrollToSection(Section section)
{
    int row = getRow(section, m_sections.sectionHasHeader(section) ? -1 : 0);
    int beyond = countRows() - m_list.getNumRowsOnScreen();
    if (row >= 0)
        m_list.setVerticalPosition(beyond > 0 ? double(row) / beyond : 0);
}

void SectionedRows::selectNeighbour(int step, bool wraps, bool deselectsAtEnds)
{
    int count = countRows();
    int start = m_list.getLastRowSelected();
    if (start < 0 && step < 0 && !wraps)
        return;
    int row = start < 0 && step < 0 ? count : start;
    for (int tries = 0; tries < count; ++tries) {
        row += step;
        if (row < 0 || row >= count) {
            if (!wraps)
                return;
            if (deselectsAtEnds) {
                m_list.deselectAllRows();
                m_sections.selectionRanOffEnd();
                return;
            }
            row = step > 0 ? 0 : count - 1;
        }
        auto place = getSectionForRow(row);
        if (row == start || !place)
            return;
        if (!place->is_header() || m_sections.canSelectSectionHeader(place->section)) {
            m_list.selectRow(row);
            return;
        }
    }
}

// The model may delete the list in any of the calls of a toggle.
void SectionedRows::finishToggle(void (SectionedModel::*notify)(Section), Section section)
{
    juce::Component::SafePointer list(&m_list);
    (m_sections.*notify)(section);
    if (list)
        list->updateContent();
    if (list)
        list->repaint();
}

void SectionedRows::toggleOpen(Section section)
{
    juce::Component::SafePointer list(&m_list);
    m_sections.setSectionOpen(section, !m_sections.isSectionOpen(section));
    if (list)
        finishToggle(&SectionedModel::sectionOpenChanged, section);
}

void SectionedRows::toggleShowAll(Section section)
{
    juce::Component::SafePointer list(&m_list);
    m_sections.setShowAll(section, !m_sections.showsAllItems(section));
    if (list)
        finishToggle(&SectionedModel::showAllChanged, section);
}
