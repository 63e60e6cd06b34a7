// Vector drawings in SVG, read once and drawn at any size.
#pragma once

#include <kiv/jgraphics.h>

typedef struct t_jsvg t_jsvg;

KIV_BEGIN

// The creating functions answer null when the text is no XML.
t_jsvg* jsvg_create_from_file(const char* name, t_pathid path) noexcept;
t_jsvg* jsvg_create_from_xmlstring(const char* text) noexcept;
t_jsvg* jsvg_create_from_resource(const t_resource* module, const char* name) noexcept;
void jsvg_destroy(t_jsvg* svg) noexcept;

void jsvg_get_size(const t_jsvg* svg, double* width, double* height) noexcept;      // from the origin to its far corner
void jsvg_render(t_jsvg* svg, t_jgraphics* g) noexcept;

KIV_END
