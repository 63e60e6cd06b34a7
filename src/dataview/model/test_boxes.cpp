// Two boxes for trying data views by hand: "jdatatest" has a column of each kind, "fcb" is a grid of numbers.
#include "dataview/model/test_boxes.h"

#include <kiv/deferred.h>
#include <kiv/jgraphics.h>
#include <kiv/patcherview.h>
#include <kiv/post.h>
#include <kiv/uibox.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "dataview/table/cells.h"
#include "patcher/box/to_box.h"

namespace {

using kiv::on_main_thread;
using Row = t_word;      // the number is the id

void* id_of(Row row) { return reinterpret_cast<void*>(row); }

struct TestBox : kiv::Box {
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH;

    void closed() { object_free(dv); }
    void newpatcherview(t_object* view) { jdataview_patchervis(dv, view, this); }
    void freepatcherview(t_object* view) { jdataview_patcherinvis(dv, view); }

    template<class Change> void change(t_symbol* column, Change change)
    {
        if (auto* c = jdataview_getnamedcolumn(dv, column))
            change(c);
    }

    t_jdataview* dv = nullptr;
};

// ---- a column of each kind ----------------------------------------------------------------------------------------------

class DataTest : public TestBox {
public:
    static void set_up();
    void build(t_dictionary*);

    void getcelltext(t_symbol* column, Row row, char* text, int32_t size);
    void getcellvalue(t_symbol* column, Row row, int32_t* count, t_atom* value);
    void getcellcolor(t_symbol* column, Row row, int32_t is_odd, t_jrgba* color);
    t_word getcelleditable(t_symbol*, Row row) { return row != 2 || (m_is_editable = !m_is_editable); }
    void sortdata(t_symbol*, t_jdataview_sort* sort) { direction = sort->direction; }
    static t_word sort3(Row a, Row b) { return direction ? a <= b : a >= b; }
    void paint3(t_object* view, t_symbol*, Row, double width, double height, int32_t);
    void check4(t_symbol*, Row row, int32_t, t_atom* value) { m_checked[row & 7] = atom_getlong(value) != 0; }
    void rowcomp5(t_symbol*, Row row, int32_t* kind, int32_t*) { *kind = int32_t(row); }
    void value5(t_symbol*, Row row, int32_t, t_atom*);
    void getdrawparams(t_object*, jbox_drawparams*) { }      // is asked, and leaves its look as it is
    bool key(t_object*, int32_t, int32_t, int32_t)
    {
        post("key!");
        return false;
    }
    void boxmouseenter() { post("boxmouseenter %lx", address()); }
    void boxmousemove() { post("boxmousemove %lx", address()); }
    void boxmouseleave() { post("boxmouseleave %lx", address()); }

    void addcolumn(t_symbol* name) { jcolumn_setlabel(jdataview_addcolumn(dv, name, nullptr), name); }
    void deletecolumn(t_symbol* name)
    {
        change(name, [this](auto* c) { jdataview_deletecolumn(dv, c); });
    }
    void addrow(int32_t row) { jdataview_addrow(dv, id_of(row)); }
    void bang() { jdataview_redrawrow(dv, nullptr); }
    void colname(t_symbol* name, t_symbol* label)
    {
        change(name, [=](auto* c) { jcolumn_setlabel(c, label); });
    }
    template<auto Set> void set_column(t_symbol* name, int32_t value)
    {
        change(name, [=](auto* c) { Set(c, value); });
    }
    void setcolumnresizable(t_symbol*, int32_t) { }      // accepted without effect: every column can be resized
    void editcell(t_symbol* name, int32_t row) { jdataview_editcell(dv, name, id_of(row)); }
    void scrollstuff();
    void setscroll(double horizontal, double vertical);

private:
    long address() { return long(reinterpret_cast<t_word>(this)); }
    int number_of(t_symbol* column) const { return jcolumn_getid(jdataview_getnamedcolumn(dv, column)) - m_first_id + 1; }

