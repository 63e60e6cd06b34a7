#include "patcherview/gestures/box_gesture.h"

#include <kiv/translation.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_set>

#include "core/atoms/known_symbols.h"
#include "core/messages/message_stack.h"
#include "patcher/cords/patchline.h"
#include "patcher/settings/labels.h"
#include "patcherview/canvas/canvas_event.h"
#include "ui/windows/assume_showing.h"

using Listener = PatcherComponentListener;

BoxGesture::BoxGesture(PatcherComponent& canvas)
    : m_canvas(canvas)
    , m_transaction(canvas.view)
{
}

// ---- the boxes that take part ---------------------------------------------------------------------------------------

void BoxGesture::start(Boxes boxes)
{
    m_rect_name = rect_shown_in(m_canvas.view);
    m_has_recorded_cords = false;
    std::unordered_set<t_object*> members(boxes.begin(), boxes.end());
    for (auto* b : boxes) {
        if (!m_canvas.getComponentForObject(b))
            continue;
        m_members.push_back({ b, *jbox_rect(b, m_rect_name) });
        for (auto* l : b->place->cords)
            if (!l->midpoints.empty() && l->box1 == b && members.contains(l->box2))
                m_bent_cords.push_back({ l, l->midpoints });
    }
    if (EditingIn editing(m_canvas.view); editing.controller)
        editing.controller->save_rects(m_rect_name, this->boxes());
}

void BoxGesture::finish_gesture()
{
    t_rect bounds = jpatcher_getboundsofobjects(m_canvas.view, boxes());
    m_members.clear();
    m_bent_cords.clear();
    m_moves_copies = false;
    m_transaction.close();
    bool is_in_sight = m_canvas.transform.to_world(bounds).intersects(m_canvas.transform.to_world(m_canvas.visibleArea()));
    if (is_in_sight || bounds.width <= 0)
        m_canvas.updateLayout();
    else
        m_canvas.scrollToShowRect(bounds, true);
}

void BoxGesture::forget(SelectableComponent& c)
{
    for (auto& m : m_members)
        if (m.box == c.getObject())
            m.box = nullptr;
    for (auto& bent : m_bent_cords)
        if (bent.cord == c.getObject())
            bent.cord = nullptr;
}

std::vector<t_jbox*> BoxGesture::boxes() const
{
    std::vector<t_jbox*> all;
    for (auto& m : m_members)
        if (m.box)
            all.push_back(m.box);
    return all;
}

t_rect BoxGesture::start_rect(t_jbox* b) const
{
    auto found = std::ranges::find(m_members, b, &Member::box);
    return found == m_members.end() ? t_rect {} : found->start;
}

// A box that gets a new rectangle may free boxes or end the gesture, so each step works on a copy of its member.
void BoxGesture::for_each_member(const std::function<void(Member&)>& step)
{
    AssumeShowing assumed;
    GatheredChanges changes(m_canvas.patcher);
    for (size_t i = 0; i < m_members.size(); ++i) {
        auto m = m_members[i];
        if (m.box)
            step(m);
        if (i < m_members.size())
            m_members[i].start_fontsize = m.start_fontsize;
    }
}

void BoxGesture::map_midpoints(const std::function<t_pt(t_pt)>& map)
{
    if (m_bent_cords.empty() || (m_rect_name != sym::patching_rect && !m_moves_copies))
        return;
    if (EditingIn editing(m_canvas.view); editing.controller && !std::exchange(m_has_recorded_cords, true)) {
        std::vector<t_object*> cords;
        for (auto& bent : m_bent_cords)
            if (bent.cord)
                cords.push_back(bent.cord);
        editing.controller->save_midpoints(cords);
    }
    for (auto& [cord, start] : m_bent_cords)
        if (cord) {
            cord->midpoints = start;
            std::ranges::transform(start, cord->midpoints.begin(), map);
            cord->changed();
        }
}

void BoxGesture::set_rect(t_jbox* b, t_rect r)
{
    if (is_object(b))
        object_attr_set_rect(b, m_rect_name, &r);
}

// ---- fonts ----------------------------------------------------------------------------------------------------------

static bool has_scalable_font(t_jbox* b) { return !b->growy && !b->growboth && object_attr_get(b, sym::fontsize); }

void BoxGesture::set_rect_with_font(Member& m, t_rect r)
{
    constexpr double smallest_font = 1, largest_font = 1000;
    if (EditingIn editing(m_canvas.view); editing.controller && m.start_fontsize <= 0) {
        m.start_fontsize = jbox_get_fontsize(m.box);
        t_object* x = m.box;
        editing.controller->record_attribute(sym::fontsize, { &x, 1 });
    }
    jbox_set_fontsize(m.box, std::clamp(m.start_fontsize * scale_between(m.start.height, r.height), smallest_font, largest_font));
    set_rect(m.box, r);
}

