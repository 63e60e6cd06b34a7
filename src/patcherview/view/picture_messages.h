// Pictures of a view and of its boxes, and the layers in which boxes keep what they have drawn.
#pragma once

#include "patcherview/view/view.h"

void add_picture_messages(kiv::Class<t_patcherview>& c);
