// A small window that floats above the others and says what the user points at.
#pragma once

void cluewindow_init();
