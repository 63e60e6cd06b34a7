// The X server may go away while the program runs. Nothing can be shown or asked then, and Xlib ends the program.
#pragma once

// Call this once the display is open. Before that end, the function saves what is to be kept, on the main thread.
void save_when_display_is_lost(void (*save)());
