// The box "dvwindow": a double click opens a window with a "dict.view" on the box's own dictionary, a sample or one from a file.
#include <kiv/deferred.h>
#include <kiv/dictobj.h>
#include <kiv/filedialog.h>

#include <utility>

#include "app/services/tool_patcher.h"
#include "core/atoms/atom.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "dataview/model/dataview.h"
#include "dataview/tree/dictionary_view.h"
#include "dataview/windows/window_boxes.h"
#include "files/paths/names.h"

namespace {

constexpr const char* sample = R"({"orphan": "billy", "height": 45,
    "food": {"breakfast": "eggs", "calories": 100, "quality": "poor",
        "lunch": {"special": "waffles", "ismainmeal": 0,
            "hockey": {"slapshot": 100, "exciting": [{"battleship": "fever"}, 38]},
            "bruno": [1, "foo", 66.5, -1]},
        "dinner": "rice"},
    "sports": 19})";

double window_rect[4] { 200, 200, 600, 400 };

class DictionaryWindow : public kiv::Object {
public:
    static DictionaryWindow* create() { return kiv::make<DictionaryWindow>(); }
    static void set_up();
    DictionaryWindow() { dictobj_dictionaryfromstring(&m_dictionary, sample, 1, nullptr); }
    void closed();

private:
    void open();
    void read(t_symbol*, kiv::Atoms atoms);
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);
    void fit_box();

    t_dictionary* m_dictionary = nullptr;
    t_dictionary* m_shown = nullptr;      // held while the window is open
    ToolPatcher m_window { this };
    t_jbox* m_box = nullptr;
};

void DictionaryWindow::closed()
{
    m_window.close();
    object_free(m_shown);
    object_free(m_dictionary);
}

void DictionaryWindow::open()
{
    if (!m_window) {
        m_window.open(make_tool_patcher(window_rect, "Dictionary", sym::empty));
        m_box = fill_with_box(m_window, "@kivclass dictionaryview", system_fontname(), 13);
        object_retain(m_shown = m_dictionary);
        if (m_box)
            static_cast<DictionaryView*>(m_box)->show_given(m_shown);
    }
    m_window.show();
    fit_box();
}

void DictionaryWindow::fit_box()
{
    auto* view = m_window.view();
    if (!view)
        return;
    object_attr_getdouble_array(view, sym::rect, 4, window_rect);
    place_window_box(m_box, view, { 0, 0, window_rect[2], window_rect[3] });
}

void DictionaryWindow::notify(t_symbol*, t_symbol* message, void* sender, void* data)
{
    if (m_window.was_freed(message, sender))
        object_free(std::exchange(m_shown, nullptr));
    else if (sender == m_window.view() && changed_attribute(message, data) == sym::rect)
        fit_box();
}

// An open window goes on showing the dictionary that it has.
void DictionaryWindow::read(t_symbol*, kiv::Atoms atoms)
{
    constexpr uint32_t json[] { kiv::file_type("JSON") };
    char name[name_size];
    t_pathid folder = 0;
    uint32_t type = 0;
    t_dictionary* d = nullptr;
    if (!put_name(name, atoms.empty() ? "" : atom_getsym(&atoms[0])->name))
        return;
    if ((*name ? kiv::locate_file(name, &folder, &type, json) : open_dialog(name, &folder, &type, json, 1)) != 0)
        return;
    if (dictionary_read(name, folder, &d) == 0 && d)
        object_free(std::exchange(m_dictionary, d));
}

void DictionaryWindow::set_up()
{
    kiv::Class<DictionaryWindow>("dvwindow")
        .on<kiv::asks_for_file<&DictionaryWindow::read>>("read")
        .raw<&DictionaryWindow::open>("dblclick")
        .raw<&DictionaryWindow::notify>("notify");
}

}

void dvwindow_initclass() { DictionaryWindow::set_up(); }
