// Registers the inspector box, its rows, and the two kinds of windows that hold one.
#pragma once

void jinspector_initclass();
