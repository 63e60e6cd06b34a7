#include "patcherview/gestures/cord_drag.h"

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "patcher/cords/patchline.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/companions/cord_handle.h"
#include "patcherview/gestures/mouse.h"

CordDrag::CordDrag(PatcherComponent& canvas)
    : m_canvas(canvas)
    , m_transaction(canvas.view)
{
}

// ---- starting -------------------------------------------------------------------------------------------------------

t_jpatchline* CordDrag::make_temporary_cord(t_jbox* b, int32_t port, int32_t port_offset, t_pt place)
{
    constexpr float straightening = 5;
    t_object *patcher = m_canvas.patcher, *fixed = b, *loose = nullptr;
    auto ends = m_is_from_outlet ? atoms_of(patcher, fixed, port, loose, -1) : atoms_of(patcher, loose, -1, fixed, port);
    auto* l = m_canvas.getComponentForObject(b) ? t_jpatchline::create(ends) : nullptr;
    if (!l)
        return nullptr;
    m_cords.push_back({ l, port_offset });
    l->straightthresh = m_is_segmented ? straightening : 0;
    l->insert_segment(loose_end(), place.x, place.y);
    m_canvas.notifyListeners(&PatcherComponentListener::connectionStarted);
    return l;
}

void CordDrag::start_new_cord(t_jbox* b, int32_t port, bool is_from_outlet, bool is_segmented, t_pt place)
{
    m_is_from_outlet = is_from_outlet;
    m_is_segmented = is_segmented;
    auto* l = make_temporary_cord(b, port, 0, place);
    if (l && is_from_outlet)
        l->look = jpatchline_outlet_resolvetype(static_cast<t_outlet*>(jbox_getoutlet(b, port)));
    drag_cord_ends(place);
}

void CordDrag::replace_by_temporary(t_jpatchline* old, PatchlineHandleComponent& handle, t_pt place)
{
    int32_t port_offset = (m_is_from_outlet ? old->inletnum : old->outletnum) - m_former_port;
    auto* l = m_is_from_outlet ? make_temporary_cord(as_box(old->box1), old->outletnum, port_offset, place)
                               : make_temporary_cord(as_box(old->box2), old->inletnum, port_offset, place);
    auto* c = m_canvas.getComponentForPatchline(l);
    if (!c)
        return;
    l->look = jpatchline_outlet_resolvetype(old->outlet);
    l->look_like(*old);
    if (!m_moves_cords)
        l->midpoints.clear();
    else if (old->wiretap)
        l->add_watchpoint(old->wiretap_info[0], old->wiretap_info[1]);
    l->insert_segment(loose_end(), place.x, place.y);
    if (port_offset == 0)
        handle.follow(c);
    m_canvas.selected_cords.select(*c);
}

void CordDrag::start_connection_drag(PatchlineHandleComponent& handle, t_pt place, bool makes_copies)
{
    auto* held = handle.cord() ? handle.cord()->cord() : nullptr;
    if (!held || !held->is_whole() || is_running())
        return;
    m_is_from_outlet = handle.isAtInlet();
    m_is_segmented = false;
    m_moves_cords = !makes_copies;
    auto dragged_end = m_is_from_outlet ? &t_jpatchline::box2 : &t_jpatchline::box1;
    m_former_box = as_box(held->*dragged_end);
    m_former_port = m_is_from_outlet ? held->inletnum : held->outletnum;
    auto cords = m_canvas.selected_cords.objects();
    std::erase_if(cords, [&](auto* l) { return static_cast<t_jpatchline*>(l)->*dragged_end != m_former_box; });
    if (cords.empty())
        return;

    m_transaction.open(transaction_label(makes_copies ? sym::dupconnection : sym::moveconnection));
    juce::Component::SafePointer<PatchlineHandleComponent> safe_handle(&handle);
    SelectedComponentSet::Batch batch(m_canvas.selected_cords);
    m_canvas.selected_cords.deselect_all();
    for (auto* l : cords)
        if (is_object(l) && safe_handle)
            replace_by_temporary(static_cast<t_jpatchline*>(l), handle, place);
    if (!is_running())
        return end_cord_drag();
    if (m_moves_cords)
        EditingIn(m_canvas.view).send(&t_jpatchercontroller::remove_cords, sym::removelines, cords);
    drag_cord_ends(place);
}

// ---- dragging -------------------------------------------------------------------------------------------------------

// The distance between neighbouring ports, by which several loose ends fan out.
double CordDrag::port_spread() const
{
    constexpr double usual = 40;
    auto* b = m_canvas.hover().box() ? m_canvas.hover().box()->box() : m_former_box;
    t_rect first, second;
    bool has_two = b && jbox_getioletrect(b, m_canvas.view, 1, &second, nullptr, !m_is_from_outlet) == 0
        && jbox_getioletrect(b, m_canvas.view, 0, &first, nullptr, !m_is_from_outlet) == 0;
    return has_two ? second.x - first.x : usual;
}

