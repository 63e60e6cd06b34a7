// What a page program may send: the bytes as a stream of events, and as the address of a link that is turned into atoms.
#include <cstdint>
#include <cstdlib>
#include <string>
#include <string_view>

#include "core/atoms/atom.h"
#include "docs/web/links.h"
#include "docs/web/protocol.h"
#include "support/support.h"

static void read_address(const std::string& address)
{
    readable_address(address);
    auto link = read_link(address);
    if (link && link->target != MessageLink::TO_OUTLET && is_allowed(*link, 0))
        std::abort();
    if (link && link->target != MessageLink::TO_OUTLET && is_allowed(*link, web::CLICKED)
        && atom_getsym(&link->atoms[0]) != gensym("launchbrowser"))
        std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    std::string bytes(reinterpret_cast<const char*>(data), size), taken;
    read_address("kiv:" + bytes);

    web::PacketReader reader;
    for (size_t begin = 0, step = 1 + size % 17; begin < size; begin += step) {
        reader.add(std::string_view(bytes).substr(begin, step));
        while (auto event = reader.take()) {
            taken += bytes_of(*event);
            read_address(event->text);
        }
    }
    if (!bytes.starts_with(taken))
        std::abort();
    return 0;
}
