// The window in which the user switches MIDI ports on and off and gives them letters and channels: a locked patcher with one
// box, whose table has a row for every port there was when the window was opened, until that port goes.
#include "dataview/windows/midi_setup_window.h"

#include <kiv/post.h>
#include <kiv/queue.h>
#include <kiv/translation.h>
#include <kiv/uibox.h>

#include "app/kiv/kiv_messages.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "dataview/model/dataview.h"
#include "dataview/table/cells.h"
#include "dataview/windows/tool_patcher.h"
#include "dataview/windows/window_table.h"
#include "objects/midi/midi_setup.h"
#include "objects/midi/midi_system.h"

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

class DeviceViewer : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_INLETSLAST | JBOX_GROWBOTH;

    static void set_up();
    void ready();
    void closed();

    void newpatcherview(t_object* view)
    {
        ready();      // a view that is open already hears of the box first
        jdataview_patchervis(dataview(), view, this);
    }
    void freepatcherview(t_object* view) { jdataview_patcherinvis(dataview(), view); }

    void getcelltext(t_symbol* column, MidiPortRow* row, char* text, int32_t size)
    {
        std::snprintf(text, size_t(size), "%s", row->text(column).c_str());
    }
    void getcellvalue(t_symbol* column, MidiPortRow* row, int32_t* count, t_atom* value)
    {
        auto atoms = row->value(column);
        *count = int32_t(atoms.size());
        std::copy(atoms.begin(), atoms.end(), value);
    }
    void getcellmenu(t_symbol* column, MidiPortRow* row, int32_t* count, t_atom* items, char** enabled, int32_t* ticked);
    void getrowcolor(MidiPortRow* row, int32_t is_odd, t_jrgba* color);
    void cell_kind(t_symbol* column, MidiPortRow*, int32_t* kind, int32_t* flags);
    void set_value(t_symbol* column, MidiPortRow* row, int32_t count, t_atom* value);
    void port_deleted(t_sysmidi_port* port);

    t_object* dv = nullptr;
    double rowheight = 18;
    double instripe1[4] { .96, .97, .835, 1 };
    double instripe2[4] { 0.99, 0.99, 0.878, 1 };
    double outstripe1[4] { .90, .95, .937, 1 };
    double outstripe2[4] { .933, 1, 1, 1 };
    double frgba2[4] { 0.65, 0.67, 0.75, 1 };

private:
    t_jdataview* dataview() const { return static_cast<t_jdataview*>(dv); }

    std::vector<MidiPortRow*> m_rows;
};

// The object that owns the MIDI Setup window's patcher; it is freed with that patcher.
class MidiSetup : public kiv::Object {
public:
    MidiSetup();
    void closed();
    void notify(t_symbol*, t_symbol* message, void* sender, void*);

    t_jpatcher* patcher = nullptr;
    DeviceViewer* viewer = nullptr;
};

MidiSetup* open_window;

t_jrgba rgba(const double (&color)[4]) { return { color[0], color[1], color[2], color[3] }; }

void DeviceViewer::set_up()
{
    constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    kiv::BoxClass<DeviceViewer> c("deviceviewer", JBOXCLASS_FONT | JBOXCLASS_COLOR);
    c.attribute<&DeviceViewer::dv>("dv", read_only);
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
    c.attribute<&DeviceViewer::rowheight>("rowheight").about({ .default_value = "18" });
    c.about("patching_rect", { .default_value = "0. 0. 200. 200." });
    c.raw<&DeviceViewer::getcelltext>("getcelltext")
        .raw<&DeviceViewer::getcellvalue>("getcellvalue")
        .raw<&DeviceViewer::getcellmenu>("getcellmenu")
        .raw<&DeviceViewer::getrowcolor>("getrowcolor")
        .raw<&DeviceViewer::newpatcherview>("newpatcherview")
        .raw<&DeviceViewer::freepatcherview>("freepatcherview")
        .raw<&DeviceViewer::port_deleted>("inportdeleted")
        .raw<&DeviceViewer::port_deleted>("outportdeleted")
        .raw<jdataview_containersizechange>("containersizechange")
        .raw<jbox_notify>("notify");
    for (auto* name : { "enable_rowcomponent", "abbrev_rowcomponent", "offset_rowcomponent" })
        c.raw<&DeviceViewer::cell_kind>(name);
    for (auto* name : { "enable_setvalue", "abbrev_setvalue", "offset_setvalue" })
        c.raw<&DeviceViewer::set_value>(name);
}

