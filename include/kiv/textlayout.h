// Text layouts: a text set once into a rectangle, with lines broken and justified, then measured or drawn as often as
// needed. A box keeps its layout and sets it again only when the text, the font or the size has changed.
#pragma once

#include <kiv/jgraphics.h>

typedef struct t_jtextlayout t_jtextlayout;

enum {
    JUSTIFY_LEFT = 1,
    JUSTIFY_RIGHT = 2,
    JUSTIFY_CENTERED = 4,
    JUSTIFY_TOP = 8,
    JUSTIFY_BOTTOM = 16,
    JUSTIFY_MIDDLE = 32,
    JUSTIFY_SPREAD = 64      // lines fill the whole width
};

enum {
    LAYOUT_ONE_LINE = 1,              // cut off at the width
    LAYOUT_ONE_LINE_ELLIPSIS = 3      // cut off, and marked with dots
};

KIV_BEGIN

t_jtextlayout* jtextlayout_create(void) noexcept;
t_jtextlayout* jtextlayout_withbgcolor(t_jgraphics* unused, const t_jrgba* unused2) noexcept;
void jtextlayout_destroy(t_jtextlayout* layout) noexcept;

void jtextlayout_set(t_jtextlayout* layout, const char* text, const t_jfont* font, double x, double y, double width,
    double height, int32_t justification, int32_t flags) noexcept;
void jtextlayout_settextcolor(t_jtextlayout* layout, const t_jrgba* color) noexcept;
void jtextlayout_draw(t_jtextlayout* layout, t_jgraphics* g) noexcept;

// Measures `count` characters from startindex on; -1 for all.
void jtextlayout_measuretext(const t_jtextlayout* layout, int32_t startindex, int32_t count, int32_t includewhitespace,
    double* width, double* height, int32_t* numlines) noexcept;

// A character may be missing where the text was cut. The last two answer -1 when there is none at that index.
int32_t jtextlayout_getnumchars(const t_jtextlayout* layout) noexcept;
int32_t jtextlayout_getchar(const t_jtextlayout* layout, int32_t index, uint16_t* uni) noexcept;
int32_t jtextlayout_getcharbox(const t_jtextlayout* layout, int32_t index, t_rect* rect) noexcept;

KIV_END
