// Keeps the sixteen colours of older boxes (kiv/boxcolor.h) from one run to the next.
#pragma once

void boxcolor_init();
