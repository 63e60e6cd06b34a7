// Lets an object follow every mouse event over a view's canvas, in canvas coordinates. The listener goes with the object or the view.
#pragma once

#include "core/atoms/known_symbols.h"
#include "patcherview/view/view.h"

namespace to_mouse_listener {

using Pointer = kiv::Message<void(t_object* view, double x, double y, int32_t modifiers)>;
inline constexpr Pointer mouseenter { sym::mouseenter }, mousemove { sym::mousemove }, mouseleave { sym::mouseleave };
inline constexpr Pointer mousedown { sym::mousedown }, mousedrag { sym::mousedrag }, mouseup { sym::mouseup };
inline constexpr Pointer mousedoubleclick { sym::mousedoubleclick };
inline constexpr kiv::Message<void(t_object* view, double x, double y, int32_t modifiers, double dx, double dy)> mousewheel {
    sym::mousewheel
};

}

int32_t add_mouse_listener(t_patcherview* v, t_object* target);
int32_t remove_mouse_listener(t_patcherview* v, t_object* target);      // -1 when the object had none
void remove_mouse_listeners(t_patcherview* v);
