// What the everyday boxes have in common to the eye: quiet surfaces, one colour for what is alive.
#pragma once

#include <kiv/patcherview.h>
#include <kiv/textlayout.h>

namespace look {

constexpr t_jrgba text { 0.13, 0.15, 0.19, 1 };
constexpr t_jrgba outline { 0.66, 0.7, 0.76, 1 };
constexpr t_jrgba paper { 1, 1, 1, 1 };
constexpr t_jrgba button { 0.875, 0.895, 0.92, 1 };
constexpr t_jrgba pressed { 0.78, 0.815, 0.86, 1 };
constexpr t_jrgba mark { 0.6, 0.65, 0.72, 1 };
constexpr t_jrgba alive { 0.96, 0.62, 0.16, 1 };

inline void set_color(t_jgraphics* g, const t_jrgba& color) { jgraphics_set_source_jrgba(g, &color); }

}