    static inline t_word direction = 1;
    int m_first_id = 0;
    bool m_checked[8] {};
    bool m_is_editable = false;
};

void DataTest::set_up()
{
    kiv::BoxClass<DataTest> c("jdatatest");
    c.raw<&DataTest::getcelltext>("getcelltext")
        .raw<&DataTest::getcellvalue>("getcellvalue")
        .raw<&DataTest::getcellcolor>("getcellcolor")
        .raw<&DataTest::getcelleditable>("getcelleditable")
        .raw<&DataTest::sortdata>("sortdata")
        .raw<DataTest::sort3>("sort3")
        .raw<&DataTest::paint3>("paint3")
        .raw<&DataTest::check4>("check4")
        .raw<&DataTest::rowcomp5>("rowcomp5")
        .raw<&DataTest::value5>("value5")
        .on<&DataTest::getdrawparams>(to_box::getdrawparams)
        .on<&DataTest::newpatcherview>(to_box::newpatcherview)
        .on<&DataTest::freepatcherview>(to_box::freepatcherview)
        .on<&DataTest::key>(to_box::key)
        .raw<&DataTest::boxmouseenter>("boxmouseenter")
        .raw<&DataTest::boxmousemove>("boxmousemove")
        .raw<&DataTest::boxmouseleave>("boxmouseleave");
    c.on<on_main_thread<&DataTest::addcolumn>>("addcolumn")
        .on<on_main_thread<&DataTest::deletecolumn>>("deletecolumn")
        .on<&DataTest::addrow>("addrow")
        .on<&DataTest::bang>("bang")
        .on<on_main_thread<&DataTest::colname>>("colname")
        .on<on_main_thread<&DataTest::set_column<jcolumn_setvisible>>>("setcolumnvisible")
        .on<on_main_thread<&DataTest::set_column<jcolumn_setdraggable>>>("setcolumndraggable")
        .on<on_main_thread<&DataTest::set_column<jcolumn_setsortable>>>("setcolumnsortable")
        .on<&DataTest::setcolumnresizable>("setcolumnresizable")
        .on<on_main_thread<&DataTest::set_column<jcolumn_sethideable>>>("setcolumnhideable")
        .on<on_main_thread<&DataTest::set_column<jcolumn_setwidth>>>("setcolumnwidth")
        .on<on_main_thread<&DataTest::editcell>>("editcell")
        .on<on_main_thread<&DataTest::scrollstuff>>("scrollstuff")
        .on<on_main_thread<&DataTest::setscroll>>("setscroll")
        .about("patching_rect", { .default_value = "0. 0. 320. 240." });
}

void DataTest::build(t_dictionary*)
{
    dv = jdataview_new();
    jdataview_setclient(dv, this);
    jdataview_setcolumnheaderheight(dv, 40);
    dv->keepfocus = true;
    for (auto* name : { "one", "two", "three", "four", "five" }) {
        auto* column = jdataview_addcolumn(dv, gensym(name), nullptr);
        jcolumn_setlabel(column, gensym(name));
        if (!m_first_id)
            m_first_id = jcolumn_getid(column);
    }
    change(sym::two, [](auto* c) {
        jcolumn_setnumeric(c, 1);
        jcolumn_setinitiallysorted(c, 1);
    });
    change(sym::three, [](auto* c) {
        jcolumn_setcustompaint(c, gensym("paint3"));
        jcolumn_setcustomsort(c, gensym("sort3"));
        jcolumn_setsortable(c, 0);
        jcolumn_sethideable(c, 1);
    });
    change(sym::four, [](auto* c) {
        jcolumn_setlabel(c, gensym("checked?"));
        jcolumn_setcheckbox(c, gensym("check4"));
    });
    change(sym::five, [](auto* c) {
        jcolumn_setrowcomponentmsg(c, gensym("rowcomp5"));
        jcolumn_setvaluemsg(c, gensym("value5"), nullptr, nullptr);
        jcolumn_setdraggable(c, 0);
    });
    Row row = 0;
    for (auto* name : { "section one", "section two" }) {
        auto* section = jdataview_addsection(dv, gensym(name), nullptr, true);
        for (int i = 0; i < 2; ++i)
            jdataview_section_addrow(dv, section, id_of(++row));
    }
}

void DataTest::getcelltext(t_symbol* column, Row row, char* text, int32_t size)
{
    if (column == sym::two)
        std::snprintf(text, size_t(size), "%d", int(2 * row));
    else
        std::snprintf(text, size_t(size), "%d--%d", number_of(column), int(row));
}

void DataTest::getcellvalue(t_symbol* column, Row row, int32_t* count, t_atom* value)
{
    *count = 1;
    *value = as_atom(column == sym::four ? int32_t(m_checked[row & 7]) : int32_t(2 * row));
}

void DataTest::getcellcolor(t_symbol* column, Row, int32_t is_odd, t_jrgba* color)
{
    constexpr t_jrgba colors[] = { { 1, 0.9, 0.9, 1 }, { 0.9, 1, 0.9, 1 }, { 0.9, 0.9, 1, 1 }, { 1, 1, 0.85, 1 },
        { 0.9, 1, 1, 1 } };
    double part = is_odd ? 0.9 : 1;
    auto& c = colors[size_t(number_of(column)) % std::size(colors)];
    *color = { c.red * part, c.green * part, c.blue * part, 1 };
}

void DataTest::paint3(t_object* view, t_symbol*, Row, double width, double height, int32_t)
{
    auto* g = patcherview_get_jgraphics(view);
    jgraphics_set_source_rgba(g, 0.83, 0.83, 0.83, 1);
    jgraphics_rectangle_rounded(g, 2, 2, width - 4, height - 4, 6, 6);
    jgraphics_fill(g);
    jgraphics_set_source_rgba(g, 0, 0, 0, 1);
    jgraphics_set_line_width(g, 1);
    for (int i = 1; i < 4; ++i) {
        jgraphics_move_to(g, width * i / 4, 4);
        jgraphics_line_to(g, width * i / 4, height - 4);
    }
    jgraphics_stroke(g);
}

void DataTest::value5(t_symbol*, Row row, int32_t, t_atom*)
{
    if (row == 1 || row == 3)
        post("row %s value5", row == 1 ? "one" : "three");
    else
        post("some other value row %lx", long(row));
}

void DataTest::scrollstuff()
{
    double from = 0, to = 0, start = 0, size = 0;
    jdataview_gethorizscrollvalues(dv, &from, &to, &start, &size);
    post("horiz %.2f %.2f %.2f %.2f", from, to, start, size);
    jdataview_getvertscrollvalues(dv, &from, &to, &start, &size);
    post("vert %.2f %.2f %.2f %.2f", from, to, start, size);
}

void DataTest::setscroll(double horizontal, double vertical)
{
    double from = 0, to = 0, start = 0, size = 0;
    if (jdataview_gethorizscrollvalues(dv, &from, &to, &start, &size) == 0)
        jdataview_sethorizscrollvalues(dv, horizontal, size);
    if (jdataview_getvertscrollvalues(dv, &from, &to, &start, &size) == 0)
        jdataview_setvertscrollvalues(dv, vertical, size);
}

// ---- a grid of numbers --------------------------------------------------------------------------------------------------

class NumberGrid : public TestBox {
public:
    static void set_up();
    void build(t_dictionary*);

