#include "desktop/harness/keyboards.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "support/folders.h"

namespace desktop {

void Keyboards::plug_into(Program& program) const
{
    auto* options = std::getenv("ASAN_OPTIONS");      // the address sanitizer wants to be the first library
    program.environment.push_back("ASAN_OPTIONS=" + std::string(options ? options : "") + ":verify_asan_link_order=0");
    program.environment.push_back("LD_PRELOAD=" + in_build_folder("test-plugins/sequencer.so"));
    program.environment.push_back("SEQUENCER=" + m_folder.path());
}

void Keyboards::plug_in(const std::string& name)
{
    m_clients[name] = ++m_last_client;
    write_devices();
}

void Keyboards::pull_out(const std::string& name)
{
    m_clients.erase(name);
    write_devices();
}

void Keyboards::play(const std::string& name, int key, int velocity) const
{
    std::ofstream(m_folder.path("played"), std::ios::app)
        << std::to_string(m_clients.at(name)) + ' ' + std::to_string(key) + ' ' + std::to_string(velocity) + '\n';
}

void Keyboards::write_devices() const
{
    std::string lines;
    for (auto& [name, client] : m_clients)
        lines += std::to_string(client) + ' ' + name + '\n';
    std::filesystem::rename(m_folder.write("new", lines), m_folder.path("devices"));
}

}
