// The object "kiv": who gets the messages that are for the whole program, from patchers, texts and menus. Its attributes
// are the user's preferences and what the program is at the moment. How it gets its messages: kiv_messages.h.
#pragma once

void kiv_initclass();      // and makes the one object

// Closes all windows, any of which may refuse, and ends the program. On the main thread.
void kiv_requestquit();

// Stands while a window asks the user about its document. A request to quit waits for the answer.
struct OpenQuestion {
    OpenQuestion();
    ~OpenQuestion();
    OpenQuestion(const OpenQuestion&) = delete;
    OpenQuestion& operator=(const OpenQuestion&) = delete;
};

bool is_quit_asked();                       // the user may still refuse
inline bool is_quit_requested = false;      // the windows have agreed
