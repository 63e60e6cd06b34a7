// A patcher as a picture: the message "exportimage" with the patcher's name and, if wanted, a file, a resolution and the area.
#pragma once

#include <kiv/box.h>

void kiv_exportimage(t_symbol* selector, kiv::Atoms atoms);
