// Tells the owners of all windows when the user goes to another program ("processactive" 0) and comes back (1).
// Floating windows are above other programs only while the user is in this one.
#pragma once

void watch_foreground();
