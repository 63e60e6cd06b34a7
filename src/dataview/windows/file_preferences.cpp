#include "dataview/windows/file_preferences.h"

#include <kiv/dataview.h>
#include <kiv/path.h>
#include <kiv/queue.h>
#include <kiv/translation.h>

#include <utility>

#include "app/services/tool_patcher.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "dataview/table/cells.h"
#include "dataview/windows/to_path_client.h"
#include "dataview/windows/window_boxes.h"
#include "dataview/windows/window_table.h"
#include "files/formats/file_types.h"
#include "objects/common/conversions.h"
#include "system/events/later.h"

namespace {

struct Column {
    t_symbol* name;
    const char* label;
    int32_t width;
    int32_t cell, flags;
};

std::span<const Column> columns()
{
    static const Column columns[] = {
        { sym::name, "Name", 140, CELL_LABEL, LABEL_SYMBOL },
        { sym::path, "Path", 320, CELL_LABEL, LABEL_SYMBOL | LABEL_BUTTON | LABEL_CHOOSES_FILE },
        { gensym("subfolders"), "Subfolders", 80, CELL_CHECKBOX, 0 },
    };
    return columns;
}

// A row's id is the slot's number. Behind the last one stands an empty row: a folder that is put there makes a new slot.
class PathViewer : public TableBox<PathViewer, t_word> {
public:
    static void set_up();
    void fill(t_jdataview* table);
    void show(t_object* client);

    std::string text(t_symbol* column, t_word slot);
    std::vector<t_atom> value(t_symbol* column, t_word slot);

private:
    void get_cell(t_symbol* column, t_word slot, int32_t* kind, int32_t* flags);
    void get_file_types(t_symbol* column, t_word slot, int32_t* count, uint32_t** types, char* must_free);
    void set_value(t_symbol* column, t_word slot, int32_t count, t_atom* value);
    void set_path(t_word slot, t_symbol* folder);

    t_word slot_count() const { return to_path_client::pathslot_getprefsize(m_client); }

    t_object* m_client = nullptr;
};

void PathViewer::fill(t_jdataview* table)
{
    for (auto& c : columns()) {
        auto* column = jdataview_addcolumn(table, c.name, nullptr);
        jcolumn_setlabel(column, gensym_tr(c.label));
        jcolumn_setwidth(column, c.width);
        jcolumn_setsortable(column, 0);
        jcolumn_setvaluemsg(column, sym::setcellvalue, nullptr, nullptr);
        jcolumn_setrowcomponentmsg(column, sym::getcellcomponent);
    }
}

void PathViewer::show(t_object* client)
{
    m_client = client;
    jdataview_clear(dataview());
    for (t_word slot = 1; slot <= slot_count() + 1; ++slot)
        jdataview_addrow(dataview(), reinterpret_cast<void*>(slot));
}

std::string PathViewer::text(t_symbol* column, t_word slot)
{
    t_symbol* found = sym::empty;
    if (slot <= slot_count())
        (column == sym::name ? to_path_client::pathslot_getname : to_path_client::pathslot_getpath)(
            m_client, int32_t(slot), &found);
    return name_of(found);
}

std::vector<t_atom> PathViewer::value(t_symbol*, t_word slot)
{
    int32_t flags = 0;
    if (slot <= slot_count())
        to_path_client::pathslot_getflags(m_client, int32_t(slot), &flags);
    return { as_atom(flags & 1) };
}

void PathViewer::get_cell(t_symbol* name, t_word slot, int32_t* kind, int32_t* flags)
{
    bool is_new = slot > slot_count();
    for (auto& column : columns()) {
        if (column.name != name)
            continue;
        *kind = is_new && name != sym::path ? CELL_NONE : column.cell;
        *flags = column.flags;
        if (!is_new && to_path_client::pathslot_isreadonly(m_client, int32_t(slot)))
            *flags = column.cell == CELL_LABEL ? LABEL_READONLY : CELL_DISABLED;
    }
}

void PathViewer::get_file_types(t_symbol*, t_word, int32_t* count, uint32_t** types, char* must_free)
{
    static uint32_t folder = folder_type;
    *count = 1;
    *types = &folder;
    *must_free = 0;
}

void PathViewer::set_value(t_symbol* column, t_word slot, int32_t count, t_atom* value)
{
    if (count < 1)
        return;
    if (column == sym::path)
        return set_path(slot, symbol_from(*value));
    if (column == sym::name)
        to_path_client::pathslot_setname(m_client, int32_t(slot), symbol_from(*value));
    else
        to_path_client::pathslot_setflags(m_client, int32_t(slot), int_from(*value));
    jdataview_redrawrow(dataview(), reinterpret_cast<void*>(slot));
}

// Sets a slot's folder. A slot that is given no folder is removed.
void PathViewer::set_path(t_word slot, t_symbol* folder)
{
    bool is_new = slot > slot_count();
    if (folder == sym::empty && is_new)
        return;
    if (is_new)
        to_path_client::pathslot_addslot(m_client, int32_t(slot), folder, 1, sym::empty);
    else if (folder == sym::empty)
        to_path_client::pathslot_removeslot(m_client, int32_t(slot));
    else
        to_path_client::pathslot_setpath(m_client, int32_t(slot), folder);
    auto refresh = [](PathViewer* viewer) { viewer->show(viewer->m_client); };
    later<refresh>(this);      // the cell that sent the message is still at work
}

void PathViewer::set_up()
{
    TableClass<PathViewer>("pathviewer")
        .raw<&PathViewer::get_cell>("getcellcomponent")
        .on<&PathViewer::get_file_types>(to_client::getcellfiletypes)
        .raw<&PathViewer::set_value>("setcellvalue");
}

class FilePreferences : public kiv::Object {
public:
    static FilePreferences* create(t_object* client) { return kiv::make<FilePreferences>(client); }
    explicit FilePreferences(t_object* client)
        : m_client(client)
    {
    }
    void closed() { m_window.close(); }
    void open();
    void notify(t_symbol*, t_symbol* message, void* sender, void*);

    t_symbol* title = sym::empty;

private:
    t_object* m_client;
    ToolPatcher m_window { this };
};

void FilePreferences::open()
{
    if (!m_window) {
        constexpr double rect[4] { 200, 120, 600, 300 };
        m_window.open(make_tool_patcher(rect, title == sym::empty ? "File Preferences" : title->name, sym::empty));
        if (auto* viewer = fill_with_box(m_window, "@kivclass pathviewer @rowheight 21.", sym::Arial, 12))
            static_cast<PathViewer*>(viewer)->show(m_client);
    }
    m_window.show();
}

void FilePreferences::notify(t_symbol*, t_symbol* message, void* sender, void*)
{
    if (m_window.was_freed(message, sender))
        to_path_client::wclose(m_client);
}

}

void filepreferences_open(t_object* x)
{
    if (object_class(x) == kiv::class_of<FilePreferences>)
        static_cast<FilePreferences*>(x)->open();
}

void pathviewer_initclass() { PathViewer::set_up(); }

void filepreferences_initclass()
{
    kiv::Class<FilePreferences>("filepreferences", sym::nobox)
        .raw<&FilePreferences::notify>("notify")
        .attribute<&FilePreferences::title>("title");
}
