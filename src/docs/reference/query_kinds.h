// Named questions to the database of files, such as which patchers are abstractions. An object of the class "querykind" stands
// for one: it answers "getlabel", and "execute" with names and roles. Main thread only.
#pragma once

#include <kiv/linklist.h>

#include "files/database/database.h"

// Makes a list that owns an object for each kind. It stays empty when there is no database.
void querylist_initkinds(t_linklist** list);

// Appends a row of name and role for each object of a role, in the order of the names. With `by_kind`, a kind of that name is
// asked instead, if there is one. -1 when there is no database or the query fails.
int32_t querylist_rolequery(DatabaseRows& rows, const char* name, bool by_kind);
