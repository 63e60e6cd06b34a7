// The window of the console: an ordinary locked patcher with one box in it, and the object that owns both and takes the
// window's commands. The patcher goes when the user closes the window, and a new one is made when it is shown again; the
// rows stay with the viewer.
#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/console.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/patcherview.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/util.h>

#include <cstring>

#include "app/kiv/kiv_menus.h"
#include "app/kiv/kiv_messages.h"
#include "app/loading/loader.h"
#include "app/menus/command_table.h"
#include "app/services/to_shown.h"
#include "app/services/to_window.h"
#include "app/services/tool_patcher.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/text/atom_text.h"
#include "dataview/console/console.h"
#include "dataview/table/component.h"
#include "dataview/windows/window_boxes.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "graphics/drawing/convert.h"
#include "objects/hooks.h"
#include "patcherview/view/frame_messages.h"
#include "patcherview/view/to_view_owner.h"
#include "patcherview/view/view.h"
#include "system/system.h"
#include "ui/input/text_clipboard.h"
#include "ui/panels/font_panel.h"
#include "ui/panels/to_font_panel.h"
#include "ui/windows/window_object.h"

namespace {

constexpr const char* state_file = "kivwindow.kivpref";

double window_rect[4] = { 730, 100, 575, 480 };

class KivWindow : public kiv::Object {
public:
    static void set_up();
    KivWindow();
    void closed();

    void show();
    void notify(t_symbol*, t_symbol* message, void* sender, void*) { window.was_freed(message, sender); }
    void patcherview_invis(t_object* view);
    int32_t saveto(const char* name, t_pathid path, int32_t);
    int32_t gettypelist(int32_t* count, uint32_t** types);
    int32_t getdeftype(uint32_t* type);
    int32_t getdefext(char* extension);
    bool dropfiles(t_object*, double, double, int32_t count, t_atom* atoms);
    void fontinfochanged();
    std::vector<t_object*> selectedboxes() const;      // the box of the first selected row, if it has one

    // The commands, for the view that has the user's attention.
    std::vector<void*> selected() const { return jdataview_getselectedrows(dataview(), target()); }
    ConsoleRow* selected_row() const;      // the one selected row, if its object still lives
    bool copy();
    void remove_selected();
    void inspect();
    void save_window(int32_t (t_jwind::*save)());

    t_object* target() const;             // the view that shows the list in the window that the user works in, or null
    t_object* sidebar_owner() const;      // the view in whose sidebar the target is; null for the console's own window

    t_jdataview* dataview() const { return viewer->dataview(); }
    bool is_visible() const { return window.view() && patcherview_get_visible(window.view()); }

