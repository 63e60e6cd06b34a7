// What the editor does with boxes that were inserted: the flags of its message "newobjects".
#pragma once

enum {
    TO_FRONT = 1,
    SCROLL_TO = 2,
    AT_POINT = 4,      // the patcher's paste offset
    FIX_WIDTH = 8,
    SELECT = 16,
    AVOID_OVERLAP = 32,
    KEEP_ON_SCREEN = 64,
    AT_PLACE = 256      // every box on its own
};
