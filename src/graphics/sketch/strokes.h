// Strokes: curves that a sketch draws through points given one by one. A stroke in progress is an object of the class
// "sketch_stroke_line" or "sketch_stroke_basic2d" in "nobox", and draws in the current context when it hears "endstroke".
#pragma once

#include "graphics/sketch/spline.h"

// A flat band of varying width along a spline, with an outline.
struct Ribbon {
    enum : size_t { X, Y, FILL, OUTLINE = FILL + 4, WIDTH = OUTLINE + 4, TEXTURE };

    Spline spline { { 0, 0, 0, 0, 0, 1, 0, 0, 0, 1, 0.001, 0 }, 2 };
    bool has_outline = true;
    bool has_outline_color = false;

    void draw() const;
};

// Sets the GL colour to a sample of four channels.
void send_stroke_color(const Spline& spline, size_t first_channel, int64_t index);

void sketch_strokes_initclass();
