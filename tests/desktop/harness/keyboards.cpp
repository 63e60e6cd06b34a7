#include "desktop/harness/keyboards.h"

#include <filesystem>
#include <fstream>

namespace desktop {

void Keyboards::plug_into(Program& program) const
{
    program.preload("sequencer");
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
