// The part of kiv/util.h that is the program's own.
#pragma once

#include <kiv/util.h>

// Runs and forgets every task, also those that a task installs.
void quittask_runall();
