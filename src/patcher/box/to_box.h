// What a view and a document tell a box, or the object in an object box. Places are in the box's own pixels.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/dictionary.h>
#include <kiv/geometry.h>
#include <kiv/jbox.h>
#include <kiv/jdrag.h>
#include <kiv/message.h>

#include <unordered_map>

#include "core/atoms/known_symbols.h"

namespace to_box {

using kiv::Message;

// It has got this box. An object that answers gives that its inlets and outlets itself.
inline constexpr Message<void(t_jbox* box)> imbed { sym::imbed };

// ---- what happens to a view that shows it
using AboutView = Message<void(t_object* view)>;
inline constexpr AboutView newpatcherview { sym::newpatcherview }, freepatcherview { sym::freepatcherview };
inline constexpr AboutView patcherview_vis { sym::patcherview_vis }, patcherview_invis { sym::patcherview_invis };
inline constexpr AboutView notifyzoom { sym::notifyzoom };
// Its window is made anew.
inline constexpr AboutView recreate_invis { sym::recreate_invis }, recreate_vis { sym::recreate_vis };

// ---- how it looks
inline constexpr Message<void(t_object* view, jbox_drawparams* parameters)> getdrawparams { sym::getdrawparams };
inline constexpr Message<void(t_object* box, int32_t index, char* is_cold)> inletinfo { sym::inletinfo };

// ---- the pointer and its wheel
template<class Answer> using Pointer = Message<Answer(t_object* view, t_pt place, int32_t modifiers)>;
inline constexpr Pointer<void> mouseenter { sym::mouseenter }, mousemove { sym::mousemove }, mouseleave { sym::mouseleave };
inline constexpr Pointer<void> mousedown { sym::mousedown }, mousedrag { sym::mousedrag }, mouseup { sym::mouseup };
inline constexpr Pointer<void> mousedoubleclick { sym::mousedoubleclick };
inline constexpr Pointer<void> mousedragdelta { sym::mousedragdelta };      // the way since the last one, in pixels of the screen
inline constexpr Pointer<bool> wantsunlockedinteraction { sym::wantsunlockedinteraction };
inline constexpr Pointer<int32_t> boxcontextmenu { sym::boxcontextmenu };      // answers the number of its items
inline constexpr Message<void(t_object* view, t_pt place, int32_t modifiers, double x, double y)> mousewheel { sym::mousewheel };
inline constexpr Message<void(int32_t* delay)> gethintdelay { sym::gethintdelay };

// ---- the keyboard: a box answers whether it has used the key
using Key = Message<bool(t_object* view, int32_t keycode, int32_t modifiers, int32_t textcharacter)>;
inline constexpr Key key { sym::key }, keyup { sym::keyup };
inline constexpr AboutView focusgained { sym::focusgained }, focuslost { sym::focuslost };

// ---- files that are dropped on it: a box that doesn't answer the first is offered them as a drag of our own
inline constexpr Message<bool(t_object* view, int32_t count, t_atom* files)> candropfiles { sym::candropfiles };
inline constexpr Message<bool(t_object* view, t_pt place, int32_t count, t_atom* files)> dropfiles { sym::dropfiles };

// ---- such drags: asked of whom the box names with "dragtarget", else of the object in it
using DragQuestion = Message<bool(t_jdrag* drag, t_object* view)>;
inline constexpr DragQuestion acceptsdrag_locked { sym::acceptsdrag_locked }, acceptsdrag_unlocked { sym::acceptsdrag_unlocked };

// ---- what its document keeps
// Adds to what is written of the box. The second is for objects in object boxes only.
inline constexpr Message<void(t_jbox* box, t_dictionary* d)> jsave { sym::jsave };
inline constexpr Message<void(t_dictionary* d)> appendtodictionary { sym::appendtodictionary };
inline constexpr Message<void(t_binbuf* messages)> save { sym::save };      // what it will be sent when it is made again

// Boxes that were copied have other ids than those that they were copied from. When `are_all`, others mean nothing here.
inline constexpr Message<void(const std::unordered_map<t_symbol*, t_symbol*>* ids, bool are_all)> newids { sym::newids };

// ---- the Edit menu, for a box with a text editor of its own in each view
inline constexpr Message<void(t_object* view, int32_t* answer)> cancopy_forview { sym::cancopy_forview };
inline constexpr AboutView copy_forview { sym::copy_forview }, selectall_forview { sym::selectall_forview };

}
