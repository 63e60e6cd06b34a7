#include "graphics/drawing/display.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <cstdlib>
#include <utility>

#include "graphics/graphics.h"

static bool is_shown = false;

// An unset or empty DISPLAY means that there is no display, but JUCE takes it for ":0", where somebody else may sit. So until
// JUCE has looked, the variable holds a name that no display can have. It is set before any thread could be reading it.
static const bool has_no_display_name = [] {
    const char* name = std::getenv("DISPLAY");
    return (!name || !*name) && setenv("DISPLAY", "none", 1) == 0;
}();

static void add_stand_in(juce::Array<juce::Displays::Display>& displays)
{
    juce::Displays::Display screen {};
    screen.isMain = true;
    screen.totalArea = screen.userArea = { 1280, 800 };
    screen.scale = 1;
    screen.dpi = 96;
    displays.add(screen);
}

void display_init()
{
    static bool is_started = false;
    if (std::exchange(is_started, true))
        return;
    // Only when JUCE takes the program for a JUCE application does it survive errors of the X server, which arise
    // without a window manager, and heed the display's scale.
    juce::JUCEApplicationBase::createInstance = []() -> juce::JUCEApplicationBase* { return nullptr; };
    juce::initialiseJuce_GUI();
    std::atexit(juce::shutdownJuce_GUI);      // else JUCE's timer thread would run on while static objects are destroyed
    auto& displays = const_cast<juce::Displays&>(juce::Desktop::getInstance().getDisplays()).displays;
    if (has_no_display_name)
        unsetenv("DISPLAY");
    is_shown = !displays.isEmpty();
    if (!is_shown)
        add_stand_in(displays);
    graphics_hooks.display_started();
}

bool has_display() { return is_shown; }
