#pragma once

#include <kiv/boxcolor.h>

RGBColor boxcolor_at(int32_t index);      // one of the sixteen box colours, from 0; any other index gives the first
