// The mouse pointer can be hidden by message, over all windows of the program.
#include "ui/input/pointer.h"

#include "app/kiv/kiv_messages.h"
#include "graphics/drawing/display.h"

#include <juce_gui_basics/juce_gui_basics.h>

static void set_hidden(bool is_hidden)
{
    if (is_pointer_hidden == is_hidden)
        return;
    is_pointer_hidden = is_hidden;
    display_init();
    juce::Desktop::getInstance().getMainMouseSource().forceMouseCursorUpdate();
}

static void hidecursor() { set_hidden(true); }
static void showcursor() { set_hidden(false); }

void pointer_init()
{
    static constexpr KivMessage messages[] = {
        on_main_thread<hidecursor>("hidecursor", DOCUMENTED),
        on_main_thread<showcursor>("showcursor", DOCUMENTED),
    };
    kiv_addmessages(messages);
}
