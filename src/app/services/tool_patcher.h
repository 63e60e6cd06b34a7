// The program's own windows, such as the MIDI setup, are ordinary patchers: locked, without scroll bars, and filled with boxes.
// The object that owns one has a ToolPatcher, which stays while the window comes and goes. Closing the window frees the patcher,
// and the owner opens another the next time. Main thread only. A whole owner, with a box from dataview/windows/window_boxes.h:
//
//     class Notes : public kiv::Object {
//     public:
//         static void set_up() { kiv::Class<Notes>("notes", sym::nobox).raw<&Notes::notify>("notify"); }
//         void closed() { m_window.close(); }
//         void show()
//         {
//             if (!m_window) {
//                 m_window.open(make_tool_patcher({ 200, 200, 300, 400 }, "Notes", sym::empty));
//                 fill_with_box(m_window, "@kivclass comment @text Nothing", sym::Arial, 12);
//             }
//             m_window.show();
//         }
//
//     private:
//         void notify(t_symbol*, t_symbol* message, void* sender, void*) { m_window.was_freed(message, sender); }
//
//         ToolPatcher m_window { this };
//     };
#pragma once

#include <kiv/jpatcher.h>

#include "core/atoms/known_symbols.h"

// Moves and shrinks the area inside a window's bars, so that these are on the screen, too.
t_rect moved_onto_screen(t_rect inside, t_symbol* toolbar);

// The title is translated.
t_jpatcher* make_tool_patcher(const double (&rect)[4], const char* title, t_symbol* toolbar);

// Makes a view whose commands go to the owner. The class of its window is sym::jwind, or sym::empty for a view in a sidebar.
t_object* make_tool_view(t_jpatcher* p, t_object* owner, t_symbol* window_class, t_dictionary* settings = nullptr);

// Answers a preference with the place of the view's window, or without a view with the place that was kept.
int32_t get_window_rect(t_object* view, const double (&kept)[4], int32_t* argc, t_atom** argv);

class ToolPatcher {
public:
    template<class Owner> explicit ToolPatcher(Owner* owner)
        : m_owner(owner)
    {
        static_assert(
            requires { owner->closed(); }, "the owner needs a public closed() that closes its window");
    }
    ToolPatcher(const ToolPatcher&) = delete;
    ToolPatcher& operator=(const ToolPatcher&) = delete;

    // The owner is attached to the patcher, and then to its view.
    void open(t_jpatcher* made);
    t_object* make_view(t_symbol* window_class = sym::jwind, t_dictionary* settings = nullptr);      // in place of an older one
    void show();      // brings the window to the front; makes the view if there is none

    // For the owner's notify(). True when the patcher is freed, as when the user closes the window: its boxes are not to be used
    // any more, but the view still knows where it was.
    bool was_freed(t_symbol* message, void* sender);
    void keep_rect(double (&rect)[4]) const;      // notes where the window is, for the next one; without a view it does nothing

    t_jpatcher* release();      // the patcher is the caller's then; null without one
    void close() { object_free(release()); }

    t_object* view() const { return m_view; }      // null without one
    operator t_jpatcher*() const { return m_patcher; }
    t_jpatcher* operator->() const { return m_patcher; }

private:
    t_object* m_owner;
    t_jpatcher* m_patcher = nullptr;
    t_object* m_view = nullptr;
};
