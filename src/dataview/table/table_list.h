// A table whose rows stand in sections, which may have a header row of their own and be opened and closed. The model owns
// the sections and whether they are open; the list only maps its rows to them, so whoever changes them calls updateContent.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <optional>

#include "ui/widgets/scroll_bars.h"

class HierarchicalTableListBoxModel {
public:
    using Section = void*;      // whatever the model knows it by

    virtual ~HierarchicalTableListBoxModel() = default;

    virtual int getNumSections() { return 0; }
    virtual Section getSection(int) { return nullptr; }
    virtual juce::String getSectionTitle(Section) { return {}; }
    virtual juce::Image getSectionIcon(Section) { return {}; }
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
    virtual juce::String getShowMoreText(Section);

    virtual int getRowHeight() { return 20; }
    virtual juce::Font getSectionHeaderFont(Section);
    virtual juce::Colour getSectionHeaderBackgroundColour(Section, bool) { return juce::Colour(224, 224, 224); }
    virtual juce::Colour getSectionHeaderTextColour(Section, bool) { return juce::Colour(68, 68, 68); }
    virtual void getHeaderLines(bool& top, bool& bottom) { top = bottom = true; }

    virtual void paintRowBackground(juce::Graphics&, Section, int, int, int, bool) { }
    virtual void paintCell(juce::Graphics&, Section, int, int, int, int, bool) { }
    virtual void paintEmptyArea(juce::Graphics&, juce::Rectangle<int>) { }      // below the last row
    virtual juce::Component* refreshComponentForCell(Section, int, int, bool, juce::Component* existing)
    {
        delete existing;
        return nullptr;
    }

    virtual void cellClicked(Section, int, int, const juce::MouseEvent&) { }
    virtual void cellDoubleClicked(Section, int, int, const juce::MouseEvent&) { }
    virtual void cellMouseMoved(Section, int, int) { }
    virtual void cellMouseExited() { }
    virtual void backgroundClicked() { }
    virtual juce::String getCellTooltip(Section, int, int) { return {}; }
    virtual juce::var getDragSourceDescription() { return {}; }

    virtual void itemSelected(Section, int) { }
    virtual void sortOrderChanged(int, bool) { }
    virtual int getColumnAutoSizeWidth(Section, int) { return 0; }

    // The index is -1 for a header.
    virtual void returnKeyPressed(Section, int) { }
    virtual void deleteKeyPressed(Section, int) { }
    virtual bool keyPressedOnItem(const juce::KeyPress&, Section, int) { return false; }
    virtual bool keyPressedWithoutItem(const juce::KeyPress&) { return false; }
    virtual bool leavesKeysToParent() { return false; }
    virtual void selectionRanOffEnd() { }

    bool wrapsSelection = false;      // what the arrow keys do at the ends
    bool deselectsAtEnds = false;
};

class HierarchicalTableListBox : public juce::TableListBox {
public:
    using Section = HierarchicalTableListBoxModel::Section;

    struct Place {
        Section section;
        int index;      // of the item, -1 for the section's header
        bool isHeader() const { return index < 0; }
    };

    explicit HierarchicalTableListBox(HierarchicalTableListBoxModel& model);
    ~HierarchicalTableListBox() override;

    int countRows() const;
    std::optional<Place> getSectionForRow(int row) const;
    int getRow(Section section, int index) const;      // -1 when it isn't shown
    std::vector<Place> getSelectedItems() const;

    void scrollToSection(Section section);
    void selectPreviousRow() { selectNeighbour(-1); }
    void selectNextRow() { selectNeighbour(1); }
    void toggleOpen(Section section);
    void toggleShowAll(Section section);

    void setScrollBarsShown(bool vertical, bool horizontal);      // when they are needed

    void paint(juce::Graphics& g) override;
    bool keyPressed(const juce::KeyPress& key) override;

private:
    class Rows;
    class MouseTracker;

    int countRows(Section section) const;
    void selectNeighbour(int step);

    HierarchicalTableListBoxModel& m_model;
    std::unique_ptr<Rows> m_rows;
    std::unique_ptr<MouseTracker> m_tracker;
    std::unique_ptr<DynamicScrollBarManager> m_scrollBars;
};
