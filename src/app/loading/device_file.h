// A patcher in the file of a device, which other hosts load as an audio effect, a MIDI effect or an instrument.
#pragma once

#include <kiv/box.h>

// Writes the device beside the patcher. The atoms are the kind and the patcher's name; without a name the user chooses one.
void kiv_makeakvd(t_symbol* selector, kiv::Atoms atoms);
