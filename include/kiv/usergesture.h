// A gesture is one mouse action on a box, from the press to the release. Who changes something again and again meanwhile can
// ask to be called once when it is over, to record one step of undo. Each thread has its own.
#pragma once

#include <kiv/api.h>

typedef struct t_usergesture t_usergesture;

KIV_BEGIN

// Whoever hands the mouse to a box brackets it with these. An open gesture is forgotten by the next.
t_usergesture* usergesture_begin(t_word value) noexcept;
void usergesture_end(void) noexcept;

// 1 when the function will be called; 0 when it is to be already, or there is no gesture.
int32_t usergesture_add_live_undo_subscriber(void (*function)(void* argument), void* argument) noexcept;

KIV_END
