// The clue object, which passes each clue on to its listeners, and the window in which it shows the clue.
#include <kiv/clue.h>

#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/jpatcher.h>
#include <kiv/preferences.h>
#include <kiv/textfield.h>
#include <kiv/textlayout.h>

#include <cmath>

#include "app/kiv/kiv_menus.h"
#include "app/kiv/kiv_messages.h"
#include "app/services/clues.h"
#include "app/services/to_window.h"
#include "app/services/tool_patcher.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "dataview/model/dataview.h"
#include "dataview/windows/clue_window.h"
#include "dataview/windows/window_boxes.h"
#include "patcher/box/to_text_field.h"
#include "patcherview/view/to_view_owner.h"

namespace {

// The user's settings for the clue window.
double window_rect[4] = { 200, 200, 140, 300 };
t_jrgba plain_color = { 0.9803922, 1, 0.8078431, 1 };
t_jrgba annotation_color = { 1, 0.8901961, 0.654902, 1 };
t_jrgba text_color = { 0, 0, 0, 1 };
char opens_at_startup = 0;

// The object outlives its window: its patcher is made when the window is shown, and goes when the user closes it.
class ClueWindow : public kiv::Object {
public:
    static void set_up();
    void closed();

    void show();
    void update();      // shows the current clue in the window, if there is one
    void notify_listeners();
    void color_text();

    t_object* view() const { return m_window.view(); }

private:
    void notify(t_symbol*, t_symbol* message, void* sender, t_object* data);
    void update_look();
    void make_patcher();
    void set_text(t_jbox* box, const std::string& text);
    void lay_out();

