// Patchers of the older form from anywhere: whatever is made also runs and is freed. Only lines that make patchers, boxes and
// cords are evaluated: others may ask the program for anything.
#include <kiv/binbuf.h>

#include <string_view>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "core/text/atom_text.h"
#include "patcher/document/old_format.h"
#include "patcher/model/loadbang_queue.h"
#include "support/fault.h"
#include "support/patcher_check.h"
#include "support/support.h"

static bool is_harmless(const std::vector<t_atom>& message)
{
    if (message.size() < 2 || message[0].type != ATOM_SYMBOL || message[1].type != ATOM_SYMBOL)
        return false;
    std::string_view selector = message[1].s->name;
    return message[0].s == sym::hash_P || (message[0].s == sym::hash_N && (selector == "vpatcher" || selector == "comlet"));
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    bool usual = readatom_selectcompat(true);
    AtomReader reader(std::string_view(reinterpret_cast<const char*>(data), size));
    auto* text = binbuf_new();
    std::vector<t_atom> message;
    for (t_atom atom; reader.next(atom);) {
        message.push_back(atom);
        if (atom.type != ATOM_SEMICOLON)
            continue;
        if (is_harmless(message))
            binbuf_append(text, nullptr, static_cast<int32_t>(message.size()), message.data());
        message.clear();
    }
    readatom_selectcompat(usual);

    auto* p = t_jpatcher::create({});
    jpatcher_evalbinbuf(p, text, size & 1);
    object_free(text);
    loadbang_sendtopatcher(p);
    stop_at(check(*p));
    object_free(p);
    loadbang_clearqueue();
    object_collect();
    posted();
    return 0;
}
