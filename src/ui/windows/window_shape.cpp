#include "ui/windows/window_shape.h"

#include <string>
#include <vector>

#include "graphics/drawing/display.h"

// Xlib's macros would spoil JUCE's headers, so these come last.
#include <X11/Xlib.h>
#include <X11/extensions/shape.h>

namespace {

// JUCE keeps its connection to the X server to itself, so we open our own. Null when the server can't shape windows.
Display* connection()
{
    static Display* opened = []() -> Display* {
        Display* display = XOpenDisplay(nullptr);
        int first_event, first_error;
        if (!display || XShapeQueryExtension(display, &first_event, &first_error))
            return display;
        XCloseDisplay(display);
        return nullptr;
    }();
    return opened;
}

// The X window of a component on the desktop, or 0.
Window native_window(juce::Component& component)
{
    auto* peer = component.isOnDesktop() && has_display() && connection() ? component.getPeer() : nullptr;
    if (!peer)
        return 0;
    peer->isMinimised();      // waits for a reply, so the server has seen all that JUCE has sent about the window
    return reinterpret_cast<Window>(peer->getNativeHandle());
}

float pixels_per_unit(juce::Component& window)
{
    return float(window.getPeer()->getPlatformScaleFactor()) * window.getDesktopScaleFactor();
}

// The runs of pixels in each line that are at least as opaque as `least_alpha`.
std::vector<XRectangle> covered_runs(const juce::Image& mask, int least_alpha)
{
    juce::Image::BitmapData pixels(mask, juce::Image::BitmapData::readOnly);
    std::vector<XRectangle> runs;
    for (int y = 0; y < pixels.height; ++y) {
        for (int x = 0; x < pixels.width; ++x) {
            int start = x;
            while (x < pixels.width && *pixels.getPixelPointer(x, y) >= least_alpha)
                ++x;
            if (x > start)
                runs.push_back({ short(start), short(y), static_cast<unsigned short>(x - start), 1 });
        }
    }
    return runs;
}

// Cuts a window to what `draw` covers. Faint pixels of the edge are kept only where a compositor blends them.
template<class Draw> void cut_window(juce::Component& component, Draw draw)
{
    Window window = native_window(component);
    if (!window)
        return;
    float scale = pixels_per_unit(component);
    auto side = [=](int units) { return juce::jlimit(1, SHRT_MAX, juce::roundToInt(float(units) * scale)); };
    juce::Image mask(juce::Image::SingleChannel, side(component.getWidth()), side(component.getHeight()), true);
    {
        juce::Graphics g(mask);
        g.addTransform(juce::AffineTransform::scale(scale));
        draw(g);
    }
    auto runs = covered_runs(mask, has_compositor() ? 1 : 127);
    XShapeCombineRectangles(connection(), window, ShapeBounding, 0, 0, runs.data(), int(runs.size()), ShapeSet, YXBanded);
    XSync(connection(), False);
}

}

void set_window_outline(juce::Component& window, const juce::Path& outline)
{
    cut_window(window, [&](juce::Graphics& g) { g.fillPath(outline); });
}

void cut_window_to_painting(juce::Component& window)
{
    cut_window(window, [&](juce::Graphics& g) { window.paintEntireComponent(g, true); });
}

void set_window_ignores_pointer(juce::Component& component, bool ignores)
{
    Window window = native_window(component);
    if (!window)
        return;
    if (ignores)
        XShapeCombineRectangles(connection(), window, ShapeInput, 0, 0, nullptr, 0, ShapeSet, YXBanded);
    else
        XShapeCombineMask(connection(), window, ShapeInput, 0, 0, None, ShapeSet);
    XSync(connection(), False);
}

bool has_compositor()
{
    Display* display = has_display() ? connection() : nullptr;
    if (!display)
        return false;
    auto selection = "_NET_WM_CM_S" + std::to_string(DefaultScreen(display));
    return XGetSelectionOwner(display, XInternAtom(display, selection.c_str(), False)) != None;
}
