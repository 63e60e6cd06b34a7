// How the system layer (time, threads, files, MIDI) starts and stops, and its hooks into the layers above it. Those set the
// hooks while they start.
#pragma once

#include <kiv/boxcolor.h>

#include "system/midi/to_midi_box.h"

class PostReader;

struct SystemHooks {
    // Tells every box of every patcher.
    void (*send_to_boxes)(const to_midi_box::AboutPort& message, t_sysmidi_port* port) = [](auto&, auto*) {};
    // Saves the ports' settings and stops the drivers.
    void (*stop_midi)() = [] {};

    void (*save_box_colors)(const RGBColor colors[16]) = [](const RGBColor*) {};

    // A message that was deferred with defer_question has returned.
    void (*question_is_over)() = [] {};
};

inline SystemHooks system_hooks;

void set_core_hooks();      // once the main scheduler is there

// Start-up steps, in their order.
void sysinfo_getappname();
void scheduler_init();      // this and the next two: class set-ups of the object system. It also sets the core's hooks
void multigraph_initclass();
void through_initclass();
void sched_init();
void globalsymbol_initclass();
void eventreporter_init();
void sched_stop();      // at quitting: no clock fires afterwards

// Sets the reader that shows posted lines. They reach it on the main thread, at most every fifth of a second.
void set_post_reader(PostReader* reader);
