// The order of titles in lists of documents: by their bytes, but "Tutorial 2: …" goes before "Tutorial 10: …".
#pragma once

#include <kiv/symbol.h>

bool doctitle_compare(t_symbol* first, t_symbol* second);      // also true for equal titles; a missing one goes first
