// The boxes that the program puts into windows of its own (app/services/tool_patcher.h).
#pragma once

#include <kiv/jpatcher.h>

#include <initializer_list>
#include <utility>

t_jbox* add_window_box(t_jpatcher* p, t_dictionary* attributes);      // which is freed

// The attributes are a text such as "@kivclass foo @border 2". Addresses, names and translations can hold anything, so they
// are never printed into it and come as values.
t_jbox* add_window_box(
    t_jpatcher* p, const char* attributes, t_rect rect, std::initializer_list<std::pair<t_symbol*, t_symbol*>> values = {});

t_jbox* fill_with_box(t_jpatcher* p, const char* attributes, t_symbol* fontname, double fontsize);

void place_window_box(t_jbox* box, t_object* view, t_rect rect);      // the box may be null
