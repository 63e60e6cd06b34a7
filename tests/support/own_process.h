// CTest gives each test a process of its own, but build/tests runs many in one. A test that needs what happens only once in a
// process, or that spoils the process for others, begins with:
//
//     if (has_run_in_own_process())
//         return;
#pragma once

// False when the running test is the only one of this process. Otherwise runs it in a new one, and fails if it fails there.
[[nodiscard]] bool has_run_in_own_process();
