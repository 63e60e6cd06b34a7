// How the program waits for the user, whatever asks: a dialog, a menu, the message debugger. The work that waits keeps its place on the
// stack, and everything else goes on around it: clocks, queues, redraws, documents that open and close, a request to quit. Nothing
// that holds for the waiting work holds for them, and no lock is kept from them.
//
// The boxes at work and their patchers are freed only when the work has returned, whoever closes or deletes them meanwhile, so nothing
// that a box uses is gone when the answer comes. Its question closes with them, as if it had been cancelled. What else a question was
// about may be gone: whoever asks looks (has_closed) before it goes on.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/object.h>

#include <functional>

inline uint32_t times_waited = 0;      // when it has changed, anything may have

// False when the program ends, or when so many questions are open that something must be asking again and again.
bool can_ask_user();

// False when the program ends instead.
bool wait_until(const std::function<bool()>& is_answered);

// Shows a dialog, or a menu, until it is answered, and tells the answer; 0 when the user can't be asked, or what asks has closed. Nothing
// uses JUCE's own modal loops: they fail when something that they serve waits for the user in its turn.
int wait_for_answer(juce::Component& dialog);
int wait_for_choice(juce::PopupMenu menu, const juce::PopupMenu::Options& options);

// Whether an object has been freed, or will be when the work that waits in it has returned, by itself or with a patcher around it. A
// view counts as what it shows.
bool has_closed(t_object* x);

// For loops of events: frees what was kept for works that have returned to this loop.
void free_what_was_kept();
