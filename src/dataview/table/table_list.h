// A table whose rows stand in sections (ui/lists/sections.h): the model paints the cells of the items, and the table draws the
// headers across all columns.
#pragma once

#include "ui/lists/sections.h"
#include "ui/widgets/scroll_bars.h"

class HierarchicalTableListBoxModel : public SectionedModel {
public:
    virtual juce::String getShowMoreText(Section);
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
    virtual void headerMouseMoved(int) { }
    virtual void backgroundClicked() { }
    virtual juce::String getCellTooltip(Section, int, int) { return {}; }
    virtual juce::var getDragSourceDescription() { return {}; }

    virtual void selectionChanged() { }
    virtual void sortOrderChanged(int, bool) { }
    virtual int getColumnAutoSizeWidth(Section, int) { return 0; }

    // The index is -1 for a header.
    virtual void returnKeyPressed(Section, int) { }
    virtual void deleteKeyPressed(Section, int) { }
    virtual bool keyPressedOnItem(const juce::KeyPress&, Section, int) { return false; }
    virtual bool keyPressedWithoutItem(const juce::KeyPress&) { return false; }
    virtual bool leavesKeysToParent() { return false; }

    bool wrapsSelection = false;      // what the arrow keys do at the ends
    bool deselectsAtEnds = false;
};

class HierarchicalTableListBox : public juce::TableListBox, public SectionedRows {
public:
    explicit HierarchicalTableListBox(HierarchicalTableListBoxModel& model);
    ~HierarchicalTableListBox() override;

    void selectPreviousRow() { selectNeighbour(-1, m_model.wrapsSelection, m_model.deselectsAtEnds); }
    void selectNextRow() { selectNeighbour(1, m_model.wrapsSelection, m_model.deselectsAtEnds); }

    void setScrollBarsShown(bool vertical, bool horizontal);      // when they are needed

    void paint(juce::Graphics& g) override;
    bool keyPressed(const juce::KeyPress& key) override;

private:
    class Rows;
    class MouseTracker;

    HierarchicalTableListBoxModel& m_model;
    std::unique_ptr<Rows> m_rows;
    std::unique_ptr<MouseTracker> m_tracker;
    std::unique_ptr<DynamicScrollBarManager> m_scrollBars;
};
