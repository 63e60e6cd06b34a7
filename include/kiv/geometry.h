// Points, rectangles and colours: the plain values that every drawing call takes. None of them owns anything. A
// colour's channels go from 0 to 1; what lies outside is kept, and cut off only when it is drawn.
#pragma once

#include <kiv/atom.h>

typedef struct t_pt {
    double x, y;
} t_pt;

typedef struct t_size {
    double width, height;
} t_size;

typedef struct t_rect {
    double x, y, width, height;
} t_rect;

typedef struct t_jrgba {
    double red, green, blue, alpha;
} t_jrgba;

KIV_BEGIN

// A rectangle has its left and top edge, but not its right and bottom one. The tests answer 0 or something else.
int32_t jgraphics_ptinrect(t_pt pt, t_rect rect) noexcept;
int32_t jgraphics_ptinroundedrect(t_pt pt, t_rect rect, double corner_width, double corner_height) noexcept;
int32_t jgraphics_rectcontainsrect(const t_rect* outer, const t_rect* inner) noexcept;
int32_t jgraphics_rectintersectsrect(const t_rect* r1, const t_rect* r2) noexcept;

int32_t jgraphics_round(double x) noexcept;      // halves go upwards

t_jrgba* jrgba_set(t_jrgba* color, double red, double green, double blue, double alpha) noexcept;
void jrgba_copy(t_jrgba* destination, const t_jrgba* source) noexcept;
int32_t jrgba_compare(const t_jrgba* a, const t_jrgba* b) noexcept;      // 1 when they are the same
t_jrgba* jgraphics_clip_rgba(t_jrgba* color) noexcept;

void jrgba_to_atoms(const t_jrgba* color, t_atom* argv) noexcept;                       // writes four atoms
int32_t atoms_to_jrgba(int32_t argc, const t_atom* argv, t_jrgba* color) noexcept;      // -1 for fewer than three

int32_t object_attr_getjrgba(void* x, t_symbol* name, t_jrgba* color) noexcept;      // 0 when it was read
int32_t object_attr_setjrgba(void* x, t_symbol* name, const t_jrgba* color) noexcept;

// Stricter than object_attr_getjrgba: 0 only when the attribute holds four values. A missing channel is 0, a missing alpha 1.
int32_t object_attr_getcolor(void* x, t_symbol* name, t_jrgba* color) noexcept;
int32_t object_attr_get_rect(void* x, t_symbol* name, t_rect* rect) noexcept;
int32_t object_attr_set_rect(void* x, t_symbol* name, const t_rect* rect) noexcept;
void atomstojrgba(int32_t argc, const t_atom* argv, t_jrgba* color) noexcept;

// In a dictionary a rectangle is an array of four floats: x, y, width and height. All answer 0 when the value was read;
// else the rectangle stays as it is, and the colour becomes the usual one.
int32_t dictionary_appendtrect(t_dictionary* d, t_symbol* key, const t_rect* rect) noexcept;
int32_t dictionary_gettrect(t_dictionary* d, t_symbol* key, t_rect* rect) noexcept;
int32_t dictionary_getdefjrgba(t_dictionary* d, t_symbol* key, t_jrgba* color, const t_jrgba* usual) noexcept;

// Setters for attributes whose field is a t_jrgba. The second takes three numbers from 0 to 255, as older boxes did.
int32_t jgraphics_attr_setrgba(void* x, void* attribute, int32_t argc, t_atom* argv) noexcept;
int32_t jgraphics_attr_setrgb_alias(void* x, void* attribute, int32_t argc, t_atom* argv) noexcept;

KIV_END
