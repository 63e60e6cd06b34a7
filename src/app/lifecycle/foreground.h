// Tells the owners of all windows when the user goes to another program ("processactive" 0) and comes back (1).
#pragma once

void watch_foreground();
