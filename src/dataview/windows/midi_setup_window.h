// The MIDI Setup window. There is one at most: opening it again brings it to the front.
#pragma once

void midisetup_open();            // from any thread
void midisetupwindow_init();      // lets the MIDI system open it
