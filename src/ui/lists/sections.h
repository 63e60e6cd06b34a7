// What the hierarchical list and its table variant share: items that stand in sections, which may have a header row and be
// opened and closed. The model owns the sections and whether they are open; a list only maps its rows to them, so whoever
// changes them calls the list's updateContent. Main thread only.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <optional>
#include <vector>

class SectionedModel {
public:
    using Section = void*;      // whatever the model knows the section by

    virtual ~SectionedModel() = default;

    virtual int getNumSections() { return 0; }
    virtual Section getSection(int) { return nullptr; }
    virtual juce::String getSectionTitle(Section) { return {}; }
    virtual juce::Image getSectionIcon(Section) { return {}; }      // only the table shows it
    virtual bool sectionHasHeader(Section) { return false; }
    virtual bool canSelectSectionHeader(Section) { return false; }
    virtual bool isSectionOpen(Section) { return false; }
    virtual void setSectionOpen(Section, bool) { }
    virtual void sectionOpenChanged(Section) { }

    // A section shows a limited number of items until the user asks for all; 0 is no limit.
    virtual int getNumItems(Section) { return 0; }
    virtual int getMaxShownItems(Section) { return 20; }
    virtual bool showsAllItems(Section) { return false; }
    virtual void setShowAll(Section, bool) { }
    virtual void showAllChanged(Section) { }
    virtual bool hasHiddenItems(Section);

    virtual int getRowHeight() { return 20; }      // asked once, when the list is made
    virtual juce::Font getSectionHeaderFont(Section);

    virtual void itemSelected(Section, int) { }
    virtual void selectionRanOffEnd() { }
};

// The rows of a list box as the headers and items of a model's sections.
class SectionedRows {
public:
    using Section = SectionedModel::Section;

    static constexpr int triangleEnd = 18;      // a click on a header to the left of this opens or closes the section
    static constexpr int titleStart = 23;

    struct Place {
        Section section;
        int index;      // of the item, -1 for the section's header
        bool is_header() const { return index < 0; }
    };

    int countRows() const;
    std::optional<Place> getSectionForRow(int row) const;
    std::optional<Place> getItemForRow(int row) const;      // nothing for a header
    int getRow(Section section, int index) const;           // -1 when the item isn't shown
    std::vector<Place> getSelectedItems() const;

    void scrollToSection(Section section);
    void toggleOpen(Section section);
    void toggleShowAll(Section section);

protected:
    SectionedRows(juce::ListBox& list, SectionedModel& model)
        : m_list(list)
        , m_sections(model)
    {
    }

    // Selects the next row that can be selected: downwards with a step of 1, upwards with -1.
    void selectNeighbour(int step, bool wraps, bool deselectsAtEnds);

private:
    int countRows(Section section) const;
    void finishToggle(void (SectionedModel::*notify)(Section), Section section);

    juce::ListBox& m_list;
    SectionedModel& m_sections;
};
