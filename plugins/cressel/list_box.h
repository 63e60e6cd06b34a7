// The box "cressel_data": the table in a collection's window. Its rows are the collection's items.
#pragma once

#include <kiv/dataview.h>
#include <kiv/uibox.h>

#include <string>

struct Item;

class ListBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_INLETSLAST | JBOX_GROWBOTH | JBOX_HILITE;

    static void set_up();
    void ready();
    void closed() { object_free(m_table); }

    t_jdataview* table() const { return reinterpret_cast<t_jdataview*>(m_table); }

private:
    void enter_view(t_object* view)
    {
        ready();      // a view that is open already hears of the box first
        jdataview_patchervis(table(), view, this);
    }
    void leave_view(t_object* view) { jdataview_patcherinvis(table(), view); }

    void get_text(t_symbol* column, Item* item, char* text, int32_t size);
    void get_value(t_symbol* column, Item* item, int32_t* count, t_atom* value);
    void get_row_color(Item*, int32_t is_odd, t_jrgba* color);
    void get_tooltip(t_symbol*, Item* item, t_rect*, char* text, int32_t size);
    void get_cell_clue(t_symbol* column, Item* item, const char** label, const char** text);
    void get_column_clue(t_symbol* column, const char** label, const char** text);
    void open_buffer(t_symbol*, Item* item);

    t_object* m_table = nullptr;
    std::string m_clue;      // the last one, which the table reads after the call
    double m_stripe[4], m_second_stripe[4], m_selection[4];
    double m_row_height = 18;
};