    ToolPatcher m_window { this };
    t_jbox* m_headline = nullptr;
    t_jbox* m_text = nullptr;
};

ClueWindow* window;

constexpr double headline_height = 18;

template<std::string Clue::*Text> t_symbol* get_text(ClueWindow*) { return gensym((current_clue().*Text).c_str()); }
bool refuse_text(ClueWindow*, kiv::Atoms) { return false; }

void ClueWindow::set_up()
{
    kiv::Class<ClueWindow>("jclue", sym::nobox)
        .raw<&ClueWindow::notify>("notify")
        .on<&ClueWindow::update_look>(to_view_owner::updatelookandfeel)
        .attribute<get_text<&Clue::headline>, refuse_text>("headline")
        .attribute<get_text<&Clue::text>, refuse_text>("text");
}

void ClueWindow::make_patcher()
{
    constexpr double font_size = 12.76;
    m_window.open(make_tool_patcher(window_rect, "Clue", sym::empty));
    m_headline = fill_with_box(m_window, "@kivclass comment @fontface 1 @bgcolor 1. 1. 1. 0.", system_fontname(), font_size);
    m_text = fill_with_box(m_window, "@kivclass comment @bgcolor 1. 1. 1. 0.", system_fontname(), font_size);
    if (m_text)
        textfield_set_justification(jbox_get_textfield(m_text), JUSTIFY_LEFT | JUSTIFY_TOP);
    for (auto* words : { "flags float nomenu", "exec" })      // the window stays above the others
        object_method_parse(m_window, sym::window, words, nullptr);
    object_attr_setlong(m_window, sym::noedit, 1);
    color_text();
}

void ClueWindow::closed()
{
    m_window.close();
    if (window == this)
        window = nullptr;
}

void ClueWindow::notify(t_symbol*, t_symbol* message, void* sender, t_object* data)
{
    if (m_window.was_freed(message, sender))
        m_headline = m_text = nullptr;
    auto* attribute = sender == view() ? changed_attribute(message, data) : nullptr;
    if (attribute == sym::rect)
        lay_out();
    if (attribute == sym::visible) {
        bool is_visible = object_attr_getchar(view(), sym::visible);
        if (!is_visible)
            m_window.keep_rect(window_rect);
        if (is_visible || !object_attr_getlong(sym::kiv->thing, sym::quitting))
            opens_at_startup = is_visible;
    }
}

void ClueWindow::show()
{
    auto* active = object_attr_getobj(sym::kiv->thing, sym::activewindow);
    if (!m_window)
        make_patcher();
    if (!view()) {
        object_attr_setlong(m_window.make_view(), sym::listwindow, 0);
        jpatcher_patchernotify(m_window, sym::imbed);
    }
    m_window.show();
    to_window::bringtofront(active);
    opens_at_startup = 1;
    update();
}

void ClueWindow::color_text()
{
    for (auto* box : { m_headline, m_text })
        if (box)
            object_attr_setjrgba(box, sym::textcolor, &text_color);
}

void ClueWindow::update_look()
{
    for (auto* box : { m_headline, m_text })
        if (box)
            object_attr_setsym(box, sym::fontname, system_fontname());
}

void ClueWindow::notify_listeners()
{
    for (auto* name : { sym::headline, sym::text })
        object_notify(this, sym::attr_modified, object_attr_get(this, name));
}

void ClueWindow::set_text(t_jbox* box, const std::string& text)
{
    if (!box)
        return;
    to_text_field::settext(jbox_get_textfield(box), text.c_str());
    jbox_redraw(box);
}

void ClueWindow::update()
{
    if (!m_window)
        return;
    auto& clue = current_clue();
    jpatcher_set_bgcolor(m_window, clue.is_annotation ? &annotation_color : &plain_color);
    set_text(m_headline, clue.headline);
    set_text(m_text, clue.text);
    lay_out();
}

void ClueWindow::lay_out()
{
    double rect[4] {};
    if (!view() || !m_headline || !m_text)
        return;
    object_attr_getdouble_array(view(), sym::rect, 4, rect);
    t_rect headline { 0, 0, rect[2], headline_height };
    jbox_set_rect_for_view(m_headline, view(), &headline);
    jbox_get_rect_for_view(m_headline, view(), &headline);
    t_rect text { headline.x, headline.y + headline.height + 2, headline.width, rect[3] };
    jbox_set_rect_for_view(m_text, view(), &text);
}

void show(t_symbol*, kiv::Atoms atoms)
{
    jclue_show();
    if (!atoms.empty())
        jmenu_sendwindowmenuindex(atom_getlong(&atoms[0]));
}

// ---- settings ---------------------------------------------------------------------------------------------------------------

int32_t get_rect(int32_t* argc, t_atom** argv)
{
    return get_window_rect(window ? window->view() : nullptr, window_rect, argc, argv);
}

int32_t set_rect(int32_t argc, t_atom* argv)
{
    if (argc < 4)
        return -1;
    for (int i = 0; i < 4; ++i)
        window_rect[i] = std::max(double(atom_getfloat(&argv[i])), i < 2 ? -INFINITY : 50.0);
    return 0;
}

template<t_jrgba& Color> int32_t get_color(int32_t* argc, t_atom** argv)
{
    t_atom atoms[4];
    jrgba_to_atoms(&Color, atoms);
    return atoms_copyout(argc, argv, 4, atoms);
}

template<t_jrgba& Color> int32_t set_color(int32_t argc, t_atom* argv)
{
    if (atoms_to_jrgba(argc, argv, &Color) != 0)
        return -1;
    if (window) {
        window->color_text();
        window->update();
    }
    return 0;
}

}

void cluewindow_init()
{
    static constexpr KivMessage messages[] = { on_main_thread<show>("showclue") };
    kiv_addmessages(messages);
    ClueWindow::set_up();
    clue_changed = [](const Clue&) {
        if (!window)
            return;
        window->update();
        window->notify_listeners();
    };
    constexpr const char* category = "Clue";
    preferences_define("cluewindow_rect", "atom", "Clue Window Location", "rect", category, 0, get_rect, set_rect, 0);
    preferences_defineoption("cluewindow_startup", "Clue Window at Startup", category, &opens_at_startup, nullptr, 0);
    preferences_define("cluewindow_bgcolor", "atom", "Clue Window Background Color", "rgba", category, 0, get_color<plain_color>,
        set_color<plain_color>, 0);
    preferences_define("cluewindow_textcolor", "atom", "Clue Window Text Color", "rgba", category, 0, get_color<text_color>,
        set_color<text_color>, 0);
    preferences_define("cluewindow_anncolor", "atom", "Clue Window Annotation Color", "rgba", category, 0,
        get_color<annotation_color>, set_color<annotation_color>, 0);
}

t_object* jclue_get() noexcept
{
    if (!window)
        window = kiv::make<ClueWindow>();
    return window;
}

void jclue_show() noexcept { static_cast<ClueWindow*>(jclue_get())->show(); }
