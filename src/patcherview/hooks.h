// What patcher views ask of the layers that stand on them.
#pragma once

#include <kiv/jbox.h>

struct PatcherviewHooks {
    // Opens the menu of what an inlet of the box understands. `flags` is 3 for the full menu, else 0.
    void (*show_quickref)(t_jbox* b, t_object* view, int32_t inlet, int32_t flags) = [](t_jbox*, t_object*, int32_t, int32_t) {};
    // Shows the explorer of objects, which will put what the user chooses at this point of the view's canvas.
    void (*show_explorer)(t_object* view, double x, double y) = [](t_object*, double, double) {};
};

extern PatcherviewHooks patcherview_hooks;
