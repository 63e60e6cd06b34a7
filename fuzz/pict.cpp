// Old pictures from anywhere: drawing them ends.
#include <string>

#include "objects/visual/pict.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    std::string picture("\0\0\0\0\0\0\0\x10\0\x10\0\x11\2\xFF", 14);      // 16 by 16 pixels
    picture.append(reinterpret_cast<const char*>(data), size);
    draw_pict(picture);
    return 0;
}
