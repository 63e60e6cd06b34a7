// What boxes that use MIDI ports are told of them.
#pragma once

#include <kiv/message.h>
#include <kiv/midi.h>

#include "core/atoms/known_symbols.h"

namespace to_midi_box {

using AboutPort = kiv::Message<void(t_sysmidi_port* port)>;
inline constexpr AboutPort inportdeleted { sym::inportdeleted }, outportdeleted { sym::outportdeleted };

}
