// Boxes that the editor makes: new ones, copies, and others in the place of old ones. The patcher makes them; here they are
// recorded, so that they can be removed again, and put where the user sees them.
#include <kiv/convenience.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/old_format.h"
#include "patcher/document/references.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/editing/controller.h"
#include "patcherview/editing/sizes_in_points.h"
#include "patcherview/view/typing_messages.h"

// ---- arranging ------------------------------------------------------------------------------------------------------

void t_jpatchercontroller::move_by(Boxes boxes, t_symbol* which, double dx, double dy)
{
    AtomList words;
    words.append(as_atom(which));
    words.append(as_atom(dx));
    words.append(as_atom(dy));
    change_rects(sym::moveboxes, words << boxes);
}

// The corners of the cords among new boxes go along. They need no record: the cords are removed with their boxes.
static void move_new_boxes(t_jpatchercontroller* c, Boxes boxes, t_symbol* which, double dx, double dy)
{
    c->move_by(boxes, which, dx, dy);
    if (which == sym::patching_rect)
        for (auto* l : jpatcher_getlines_between(c->patcher, boxes))
            l->offset_midpoints(dx, dy);
}

static bool overlap(const t_rect& a, const t_rect& b)
{
    return a.width > 0 && a.height > 0 && a.x + a.width > b.x && a.y + a.height > b.y && a.x < b.x + b.width
        && a.y < b.y + b.height;
}

static void put_in_place(t_jpatchercontroller* c, int32_t flags, Boxes boxes, t_pt& paste_offset)
{
    constexpr double margin = 50, usual_offset = 15;
    auto* view = as_view(c->view);
    auto* which = rect_shown_in(view);
    t_rect bounds = jpatcher_getboundsofobjects(view, boxes);
    auto move_to = [&](double x, double y) {
        if (x != bounds.x || y != bounds.y)
            move_new_boxes(c, boxes, which, x - bounds.x, y - bounds.y);
        bounds.x = x;
        bounds.y = y;
    };
    if (view && flags & KEEP_ON_SCREEN) {
        t_rect seen = view->canvas->visibleArea();
        if (paste_offset.x > seen.x + seen.width - margin || paste_offset.y > seen.y + seen.height - margin)
            paste_offset = { usual_offset, usual_offset };
        if (!overlap(seen, bounds))
            move_to(seen.x + paste_offset.x, seen.y + paste_offset.y);
    }
    if (flags & AT_POINT)
        move_to(c->patcher->paste_offset[0], c->patcher->paste_offset[1]);
    if (view && flags & SCROLL_TO)
        view->canvas->scrollToShowRect(bounds, true);
    if (view && flags & AT_PLACE)
        for (auto* b : boxes) {
            t_rect r = *jbox_rect(b, which);
            jbox_setrect(b, which, { c->place_point.x, c->place_point.y, r.width, r.height });
        }
}

static bool is_typed_into(t_jbox* b)
{
    auto* name = object_classname(b);
    return name == sym::newobj || name == sym::message || name == sym::comment;
}

static void fix_widths(t_jbox* b)
{
    for (auto* which : { sym::patching_rect, sym::presentation_rect }) {
        t_atom rect = as_atom(which);
        if (is_object(b) && zgetfn(b, sym::bfixwidth) && (which == sym::patching_rect || b->presentation))
            object_method_typed(b, sym::bfixwidth, 1, &rect, nullptr);
    }
}

void t_jpatchercontroller::arrange_new(int32_t flags, const std::vector<t_jbox*>& made)
{
    bool is_edited = std::exchange(edits_after_insert, false) && made.size() == 1 && is_typed_into(made[0]);
    auto boxes = from_back_to_front(patcher, made);
    if (boxes.empty())
        return;
    AtomList atoms;
    atoms << boxes;
    bool has_view = is_object(view);
    if (history->is_replaying())
        flags |= SCROLL_TO;
    if (has_view && !is_replaying() && object_attr_getchar(view, sym::presentation)) {
        t_atom flag = as_atom(-1);
        change_attribute(sym::setattr->name, sym::presentation, { &flag, 1 }, atoms);
    }
    if (has_view && flags & SELECT && !is_edited && !object_attr_getchar(view, sym::locked)
        && object_attr_get(view, sym::selectedboxes))
        object_attr_setvalueof(view, sym::selectedboxes, atoms.size(), atoms.data());
    if (flags & TO_FRONT && !is_replaying())
        patcher->order_boxes(sym::bringtofront, atoms);
    record_insertion(boxes);
    if (flags & FIX_WIDTH)
        for (auto* b : boxes)
            fix_widths(b);
    if (flags & (SCROLL_TO | AT_POINT | KEEP_ON_SCREEN | AT_PLACE))
        put_in_place(this, flags, boxes, m_paste_offset);
    if (flags & AVOID_OVERLAP)
        avoid_overlap(boxes);
    if (auto* v = is_edited ? as_view(view) : nullptr)
        begin_editing(v, boxes[0]);
}

// Moves boxes to the right until nothing is in the way; they stay if that would take them too far.
void t_jpatchercontroller::avoid_overlap(Boxes boxes)
{
    constexpr double margin = 3, farthest = 500;
    auto* shown_in = is_object(view) ? view : nullptr;
    auto* which = rect_shown_in(shown_in);
    t_rect bounds = jpatcher_getboundsofobjects(shown_in, boxes);
    bounds = { bounds.x - margin, bounds.y - margin, bounds.width + 2 * margin, bounds.height + 2 * margin };
    auto others = patcher->boxes();
    std::erase_if(others, [&](auto* b) { return std::find(boxes.begin(), boxes.end(), b) != boxes.end(); });
    double first_x = bounds.x;
    for (;;) {
        auto in_the_way = others;
        std::erase_if(in_the_way, [&](auto* b) { return !overlap(bounds, *jbox_rect(b, which)); });
        t_rect taken = jpatcher_getboundsofobjects(shown_in, in_the_way);
        if (in_the_way.empty() || taken.x + taken.width <= bounds.x)
            break;
        bounds.x = taken.x + taken.width;
        if (bounds.x - first_x > farthest)
            return;
    }
    if (bounds.x != first_x)
        move_new_boxes(this, boxes, which, bounds.x - first_x, 0);
}

