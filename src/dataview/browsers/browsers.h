// The explorer of objects and the boxes that it is made of: their start-up steps.
#pragma once

void explorer_initclass();
void details_initclass();
void obc_initclass();
void iconpalette_initclass();
