// The device window ("ostrinwind"): it takes the place of a patcher view's window when the patcher is shown inside a window of
// its host. The host gives it the X window's id as "windowhandle", and its place there as "devicerects". Main thread only.
#pragma once

void ostrinwind_initclass();
