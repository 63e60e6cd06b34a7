// Messages of the remote control, from anywhere: whatever is read can be written, and reads back the same.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "core/text/atom_text.h"
#include "params/remote/protocol.h"
#include "support/byte_connection.h"
#include "support/support.h"

static std::string_view content_of(const RemoteMessage& message) { return { message.content, size_t(message.content_size) }; }

// Atoms are compared as their text, since floats travel with six decimals.
static bool survives_the_wire(const RemoteMessage& sent)
{
    auto* connection = ByteConnection::with("");
    RemoteMessage read;
    bool is_same =
        kivremote_sendmessage(sent.flags, connection, sent.selector, sent.argc, sent.argv, sent.content_size, sent.content) == 0
        && read.read(connection, kivremote_readmessage_direct) == 0 && read.selector == sent.selector && read.flags == sent.flags
        && content_of(read) == content_of(sent)
        && atoms_text(read.atoms(), ATOM_TEXT_QUOTED) == atoms_text(sent.atoms(), ATOM_TEXT_QUOTED);
    object_free(connection);
    return is_same;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    auto* connection = ByteConnection::with({ reinterpret_cast<const char*>(data), size });
    auto is_infinite = [](const t_atom& a) { return a.type == ATOM_FLOAT && !std::isfinite(a.f); };      // no text reads so
    for (RemoteMessage message; message.read(connection, kivremote_readmessage_direct) == 0;) {
        bool fits_the_header = std::strlen(message.selector->name) < 1980;
        if (fits_the_header && std::ranges::none_of(message.atoms(), is_infinite) && !survives_the_wire(message))
            std::abort();
    }
    object_free(connection);
    return 0;
}
