// What boxes ask of the layers that show them. Until those have set their hooks there is nothing to be seen.
#pragma once

#include <kiv/object.h>

#include <memory>

struct ObjectHooks {
    void (*show_console)() = [] {};

    // A bubble with a text beside a box, in one of its patcher's views. It goes when its holder is reset, on the main thread.
    void (*show_bubble)(std::shared_ptr<void>& holder, t_object* box, t_object* view,
        const char* text) = [](std::shared_ptr<void>&, t_object*, t_object*, const char*) {};
};

inline ObjectHooks object_hooks;
