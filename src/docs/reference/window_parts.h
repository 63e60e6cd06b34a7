// What the documentation's windows are built with: boxes in a patcher of their own.
#pragma once

#include <kiv/box.h>
#include <kiv/jpatcher.h>

#include <initializer_list>
#include <utility>

// The attributes are a text such as "@kivclass foo @border 2". Addresses, names and translations can hold anything, so they
// are never printed into it and come as values.
t_jbox* add_window_box(
    t_jpatcher* p, const char* attributes, t_rect rect, std::initializer_list<std::pair<t_symbol*, t_symbol*>> values = {});

void place_window_box(t_jbox* box, t_object* view, t_rect rect);      // the box may be null

// A view of the patcher that hands its commands to the owner, who is attached to it.
t_object* make_owned_view(t_jpatcher* p, t_object* owner, bool has_window);

// The name of the attribute of a notification "attr_modified"; null for any other.
t_symbol* modified_attribute(t_symbol* message, void* data);
