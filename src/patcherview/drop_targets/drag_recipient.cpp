#include "patcherview/drop_targets/drag_recipient.h"

#include <kiv/charset.h>
#include <kiv/inputstate.h>
#include <kiv/translation.h>

#include "app/services/clues.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/text/translation.h"
#include "patcher/box/box.h"
#include "patcher/box/drag.h"
#include "system/events/event_context.h"

std::vector<t_atom> atoms_from_files(const juce::StringArray& files)
{
    std::vector<t_atom> atoms;
    for (auto& file : files) {
        char* composed = nullptr;      // stays null where the name needs no change
        charset_utf8normalize(file.toRawUTF8(), int32_t(file.getNumBytesAsUTF8()), nullptr, &composed);
        atoms.push_back(as_atom(gensym(composed ? composed : file.toRawUTF8())));
        sysmem_freeptr(composed);
    }
    return atoms;
}

// Says in the clue window what a drop would do.
static void show_clue(t_jdrag* drag, t_object* target)
{
    auto* item = jdrag_getobject(drag, 0);
    auto* role = item && object_attr_get(item, sym::dragrole) ? object_attr_getsym(item, sym::dragrole) : sym::empty;
    auto* held = is_box(target) ? object_of(as_box(target)) : nullptr;
    auto* name = is_patcher(target) ? sym::patcher : object_classname(held ? held : target);
    char headline[512];
    std::snprintf(
        headline, sizeof headline, translated_format("Drag %s to %s"), *role->name ? role->name : str_tr("item"), name->name);
    auto& actions = drag->actions;
    size_t chosen = actions.size() > 1 && OptionKeyDown() ? 1 : 0;
    if (chosen == 1 && actions.size() > 2)
        jclue_settext(headline, 0, str_tr("Multiple actions possible, menu will appear when item dropped"));
    else
        jclue_settext(headline, 0, drag->described(actions[chosen]).c_str());
}

t_jdrag* DragRecipient::dragOf(const SourceDetails& source)
{
    return is_object(getDragTarget()) ? jdrag_fromstring(source.description.toString().toStdString()) : nullptr;
}

// The message may free the target, and this component with it.
void DragRecipient::send(const to_drag_target::Movement& message, const SourceDetails& source)
{
    auto* drag = dragOf(source);
    if (!drag)
        return;
    EventContext context(EVENTCONTEXT_UI, getDragTarget(), EVENTVARIANT_MOUSE);
    t_pt place = getDropPlace(source.localPosition);
    message(getDragTarget(), drag, getDragView(), source.sourceComponent.get(), place.x, place.y);
}

bool DragRecipient::isInterestedInDragSource(const SourceDetails& source)
{
    EventContext context(EVENTCONTEXT_UI, getDragView(), EVENTVARIANT_MOUSE);
    auto* drag = dragOf(source);
    return drag && drag->is_accepted_by(getDragTarget(), getDragView());
}

void DragRecipient::itemDragEnter(const SourceDetails& source) { send(to_drag_target::dragenter, source); }

void DragRecipient::itemDragMove(const SourceDetails& source)
{
    if (auto* drag = dragOf(source); drag && !drag->actions.empty()) {
        show_clue(drag, getDragTarget());
        send(to_drag_target::dragmove, source);
    }
}

void DragRecipient::itemDragExit(const SourceDetails& source)
{
    if (dragOf(source))
        jclue_settext("", -1, "");
    send(to_drag_target::dragexit, source);
}

void DragRecipient::itemDropped(const SourceDetails& source)
{
    auto* drag = dragOf(source);
    if (!drag)
        return;
    auto place = dynamic_cast<juce::Component&>(*this).localPointToGlobal(source.localPosition);
    drag->set_screen_place(place.x, place.y);
    jclue_settext("", -1, "");
    send(to_drag_target::dragdrop, source);
}
