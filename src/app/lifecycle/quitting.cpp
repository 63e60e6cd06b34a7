// How the program comes to its end: whoever wants that asks, and the windows may refuse.
#include <kiv/attribute.h>
#include <kiv/dialogs.h>
#include <kiv/queue.h>
#include <kiv/translation.h>

#include <utility>

#include "app/kiv/kiv_object.h"
#include "app/lifecycle/single_copy.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/message_stack.h"
#include "core/messages/to_application.h"
#include "system/events/later.h"

static bool close_windows()
{
    auto* windows = class_findbyname(sym::nobox, sym::jwind);
    return !windows || kiv::call(class_method(windows, sym::closeall), nullptr) == 0;
}

namespace {

// A request to quit. The program goes on while it asks the user questions, so another request may come.
struct Request {
    Request() { is_there = true; }
    ~Request()
    {
        is_there = false;
        if (!is_quit_requested)
            quit_was_cancelled();
    }
    static inline bool is_there = false;
};

int open_questions = 0;
bool is_request_waiting = false;       // for the open questions
bool is_request_deferred = false;      // they have been answered

}

bool is_quit_asked() { return Request::is_there || is_request_waiting || is_request_deferred; }

OpenQuestion::OpenQuestion() { ++open_questions; }
OpenQuestion::~OpenQuestion()
{
    if (--open_questions == 0 && std::exchange(is_request_waiting, false)) {
        is_request_deferred = true;
        later<kiv_requestquit>();
    }
}

void kiv_requestquit()
{
    is_request_deferred = false;
    if (Request::is_there)
        return;
    if (open_questions > 0) {
        is_request_waiting = true;
        return;
    }
    Request request;
    if (is_message_held()) {
        advise_explain(str_tr("Quitting is not possible now"), str_tr("Before you can quit, you need to finish debugging"),
            str_tr("OK"), nullptr, nullptr);
        return;
    }
    auto* kiv = sym::kiv->thing;
    object_attr_setlong(kiv, sym::quitting, 1);
    if (!close_windows()) {
        object_attr_setlong(kiv, sym::quitting, 0);
        return;
    }
    is_quit_requested = true;
    to_application::quit(sym::kivapplication->thing, 1);
}
