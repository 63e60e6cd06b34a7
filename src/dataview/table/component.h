// A data view as one patcher view shows it. The data view notifies it of changes, and it asks the client for the contents of
// the cells in sight at each drawing. The patcher view owns it and may delete it at any time; either side can go first.
#pragma once

#include "dataview/model/dataview.h"
#include "dataview/table/table_list.h"

class DataTableComponent;

class DataViewComponent : public juce::Component,
                          public HierarchicalTableListBoxModel,
                          private juce::ComponentListener,
                          private juce::TableHeaderComponent::Listener {
public:
    DataViewComponent(t_jdataview* dataview, t_object* view, t_jbox* box);
    ~DataViewComponent() override;

    void detach();      // the patcher view no longer shows it, or the data view is gone

    void handleNotification(t_symbol* message, const void* data);
    std::vector<void*> getSelectedRowIds() const;
    void saveColumnWidths(t_dictionary* widths) const;
    void listenToCanvas();

    t_jdataview* dataview() const { return m_dataview; }      // null once it is gone
    t_object* view() const { return m_view; }
    HierarchicalTableListBox& list() { return m_list; }
    DataTableComponent* cellComponent(const t_jdataview_cell& cell);      // null when it shows painted text

    // For the components in its cells.
    juce::Font cellFont(t_jcolumn* column, void* id) const;
    juce::Colour cellColour(t_jcolumn* column, void* id) const;
    int cellIndent(t_jcolumn* column, void* id) const;
    void selectRow(t_jdataview_section* section, void* id, juce::ModifierKeys modifiers);
    bool paintByClient(juce::Graphics& g, t_jcolumn* column, void* id, int width, int height, bool isSelected);
    bool wantsFree() const { return m_wantsFree; }

    bool isMenuShowing = false;      // a cell's menu is open; no other is opened meanwhile

    void paint(juce::Graphics& g) override;
    void resized() override;
    void focusGained(FocusChangeType cause) override;
    void lookAndFeelChanged() override;

    // The list's model
    int getNumSections() override;
    Section getSection(int index) override;
    juce::String getSectionTitle(Section section) override;
    juce::Image getSectionIcon(Section section) override;
    bool sectionHasHeader(Section section) override;
    bool isSectionOpen(Section section) override;
    void setSectionOpen(Section section, bool isOpen) override;
    int getNumItems(Section section) override;
    bool showsAllItems(Section) override { return true; }
    bool hasHiddenItems(Section) override { return false; }
    void getHeaderLines(bool& top, bool& bottom) override;
    int getColumnAutoSizeWidth(Section section, int column) override;

    void paintRowBackground(juce::Graphics& g, Section section, int row, int width, int height, bool isSelected) override;
    void paintCell(juce::Graphics& g, Section section, int row, int column, int width, int height, bool isSelected) override;
    void paintEmptyArea(juce::Graphics& g, juce::Rectangle<int> area) override;
    juce::Component* refreshComponentForCell(
        Section section, int row, int column, bool isSelected, juce::Component* existing) override;

    void cellMouseMoved(Section section, int row, int column) override;
    void cellMouseExited() override;
    void cellClicked(Section section, int row, int column, const juce::MouseEvent& e) override;
    void cellDoubleClicked(Section section, int row, int column, const juce::MouseEvent& e) override;
    juce::String getCellTooltip(Section section, int row, int column) override;
    juce::var getDragSourceDescription() override;
    void headerMouseMoved(int column) override;
    void itemSelected(Section section, int row) override;
    void selectionChanged() override { m_selectedIds = getSelectedRowIds(); }
    void sortOrderChanged(int column, bool isForwards) override;
    void returnKeyPressed(Section section, int row) override;
    void deleteKeyPressed(Section section, int row) override;
    bool keyPressedOnItem(const juce::KeyPress& key, Section section, int row) override;

private:
    struct Notification;
    static const Notification* findNotification(t_symbol* message);

    void componentMovedOrResized(juce::Component& canvas, bool wasMoved, bool wasResized) override;
    void componentBeingDeleted(juce::Component& canvas) override;
    void tableColumnsChanged(juce::TableHeaderComponent*) override;
    void tableColumnsResized(juce::TableHeaderComponent*) override { autosizeLastColumn(); }
    void tableSortOrderChanged(juce::TableHeaderComponent*) override { autosizeLastColumn(); }

    void addColumn(t_jcolumn* column, int index = -1);
    void addMissingColumns();
    void renewColumn(t_jcolumn* column);
    void showAllColumns();
    void setSortColumn(t_jcolumn* column);
    void refreshCell(const t_jdataview_cell& cell);
    void refreshRow(const t_jdataview_cell& cell);
    void enableRow(const t_jdataview_cell& cell);
    void editCell(const t_jdataview_cell& cell);
    void showRow(const void* id);
    void updateRows();
    void rebuildFont(t_symbol* name);
    void updateRowHeight();
    void updateBorder();
    void autosizeLastColumn();
    void autosizeToCanvas();

    juce::Colour rowColour(t_jdataview_section* section, int row) const;
    void paintCellBackgrounds(juce::Graphics& g, t_jdataview_section* section, int row, juce::Rectangle<int> band);
    void showCellMenu(t_jcolumn* column, void* id, juce::Rectangle<int> cell);
    template<class Message> void notifyClient(const Message& message, Section section, int row, int column);

    t_jdataview* m_dataview;
    t_object* m_view;
    t_jbox* m_box;
    juce::Component* m_canvas = nullptr;
    juce::Font m_font;
    bool m_wantsFree = false;                                // the client is no longer notified of the end of a change
    t_jdataview_cell m_clueCell { -1, -1, nullptr, 0 };      // the cell that the current clue describes
    t_object* m_drag = nullptr;                              // of the row that was dragged last
    double m_lastKeyTime = 0;
    std::string m_typed;
    std::vector<void*> m_selectedIds;
    HierarchicalTableListBox m_list { *this };
};
