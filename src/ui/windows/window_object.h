// The object behind every window ("jwind"). It stands between an owner, which keeps the document and its attributes, and the
// native window, which knows neither: all they say to each other passes here as messages. Any answer of the owner may free the
// object and with it the native window, so nothing of either is touched after a call without asking is_object.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/box.h>
#include <kiv/queue.h>

#include <array>
#include <memory>
#include <vector>

#include "app/services/to_shown.h"
#include "ui/windows/top_level_window.h"

// What an owner answers to "saveto" when the user wants no saving. After other failures he is asked for another place.
constexpr int32_t saving_cancelled = -32000;

struct t_jwind : kiv::Object {
    static t_jwind* create(t_object* owner);
    static void set_up();
    explicit t_jwind(t_object* owner);
    void closed();

    // These three return 0 on success.
    int32_t close();
    int32_t save();
    int32_t save_as();

    // These two return 0 without a rectangle.
    int32_t get_rect(t_rect* rect);
    int32_t set_rect(const t_rect* rect);

    static void add_script_steps(kiv::Class<t_jwind>& c);
    static void add_attributes(kiv::Class<t_jwind>& c);

    t_object* owner;
    t_object* commandtarget;      // gets the window's commands; the owner at first
    int32_t refcount = 0;         // who else counts on the window
    char active = 0;
    char hasmenu = 1;                               // wished for
    std::unique_ptr<KivTopLevelWindow> window;      // null only while the object is made, and once it is freed

    // What scripts have asked for until "exec".
    std::vector<t_symbol*> pendingwords;
    std::array<t_atom, 4> pendingrect {};
    t_symbol* pendingrectname = nullptr;          // the owner's attribute that it is for
    std::array<int32_t, 4> contentlimits {};      // least width and height, most width and height; all 0: none

private:
    // What is to become of the document, after its owner or the user was asked.
    enum class Closing : char { UNASKED, REFUSED, WITH_WINDOWS_WITHIN, ALONE };
    Closing settle_changes();
    bool is_held();
    bool has_changes();      // that the user hasn't given up
    void take_typed_text();
    Closing give_up_changes(Closing closing);
    Closing give_up(Closing closing);
    void return_own_changes();
    static void return_changes();
    using Windows = std::vector<t_jwind*>;
    bool may_close(Windows& closing);
    bool may_close_with_document(Windows& closing);      // with the one around it
    bool may_close_windows_within(Windows& closing);
    static int32_t close_together(Windows (*find_windows)(t_jwind* x), t_jwind* x);
    friend int32_t close_all_windows(void*);
    void close_unasked();

    int32_t close_by_message(t_symbol*, kiv::Atoms) { return close(); }
    void minimize(t_symbol*, kiv::Atoms command);
    void restore(t_symbol*, kiv::Atoms command);
    int32_t do_nothing(t_symbol*, kiv::Atoms) { return 0; }
    int32_t refresh(t_symbol*, kiv::Atoms);
    int32_t bring_to_front_by_message(t_symbol*, kiv::Atoms)
    {
        bring_to_front();
        return 0;
    }
    void send_to_back_by_message(t_symbol*, kiv::Atoms command);
    void previous_window(t_symbol*, kiv::Atoms);
    void next_window(t_symbol*, kiv::Atoms);

    void vis(int32_t) { window->show(); }
    void invis(int32_t);
    void update_component() { window->updateContent(); }
    void set_fullscreen(t_object*, int32_t is_on) { window->setFillsScreen(is_on != 0); }
    void set_topmost(t_object*, int32_t is_on) { window->setTopmost(is_on != 0); }
    void bring_to_front() { window->bringToFront(); }
    void send_to_back();
    void send_behind(t_object* other);
    void move_to_main_screen();
    void move_if_off_display() { window->returnToDisplay(); }
    void canvas_to_screen(double x, double y, int32_t* screen_x, int32_t* screen_y);
    void screen_to_canvas(int32_t x, int32_t y, double* canvas_x, double* canvas_y);
    void scroll_to(t_pt point, int32_t is_animated) { to_shown::scrollto(owner, point, is_animated); }
    void repaint_later() { m_repaint.set(); }
    void repaint() { window->repaint(); }
    void retain() { ++refcount; }
    void release() { --refcount; }
    bool can_close() { return window->features().has_close; }
    t_object* command_target() { return commandtarget; }
    t_object* window_owner() { return owner; }
    t_object* self() { return this; }
    void* native_handle() { return window->getWindowHandle(); }
    void component_peer(juce::ComponentPeer** peer) { *peer = window->getPeer(); }
    void notify(t_symbol*, t_symbol* message, t_object* sender, t_object* attribute);
    void update_title();
    void update_activity();
    void update()
    {
        update_title();
        update_activity();
    }

    int32_t script(t_symbol*, int32_t argc, t_atom* argv);
    void save_window(t_binbuf* text, t_symbol* receiver);
    void add_word(t_symbol* word);
    void add_own_word(t_symbol* word, int32_t, t_atom*);
    void add_flags(t_symbol*, int32_t argc, t_atom* argv);
    void add_zoom(t_symbol*, int32_t argc, t_atom* argv);
    void keep_rect(t_symbol* name, int32_t argc, t_atom* argv);
    void constrain(t_symbol*, int32_t argc, t_atom* argv);
    void constrain_content(t_symbol*, int32_t argc, t_atom* argv);
    void execute(t_symbol*, int32_t, t_atom*);
    int32_t reply_flags(t_symbol*, int32_t, t_atom*);
    int32_t reply_title(t_symbol*, int32_t, t_atom*);
    int32_t reply_size(t_symbol* word, int32_t, t_atom*);
    int32_t reply_window_rect(t_symbol* word, int32_t, t_atom*);
    int32_t reply_visible_rect(t_symbol* word, int32_t, t_atom*);
    int32_t reply_rect(t_symbol* word, t_symbol* attribute);

    bool m_is_asked_about = false;                        // a question about its document is open, so it can't be closed
    Closing m_given_up = Closing::UNASKED;                // how it closes without its changes, unless another window refuses
    uint32_t m_given_up_for = 0;                          // the closing that asked: another one asks for itself
    std::vector<struct t_jpatcher*> m_given_up_with;      // whose changes the same question was about
    kiv::QueueElement m_repaint { this, kiv::method<&t_jwind::repaint> };
    kiv::QueueElement m_update { this, kiv::method<&t_jwind::update> };      // after changes on other threads
};

t_jwind* as_jwind(juce::Component* window);      // null for a window without one
inline t_jwind* as_jwind(t_object* x) { return object_classname_compare(x, sym::jwind) ? static_cast<t_jwind*>(x) : nullptr; }

// The next window below or above on the screen.
t_jwind* window_below(t_jwind* window);
t_jwind* window_above(t_jwind* window);

// The objects of all windows, the newest first: a copy, since windows come and go. Ask is_object for each.
std::vector<t_jwind*> all_windows();

int32_t close_all_windows(void*);      // -1 when one refused: then none is closed
void set_disable_quit_on_last_window_closed(int32_t is_disabled);
