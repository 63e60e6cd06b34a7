// Patch cords: objects of the class "jpatchline" in "nobox". A cord joins an outlet of one box to an inlet of another
// for as long as it lives; freeing it ends the connection. Its ends, corners and looks are attributes.
#pragma once

#include <kiv/jpatcher.h>
#include <kiv/outlet.h>

typedef struct t_jpatchline t_jpatchline;

KIV_BEGIN

// Corners are points of the patcher, counted from the outlet on; index -1 adds one at the end.
int32_t jpatchline_insertsegment(t_jpatchline* l, int32_t index, double x, double y) noexcept;
int32_t jpatchline_setmidpoint_snapped(int32_t index, double x, double y, t_jpatchline* l) noexcept;
void jpatchline_getbounds(t_jpatchline* l, t_rect* rect) noexcept;
void jpatchline_get_endpoint(t_jpatchline* l, double* x, double* y) noexcept;      // where it enters the inlet

t_symbol* jpatchline_outlet_resolvetype(t_outlet* o) noexcept;      // null for one that sends anything
int32_t jpatchline_carriestype(t_jpatchline* l, t_symbol* type) noexcept;

KIV_END
