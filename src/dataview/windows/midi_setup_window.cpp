// The window in which the user switches MIDI ports on and off and gives them letters and channels: a locked patcher with one
// box, whose table has a row for every port there was when the window was opened, until that port goes.
#include "dataview/windows/midi_setup_window.h"

#include <kiv/post.h>
#include <kiv/queue.h>

#include "app/kiv/kiv_messages.h"
#include "app/services/tool_patcher.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "dataview/model/dataview.h"
#include "dataview/table/cells.h"
#include "dataview/windows/window_boxes.h"
#include "dataview/windows/window_table.h"
#include "objects/midi/midi_setup.h"
#include "objects/midi/midi_system.h"
#include "system/events/later.h"
#include "system/midi/to_midi_box.h"

namespace {

double window_rect[4] = { 300, 100, 400, 400 };      // where the next one opens

struct Column {
    t_symbol* name;
    const char* label;
    int32_t width, least, most;
    bool is_hideable;
    const char* set_message;      // null for a column that only shows text
    int32_t cell;
};

std::span<const Column> columns()
{
    static const Column columns[] = {
        { sym::kind, "Type", 50, 40, 80, false, nullptr, CELL_NONE },
        { sym::enable, "On", 29, 21, 50, false, "enable_setvalue", CELL_CHECKBOX },
        { sym::name, "Name", 180, 50, 280, true, nullptr, CELL_NONE },
        { sym::abbrev, "Abbrev", 60, 30, 140, true, "abbrev_setvalue", CELL_MENU },
        { sym::offset, "Offset", 60, 30, 100, false, "offset_setvalue", CELL_MENU },
    };
    return columns;
}

class DeviceViewer : public TableBox<DeviceViewer, MidiPortRow*> {
public:
    static void set_up();
    void fill(t_jdataview* table);
    void closed();

    std::string text(t_symbol* column, MidiPortRow* row) { return row->text(column); }
    std::vector<t_atom> value(t_symbol* column, MidiPortRow* row) { return row->value(column); }
    CellMenu menu(t_symbol* column, MidiPortRow* row);
    void getrowcolor(MidiPortRow* row, int32_t is_odd, t_jrgba* color);
    void cell_kind(t_symbol* column, MidiPortRow*, int32_t* kind, int32_t* flags);
    void set_value(t_symbol* column, MidiPortRow* row, int32_t count, t_atom* value);
    void port_deleted(t_sysmidi_port* port);

    t_jrgba instripe1 { .96, .97, .835, 1 };
    t_jrgba instripe2 { 0.99, 0.99, 0.878, 1 };
    t_jrgba outstripe1 { .90, .95, .937, 1 };
    t_jrgba outstripe2 { .933, 1, 1, 1 };
    t_jrgba frgba2 { 0.65, 0.67, 0.75, 1 };

private:
    std::vector<MidiPortRow*> m_rows;
};

// It is freed with its window.
class MidiSetup : public kiv::Object {
public:
    MidiSetup();
    void closed();
    void notify(t_symbol*, t_symbol* message, void* sender, void*);

