// Whole patcher documents from anywhere: whatever loads also runs, is written and is freed.
#include <kiv/dictionary.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "core/containers/dictionary.h"
#include "patcher/model/loadbang_queue.h"
#include "patcher/model/patcher.h"
#include "support/fault.h"
#include "support/patcher_check.h"
#include "support/support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    std::string text(reinterpret_cast<const char*>(data), size);
    auto* d = dictionary_new();
    t_dictionary* patcher = nullptr;
    if (dictionary_deserializeblob(d, 0, text.c_str()) == 0 && dictionary_getdictionary(d, sym::patcher, &patcher) == 0) {
        t_atom argument = as_atom(static_cast<t_object*>(patcher));
        auto* p = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
        stop_at(check(*p));
        loadbang_sendtopatcher(p);
        stop_at(check(*p));
        auto* written = dictionary_new();
        p->write(written);
        object_free(written);
        object_free(p);
    }
    object_free(d);
    loadbang_clearqueue();
    object_collect();
    posted();
    return 0;
}