    void getcelltext(t_symbol* column, Row row, char* text, int32_t size)
    {
        std::snprintf(text, size_t(size), "%.2f", cell(int(row) - 1, number_of(column)).value);
    }
    void setcellvalue(t_symbol* column, Row row, int32_t count, t_atom* value)
    {
        if (count > 0)
            cell(int(row) - 1, number_of(column)).value = atom_getfloat(value);
    }
    void getcellvalue(t_symbol*, Row, int32_t* count, t_atom* value)
    {
        *count = 1;
        *value = as_atom(0);
    }
    void getcellcolor(t_symbol* column, Row row, int32_t is_odd, t_jrgba* color);
    void rowcomponent(t_symbol*, Row, int32_t* kind, int32_t*) { *kind = CELL_LABEL; }
    void selected(t_symbol*, Row) { }

    void addrow() { jdataview_addrow(dv, id_of(std::min(jdataview_getnumrows(dv) + 1, size))); }
    void deleterow() { jdataview_deleterow(dv, id_of(jdataview_getnumrows(dv))); }
    void addcolumn();
    void deletecolumn();
    void setcell(t_symbol*, kiv::Atoms atoms);
    void list(t_symbol*, kiv::Atoms atoms);
    void bang() { jdataview_redrawrow(dv, nullptr); }
    void setscroll(double horizontal, double vertical);

private:
    static constexpr int32_t size = 10;

    struct Cell {
        double value;
        bool is_marked;
    };

    static t_symbol* name_of(int column) { return gensym(("c " + std::to_string(column)).c_str()); }
    static int number_of(t_symbol* column) { return std::atoi(column->name + 2); }
    Cell& cell(int row, int column) { return m_cells[std::clamp(row, 0, size - 1)][std::clamp(column, 0, size - 1)]; }

