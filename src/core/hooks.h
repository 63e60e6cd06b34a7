// What the core asks of the layers that stand on it. Each layer sets its hooks while it starts; until then they answer as if
// there were no scheduler, no patcher and no files.
#pragma once

#include <kiv/object.h>
#include <kiv/post.h>
#include <kiv/thread.h>

#include <span>

struct CoreHooks {
    // ---- schedulers and queues --------------------------------------------------------------------------------------
    t_critical (*run_lock)(t_object* x) = [](t_object*) -> t_critical { return nullptr; };
    void (*unset_clocks)(t_object* x) = [](t_object*) {};
    void (*unset_queue_elements)(t_object* x) = [](t_object*) {};
    void (*free_own_scheduler)(t_object* x) = [](t_object*) {};
    // Calls a method on the main thread, at its next service; at once while there is none.
    void (*call_later)(t_object* x, t_method function, t_symbol* s, int32_t argc,
        t_atom* argv) = [](t_object* x, t_method function, t_symbol* s, int32_t argc, t_atom* argv) {
        kiv::call(function, x, s, t_word(argc), argv);
    };
    // As call_later; x's next messages from other threads wait behind it.
    void (*call_in_order)(t_object* x, t_method function, t_symbol* s, int32_t argc,
        t_atom* argv) = [](t_object* x, t_method function, t_symbol* s, int32_t argc, t_atom* argv) {
        kiv::call(function, x, s, t_word(argc), argv);
    };
    // Whether messages run on more threads than the main one.
    bool (*is_multithreaded)() = [] { return false; };
    // The message debugger has halted the program: serves events until the user lets it go on; false when it ends instead.
    bool (*wait_for_user)() = [] { return true; };
    // Shows the patcher of the object whose message the debugger halts.
    void (*reveal_sender)(t_object* x) = [](t_object*) {};
    // A message that the user let go on has run to its end, and tracing is off.
    void (*tracing_ended)() = [] {};

    // ---- the console ------------------------------------------------------------------------------------------------
    // Lines are waiting: drain_posts (core/base/post.h) is to be called within a fifth of a second. From any thread.
    void (*lines_posted)() = [] {};
    // Shows an error in the window of the object's patcher; false when there is none.
    bool (*show_error)(t_object* x, const char* text) = [](t_object*, const char*) { return false; };
    // An error was posted, by an object or null.
    void (*hear_error)(t_object* x, const char* text) = [](t_object*, const char*) {};
    // Shows a text that the user must see, with the one answer "OK". From any thread.
    void (*alert)(const char* text) = [](const char* text) { error("%s", text); };

    // ---- files ------------------------------------------------------------------------------------------------------
    // Whether a plug-in that serves this class was found and loaded.
    bool (*load_class)(t_symbol* name) = [](t_symbol*) { return false; };

    // ---- defaults ---------------------------------------------------------------------------------------------------
    // The user's default for a class's attribute, from a holder of defaults or, without one, from the program's.
    bool (*default_value)(t_object* holder, t_symbol* class_name, t_symbol* attribute,
        t_atom* value) = [](t_object*, t_symbol*, t_symbol*, t_atom*) { return false; };
    // Lets the user change the default of this attribute.
    void (*define_default)(t_class* c, t_attribute* attribute) = [](t_class*, t_attribute*) {};

    // ---- patchers ---------------------------------------------------------------------------------------------------
    // The object that an object box holds, or null for anything else.
    t_object* (*object_in_box)(t_object* x) = [](t_object*) -> t_object* { return nullptr; };
    t_object* (*top_patcher)(t_object* patcher) = [](t_object* patcher) { return patcher; };
    // Whether a text of messages goes on on the main thread, from this one on. From any thread.
    bool (*is_for_main_thread)(
        t_symbol* receiver, std::span<const t_atom> message) = [](t_symbol*, std::span<const t_atom>) { return false; };
    // Shows an error in the patcher's window and sends the listener "errordismissed" when it was read; false when no window can.
    bool (*show_overflow)(t_object* patcher, t_object* culprit, const char* text, t_object* listener) = nullptr;

    // ---- parameters -------------------------------------------------------------------------------------------------
    void (*set_up_parameter_class)(t_class* c) = [](t_class*) {};
    void (*set_up_parameter)(t_object* x) = [](t_object*) {};
};

extern CoreHooks hooks;
