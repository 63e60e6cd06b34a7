// Bytes on the clipboard are pasted into a patcher: afterwards no transaction is open, and undoing gives the first patcher again.
#include <kiv/convenience.h>

#include <cstdio>
#include <cstdlib>

#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/controller.h"
#include "support/patcher_text.h"
#include "support/support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    auto* patcher = t_jpatcher::create({});
    patcher->locked = 0;
    newobject_sprintf(patcher, "@kivclass newobj @text \"+ 1\" @varname sum @patching_rect 10 10 50 20");
    auto before = contents_as_text(patcher);
    auto* controller = controller_of(patcher);
    clipboard_settext({ reinterpret_cast<const char*>(data), size });
    controller->paste(sym::paste, {});
    bool is_open = controller->is_editing();
    while (!is_open && controller->can_undo())
        controller->undo();
    if (is_open || contents_as_text(patcher) != before) {
        std::fputs(is_open ? "a transaction is still open\n" : "undoing the paste gave another patcher\n", stderr);
        std::abort();
    }
    object_free(patcher);
    object_collect();
    posted();
    return 0;
}
