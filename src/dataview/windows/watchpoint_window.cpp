#include "dataview/windows/watchpoint_window.h"

#include <kiv/convenience.h>
#include <kiv/font.h>
#include <kiv/jgraphics.h>
#include <kiv/jpatcher.h>
#include <kiv/patcherview.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/texteditor.h>
#include <kiv/textlayout.h>
#include <kiv/translation.h>

#include <algorithm>

#include "app/services/to_watchpoint_list.h"
#include "app/services/tool_patcher.h"
#include "app/services/wiretap.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/messages/message_stack.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "dataview/model/dataview.h"
#include "dataview/table/cells.h"
#include "dataview/windows/window_boxes.h"
#include "dataview/windows/window_table.h"
#include "files/preferences/preferences.h"
#include "objects/common/to_text_window.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/to_view_owner.h"

namespace {

constexpr const char* columns_file = "tapwindow.kivpref";

double window_rect[4] = { 200, 150, 560, 260 };      // where the next one opens

// ---- a row ----------------------------------------------------------------------------------------------------------

class TapDisplay : public kiv::Object {
public:
    enum Item { REMOVE, SHOW, RESET, SEPARATOR, TOGGLE_HISTORY, CLEAR_HISTORY, OPEN_HISTORY, ITEM_COUNT };

    TapDisplay(t_wiretap* w, t_jdataview* table)
        : wiretap(w)
        , m_table(table)
    {
        int32_t has_title = 0;
        m_title = jpatcher_get_displaytitle(&has_title, w->cord->patcher);
        object_attach_byptr_register(this, w, sym::nobox);
        jdataview_addrow(table, this);
    }
    void closed()
    {
        object_detach_byptr(this, wiretap);
        jdataview_deleterow(m_table, this);
    }
    void notify(t_symbol*, t_symbol* message, void*, void*)
    {
        if (message == sym::free)
            object_free(this);
        else if (message == sym::attr_modified)
            jdataview_redrawrow(m_table, this);
    }

    std::string text(t_symbol* column);
    void set_info(const std::string& step, int32_t id, int32_t mode);
    void choose(int32_t item);

    t_wiretap* wiretap;

private:
    void open_history();

    t_jdataview* m_table;
    t_symbol* m_title;
    kiv::QueueElement m_removal { this,      // the row can't go while its menu is answered
        [](void* x) { static_cast<TapDisplay*>(x)->set_info(transaction_label(sym::Remove_Watchpoint), 0, 0); } };
};

std::string TapDisplay::text(t_symbol* column)
{
    constexpr size_t shown_history = 3;
    if (column == sym::classname)
        return wiretap->sender_class()->name;
    if (column == sym::patchername)
        return m_title->name;
    auto atoms = wiretap->with_record([=](auto& r) -> std::vector<t_atom> {
        if (column == sym::value)
            return r.last_message;
        if (column == sym::count)
            return { as_atom(r.count) };
        if (column != sym::history || r.history.empty())
            return {};
        return { r.history.rbegin() + 1, r.history.rbegin() + ptrdiff_t(std::min(r.history.size(), shown_history + 1)) };
    });
    return atoms_text(atoms);
}

void TapDisplay::set_info(const std::string& step, int32_t id, int32_t mode)
{
    auto* controller = controller_of(wiretap->cord->patcher);
    if (!controller)
        return;
    Transaction transaction(controller, step);
    auto message = edits::setattr(sym::wiretap_info, atoms_of(id, mode), atoms_of(static_cast<t_object*>(wiretap->cord)));
    controller->set_attribute(message.name, message.atoms);
}

void TapDisplay::open_history()
{
    auto atoms = wiretap->with_record([](auto& r) { return std::vector(r.history.begin(), r.history.end()); });
    auto* editor = jed_new(nullptr, JED_HIDDEN);
    if (!editor)
        return;
    auto title = std::string(str_tr("Wiretap History")) + " (" + wiretap->sender_class()->name + ')';
    to_text_window::settext(editor, atoms_text(atoms).c_str(), sym::utf_8);
    object_attr_setsym(editor, sym::title, gensym(title.c_str()));
    object_attr_setchar(editor, sym::scratch, 1);
    object_attr_setchar(editor, sym::visible, 1);
}

void TapDisplay::choose(int32_t item)
{
    switch (item) {
    case REMOVE: m_removal.set(); break;
    case SHOW: wiretap->cord->patcher->vis(); break;
    case RESET: wiretap->with_record([](auto& r) { r.count = 0; }); break;
    case TOGGLE_HISTORY: wiretap->with_record([](auto& r) { r.keeps_history = !r.keeps_history; }); break;
    case CLEAR_HISTORY: wiretap->with_record([](auto& r) { r.history.clear(); }); break;
    case OPEN_HISTORY: open_history(); break;
    }
}

// ---- the table ------------------------------------------------------------------------------------------------------

constexpr struct {
    const char *name, *heading;
    int32_t width, least, most;
} columns[] {
    { "number", "", 22, 22, 22 },
    { "action", "Action", 50, 40, 80 },
    { "classname", "Sender", 75, 50, 150 },
    { "patchername", "Patcher", 75, 50, 150 },
    { "value", "Value", 75, 50, 250 },
    { "count", "Count", 60, 30, 100 },
    { "history", "History", 100, 30, 350 },
};

class TapViewer : public TableBox<TapViewer, TapDisplay*> {
public:
    static void set_up();
    void fill(t_jdataview* table);
    void closed();

