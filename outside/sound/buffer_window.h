// The window of a "buffer~": a plain picture of its samples, a lane for each channel. It frees itself when the user closes it.
#pragma once

#include <kiv/box.h>
#include <kiv/jpatcher.h>

#include "buffer_files.h"

class BufferWindow : public kiv::Object {
public:
    static void set_up();

    // `*slot` is cleared when the window goes.
    BufferWindow(t_symbol* name, const SharedSound& sound, BufferWindow** slot);
    void closed();

    void show() { object_method(m_patcher, sym::front); }
    void show_sound(const SharedSound& sound);

private:
    void notify(t_symbol*, t_symbol* message, void* sender, void*);
    void fit_picture();

    BufferWindow** m_slot;
    t_jpatcher* m_patcher = nullptr;
    t_object* m_view = nullptr;
    t_jbox* m_picture = nullptr;
};