    ToolPatcher window { this };
    t_jbox* viewer = nullptr;
};

MidiSetup* open_window;

void DeviceViewer::set_up()
{
    TableClass<DeviceViewer> c("deviceviewer", JBOXCLASS_FONT | JBOXCLASS_COLOR);
    c.attribute<&DeviceViewer::instripe1, jgraphics_attr_setrgba>("instripe1")
        .about({ .default_value = ".96 .97 .835 1.", .marks = "paint" });
    c.attribute<&DeviceViewer::instripe2, jgraphics_attr_setrgba>("instripe2")
        .about({ .default_value = "0.99 0.99 0.878 1.", .marks = "paint" });
    c.attribute<&DeviceViewer::outstripe1, jgraphics_attr_setrgba>("outstripe1")
        .about({ .default_value = ".90 .95 .937 1.", .marks = "paint" });
    c.attribute<&DeviceViewer::outstripe2, jgraphics_attr_setrgba>("outstripe2")
        .about({ .default_value = ".933 1. 1. 1.", .marks = "paint" });
    c.attribute<&DeviceViewer::frgba2, jgraphics_attr_setrgba>("frgba2").about(
        { .default_value = "0.65 0.67 0.75 1.", .marks = "paint" });
    c.on<&DeviceViewer::getrowcolor>(to_client::getrowcolor)
        .on<&DeviceViewer::port_deleted>(to_midi_box::inportdeleted)
        .on<&DeviceViewer::port_deleted>(to_midi_box::outportdeleted);
    for (auto* name : { "enable_rowcomponent", "abbrev_rowcomponent", "offset_rowcomponent" })
        c.raw<&DeviceViewer::cell_kind>(name);
    for (auto* name : { "enable_setvalue", "abbrev_setvalue", "offset_setvalue" })
        c.raw<&DeviceViewer::set_value>(name);
}

void DeviceViewer::fill(t_jdataview* table)
{
    jdataview_setdragenabled(table, 0);
    set_row_colors(table, instripe1, instripe2, frgba2);
    for (auto& c : columns()) {
        auto* column = add_sized_column(table, c.name, c.label, c.width, c.least, c.most);
        jcolumn_sethideable(column, c.is_hideable);
        if (c.set_message) {
            jcolumn_setvaluemsg(column, gensym(c.set_message), nullptr, nullptr);
            jcolumn_setrowcomponentmsg(column, gensym((std::string(c.name->name) + "_rowcomponent").c_str()));
        }
    }
    m_rows = make_midi_port_rows(this);
    for (auto* row : m_rows)
        jdataview_addrow(table, row);
}

void DeviceViewer::closed()
{
    TableBox::closed();
    for (auto* row : m_rows)
        object_free(row);
}

CellMenu DeviceViewer::menu(t_symbol* column, MidiPortRow* row)
{
    auto items = row->menu(column);
    auto value = row->value(column);
    return { std::vector<CellMenu::Item>(items.begin(), items.end()), value.empty() ? -1 : atom_getlong(&value[0]) };
}

void DeviceViewer::getrowcolor(MidiPortRow* row, int32_t is_odd, t_jrgba* color)
{
    if (row->is_input)
        *color = is_odd ? instripe1 : instripe2;
    else
        *color = is_odd ? outstripe1 : outstripe2;
}

void DeviceViewer::cell_kind(t_symbol* name, MidiPortRow*, int32_t* kind, int32_t* flags)
{
    for (auto& column : columns())
        if (column.name == name)
            *kind = column.cell;
    *flags = *kind == CELL_MENU ? MENU_INDEX | MENU_SELECTS_ROW : 0;
}

void DeviceViewer::set_value(t_symbol* column, MidiPortRow* row, int32_t count, t_atom* value)
{
    if (count < 1)
        return;
    row->set(column, int32_t(atom_getlong(value)));
    jdataview_redrawrow(dataview(), row);
}

// The row itself stays until the window closes: one of its menus may be open.
void DeviceViewer::port_deleted(t_sysmidi_port* port)
{
    for (auto* row : m_rows)
        if (row->forget(port))
            jdataview_deleterow(dataview(), row);
}

// ---- the window ---------------------------------------------------------------------------------------------------------

MidiSetup::MidiSetup()
{
    window.open(make_tool_patcher(window_rect, "MIDI Setup", sym::empty));
    viewer = fill_with_box(window, "@kivclass deviceviewer @rowheight 21.", system_fontname(), 14);
    if (!viewer)
        post("could not make deviceviewer");
}

void MidiSetup::closed()
{
    open_window = nullptr;
    window.keep_rect(window_rect);
    window.close();
}

void MidiSetup::notify(t_symbol*, t_symbol* message, void* sender, void*)
{
    if (window.was_freed(message, sender))
        object_free(this);
}

void open(t_symbol*, kiv::Atoms) { midisetup_open(); }

void open_now()
{
    if (!kiv::class_of<MidiSetup>) {
        midisetup_initclass();
        DeviceViewer::set_up();
        kiv::Class<MidiSetup>("midisetup", sym::nobox).raw<&MidiSetup::notify>("notify");
    }
    if (!open_window)
        open_window = kiv::make<MidiSetup>();
    open_window->window.show();
}

}

void midisetup_open() { later<open_now>(); }

void midisetupwindow_init()
{
    static constexpr KivMessage messages[] = { on_main_thread<open>("midisetup") };
    kiv_addmessages(messages);
    midi_hooks.open_setup_window = midisetup_open;
    midi_hooks.ports_changed = [] {
        if (open_window && open_window->viewer)
            jdataview_redrawrow(static_cast<DeviceViewer*>(open_window->viewer)->dataview(), nullptr);
    };
}
