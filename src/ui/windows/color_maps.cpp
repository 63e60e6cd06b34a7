#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "ui/windows/color_maps.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <map>

namespace {

std::map<Window, Colormap> maps;

// JUCE's OpenGL views give their maps back themselves. They say nothing of window managers.
Window create_window(Display* display, Window parent, int x, int y, unsigned width, unsigned height, unsigned border, int depth,
    unsigned kind, Visual* visual, unsigned long mask, XSetWindowAttributes* attributes)
{
    Window window = XCreateWindow(display, parent, x, y, width, height, border, depth, kind, visual, mask, attributes);
    if (mask & CWColormap && mask & CWOverrideRedirect)
        maps[window] = attributes->colormap;
    return window;
}

void destroy_window(Display* display, Window window)
{
    XDestroyWindow(display, window);
    if (auto map = maps.extract(window))
        XFreeColormap(display, map.mapped());
}

}

void color_maps_init()
{
    auto* xlib = juce::X11Symbols::getInstance();
    xlib->xCreateWindow = create_window;
    xlib->xDestroyWindow = destroy_window;
}
