// The colour registry ("param_global"): the host's theme as named colours, and the class attributes whose defaults follow them.
// Main thread only.
#pragma once

void param_global_initclass();
