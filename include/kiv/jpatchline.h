// Patch cords: objects of the class "jpatchline" in "nobox". A cord joins an outlet of one box to an inlet of another
// for as long as it lives; freeing it ends the connection. Its ends, corners and looks are attributes.
#pragma once

#include <kiv/jpatcher.h>

typedef struct t_jpatchline t_jpatchline;

KIV_BEGIN

// Corners are points of the patcher, counted from the outlet on; index -1 adds one at the end.
int32_t jpatchline_insertsegment(t_jpatchline* l, int32_t index, double x, double y) noexcept;
void jpatchline_getbounds(t_jpatchline* l, t_rect* rect) noexcept;
void jpatchline_get_endpoint(t_jpatchline* l, double* x, double* y) noexcept;      // where it enters the inlet

KIV_END
