// What a view and a document tell a box, or the object in an object box. Places are in the box's own pixels.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/dictionary.h>
#include <kiv/jbox.h>
#include <kiv/message.h>

#include <unordered_map>

#include "core/atoms/known_symbols.h"

namespace to_box {

using kiv::Message;

// Files that are dropped on it. A box that doesn't answer the first is offered them as a drag of our own.
inline constexpr Message<bool(t_object* view, int32_t count, t_atom* files)> candropfiles { sym::candropfiles };
inline constexpr Message<bool(t_object* view, t_pt place, int32_t count, t_atom* files)> dropfiles { sym::dropfiles };

// It has got this box. An object that answers gives that its inlets and outlets itself.
inline constexpr Message<void(t_jbox* box)> imbed { sym::imbed };

// ---- what its document keeps
inline constexpr Message<void(t_jbox* box, t_dictionary* d)> jsave { sym::jsave };      // adds to what is written of the box
inline constexpr Message<void(t_dictionary* d)> appendtodictionary {
    sym::appendtodictionary
};                                                                          // the same, in object boxes only
inline constexpr Message<void(t_binbuf* messages)> save { sym::save };      // what it will be sent when it is made again

// Boxes that were copied have other ids than those that they were copied from. When `are_all`, others mean nothing here.
inline constexpr Message<void(const std::unordered_map<t_symbol*, t_symbol*>* ids, bool are_all)> newids { sym::newids };

// What happens to a view that shows it.
using AboutView = Message<void(t_object* view)>;
inline constexpr AboutView patcherview_vis { sym::patcherview_vis }, patcherview_invis { sym::patcherview_invis };
inline constexpr AboutView notifyzoom { sym::notifyzoom };
// Its window is made anew.
inline constexpr AboutView recreate_invis { sym::recreate_invis }, recreate_vis { sym::recreate_vis };

// The Edit menu, for a box with a text editor of its own in each view.
inline constexpr Message<void(t_object* view, int32_t* answer)> cancopy_forview { sym::cancopy_forview };
inline constexpr AboutView copy_forview { sym::copy_forview }, selectall_forview { sym::selectall_forview };

}