// ---- new boxes ------------------------------------------------------------------------------------------------------

// A new box is as high as the text that it is going to have.
static void make_room_for_line(t_jbox* b)
{
    t_rect rect = *jbox_rect(b, sym::patching_rect);
    rect.height = std::max(rect.height, lay_out_text(b, rect.width, rect.height).least_height);
    jbox_setrect(b, sym::patching_rect, rect);
}

t_word t_jpatchercontroller::insert(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return -1;
    Transaction transaction(this, transaction_label(atoms.size() <= 2 ? sym::insertobject : sym::insertobjects));
    NewBoxes captured(patcher);
    for (auto& atom : atoms.subspan(1)) {
        t_atom made;
        patcher->new_object(sym::newobject, { &atom, 1 }, &made);
    }
    if (!is_replaying())
        for (auto* b : captured.boxes())
            if (is_typed_into(b))
                make_room_for_line(b);
    arrange_new(atom_getlong(&atoms[0]), captured.boxes());
    return transaction.end();
}

t_jbox* jpatchercontroller_createobject(void* controller, t_dictionary* d, int32_t flags) noexcept
{
    auto* holder = dictionary_new();
    dictionary_appenddictionary(holder, sym::box, d);
    std::vector<t_jbox*> made;
    if (auto* c = as_controller(controller)) {
        NewBoxes captured(c->patcher);
        auto message = edits::newobjects(flags, atoms_of(static_cast<t_object*>(holder)));
        c->insert(message.name, message.atoms);
        made = captured.boxes();
    }
    object_free(holder);
    return made.empty() ? nullptr : made[0];
}

t_word t_jpatchercontroller::replace(t_symbol*, kiv::Atoms atoms)
{
    int32_t flags = 0;
    if (!atoms.empty() && atoms[0].type == ATOM_LONG) {
        flags = atoms[0].l;
        atoms = atoms.subspan(1);
    }
    if (atoms.size() < 2 || !atomisdictionary(&atoms[0]))
        return -1;
    auto boxes = boxes_in(atoms.subspan(1));
    Transaction transaction(this, transaction_label(sym::replace));
    record_removal(open_group(), boxes);
    NewBoxes captured(patcher);
    AtomList words;
    words.append(atoms[0]);
    patcher->replace(nullptr, words << boxes);
    if (captured.boxes().empty()) {      // the old boxes are still there, and must not be made again
        for (auto* record : std::exchange(open_group().elements, {}))
            object_free(record);
        return -1;
    }
    arrange_new(flags, captured.boxes());
    return 0;
}

// ---- copies ---------------------------------------------------------------------------------------------------------

t_dictionary* dictionary_of(t_jpatcher* p, Boxes boxes)
{
    auto* d = dictionary_new();
    WritingForEditor writing;
    p->write_boxes(d, from_back_to_front(p, boxes));
    p->write_lines(d, jpatcher_getlines_between(p, boxes));
    return d;
}

template<class Load> int32_t t_jpatchercontroller::paste_with(const char* title, int32_t flags, Load load)
{
    Transaction transaction(this, title);
    auto& offset = patcher->paste_offset;
    if (!m_is_offset_given) {
        offset[0] = m_paste_offset.x;
        offset[1] = m_paste_offset.y;
    }
    NewBoxes captured(patcher);
    CopyingBoxes copying;
    int32_t result = load();
    if (is_object(patcher))
        arrange_new(flags, captured.boxes());
    if (!m_is_offset_given)
        offset[0] = offset[1] = 0;
    return result;
}

// Whole documents have what they hold in an entry of its own.
int32_t t_jpatchercontroller::paste_dictionary(t_dictionary* d, int32_t flags)
{
    auto* contents = dictionary_in(d, sym::patcher);
    if (!contents)
        contents = d;
    dictionary_deleteentry(contents, sym::project);      // a device keeps its own, whose open actions run
    std::optional<SizesInPoints> as_copied;
    if (contents == d || dictionary_hasentry(contents, sym::fileversion))
        as_copied.emplace(patcher);
    return paste_with("pastefromdictionary", flags, [&] { return jpatcher_loadcontents(patcher, contents); });
}

int32_t t_jpatchercontroller::paste_old_text(t_binbuf* text, bool is_whole, int32_t flags)
{
    return paste_with("pastefrombinbuf", flags, [&] { return jpatcher_evalbinbuf(patcher, text, is_whole); });
}

t_word t_jpatchercontroller::duplicate(t_symbol*, kiv::Atoms atoms)
{
    constexpr double usual_offset = 15;
    auto boxes = boxes_in(atoms);
    if (boxes.empty())
        return -1;
    Transaction transaction(this, command_label(sym::dup));
    auto* d = dictionary_of(patcher, boxes);
    auto& offset = patcher->paste_offset;
    bool is_given = std::exchange(m_is_offset_given, true);
    if (!is_given)
        offset[0] = offset[1] = usual_offset;
    int32_t result = paste_dictionary(d, TO_FRONT | SELECT);
    offset[0] = offset[1] = 0;
    m_is_offset_given = is_given;
    object_free(d);
    return result;
}
