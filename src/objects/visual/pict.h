// Pictures as old patchers hold them: a frame, then commands that draw. Pixel images, rectangles and lines are
// drawn; other commands are passed over. Drawing ends at the first fault in the data.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

struct PictImage {
    int32_t width = 0;
    int32_t height = 0;
    std::vector<uint32_t> pixels;      // alpha highest, then red, green and blue
};

// Draws a picture over a transparent ground; the image is empty when the data have no frame.
PictImage draw_pict(std::string_view data);
