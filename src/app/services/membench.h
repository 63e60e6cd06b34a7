// Measures the allocator on the calling thread and, at the same time, on the scheduler's. The figures go to the debugger
// output.
#pragma once

void kiv_membench();
