// The text editor that is open in a cell of a data view, for the commands that cut, copy and paste.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/dataview.h>

juce::TextEditor* open_cell_editor(t_jdataview* dv);      // in its first view; null when none is open
