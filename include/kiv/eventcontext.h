// Event contexts say what the code on a thread is running for: a key, a clock, a file being loaded, and
// the object concerned. Each thread has its own stack of them. Whoever begins one ends it, on the same thread.
#pragma once

#include <kiv/api.h>

enum {
    EVENTCONTEXT_UNKNOWN,
    EVENTCONTEXT_STARTUP,
    EVENTCONTEXT_UI,
    EVENTCONTEXT_QUEUE,
    EVENTCONTEXT_SCHEDULER,
    EVENTCONTEXT_SYSQUEUE,
    EVENTCONTEXT_AUDIO,
    EVENTCONTEXT_MIDI,
    EVENTCONTEXT_LOADING,      // a patcher's boxes are being made, or get their loadbang
    EVENTCONTEXT_REMOTE,       // remote control and parameters, with variants of their own
    EVENTCONTEXT_PATCHERFILE
};

enum {
    EVENTVARIANT_NONE,
    EVENTVARIANT_COMMAND = 0x100,
    EVENTVARIANT_MOUSE = 0x200,
    EVENTVARIANT_KEYBOARD = 0x300,
    EVENTVARIANT_ENTERTEXT,
    EVENTVARIANT_PAINT,
    EVENTVARIANT_WINDOW,
    EVENTVARIANT_CONSTRUCTION = 0x400,
    EVENTVARIANT_LOADBANG
};

typedef struct t_eventcontext {
    int32_t kind;
    int32_t variant;
    int32_t value;
    void* object;      // may have been freed since, or be no object at all
    struct t_eventcontext* previous;
    int32_t in_use;      // private to the system
} t_eventcontext;

KIV_BEGIN

t_eventcontext* eventcontext_begin(int32_t kind, int32_t variant, int32_t value, void* object) noexcept;
void eventcontext_end(t_word unused) noexcept;
t_eventcontext* eventcontext_get(void) noexcept;      // the innermost one, or null

// eventcontext_begin in two steps: what eventcontext_set answers must be stored in the new one's `previous`.
t_eventcontext* eventcontext_new(int32_t kind, int32_t variant, int32_t value, void* object) noexcept;
t_eventcontext* eventcontext_set(t_eventcontext* context) noexcept;

KIV_END
