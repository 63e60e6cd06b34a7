// Tables of integers, found by the name that a table object has. The table may change or go with any message that is sent
// after asking for it.
#pragma once

#include <kiv/memory.h>

KIV_BEGIN

int32_t table_get(t_symbol* name, t_handle* integers, int32_t* size) noexcept;      // as int32_t; -1 without such a table
int32_t table_dirty(t_symbol* name) noexcept;                                       // notifies the table of changed integers
int32_t tabfromhandle(void) noexcept;                                               // answers 0

KIV_END
