// Boxes of any class, with settings that differ from what they begin with.
#pragma once

#include <string>
#include <vector>

#include "patcher/box/box.h"

t_jbox* add_box(t_jpatcher* p, t_symbol* class_name);

std::vector<t_symbol*> settable_attributes(t_object* x);      // all that users can set, but for other names of the same value
std::string text_of(t_object* x, t_symbol* attribute);

// Tries one value after the other, since an attribute may refuse some. It may refuse all only while it has none, such as the color of
// a text that isn't there.
void change(t_object* x, t_symbol* attribute);

bool is_for_tool_windows(t_symbol* class_name);      // those windows set what such boxes show
