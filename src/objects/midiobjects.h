// The set-ups of the boxes for MIDI: what hears ports, what sends to them, and what takes
// messages apart and puts them together.
#pragma once

void midiin_initclass();
void midiout_initclass();
void midibytes_initclass();
