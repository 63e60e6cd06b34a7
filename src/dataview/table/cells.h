// What stands in a cell of a data view in place of painted text, where the client asks for it. Each kind reads its value from
// the client and reports what the user changes with the column's messages. Any of these messages may delete the component.
#pragma once

#include "dataview/table/component.h"

enum { CELL_NONE, CELL_CHECKBOX, CELL_LABEL, CELL_SLIDER, CELL_COLOR, CELL_MENU };

enum {
    CELL_DISABLED = 0x1000,

    LABEL_SYMBOL = 0x1,      // the text is sent as one symbol
    LABEL_ICON = 0x4,
    LABEL_BUTTON = 0x8,      // the button says "edit", unless a flag below chooses a file or a folder
    LABEL_CHOOSES_FILE = 0x10,
    LABEL_VIEW = 0x20,
    LABEL_EDITS_TEXT = 0x40,      // in a window of its own
    LABEL_UNIT = 0x80,            // the value's last atom is its unit, chosen from a menu
    LABEL_DRAGS_FLOAT = 0x100,
    LABEL_DRAGS_INT = 0x200,
    LABEL_READONLY = 0x400,
    LABEL_MENU = 0x800,
    LABEL_FILTERED = 0x2000,      // takes only the characters of "getcellfilterval"
    LABEL_STRING = 0x4000,        // the text is sent as a string object
    LABEL_REFUSES = 0x8000,       // takes all characters but those of "getcellfilterval"
    LABEL_NUMBERS = 0x10000,      // takes no words; asked for again when a text is typed

    SLIDER_NO_TEXT = 0x1,
    SLIDER_UNIT_RANGE = 0x2,

    MENU_INDEX = 0x1,      // the value is the chosen item's index
    MENU_FONTS = 0x2,
    MENU_CUSTOM_PAINT = 0x4,
    MENU_SELECTS_ROW = 0x8,
    MENU_NO_FONT_PANEL = 0x10,
    MENU_CLEARS = 0x20      // a font menu offers "Clear"
};

class DataTableComponent : public juce::Component {
public:
    DataTableComponent(DataViewComponent& owner, t_jdataview_section* section, t_jcolumn* column, void* id, int32_t flags);

    virtual void refresh() = 0;      // reads the value from the client
    virtual bool beginEdit() { return false; }
    virtual bool isBeingEdited() const { return false; }

    void* rowId() const { return m_id; }
    int32_t columnId() const { return m_columnId; }

    void paint(juce::Graphics& g) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDoubleClick(const juce::MouseEvent& e) override;

protected:
    t_jdataview& dataview() const { return *m_owner.dataview(); }
    t_jcolumn& column() const { return *dataview().column(m_columnId); }

    // The row may have gone, and the table not have heard it yet.
    template<class Message, class... Args> auto ask(const Message& message, Args... args) const
    {
        return message(dataview().section_of(m_id) ? dataview().client : nullptr, column().name, m_id, args...);
    }
    std::vector<t_atom> value(int32_t most) const;
    std::string text() const;

    // These bracket a change that the user makes. They answer false once this component is gone.
    bool beginChange();
    bool sendValue(std::span<t_atom> value);
    bool endChange();
    bool change(std::span<t_atom> value) { return beginChange() && sendValue(value) && endChange(); }

    bool clicked();      // selects the row and notifies the client

    // Shows a menu and returns the chosen item's number: 0 for none, and when this component is gone.
    int showMenu(juce::PopupMenu& menu, juce::Component& target, int ticked = 0);
    std::vector<t_atom> menuItems(juce::PopupMenu& menu, int32_t& ticked) const;
    void paintArrows(juce::Graphics& g, int x, juce::Colour colour) const;

    DataViewComponent& m_owner;
    t_jdataview_section* m_section;
    int32_t m_columnId;
    void* m_id;
    int32_t m_flags;
};

// The component for a cell, the old one where it still fits; null when the cell shows painted text.
std::unique_ptr<DataTableComponent> make_cell(
    DataViewComponent& owner, std::unique_ptr<DataTableComponent> old, t_jdataview_section* section, t_jcolumn* column, void* id);

std::unique_ptr<DataTableComponent> make_label_cell(
    DataViewComponent& owner, t_jdataview_section* section, t_jcolumn* column, void* id, int32_t flags);
std::unique_ptr<DataTableComponent> make_color_cell(
    DataViewComponent& owner, t_jdataview_section* section, t_jcolumn* column, void* id, int32_t flags);