void DeviceViewer::ready()
{
    if (dv)
        return;
    auto* view = make_window_table(this, rowheight, fontname, fontsize);
    dv = view;
    jdataview_setdragenabled(view, 0);
    set_row_colors(view, instripe1, instripe2, frgba2);
    for (auto& c : columns()) {
        auto* column = add_sized_column(view, c.name, c.label, c.width, c.least, c.most);
        jcolumn_sethideable(column, c.is_hideable);
        if (c.set_message) {
            jcolumn_setvaluemsg(column, gensym(c.set_message), nullptr, nullptr);
            jcolumn_setrowcomponentmsg(column, gensym((std::string(c.name->name) + "_rowcomponent").c_str()));
        }
    }
    m_rows = make_midi_port_rows(this);
    for (auto* row : m_rows)
        jdataview_addrow(view, row);
}

void DeviceViewer::closed()
{
    object_free(dv);
    for (auto* row : m_rows)
        object_free(row);
}

void DeviceViewer::getcellmenu(t_symbol* column, MidiPortRow* row, int32_t* count, t_atom* items, char** enabled, int32_t* ticked)
{
    auto menu = row->menu(column);
    auto value = row->value(column);
    *count = std::min(*count, int32_t(menu.size()));
    std::copy_n(menu.begin(), *count, items);
    *enabled = static_cast<char*>(sysmem_newptr(menu.size()));
    std::fill_n(*enabled, menu.size(), 1);
    *ticked = value.empty() ? -1 : int32_t(atom_getlong(&value[0]));
}

void DeviceViewer::getrowcolor(MidiPortRow* row, int32_t is_odd, t_jrgba* color)
{
    if (row->is_input)
        *color = rgba(is_odd ? instripe1 : instripe2);
    else
        *color = rgba(is_odd ? outstripe1 : outstripe2);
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

DeviceViewer* make_viewer(t_jpatcher* patcher)
{
    auto* viewer = fill_with_box(patcher, "@kivclass deviceviewer @rowheight 21.", system_fontname(), 14);
    if (!viewer)
        post("could not make deviceviewer");
    return static_cast<DeviceViewer*>(viewer);
}

MidiSetup::MidiSetup()
    : patcher(make_tool_patcher(window_rect, "MIDI Setup", sym::empty))
    , viewer(make_viewer(patcher))
{
    object_attach_byptr_register(this, patcher, sym::nobox);
}

void MidiSetup::closed()
{
    open_window = nullptr;
    if (auto* p = std::exchange(patcher, nullptr)) {
        object_detach_byptr(this, p);
        object_free(p);
    }
}

void MidiSetup::notify(t_symbol*, t_symbol* message, void* sender, void*)
{
    if (message != sym::free || sender != patcher)
        return;
    if (auto* view = jpatcher_get_firstview(patcher))
        object_attr_getdouble_array(view, sym::rect, 4, window_rect);
    else
        object_attr_getdouble_array(patcher, sym::defrect, 4, window_rect);
    patcher = nullptr;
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
    object_method(open_window->patcher, sym::front);
}

}

void midisetup_open()
{
    defer_low(
        nullptr, [](void*, t_symbol*, int32_t, t_atom*) { open_now(); }, nullptr, 0, nullptr);
}

void midisetupwindow_init()
{
    static constexpr KivMessage messages[] = { on_main_thread<open>("midisetup") };
    kiv_addmessages(messages);
    midi_hooks.open_setup_window = midisetup_open;
    midi_hooks.ports_changed = [] {
        if (open_window && open_window->viewer)
            jbox_redraw(open_window->viewer);
    };
}
