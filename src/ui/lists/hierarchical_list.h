// A list whose items stand in sections (ui/lists/sections.h). It paints headers and items from what the model says about them,
// unless the model paints them itself, and turns clicks and keys into calls of the model.
#pragma once

#include <memory>

#include "ui/lists/sections.h"
#include "ui/widgets/scroll_bars.h"

class HierarchicalListBoxModel : public SectionedModel {
public:
    using Graphics = juce::Graphics;

    // ---- headers
    virtual bool showsItemCount(Section) { return true; }      // in parentheses behind the title
    virtual juce::String getShowMoreText(Section section);
    virtual juce::Colour getSectionHeaderBackgroundColour(Section section, bool isSelected);
    virtual juce::Colour getSectionHeaderTextColour(Section section, bool isSelected);
    virtual void drawOpenCloseTriangle(
        Section section, Graphics& g, int width, int height, bool isOpen, bool isSelected, bool isColourSet);
    virtual void drawShowMoreText(Section section, Graphics& g, int width, int height);

    // ---- items
    virtual void getItemContent(Section section, int index, juce::Image& icon, juce::String& text, juce::String& detail);
    virtual juce::Font getItemFont(Section section, int index);
    virtual juce::Colour getItemTextColour(Section section, int index, bool isSelected);
    virtual juce::Colour getItemBackgroundColour(Section section, int index, bool isSelected);

    // The component that covers an item's row, or null. An existing one that isn't returned must be deleted.
    virtual juce::Component* refreshComponentForItem(Section section, int index, bool isSelected, juce::Component* existing);

    // ---- a model that paints a whole row itself answers true
    virtual bool paintSectionHeader(Section section, Graphics& g, int width, int height, bool isSelected);
    virtual bool paintItem(Section section, int index, Graphics& g, int width, int height, bool isSelected);

    // ---- the mouse
    virtual bool headerClicked(Section, const juce::MouseEvent&) { return false; }      // true: the list toggles nothing
    virtual void itemClicked(Section, int, const juce::MouseEvent&) { }
    virtual void itemDoubleClicked(Section, int, const juce::MouseEvent&) { }
    virtual juce::String getDragSourceDescription(Section section, const juce::SparseSet<int>& indexes);      // empty: no drag

    // ---- keys: Up and Down move the selection, all others come here
    virtual bool keyPressed(const juce::KeyPress&) { return false; }
    virtual bool wrapsSelection() { return true; }
    virtual bool deselectsAtEnds() { return false; }      // in place of wrapping; counts only with wrapsSelection
};

class HierarchicalListBox : public juce::ListBox, public SectionedRows {
public:
    explicit HierarchicalListBox(HierarchicalListBoxModel& model);      // the model must be whole, and outlive the list
    ~HierarchicalListBox() override;

    void selectPreviousRow() { selectNeighbour(-1, m_model.wrapsSelection(), m_model.deselectsAtEnds()); }
    void selectNextRow() { selectNeighbour(1, m_model.wrapsSelection(), m_model.deselectsAtEnds()); }

    bool keyPressed(const juce::KeyPress& key) override;

private:
    class Rows;

    HierarchicalListBoxModel& m_model;
    std::unique_ptr<Rows> m_rows;
    DynamicScrollBarManager m_scrollBars { *getViewport() };
};
