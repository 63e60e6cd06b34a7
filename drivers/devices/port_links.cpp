#include "port_links.h"

#include <algorithm>
#include <set>

namespace devices {

void PortLinks::begin(const std::string& device)
{
    std::lock_guard lock(m_mutex);
    bool is_same = std::exchange(m_device, device) == device;
    std::erase_if(m_links, [=](auto& link) { return !is_same || link.is_stand_in; });
    for (auto& link : m_links)
        if (link.state == THERE)
            link.state = MISSING;
}

template<class Test> PortLinks::Names PortLinks::others(const std::string& port, Test test) const
{
    std::lock_guard lock(m_mutex);
    Names names;
    for (auto& link : m_links)
        if (link.port == port && test(link))
            names.push_back(link.other);
    return names;
}

PortLinks::Names PortLinks::wanted(const std::string& port) const
{
    return others(port, [](auto& link) { return !link.is_stand_in && link.state != TAKEN_OFF; });
}

bool PortLinks::wants_none(const std::string& port) const
{
    return wanted(port).empty() && !others(port, [](auto& link) { return link.state == TAKEN_OFF; }).empty();
}

bool PortLinks::has_any(const std::string& port) const
{
    return !others(port, [](auto& link) { return link.state == THERE; }).empty();
}

PortLinks::Names PortLinks::stand_ins(const std::string& port) const
{
    return others(port, [](auto& link) { return link.is_stand_in && link.state == THERE; });
}

bool PortLinks::had_stand_in(const std::string& port) const
{
    return !others(port, [](auto& link) { return link.is_stand_in; }).empty();
}

// ---- what happens ----------------------------------------------------------------------------------------------------------

void PortLinks::made(const std::string& port, const std::string& other, bool is_stand_in)
{
    std::lock_guard lock(m_mutex);
    auto found = std::ranges::find_if(m_links, [&](auto& link) { return link.port == port && link.other == other; });
    if (found == m_links.end())
        found = m_links.insert(found, { port, other });
    found->is_stand_in =
        is_stand_in || (found->is_stand_in && found->state == THERE);      // the server may tell of it a little later
    found->state = THERE;
}

void PortLinks::gone(const std::string& port, const std::string& other, Time now)
{
    std::lock_guard lock(m_mutex);
    for (auto& link : m_links)
        if (link.port == port && link.other == other && link.state == THERE) {
            link.state = TAKEN_OFF;
            link.change = now;
        }
}

bool PortLinks::port_gone(const std::string& other, Time now)
{
    using namespace std::chrono_literals;
    std::lock_guard lock(m_mutex);
    bool had_link = false;
    for (auto& link : m_links)
        if (link.other == other && (link.state == THERE || (link.state == TAKEN_OFF && now - link.change < 1s))) {
            link.state = MISSING;
            had_link = true;
        }
    return had_link;
}

void PortLinks::server_gone()
{
    std::lock_guard lock(m_mutex);
    std::erase_if(m_links, [](auto& link) { return link.state == TAKEN_OFF; });
}

// ---- what is missing -------------------------------------------------------------------------------------------------------

PortLinks::Names PortLinks::ports_that_miss(const std::string& other) const
{
    std::lock_guard lock(m_mutex);
    Names names;
    for (auto& link : m_links)
        if (link.other == other && link.state == MISSING && !link.is_stand_in)
            names.push_back(link.port);
    return names;
}

// A program that has linked its port by itself knows how it wants to be linked.
std::vector<std::pair<std::string, std::string>> PortLinks::missing()
{
    std::lock_guard lock(m_mutex);
    std::set<std::string> linked;
    for (auto& link : m_links)
        if (link.state == THERE)
            linked.insert(link.other);
    std::erase_if(m_links, [&](auto& link) { return link.state == MISSING && linked.contains(link.other); });
    std::vector<std::pair<std::string, std::string>> missing;
    for (auto& link : m_links)
        if (link.state == MISSING && !link.is_stand_in)
            missing.emplace_back(link.port, link.other);
    return missing;
}

}
