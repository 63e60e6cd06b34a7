// Bytes on the clipboard are pasted into a patcher: afterwards no transaction is open, and undoing gives the first patcher again.
#include <kiv/convenience.h>

#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/controller.h"
#include "support/fault.h"
#include "support/patcher_check.h"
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
    stop_at(controller->is_editing() ? "a transaction is still open" : check(*patcher));
    while (controller->can_undo())
        controller->undo();
    stop_at(contents_as_text(patcher) == before ? check(*patcher) : "undoing the paste gave another patcher");
    object_free(patcher);
    object_collect();
    posted();
    return 0;
}
