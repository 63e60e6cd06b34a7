#include "ui/panels/color_popup.h"

#include <utility>
#include <vector>

#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "ui/panels/color_panel.h"
#include "ui/panels/undoable_edit.h"

namespace {

class ColorPopup : public kiv::Object {
public:
    static ColorPopup* create(void* owner, int32_t count, const t_atom* atoms);
    void closed();
    void notify(t_symbol*, t_symbol* message, t_object* sender, void* data);

private:
    void listen();
    void follow_gesture(int32_t kind, const t_jrgba* color);
    void set_editing(bool is_on);
    void end();
    bool is_active_window_its_own() const;

    t_symbol* m_attribute = sym::color;
    std::vector<t_object*> m_targets;
    t_object* m_owner = nullptr;
    t_object* m_controller = nullptr;
    t_object* m_proxy = nullptr;
    bool m_is_editing = false;      // its step of undo is open
    bool m_is_writing = false;
    bool m_is_ending = false;
};

ColorPopup* ColorPopup::create(void* owner, int32_t count, const t_atom* atoms)
{
    std::vector<t_object*> targets;
    for (auto& atom : std::span(atoms, atoms ? size_t(std::max(count, 0)) : 0))
        if (atom.type == ATOM_OBJECT && is_object(atom.o))
            targets.push_back(atom.o);
    auto* x = is_object(owner) && !targets.empty() ? kiv::make<ColorPopup>() : nullptr;
    if (!x)
        return nullptr;
    x->m_targets = targets;
    x->m_owner = static_cast<t_object*>(owner);
    x->m_controller = object_attr_getobj(object_attr_getobj(owner, sym::patcher), sym::controller);
    if (auto* name = object_attr_getsym(targets[0], sym::colorattrname); name && name != sym::empty)
        x->m_attribute = name;
    x->m_proxy = colorproxy_new(
        [](void* x, int32_t kind, const t_jrgba* color) { static_cast<ColorPopup*>(x)->follow_gesture(kind, color); }, x);
    t_jrgba color { 0, 0, 0, 1 };
    object_attr_getcolor(targets[0], x->m_attribute, &color);
    x->listen();
    colorproxy_enable(x->m_proxy, &color);
    return is_object(x) ? x : nullptr;
}

void ColorPopup::listen()
{
    for (auto* target : m_targets)
        object_attach_byptr_register(this, target, object_classname(target) == sym::jpatchline ? sym::nobox : sym::box);
    object_attach_byptr_register(this, m_owner, sym::nobox);
    object_attach_byptr_register(this, sym::kiv->thing, sym::nobox);
}

void ColorPopup::closed()
{
    m_is_ending = true;
    object_free(std::exchange(m_proxy, nullptr));      // which ends a gesture in progress
}

void ColorPopup::end()
{
    if (!std::exchange(m_is_ending, true))
        object_free(this);
}

void ColorPopup::set_editing(bool is_on)
{
    if (std::exchange(m_is_editing, is_on) == is_on)
        return;
    for (auto* target : m_targets)
        object_attr_setlong(target, sym::editactive, is_on);
    if (is_on)
        begin_undo_step(m_controller, sym::colorchange);
    else
        end_undo_step(m_controller);
}

void ColorPopup::follow_gesture(int32_t kind, const t_jrgba* color)
{
    if (kind == COLOR_DETACHED)
        return end();
    set_editing(kind != COLOR_ENDED);
    if (!color || !m_is_editing || !is_object(m_controller))
        return;
    auto values = atoms_of(color->red, color->green, color->blue, color->alpha);
    m_is_writing = true;
    set_with_undo(m_controller, m_attribute, values, m_targets);
    m_is_writing = false;
}

bool ColorPopup::is_active_window_its_own() const
{
    auto* shown = object_attr_getobj(object_attr_getobj(sym::kiv->thing, sym::activewindow), sym::assoc);
    return shown && (shown == m_owner || shown == colorpanel_getview());
}

void ColorPopup::notify(t_symbol*, t_symbol* message, t_object* sender, void* data)
{
    auto* attribute = changed_attribute(message, data);
    t_jrgba color;
    if (message == sym::free || (sender == m_owner && attribute == sym::selectedboxes)
        || (sender == sym::kiv->thing && attribute == sym::activewindow && !is_active_window_its_own()))
        end();
    else if (attribute == m_attribute && sender != m_owner && !m_is_writing
        && object_attr_getcolor(sender, attribute, &color) == 0)
        colorpanel_updateclientcolor(&color, m_proxy);
}

}

void colorpopup_initclass() { kiv::Class<ColorPopup>("colorpopup", sym::nobox).raw<&ColorPopup::notify>("notify"); }
