#include "patcherview/companions/companions.h"

#include <kiv/jpatcher.h>
#include <kiv/preferences.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/companions/box_scaling.h"
#include "patcherview/companions/box_sizing.h"
#include "patcherview/companions/caption.h"
#include "patcherview/companions/circle_menu.h"
#include "patcherview/companions/cord_handle.h"
#include "patcherview/companions/inspector_button.h"
#include "patcherview/companions/marks.h"
#include "patcherview/gestures/cord_drag.h"
#include "patcherview/gestures/mouse.h"
#include "ui/windows/assume_showing.h"

constexpr auto companion_layer = PatcherComponent::COMPANIONS;

Companions::Companions(PatcherComponent& canvas)
    : m_canvas(canvas)
    , m_handles_request(qelem_new(this, [](void* companions) { static_cast<Companions*>(companions)->rebuild_cord_handles(); }))
{
}

Companions::~Companions() { qelem_free(m_handles_request); }

void Companions::forget(SelectableComponent& c)
{
    for (auto* companion : { &m_hover_handle, &m_box_menu })
        if (*companion && &(*companion)->box() == &c)
            companion->reset();
    m_sizing_handles.erase(&c);
    remove_caption_of(c);
}

void Companions::mode_changed()
{
    remove_box_companions();
    remove_scaling_tool();
    for (auto* c : m_canvas.selected_boxes)
        refresh_sizing_handles(static_cast<BoxComponent&>(*c));
}

void Companions::remove_all()
{
    m_hover_handle.reset();
    m_box_menu.reset();
    m_sizing_handles.clear();
    m_active_handle = nullptr;
    m_cord_handles.clear();
    m_scaling_tool.reset();
    remove_caption_of(m_canvas);
}

// ---- at the box under the pointer -----------------------------------------------------------------------------------

void Companions::show_box_companions(BoxComponent& box, t_pt place)
{
    auto* b = box.box();
    auto kind = b->growy || b->growboth ? Handle::BOTTOM_RIGHT : Handle::RIGHT;
    if (b->nogrow || !float_rect(BoxSizingComponent::square(box, kind)).contains(float(place.x), float(place.y))) {
        m_hover_handle.reset();
    } else if (!m_hover_handle || &m_hover_handle->box() != &box) {
        m_hover_handle = std::make_unique<BoxSizingComponent>(box, kind, true);
        m_hover_handle->showIn(m_canvas.layer(companion_layer));
    }

    if (m_box_menu && m_box_menu->isBusy())
        return;
    juce::Component::SafePointer<BoxComponent> safe_box(&box);
    bool has_menu = circlemenu_inspot(box, place) && m_canvas.selected_boxes.size() <= 1 && m_canvas.editingBox() != &box
        && zgetfn(b, sym::dragtarget) && object_method(b, sym::dragtarget, 0) != 0 && safe_box;
    if (!has_menu)
        return m_box_menu.reset();
    if (m_box_menu && &m_box_menu->box() == &box)
        return;
    if (!preferences_getlong("buttonfirst"))
        return open_circle_menu(box);
    m_box_menu = std::make_unique<InspectorButtonComponent>(box);
    m_box_menu->showIn(m_canvas.layer(companion_layer));
}

void Companions::open_circle_menu(BoxComponent& box)
{
    m_box_menu = jpatcher_is_boxnamespace(m_canvas.patcher) ? make_circle_menu(box) : nullptr;
    if (m_box_menu)
        m_box_menu->showIn(m_canvas.layer(companion_layer));
}

void Companions::remove_box_companions()
{
    m_hover_handle.reset();
    if (m_box_menu && !m_box_menu->isBusy())
        m_box_menu.reset();
}

void Companions::remove_hover_handle(const juce::Component& handle)
{
    if (m_hover_handle.get() == &handle)
        m_hover_handle.reset();
}

// ---- for the selection ----------------------------------------------------------------------------------------------