    Cell m_cells[size][size];
    t_outlet* m_out;
};

void NumberGrid::set_up()
{
    kiv::BoxClass<NumberGrid> c("fcb");
    c.raw<&NumberGrid::getcelltext>("getcelltext")
        .raw<&NumberGrid::setcellvalue>("setcellvalue")
        .raw<&NumberGrid::getcellvalue>("getcellvalue")
        .raw<&NumberGrid::getcellcolor>("getcellcolor")
        .raw<&NumberGrid::rowcomponent>("rowcomponent")
        .raw<&NumberGrid::selected>("selected")
        .on<&NumberGrid::newpatcherview>(to_box::newpatcherview)
        .on<&NumberGrid::freepatcherview>(to_box::freepatcherview);
    c.on<&NumberGrid::addrow>("addrow")
        .on<&NumberGrid::deleterow>("deleterow")
        .on<on_main_thread<&NumberGrid::addcolumn>>("addcolumn")
        .on<on_main_thread<&NumberGrid::deletecolumn>>("deletecolumn")
        .on<&NumberGrid::setcell>("setcell")
        .on<&NumberGrid::list>("list")
        .on<&NumberGrid::bang>("bang")
        .on<on_main_thread<&NumberGrid::setscroll>>("setscroll")
        .about("patching_rect", { .default_value = "0. 0. 200. 200." });
}

void NumberGrid::build(t_dictionary*)
{
    m_out = outlet_new(this, "list");
    for (int row = 0; row < size; ++row)
        for (int column = 0; column < size; ++column)
            m_cells[row][column] = { 20.0 + row * column, false };
    dv = jdataview_new();
    jdataview_setclient(dv, this);
    for (int i = 0; i < size; ++i) {
        addcolumn();
        addrow();
    }
}

void NumberGrid::getcellcolor(t_symbol* column, Row row, int32_t is_odd, t_jrgba* color)
{
    int number = number_of(column);
    double grey = cell(int(row) - 1, number).is_marked ? 0.67 : is_odd ? 1 : 0.8;
    *color = { grey - (number & 1 ? 0.1 : 0), grey, grey, 1 };
}

void NumberGrid::addcolumn()
{
    int32_t number = jdataview_getnumcolumns(dv);
    if (number >= size)
        return;
    auto* column = jdataview_addcolumn(dv, name_of(number), nullptr);
    jcolumn_setlabel(column, name_of(number));
    jcolumn_setvaluemsg(column, sym::setcellvalue, nullptr, nullptr);
    jcolumn_setrowcomponentmsg(column, sym::rowcomponent);
}

void NumberGrid::deletecolumn()
{
    change(name_of(jdataview_getnumcolumns(dv) - 1), [this](auto* c) { jdataview_deletecolumn(dv, c); });
}

void NumberGrid::setcell(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 3)
        return;
    auto row = int32_t(atom_getlong(&atoms[0]));
    cell(row, int32_t(atom_getlong(&atoms[1]))).value = atom_getfloat(&atoms[2]);
    jdataview_redrawrow(dv, id_of(row + 1));
}

void NumberGrid::list(t_symbol* s, kiv::Atoms atoms)
{
    if (atoms.size() != 2)
        return setcell(s, atoms);
    auto row = int32_t(atom_getlong(&atoms[0])), column = int32_t(atom_getlong(&atoms[1]));
    auto& found = cell(row, column);
    found.is_marked = true;
    jdataview_redrawrow(dv, id_of(row + 1));
    auto cell_atoms = atoms_of(row, column, found.value);
    outlet_list(m_out, nullptr, 3, cell_atoms.data());
}

void NumberGrid::setscroll(double horizontal, double vertical)
{
    double from = 0, to = 0, start = 0, across = 0, down = 0;
    bool is_shown = jdataview_gethorizscrollvalues(dv, &from, &to, &start, &across) == 0
        && jdataview_getvertscrollvalues(dv, &from, &to, &start, &down) == 0;
    jdataview_sethorizscrollvalues(dv, horizontal, across);
    jdataview_setvertscrollvalues(dv, vertical, down);
    post(is_shown ? "scroller call succeeded" : "scroller call problematic");
}

}

void jdatatest_initclass()
{
    DataTest::set_up();
    NumberGrid::set_up();
}
