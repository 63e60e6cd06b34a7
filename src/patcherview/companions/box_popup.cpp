#include "patcherview/companions/box_popup.h"

#include "graphics/drawing/convert.h"
#include "patcherview/canvas/canvas.h"
#include "ui/widgets/bubble.h"

namespace {

struct HeldPopup {
    ~HeldPopup() { popup.deleteAndZero(); }
    juce::Component::SafePointer<PopupComponent> popup;
    juce::Component::SafePointer<BoxComponent> box;
};

}

void popupcomponent_showforobject(std::shared_ptr<void>& holder, t_object* box, t_object* view, const char* text)
{
    auto* v = as_view(view);
    auto* c = v && v->canvas ? v->canvas->getComponentForObject(box) : nullptr;
    if (!c || !c->isShowing())
        return;
    auto held = std::static_pointer_cast<HeldPopup>(holder);
    if (!held || !held->popup || held->box != c) {
        holder = held = std::make_shared<HeldPopup>();
        held->popup = new PopupComponent(*c);
        held->box = c;
    }
    held->popup->show(text_of(text));
}