void Companions::refresh_sizing_handles(BoxComponent& box)
{
    using enum Handle;
    m_sizing_handles.erase(&box);
    if (!box.isSelected() || !m_canvas.view->presentation)
        return;
    auto* b = box.box();
    for (auto kind : { RIGHT, LEFT, TOP, BOTTOM, TOP_LEFT, TOP_RIGHT, BOTTOM_RIGHT, BOTTOM_LEFT }) {
        bool is_active = kind == RIGHT || kind == LEFT ? !b->nogrow && !b->growy
            : kind == TOP || kind == BOTTOM            ? b->growboth
                                                       : b->growy || b->growboth;
        auto& handle = m_sizing_handles[&box].emplace_back(std::make_unique<BoxSizingComponent>(box, kind, is_active));
        handle->showIn(m_canvas.layer(companion_layer));
    }
}

void Companions::set_active_cord_handle(PatchlineHandleComponent* handle)
{
    m_active_handle = handle;
    if (!handle)
        request_cord_handles();
}

// Only cords in sight get handles. The active handle stays, since it hears the drag.
void Companions::rebuild_cord_handles()
{
    CanvasEvent event(m_canvas);
    AssumeShowing assumed;
    if (m_active_handle && !m_canvas.mouse->isButtonDown() && !(m_active_handle->cord() && m_active_handle->cord()->isSelected()))
        m_active_handle = nullptr;
    std::erase_if(m_cord_handles, [&](auto& handle) { return handle.get() != m_active_handle; });
    if (m_active_handle)
        m_active_handle->follow(m_active_handle->cord());
    if (m_canvas.cord_drag->is_running())
        return;
    auto seen = m_canvas.transform.to_world(m_canvas.visibleArea());
    for (auto* selected : m_canvas.selected_cords)
        for (bool is_at_inlet : { false, true }) {
            auto& c = static_cast<PatchlineComponent&>(*selected);
            bool is_there = m_active_handle && m_active_handle->cord() == &c && m_active_handle->isAtInlet() == is_at_inlet;
            if (!is_there && c.getBounds().intersects(seen))
                m_cord_handles.emplace_back(std::make_unique<PatchlineHandleComponent>(c, is_at_inlet))
                    ->showIn(m_canvas.layer(companion_layer));
        }
}

void Companions::toggle_scaling_tool()
{
    if (m_scaling_tool || m_canvas.selected_boxes.is_empty())
        return remove_scaling_tool();
    m_scaling_tool = std::make_unique<BoxScalingComponent>(m_canvas);
    m_scaling_tool->showIn(m_canvas.layer(companion_layer));
}

void Companions::place_scaling_tool()
{
    if (m_scaling_tool)
        m_scaling_tool->updateZoomedBounds();
}

void Companions::remove_scaling_tool() { m_scaling_tool.reset(); }

// ---- on request -----------------------------------------------------------------------------------------------------

void Companions::show_palette_target(t_pt place)
{
    auto target = std::make_unique<PaletteTargetComponent>(m_canvas, place);
    target->showIn(m_canvas.layer(companion_layer));
    m_palette_target = std::move(target);
}

TingeComponent* Companions::show_tinge(t_rect r, bool scrolls_first, bool is_animated, bool is_persistent)
{
    if (scrolls_first && m_canvas.view->enablehscroll && m_canvas.view->enablevscroll)
        m_canvas.scrollToShowRect(r, is_animated);
    if (!is_persistent)
        std::erase_if(m_tinges, [](auto& tinge) { return !tinge->isPersistent(); });
    auto* tinge = m_tinges.emplace_back(std::make_unique<TingeComponent>(m_canvas, grown(r, 4), is_persistent)).get();
    tinge->showIn(m_canvas.layer(companion_layer));
    return tinge;
}

void Companions::fade_tinge(const void* wanted)
{
    for (auto& tinge : m_tinges)
        if (tinge.get() == wanted)
            tinge->fade();
}

void Companions::remove_tinge(TingeComponent& tinge)
{
    std::erase_if(m_tinges, [&](auto& each) { return each.get() == &tinge; });
}

void Companions::set_disabled_screen(bool is_on)
{
    m_disable_screen = is_on ? std::make_unique<PatcherComponentDisableScreen>(m_canvas) : nullptr;
}
