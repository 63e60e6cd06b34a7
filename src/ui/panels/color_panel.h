// The one floating window in which colours are chosen. Whoever wants a colour edited makes a proxy and gives it to the
// panel; the proxy turns the stream of changes into gestures, so that a whole drag can be one step of undo.
#pragma once

#include <kiv/geometry.h>
#include <kiv/object.h>

// What a proxy reports. The first two come with a colour, the others with null; every COLOR_BEGAN has its COLOR_ENDED.
enum ColorGesture : int32_t { COLOR_BEGAN = 1, COLOR_CHANGED, COLOR_ENDED, COLOR_DETACHED };
using ColorCallback = void (*)(void* owner, int32_t kind, const t_jrgba* color);

// The owner frees its proxy, which it may do from within the callback. Enabling it with a colour opens the panel.
t_object* colorproxy_new(ColorCallback callback, void* owner);
void colorproxy_enable(t_object* proxy, const t_jrgba* color);

// With a colour the panel is shown and edits for the client from now on; with null the client is detached.
void colorpanel_settarget(t_object* client, const t_jrgba* color);
// The client's colour has changed for another reason, such as undo.
void colorpanel_updateclientcolor(const t_jrgba* color, t_object* client);

t_object* colorpanel_getview();      // null while the panel has no window
