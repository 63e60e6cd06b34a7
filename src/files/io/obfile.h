// The class "obfile", which keeps the symbol for each byte of a file: one character, and the empty symbol for 0.
#pragma once

#include <kiv/symbol.h>

void obfile_initclass();
t_symbol* obfile_symbol(uint8_t byte);
