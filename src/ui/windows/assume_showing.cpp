#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "ui/windows/assume_showing.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <utility>

#include "graphics/drawing/display.h"

static int depth = 0;
static decltype(juce::X11Symbols::xGetWindowProperty) read_from_server = nullptr;

// JUCE calls Xlib through a table of functions. This one stands in the table for XGetWindowProperty.
static int read_property(Display* display, Window window, Atom property, long offset, long length, Bool deletes, Atom wanted_type,
    Atom* type, int* format, unsigned long* count, unsigned long* remaining, unsigned char** data)
{
    if (depth > 0 && property == juce::XWindowSystem::getInstance()->getAtoms().state)
        return BadAtom;
    return read_from_server(
        display, window, property, offset, length, deletes, wanted_type, type, format, count, remaining, data);
}

AssumeShowing::AssumeShowing()
{
    if (!read_from_server && juce::ComponentPeer::getNumPeers() > 0 && has_display())
        read_from_server = std::exchange(juce::X11Symbols::getInstance()->xGetWindowProperty, read_property);
    ++depth;
}

AssumeShowing::~AssumeShowing() { --depth; }
