// When the program crashes, a text report goes into the user's folder "Vandrel/Logs", the quit tasks run, and the system then
// ends the program as it always does.
#pragma once

void install_crash_reports();      // first of all, before any thread is there