    KivViewer* viewer;
    ToolPatcher window { this };
    t_dictionary* widths = nullptr;      // of the columns
};

KivWindow* console;

struct Reader : PostReader {
    void add_row(PostRow row) override { console->viewer->add_row(std::move(row)); }
    bool add_to_last_row(const std::string& text) override { return console->viewer->add_to_last_row(text); }
    void rows_end() override { console->viewer->show_new_rows(); }
} reader;

KivWindow* get_console()
{
    if (!console) {
        console = kiv::make<KivWindow>();
        set_post_reader(&reader);
        quittask_install([](void*) { jkivwindow_savepreferences(); }, nullptr);
    }
    return console;
}

KivWindow::KivWindow()
    : viewer(kiv::make<KivViewer>())
{
    t_pathid folder = 0;
    if (preferences_getfolder(nullptr, 0, &folder) == 0 && path_fileexists(state_file, folder))
        dictionary_read(state_file, folder, &widths);
}

void KivWindow::closed()
{
    set_post_reader(nullptr);
    window.close();
    object_free(viewer);
    object_free(widths);
}

// ---- showing and closing ------------------------------------------------------------------------------------------------

void KivWindow::show()
{
    if (!window)
        window.open(jkivwindow_newpatcher());
    if (!window.view()) {
        if (widths)
            jdataview_restorecolumnwidths(dataview(), widths);
        object_attr_setlong(window.make_view(), sym::listwindow, 0);
        jpatcher_patchernotify(window, sym::imbed);
    }
    window.show();
    object_attr_setlong(sym::kiv->thing, sym::kivatstartup, 1);
}

void KivWindow::patcherview_invis(t_object* closing)
{
    if (closing != window.view())
        return;
    window.keep_rect(window_rect);
    object_attr_setdouble_array(window, sym::defrect, 4, window_rect);
    object_free(widths);
    jdataview_savecolumnwidths(dataview(), &widths);
    if (!object_attr_getlong(sym::kiv->thing, sym::quitting))
        object_attr_setlong(sym::kiv->thing, sym::kivatstartup, 0);
}

// ---- files --------------------------------------------------------------------------------------------------------------

int32_t KivWindow::saveto(const char* name, t_pathid path, int32_t)
{
    auto text = jdataview_rowstotext(dataview(), jdataview_getrowids(dataview()));
    if (text.empty())
        return 0;
    int32_t failure = write_file(name, t_pathid(path), text);
    if (failure)
        error("%s: could not be saved", name);
    return failure;
}

int32_t KivWindow::gettypelist(int32_t* count, uint32_t** types)
{
    *types = static_cast<uint32_t*>(sysmem_newptr(sizeof **types));
    *count = 1;
    return getdeftype(*types);
}

int32_t KivWindow::getdeftype(uint32_t* type)
{
    *type = kiv::file_type("TEXT");
    return 0;
}

int32_t KivWindow::getdefext(char* extension)
{
    std::strcpy(extension, ".txt");
    return 0;
}

bool KivWindow::dropfiles(t_object*, double, double, int32_t count, t_atom* atoms)
{
    for (auto& atom : std::span(atoms, size_t(std::max(count, 0)))) {
        auto full_name = atoms_text({ &atom, 1 }, ATOM_TEXT_PLAIN);
        char name[name_size];
        t_pathid path = 0;
        if (atom.type != ATOM_LONG && atom.type != ATOM_FLOAT && path_frompathname(full_name.c_str(), &path, name) == 0)
            open_chosen_file(name, path);
    }
    return true;
}

// ---- commands -----------------------------------------------------------------------------------------------------------

t_patcherview* root_of(t_object* view)
{
    auto* shown = as_view(view);
    return shown ? shown->root() : nullptr;
}

t_object* KivWindow::target() const
{
    auto* used = root_of(to_window::getassoc(object_attr_getobj(sym::kiv->thing, sym::activewindow)));
    for (auto* list : dataview()->components)
        if (used && root_of(list->view()) == used)
            return list->view();
    return nullptr;
}

ConsoleRow* KivWindow::selected_row() const
{
    auto rows = selected();
    auto* row = rows.size() == 1 ? static_cast<ConsoleRow*>(rows[0]) : nullptr;
    return row && row->object() ? row : nullptr;
}

bool KivWindow::copy()
{
    auto text = jdataview_rowstotext(dataview(), selected());
    if (!text.empty())
        copy_to_clipboard(text_of(text));
    return !text.empty();
}

// Removes the selected rows. The rows that move into their places are not selected.
void KivWindow::remove_selected()
{
    auto rows = selected();
    jdataview_deselectall(dataview(), target());
    viewer->remove(rows);
}

t_object* KivWindow::sidebar_owner() const
{
    auto* root = root_of(target());
    return root == window.view() ? nullptr : root;
}

// Without a row to inspect, the console in a sidebar gives way to the inspector of that window.
void KivWindow::inspect()
{
    if (auto* row = selected_row()) {
        void* object = row->object();
        object_inspect(1, &object);
    } else if (auto* owner = sidebar_owner()) {
        object_method_typed(owner, sym::inspector, 0, nullptr, nullptr);
    }
}

void KivWindow::save_window(int32_t (t_jwind::*save)())
{
    if (auto* x = as_jwind(to_shown::getwind(window.view())))
        (x->*save)();
}

std::vector<t_object*> KivWindow::selectedboxes() const
{
    auto rows = selected();
    void* object = rows.empty() ? nullptr : static_cast<ConsoleRow*>(rows[0])->object();
    void* box = nullptr;
    if (object)
        object_obex_lookup(object, sym::hash_B, &box);
    return box ? std::vector { static_cast<t_object*>(box) } : std::vector<t_object*>();
}

bool has_selection(KivWindow& w) { return !w.selected().empty(); }
bool has_living_row(KivWindow& w) { return w.selected_row() != nullptr; }
bool can_inspect(KivWindow& w) { return has_living_row(w) || w.sidebar_owner(); }
bool has_window(KivWindow& w) { return w.window.view() != nullptr; }

constexpr Command<KivWindow> commands[] = {
    { "cut",
        [](KivWindow& w) {
            if (w.copy())
                w.remove_selected();
        },
        has_selection },
    { "copy", [](KivWindow& w) { w.copy(); }, has_selection },
    { "clr", [](KivWindow& w) { w.remove_selected(); }, has_selection },
    { "selectall", [](KivWindow& w) { jdataview_selectall(w.dataview(), w.target()); } },
    { "windsaveas", [](KivWindow& w) { w.save_window(&t_jwind::save_as); }, has_window },
    { "windsave", [](KivWindow& w) { w.save_window(&t_jwind::save); }, has_window },
    { "sortbytime",
        [](KivWindow& w) {
            jdataview_sort(w.dataview(), sym::order, 1);
            jdataview_setsortcolumn(w.dataview(), sym::order);      // or the arrow stays on another heading
        } },
    { "reveal", [](KivWindow& w) { show_row(w.selected_row()); }, has_living_row },
    { "dialog", [](KivWindow& w) { w.inspect(); }, can_inspect },
    { "kivclearall", [](KivWindow& w) { w.viewer->clear(); } },
};

// ---- the user's settings ------------------------------------------------------------------------------------------------

void KivWindow::fontinfochanged()
{
    if (auto* name = object_attr_getsym(this, sym::fontname); name && name != sym::empty)
        console_font.name = name;
    if (int32_t size = object_attr_getlong(this, sym::fontsize); size > 0)
        console_font.size = size;
    viewer->apply_font();
}

int32_t set_rect(int32_t argc, t_atom* argv)
{
    if (argc < 4)
        return -1;
    atom_getdouble_array(argc, argv, 4, window_rect);
    window_rect[2] = std::max(window_rect[2], 100.0);
    window_rect[3] = std::max(window_rect[3], 100.0);
    return 0;
}

int32_t get_rect(int32_t* argc, t_atom** argv)
{
    return get_window_rect(console ? console->window.view() : nullptr, window_rect, argc, argv);
}

// Shows a font that was chosen among the preferences, also in the font panel.
void show_font()
{
    if (!console)
        return;
    fontpanel_setfont(0, console_font.size, console_font.name, console);
    console->viewer->apply_font();
}

int32_t set_fontname(int32_t argc, t_atom* argv)
{
    bool is_text = argc > 0 && argv->type != ATOM_LONG && argv->type != ATOM_FLOAT;
    console_font.name = is_text ? gensym(atoms_text({ argv, 1 }, ATOM_TEXT_PLAIN).c_str()) : sym::empty;
    show_font();
    return 0;
}

int32_t get_fontname(int32_t* argc, t_atom** argv)
{
    auto atom = as_atom(console_font.name);
    return atoms_copyout(argc, argv, 1, &atom);
}

int32_t set_fontsize(int32_t argc, t_atom* argv)
{
    if (int32_t size = argc > 0 ? int32_t(atom_getlong(argv)) : 0; size > 0)
        console_font.size = size;
    show_font();
    return 0;
}

int32_t get_fontsize(int32_t* argc, t_atom** argv)
{
    auto atom = as_atom(console_font.size);
    return atoms_copyout(argc, argv, 1, &atom);
}

// Shows the console. When a menu sends the message, the atoms hold the id of its entry.
void show_console(t_symbol*, kiv::Atoms atoms)
{
    jkivwindow_showfromactivewindow();
    if (!atoms.empty())
        jmenu_sendwindowmenuindex(atom_getlong(&atoms[0]));
}

void KivWindow::set_up()
{
    kiv::Class<KivWindow> c("jkivwindow", sym::nobox);
    c.raw<&KivWindow::notify>("notify")
        .on<&KivWindow::saveto>(to_shown::saveto)
        .on<&KivWindow::patcherview_invis>(to_view_owner::patcherview_invis)
        .raw<method_true>("caninspect")
        .on<&KivWindow::gettypelist>(to_shown::gettypelist)
        .on<&KivWindow::getdeftype>(to_shown::getdeftype)
        .on<&KivWindow::getdefext>(to_shown::getdefext)
        .on<&KivWindow::dropfiles>(to_view_owner::dropfiles)
        .on<&KivWindow::fontinfochanged>(to_font_target::fontinfochanged);
    fontpanel_addclientattrs(c.get());
    c.attribute<&KivWindow::selectedboxes>("selectedboxes");
    add_commands<commands>(c);
}

}

