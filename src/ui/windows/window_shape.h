// The shape of a native window, set with the X server's shape extension. JUCE's windows are rectangles that take the pointer
// whatever their hitTest and their flags say, and without a compositor their transparent parts are black.
//
// A shape belongs to the native window: set it after addToDesktop and before setVisible(true), and again whenever the window
// changes its size or is put on the desktop anew. Without a native window, or without a display, these functions do nothing.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Cuts the window to an outline in the component's own coordinates. What lies outside is neither shown nor clicked.
void set_window_outline(juce::Component& window, const juce::Path& outline);

// Cuts the window to the pixels that the component and its children paint. The component must not be opaque.
void cut_window_to_painting(juce::Component& window);

// Makes the pointer pass through the whole window to whatever lies below, or be taken by the window again.
void set_window_ignores_pointer(juce::Component& window, bool ignores);

// Whether the desktop blends the transparent parts of windows with what lies below them.
bool has_compositor();
