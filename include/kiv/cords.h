// Following cords through patchers, for code that moves signals along them itself, as the audio engine does.
#pragma once

#include <kiv/outlet.h>

KIV_BEGIN

// Calls the function with each object or inlet that the outlet reaches, looking through the inlets and outlets of patchers: once
// for each way that leads there. Answers -1 when a way runs in a circle, which is followed only once; else 0.
int32_t outlet_eachreceiver(t_outlet* o, void (*function)(void* data, t_object* receiver), void* data) noexcept;

// Sets the one function that is called after a cord was joined or parted at a signal outlet or at a patcher's inlet or outlet.
void outlet_watchsignals(void (*function)(void)) noexcept;

KIV_END
