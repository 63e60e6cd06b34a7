// The images in which boxes keep what is costly to draw. Each component of a box has its own, by name, in exactly the pixels
// of its view, so that painting one is a plain copy. Above a zoom of 4 they grow no further, and are enlarged.
#pragma once

#include <kiv/box.h>
#include <kiv/jgraphics.h>
#include <kiv/surface.h>

struct t_boxlayer : kiv::Object {
    static t_boxlayer* create(t_symbol* name) { return kiv::make<t_boxlayer>(name); }
    explicit t_boxlayer(t_symbol* name)
        : name(name)
    {
    }
    void closed();
    void invalidate() { invalid = 1; }

    t_symbol* name;
    double width = 0;
    double height = 0;
    double zoom = 1;
    double surfacezoom = 1;
    t_jsurface* surface = nullptr;
    t_jgraphics* context = nullptr;      // between the layer's start and its end
    int32_t invalid = 1;
};
