// Fonts: a typeface, found by the name that a patcher gives, at a size. A name that this machine lacks gets the
// typeface that comes nearest. Fonts are counted like surfaces.
#pragma once

#include <kiv/api.h>

typedef struct t_jfont t_jfont;

typedef struct t_jfont_extents {
    double ascent, descent, height, max_x_advance, max_y_advance;      // the advances are always 0
} t_jfont_extents;

KIV_BEGIN

t_jfont* jfont_create(const char* name, int32_t slant, int32_t weight, double size) noexcept;
t_jfont* jfont_create_from_kivfont(int32_t number, int32_t size) noexcept;      // a number of fontinfo.h
t_jfont* jfont_reference(t_jfont* f) noexcept;
void jfont_destroy(t_jfont* f) noexcept;

void jfont_set_font_size(t_jfont* f, double size) noexcept;
void jfont_set_underline(t_jfont* f, int32_t flag) noexcept;
void jfont_extents(const t_jfont* f, t_jfont_extents* extents) noexcept;
double jfont_get_heighttocharheightratio(const t_jfont* f) noexcept;

// The wrapping variant breaks lines at wrapwidth; spaces at the ends count when includewhitespace is not 0.
void jfont_text_measure(const t_jfont* f, const char* text, double* width, double* height) noexcept;
void jfont_text_measuretext_wrapped(const t_jfont* f, const char* text, double wrapwidth, int32_t includewhitespace,
    double* width, double* height, int32_t* numlines) noexcept;

int32_t jfont_getfontlist(int32_t* count, t_symbol*** list) noexcept;      // the caller frees it with sysmem_freeptr
double jgraphics_getfontscale(void) noexcept;
int32_t jgraphics_system_canantialiastexttotransparentbg(void) noexcept;      // unless the user prefers native text

// The font that a box's attributes describe.
t_jfont* jbox_createfont(void* box) noexcept;
int32_t jbox_get_font_weight(void* box) noexcept;
int32_t jbox_get_font_slant(void* box) noexcept;
void jbox_fontface_to_weight_slant(void* box, int32_t* weight, int32_t* slant) noexcept;

KIV_END