void BoxGesture::set_rect_with_start_font(Member& m, t_rect r)
{
    if (m.start_fontsize > 0 && jbox_get_fontsize(m.box) != m.start_fontsize)
        jbox_set_fontsize(m.box, m.start_fontsize);
    set_rect(m.box, r);
}

// ---- moving ---------------------------------------------------------------------------------------------------------

void BoxGesture::start_move_boxes(Boxes boxes, const char* verb, bool by_mouse)
{
    if (m_is_moving)
        return end_move_boxes();
    end_resize_boxes();
    const char* things = nullptr;
    localize_lookup(sym::things, boxes.size() == 1 ? sym::box : sym::boxes, &things);
    m_transaction.open(std::string(str_tr(verb)) + ' ' + (things ? things : ""));
    start(boxes);
    m_is_moving = true;
    m_canvas.notifyListeners(&Listener::moveStarted, by_mouse);
    object_notify(m_canvas.view, sym::startmoveboxes, nullptr);
}

void BoxGesture::start_move_selection(bool by_mouse) { start_move_boxes(m_canvas.selectedBoxes(), "Move", by_mouse); }

void BoxGesture::start_move_copies()
{
    constexpr t_pt in_place {};
    t_rect originals = jpatcher_getboundsofobjects(m_canvas.view, m_canvas.selectedBoxes());
    m_transaction.open(command_label(sym::dup));
    duplicate_by(&in_place);
    start_move_selection(true);
    m_moves_copies = true;
    m_last_duplicate = originals;
}

void BoxGesture::move_boxes_by(t_pt offset, juce::ModifierKeys modifiers)
{
    constexpr double slack = 10;
    if (!m_is_moving)
        return;
    m_modifiers = modifiers;
    if (double& lesser = std::abs(offset.y) <= std::abs(offset.x) ? offset.y : offset.x;
        modifiers.isShiftDown() && std::abs(lesser) < slack)
        lesser = 0;
    auto* other_name = m_rect_name == sym::patching_rect ? sym::presentation_rect : sym::patching_rect;
    for_each_member([&](Member& m) {
        auto moved = [&](t_symbol* which) {
            t_rect r = *jbox_rect(m.box, which);
            return t_rect { m.start.x + offset.x, m.start.y + offset.y, r.width, r.height };
        };
        if (t_rect other = moved(other_name); m_moves_copies && m.box->presentation)
            object_attr_set_rect(m.box, other_name, &other);
        set_rect(m.box, moved(m_rect_name));
    });
    m_canvas.notifyListeners(&Listener::moveChanged);

    // The corners of cords follow the boxes to where a listener has snapped them.
    if (auto m = std::ranges::find_if(m_members, &Member::box); m != m_members.end()) {
        t_rect now = *jbox_rect(m->box, m_rect_name);
        t_pt way { now.x - m->start.x, now.y - m->start.y };
        map_midpoints([&](t_pt p) { return t_pt { p.x + way.x, p.y + way.y }; });
    }
}

void BoxGesture::scale_boxes(t_rect from, t_rect to, bool scales_sizes)
{
    if (!m_is_moving)
        return;
    double x_scale = scale_between(from.width, to.width), y_scale = scale_between(from.height, to.height);
    auto map = [&](t_pt p) { return t_pt { to.x + (p.x - from.x) * x_scale, to.y + (p.y - from.y) * y_scale }; };
    for_each_member([&](Member& m) {
        t_pt corner = map({ m.start.x, m.start.y });
        t_rect r { corner.x, corner.y, m.start.width, m.start.height };
        if (!scales_sizes || m.box->nogrow)
            return set_rect_with_start_font(m, r);
        r.width *= x_scale;
        r.height = m.box->growboth ? r.height * y_scale : m.box->growy ? r.width : r.height * x_scale;
        if (has_scalable_font(m.box))
            set_rect_with_font(m, r);
        else
            set_rect(m.box, r);
    });
    map_midpoints(map);
}

void BoxGesture::end_move_boxes()
{
    if (!std::exchange(m_is_moving, false))
        return;
    m_canvas.notifyListeners(&Listener::moveEnded);
    object_notify(m_canvas.view, sym::endmoveboxes, nullptr);
    finish_gesture();
}

