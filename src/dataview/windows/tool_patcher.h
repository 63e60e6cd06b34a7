// Windows of the program's own are ordinary patchers: locked, without scroll bars, and filled by one box.
#pragma once

#include <kiv/jpatcher.h>

// Moves and shrinks the area inside a window's bars, so that these are on the screen, too.
t_rect moved_onto_screen(t_rect inside, t_symbol* toolbar);

t_jpatcher* make_tool_patcher(const double (&rect)[4], const char* title, t_symbol* toolbar);

// Answers a preference with the place of the view's window, or without a view with the place that was kept.
int32_t get_window_rect(t_object* view, const double (&kept)[4], int32_t* argc, t_atom** argv);

// The attributes are text such as "@kivclass foo @rowheight 21."; a font's name could hold anything and stands apart.
t_jbox* fill_with_box(t_jpatcher* p, const char* attributes, t_symbol* fontname, double fontsize);