void CordDrag::drag_cord_ends(t_pt place)
{
    if (!is_running() || m_is_broken)
        return;
    m_place = place;
    double spread = port_spread();
    for (auto& [l, port_offset] : m_cords) {
        l->set_midpoint(loose_end(), { place.x + port_offset * spread, place.y });
        if (m_moves_cords && l->midpoints.size() > 1)
            l->straighten_nearly(1);
    }
    find_connection_target(place);
}

bool CordDrag::can_connect(const Temporary& t, t_jbox* b, int32_t port) const
{
    auto* l = t.cord;
    if (!l || port < 0 || b == l->box1 || b == l->box2)
        return false;
    if (m_is_from_outlet)
        return port < jbox_countinlets(b) && jbox_canconnect(b, as_box(l->box1), l->outletnum, port);
    return port < jbox_countoutlets(b) && jbox_canconnect(as_box(l->box2), b, port, l->inletnum);
}

void CordDrag::find_connection_target(t_pt place)
{
    auto boxes = m_canvas.patcher->boxes();
    jpatcher_filterboxes_inrect(boxes, sym::patching_rect, grown({ place.x, place.y, 0, 0 }, m_is_segmented ? 1 : 24));
    auto takes_any = [&](t_jbox* b, const Temporary& t) {
        int32_t port = m_is_from_outlet ? jbox_countinlets(b) : jbox_countoutlets(b);
        while (--port >= 0 && !can_connect(t, b, port)) { }
        return port >= 0;
    };
    std::erase_if(boxes, [&](auto* b) {
        return (b->background && m_canvas.patcher->bglocked)
            || !std::ranges::all_of(m_cords, [&](auto& t) { return takes_any(b, t); });
    });
    auto* b = jpatcher_nearestbox(boxes, place, m_canvas.view);
    int32_t port = b ? jbox_nearestiolet(b, m_canvas.view, !m_is_from_outlet, place) : -1;
    if (port >= 0 && std::ranges::all_of(m_cords, [&](auto& t) { return can_connect(t, b, port + t.port_offset); }))
        m_canvas.setHover({ m_is_from_outlet ? CanvasPart::INLET : CanvasPart::OUTLET, m_canvas.getComponentForObject(b), port });
    else
        m_canvas.setHover({});
}

void CordDrag::add_corner(t_pt place)
{
    if (is_running() && !m_is_broken)
        m_cords[0].cord->insert_segment(loose_end(), place.x, place.y);
}

void CordDrag::remove_corner()
{
    auto* l = is_running() ? m_cords[0].cord : nullptr;
    if (l && l->midpoints.size() >= 2)
        l->remove_segment(m_is_from_outlet ? int32_t(l->midpoints.size()) - 2 : 1);
}

// ---- ending ---------------------------------------------------------------------------------------------------------

void CordDrag::complete_connection(bool starts_next)
{
    auto target = m_canvas.hover();
    auto* b = target.is_port() ? target.box()->box() : nullptr;
    if (!b || !is_running() || m_is_broken || (m_moves_cords && b == m_former_box && target.index == m_former_port))
        return end_cord_drag();
    auto* first = m_cords[0].cord;
    auto* fixed_box = as_box(m_is_from_outlet ? first->box1 : first->box2);
    int32_t fixed_port = m_is_from_outlet ? first->outletnum : first->inletnum;

    for (EditingIn editing(m_canvas.view); editing.controller && is_running() && !m_is_broken && is_object(b);) {
        auto [l, port_offset] = m_cords.front();
        l->remove_segment(loose_end());
        l->look = nullptr;
        l->straightthresh = 0;
        auto atoms = atoms_of(static_cast<t_object*>(l), static_cast<t_object*>(b), target.index + port_offset);
        if (editing.controller->complete_connection(sym::completeconnection, atoms) != 0 || !is_running())
            break;
        m_cords.erase(m_cords.begin());
        if (auto* c = m_canvas.getComponentForPatchline(l))
            m_canvas.selected_cords.set_selected(*c, !starts_next);
    }
    end_cord_drag();
    if (starts_next)
        start_new_cord(fixed_box, fixed_port, m_is_from_outlet, true, m_place);
}

void CordDrag::end_cord_drag()
{
    auto left = std::exchange(m_cords, {});
    for (auto& t : left)
        if (is_object(t.cord) && !m_canvas.patcher->is_being_freed)
            object_free(t.cord);
    m_canvas.setHover({});
    m_canvas.notifyListeners(&PatcherComponentListener::connectionEnded);
    if (!left.empty() && m_moves_cords)
        m_transaction.cancel();
    else
        m_transaction.close();
    m_is_broken = m_moves_cords = m_is_segmented = false;
    m_former_box = nullptr;
}

void CordDrag::forget(SelectableComponent& c)
{
    if (m_former_box == c.getObject())
        m_former_box = nullptr;
    for (auto& t : m_cords)
        if (t.cord == c.getObject()) {
            t.cord = nullptr;
            m_is_broken = true;
            m_canvas.mouse->finishPressSoon();
        }
}