// ---- resizing -------------------------------------------------------------------------------------------------------

void BoxGesture::start_resize_boxes(Boxes boxes, Handle handle)
{
    end_move_boxes();
    end_resize_boxes();
    m_transaction.open(transaction_label(boxes.size() == 1 ? sym::sizebox : sym::sizeboxes));
    start(boxes);
    m_handle = handle;
    m_canvas.notifyListeners(&Listener::resizeStarted, true);
}

void BoxGesture::resize(Member& m, t_pt offset)
{
    auto* b = m.box;
    bool keeps_proportions = m_modifiers.isShiftDown() || (b->growy && !b->growboth);
    if (m_modifiers.isShiftDown() && has_scalable_font(b))
        return set_rect_with_font(m, dragged_rect(m.start, m_handle, offset, true));

    // Where the box refuses the size, the handle stops at the size that it takes, and the other edges follow from that.
    t_rect r {};
    for (int pass = 0; pass < 2 && is_object(b); ++pass) {
        t_rect proposal = dragged_rect(m.start, m_handle, offset, keeps_proportions);
        if (!b->growy && !b->growboth) {
            proposal.y = m.start.y;
            proposal.height = m.start.height;
        }
        r = proposal;
        jbox_constrainsize(r, b, m_rect_name);
        if (r.width == proposal.width && r.height == proposal.height)
            break;
        offset = { (r.width - m.start.width) * (moves_left_edge(m_handle) ? -1 : 1),
            (r.height - m.start.height) * (moves_top_edge(m_handle) ? -1 : 1) };
    }
    set_rect_with_start_font(m, r);
}

void BoxGesture::resize_boxes_by(t_pt offset, juce::ModifierKeys modifiers)
{
    if (!is_resizing())
        return;
    m_modifiers = modifiers;
    for_each_member([&](Member& m) {
        if (!m.box->nogrow)
            resize(m, offset);
    });
    m_canvas.notifyListeners(&Listener::resizeChanged);
}

void BoxGesture::end_resize_boxes()
{
    if (std::exchange(m_handle, Handle::WHOLE) == Handle::WHOLE)
        return;
    m_canvas.notifyListeners(&Listener::resizeEnded);
    finish_gesture();
}

// ---- duplicating and deleting ---------------------------------------------------------------------------------------

// Without an offset the controller chooses one.
void BoxGesture::duplicate_by(const t_pt* offset)
{
    m_canvas.selected_cords.deselect_all();
    EditingIn editing(m_canvas.view);
    if (!editing.controller)
        return;
    t_atom is_given = as_atom(int32_t(offset != nullptr));
    if (offset) {
        m_canvas.patcher->paste_offset[0] = offset->x;
        m_canvas.patcher->paste_offset[1] = offset->y;
    }
    is_given = as_atom(int32_t(editing.controller->disable_offset(nullptr, { &is_given, 1 })));
    editing.send(&t_jpatchercontroller::duplicate, sym::duplicate, m_canvas.selected_boxes.objects());
    editing.controller->disable_offset(nullptr, { &is_given, 1 });
}

// A copy of a copy is placed as far from it as the user has put that from its original.
void BoxGesture::duplicate_selection()
{
    CanvasEvent event(m_canvas);
    if (auto* edited = m_canvas.endEditingBox())
        m_canvas.selected_boxes.select(*edited);
    if (m_canvas.selected_boxes.is_empty())
        return;
    t_rect bounds = jpatcher_getboundsofobjects(m_canvas.view, m_canvas.selectedBoxes());
    t_pt offset { bounds.x - m_last_duplicate.x, bounds.y - m_last_duplicate.y };
    duplicate_by(m_last_duplicate.width != 0 || m_last_duplicate.height != 0 ? &offset : nullptr);
    m_last_duplicate = bounds;
}

void BoxGesture::delete_selection()
{
    CanvasEvent event(m_canvas);
    EditingIn editing(m_canvas.view);
    if (!editing.controller || msg_stack_isactive())
        return;
    auto boxes = m_canvas.selected_boxes.objects(), cords = m_canvas.selected_cords.objects();
    SelectedComponentSet::Batch box_batch(m_canvas.selected_boxes), cord_batch(m_canvas.selected_cords);
    std::optional<Transaction> both;
    if (!boxes.empty() && !cords.empty())
        both.emplace(editing.controller, transaction_label(sym::delete_));
    editing.send(&t_jpatchercontroller::remove_cords, sym::removelines, cords);
    editing.send(&t_jpatchercontroller::remove_boxes, sym::removeobjects, boxes);
}
