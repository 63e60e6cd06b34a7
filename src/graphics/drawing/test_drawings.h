// Thirty drawings that show the drawing interface at work, to be looked at or compared.
#pragma once

#include <kiv/jgraphics.h>

#include <span>

struct TestScene {
    t_jgraphics* g;
    double width;
    double height;
    t_jsurface* picture;      // may be null
    const char* text;
};

std::span<void (*const)(const TestScene&)> test_drawings();
