// MIDI devices that a test plugs in, plays and pulls out. Declare them before the program. What it sends to one is a line in its
// console, such as "Piano is sent 144 60 100". As on most machines, the kernel's loop "Midi Through Port-0" is always there.
#pragma once

#include <map>
#include <string>

#include "desktop/harness/process.h"
#include "desktop/harness/program.h"

namespace desktop {

class Keyboards {
public:
    Keyboards() { write_devices(); }

    void plug_into(Program& program) const;      // before it starts

    void plug_in(const std::string& name);      // a name may have blanks
    void pull_out(const std::string& name);
    void play(const std::string& name, int key, int velocity) const;

private:
    void write_devices() const;

    Folder m_folder;
    std::map<std::string, int> m_clients { { "Midi Through Port-0", 14 } };
    int m_last_client = 19;
};

}
