// How the panels edit boxes so that the user can undo it: by messages to the controller of the boxes' patcher.
#pragma once

#include <kiv/box.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcher/box/edit_message.h"
#include "patcher/box/to_controller.h"
#include "patcher/settings/labels.h"

inline void begin_undo_step(t_object* controller, t_symbol* name)
{
    const char* label = nullptr;
    localize_lookup(sym::transactions, name, &label);
    to_controller::begintransaction(controller, label);
}

inline void end_undo_step(t_object* controller) { to_controller::endtransaction(controller); }

inline void set_with_undo(t_object* controller, t_symbol* attribute, kiv::Atoms values, std::span<t_object* const> targets)
{
    AtomList objects(int32_t(targets.size()), targets.data());
    edits::setattr(attribute, values, objects).send_to(controller);
}