t_object* jkivwindow_get() { return get_console(); }
KivViewer* console_viewer() { return get_console()->viewer; }

t_jpatcher* jkivwindow_newpatcher() noexcept
{
    auto* p = make_tool_patcher(window_rect, "Kiv Runtime", sym::kivwindow);
    object_attr_setsym(p, sym::defaultfocusbox, sym::thekivviewer);
    fill_with_box(p, "@kivclass kivviewerbox @varname thekivviewer", console_font.name, console_font.size);
    fontpanel_setfont(0, console_font.size, console_font.name, get_console());
    return p;
}

t_object* jkivwindow_makeview(t_jpatcher* p, t_symbol* window_kind) noexcept
{
    auto* view = make_tool_view(p, get_console(), window_kind ? window_kind : sym::jwind);
    object_attr_setlong(view, sym::listwindow, 0);
    return view;
}

void jkivwindow_show() noexcept { get_console()->show(); }
int32_t jkivwindow_isvisible() noexcept { return console && console->is_visible(); }

void jkivwindow_showfromactivewindow() noexcept
{
    auto* window = object_attr_getobj(sym::kiv->thing, sym::activewindow);
    auto* owner = to_window::getassoc(window);
    if (auto* view = as_view(owner))
        show_console_from(view);
    else
        jkivwindow_show();
}

void jkivwindow_savepreferences() noexcept
{
    if (!console)
        return;
    t_pathid folder = 0;
    if (console->is_visible())
        console->patcherview_invis(console->window.view());
    if (console->widths && preferences_getfolder(nullptr, 1, &folder) == 0)
        dictionary_write(console->widths, state_file, folder);
    object_free(console);      // first, because its patcher's boxes still ask for the console while they are freed
    console = nullptr;
}

void jkivwindow_initclass()
{
    static constexpr KivMessage messages[] = { on_main_thread<show_console>("kivwindow") };
    kiv_addmessages(messages);
    console_font.name = sym::Arial;
    preferences_define("kivwindow_rect", "atom", "Kiv Window Location", nullptr, "Windows", 0, get_rect, set_rect, 0);
    preferences_define(
        "kivwindow_fontname", "symbol", "Kiv Window Font Name", nullptr, "Windows", 0, get_fontname, set_fontname, 0);
    preferences_define(
        "kivwindow_fontsize", "long", "Kiv Window Font Size", nullptr, "Windows", 0, get_fontsize, set_fontsize, 0);
    KivViewer::set_up();
    kivviewerbox_initclass();
    KivWindow::set_up();
    object_hooks.show_console = jkivwindow_showfromactivewindow;
}