    std::string text(t_symbol* column, TapDisplay* row) { return row->text(column); }
    std::vector<t_atom> value(t_symbol* column, TapDisplay* row);
    CellMenu menu(t_symbol* column, TapDisplay* row);

    t_jrgba brgba { 1, 1, 1, 1 };
    t_jrgba frgba { 0.95, 0.95, 0.95, 1 };
    t_jrgba frgba2 { 0.65, 0.67, 0.75, 1 };

private:
    void add_row(t_wiretap* w) { kiv::make<TapDisplay>(w, dataview()); }
    void redraw_rows() { jdataview_redrawrow(dataview(), nullptr); }

    t_object* getrowobject(TapDisplay* row) { return row; }
    void columnclue(t_symbol* column, const char** group, const char** id, char* is_name, char*)
    {
        *group = "tapwindow";
        *id = column->name;
        *is_name = 1;
    }
    void cell_kind(t_symbol* column, TapDisplay*, int32_t* kind, int32_t* flags)
    {
        *kind = CELL_MENU;
        *flags = MENU_INDEX | MENU_SELECTS_ROW | (column == sym::number ? MENU_CUSTOM_PAINT : 0);
    }
    void set_value(t_symbol* column, TapDisplay* row, int32_t count, t_atom* value);
    void paint_number(t_object* view, t_symbol*, TapDisplay* row, double width, double, int32_t);
};

void TapViewer::set_up()
{
    TableClass<TapViewer> c("tapviewer");
    c.attribute<&TapViewer::brgba, jgraphics_attr_setrgba>("brgba").about({ .default_value = "1. 1. 1. 1.", .marks = "paint" });
    c.attribute<&TapViewer::frgba, jgraphics_attr_setrgba>("frgba").about(
        { .default_value = "0.95 0.95 0.95 1.", .marks = "paint" });
    c.attribute<&TapViewer::frgba2, jgraphics_attr_setrgba>("frgba2").about(
        { .default_value = "0.65 0.67 0.75 1.", .marks = "paint" });
    c.on<&TapViewer::add_row>(to_watchpoint_list::addwiretap)
        .on<&TapViewer::redraw_rows>(to_watchpoint_list::redrawrows)
        .on<&TapViewer::getrowobject>(to_client::getrowobject)
        .on<&TapViewer::columnclue>(to_client::columnclue, "columnclue")
        .on<&TapViewer::cell_kind>(to_client::rowcomponent, "menu_rowcomponent")
        .on<&TapViewer::set_value>(to_client::setvalue, "menu_setvalue")
        .on<&TapViewer::paint_number>(to_client::custompaint, "number_paint");
}

void TapViewer::fill(t_jdataview* table)
{
    jdataview_setautosizerightcolumn(table, 1);
    jdataview_setdragenabled(table, 0);
    set_row_colors(table, brgba, frgba, frgba2);
    jdataview_setcolumnheadercluemsg(table, sym::columnclue);
    for (auto& c : columns)
        add_sized_column(table, gensym(c.name), c.heading, c.width, c.least, c.most);
    for (auto* name : { sym::number, sym::action }) {
        jcolumn_setvaluemsg(jdataview_getnamedcolumn(table, name), sym::menu_setvalue, nullptr, nullptr);
        jcolumn_setrowcomponentmsg(jdataview_getnamedcolumn(table, name), sym::menu_rowcomponent);
    }
    jcolumn_setcustompaint(jdataview_getnamedcolumn(table, sym::number), sym::number_paint);
    for (auto* w : all_wiretaps())
        add_row(w);
    wiretap_setviewer(this);
}

void TapViewer::closed()
{
    wiretap_setviewer(nullptr);
    for (auto* row : dataview()->sections[0]->rows.ids())
        object_free(row);
    TableBox::closed();
}

std::vector<t_atom> TapViewer::value(t_symbol* column, TapDisplay* row)
{
    return column == sym::action ? std::vector { as_atom(row->wiretap->flags) } : std::vector<t_atom>();
}

CellMenu TapViewer::menu(t_symbol* column, TapDisplay* row)
{
    if (column == sym::action)
        return { { { "none" }, { "watch" }, { "break" }, { "break/watch" } }, row->wiretap->flags };
    auto [keeps_history, has_history] =
        row->wiretap->with_record([](auto& r) { return std::pair(r.keeps_history, !r.history.empty()); });
    return { { { "Remove Watchpoint", !is_message_held() }, { "Show in Patcher" }, { "Reset Count" }, { "-" },
        { keeps_history ? "Disable History" : "Enable History" }, { "Clear History", has_history },
        { "Open History in Text Window", has_history } } };
}

void TapViewer::set_value(t_symbol* column, TapDisplay* row, int32_t count, t_atom* value)
{
    if (count < 1 || !is_object(row))
        return;
    if (int32_t item = atom_getlong(value); column == sym::number)
        row->choose(item);
    else if (item != row->wiretap->flags)
        row->set_info(str_tr("Modify Watchpoint"), row->wiretap->id, item);
    redraw_rows();
}

void TapViewer::paint_number(t_object* view, t_symbol*, TapDisplay* row, double width, double, int32_t)
{
    constexpr t_jrgba watching { 235 / 255.0, 161 / 255.0, 88 / 255.0, 1 }, breaking { 221 / 255.0, 70 / 255.0, 82 / 255.0, 1 },
        plain { 204 / 255.0, 219 / 255.0, 204 / 255.0, 1 };
    auto* g = patcherview_get_jgraphics(view);
    double middle = width / 2;
    auto fill_circle = [&](t_jrgba color, double alpha, double corner, double size) {
        jgraphics_set_source_rgba(g, color.red, color.green, color.blue, alpha);
        jgraphics_ellipse(g, corner, corner, size, size);
        jgraphics_fill(g);
    };
    int32_t mode = row->wiretap->flags;
    fill_circle(mode & WIRETAP_WATCH ? watching : mode & WIRETAP_BREAK ? breaking : plain, 1, middle - 8, 16);
    if (mode == (WIRETAP_WATCH | WIRETAP_BREAK))
        fill_circle(breaking, is_tracing_messages() ? 1 : 0.68, middle - 5, 9);

    double grey = mode != 0;
    t_jrgba text_color { grey, grey, grey, 1 };
    auto* font = jfont_create("Arial", 0, 1, 11.5 * jgraphics_getfontscale());
    auto* layout = jtextlayout_create();
    jtextlayout_set(layout, std::to_string(row->wiretap->id).c_str(), font, std::round(middle - 4), std::round(middle - 7), 20,
        20, JUSTIFY_LEFT | JUSTIFY_TOP, LAYOUT_ONE_LINE);
    jtextlayout_settextcolor(layout, &text_color);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

// ---- the window -----------------------------------------------------------------------------------------------------

// It is freed with its window.
struct TapController : kiv::Object {
    TapController();
    void closed();
    void view_hidden(t_object*) { save_columns(); }
    void save_columns();
    void notify(t_symbol*, t_symbol* message, void* sender, void*);

    ToolPatcher window { this };
    TapViewer* viewer = nullptr;
};

TapController* open_window;

TapController::TapController()
{
    constexpr const char* box = "@kivclass tapviewer @rowheight 21. @frgba .97 .97 .89 1.0 @brgba 1.0 1.0 1.0 1.0";
    window.open(make_tool_patcher(window_rect, "Watchpoints", sym::empty));
    viewer = static_cast<TapViewer*>(fill_with_box(window, box, system_fontname(), 14));
    if (!viewer)
        post("could not make tapviewer");
    t_pathid folder = 0;
    t_dictionary* widths = nullptr;
    if (viewer && preferences_getfolder(nullptr, 0, &folder) == 0 && path_fileexists(columns_file, folder)
        && dictionary_read(columns_file, folder, &widths) == 0 && widths)
        jdataview_restorecolumnwidths(viewer->dataview(), widths);
    object_free(widths);
}

void TapController::closed()
{
    open_window = nullptr;
    if (window.view())
        save_columns();
    window.keep_rect(window_rect);
    window.close();
}

void TapController::save_columns()
{
    t_pathid folder = 0;
    t_dictionary* widths = nullptr;
    if (is_object(viewer))
        jdataview_savecolumnwidths(viewer->dataview(), &widths);
    if (widths && preferences_getfolder(nullptr, 1, &folder) == 0)
        dictionary_write(widths, columns_file, folder);
    object_free(widths);
}

void TapController::notify(t_symbol*, t_symbol* message, void* sender, void*)
{
    if (window.was_freed(message, sender))
        object_free(this);
}

void tapcontroller_show()
{
    if (!open_window)
        open_window = kiv::make<TapController>();
    open_window->window.show();
}

int32_t get_rect(int32_t* argc, t_atom** argv)
{
    return get_window_rect(open_window ? open_window->window.view() : nullptr, window_rect, argc, argv);
}

int32_t set_rect(int32_t argc, t_atom* argv) { return argc < 4 ? -1 : atom_getdouble_array(argc, argv, 4, window_rect); }

}

void wiretap_initclass()
{
    t_wiretap::set_up();
    TapViewer::set_up();
    kiv::Class<TapDisplay>("tapdisplay", sym::nobox).raw<&TapDisplay::notify>("notify");
    kiv::Class<TapController>("tapcontroller", sym::nobox)
        .raw<&TapController::notify>("notify")
        .on<&TapController::view_hidden>(to_view_owner::patcherview_invis);
    sym::tapcontroller_show->thing = reinterpret_cast<t_object*>(tapcontroller_show);
    preferences_define("tapwindow_rect", "atom", "Wiretap Window Location", "rect", "Windows", 0, get_rect, set_rect, 0);
}
