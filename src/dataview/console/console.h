// The rows of the console: posted lines, with who posted them. There is one list of them, which every view of the console
// shows; it takes what was posted since the last time, a few times a second.
#pragma once

#include <kiv/uibox.h>

#include "core/base/post.h"
#include "dataview/model/dataview.h"

struct ConsoleRow {
    PostRow post;
    int32_t order;      // counted from 0 since the console was cleared

    t_object* object() const { return post.source ? post.source->object.load() : nullptr; }      // null once it was freed
};

// KivViewer holds the console's rows and is the client of its data view.
class KivViewer : public kiv::Object {
public:
    static KivViewer* create(kiv::Atoms atoms);      // the atoms may hold a dictionary with attributes
    static void set_up();
    KivViewer();
    void closed();

    void add_row(PostRow post);
    bool add_to_last_row(const std::string& text);
    void show_new_rows();
    void remove(std::span<void* const> ids);
    void clear();
    void apply_font();

    void getcelltext(t_symbol* column, ConsoleRow* row, char* text, int32_t size);
    void getcellvalue(t_symbol* column, ConsoleRow* row, int32_t* count, t_atom* value);
    void getcelltooltip(t_symbol* column, ConsoleRow* row, const t_rect* cell, char* text, int32_t size);
    void getrowcolor(ConsoleRow* row, int32_t is_odd, t_jrgba* color);
    void doubleclick(t_symbol* column, ConsoleRow* row);
    void columnclue(t_symbol* column, const char** group, const char** id, char* is_name, char*);
    void cellclue(t_symbol* column, ConsoleRow* row, const char** headline, const char** text, char* is_name, char*);

    t_object* dv = nullptr;
    double rowheight = 14;
    t_jrgba brgba { 1, 1, 1, 1 };
    t_jrgba frgba { 0.96, 0.96, 0.96, 1 };
    t_jrgba frgba2 { 0.65, 0.67, 0.75, 1 };
    t_jrgba frgba3 { 1, 0.75, 0.74, 1 };
    t_jrgba frgba4 { 1, 0.87, 0.70, 1 };
    t_jrgba frgba5 { 0.76, 0.87, 1, 1 };

    t_jdataview* dataview() const { return static_cast<t_jdataview*>(dv); }

private:
    void make_dataview();
    void drop_oldest();

    std::vector<std::unique_ptr<ConsoleRow>> m_rows;
    std::vector<void*> m_new_rows;      // not shown yet
    ConsoleRow* m_last_row = nullptr;
    int32_t m_next_order = 0;
};

// The console's font, as the user has set it.
struct ConsoleFont {
    t_symbol* name;
    int32_t size = 12;
};
inline ConsoleFont console_font;

t_object* jkivwindow_get();      // this and console_viewer make the console on first use
KivViewer* console_viewer();
void show_row(ConsoleRow* row);      // shows the object that posted the row

void kivviewerbox_initclass();
void jkivwindow_initclass();
