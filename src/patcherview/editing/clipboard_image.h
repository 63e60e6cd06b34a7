// Pictures on the clipboard. Objects give and get them as bitmaps without their file's header; other programs as PNG.
#pragma once

#include <kiv/memory.h>
#include <kiv/surface.h>

#include <string>
#include <string_view>

bool clipboard_setbitmap(std::string_view bitmap);
std::string clipboard_bitmap();      // empty when there is no picture

t_jsurface* surface_of_bitmap(t_handle bitmap);      // over the pixels in place, and owning the handle; null for a damaged one
