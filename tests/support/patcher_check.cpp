#include "support/patcher_check.h"

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"

namespace {

struct Fault {
    std::string text;
};

std::string name_of(t_jbox* b) { return jbox_get_boxpath(b)->name; }
std::string name_of(t_jpatcher* p) { return p->box ? "the patcher in " + name_of(as_box(p->box)) : "the patcher"; }
std::string name_of(t_jpatchline* l)
{
    auto end = [](t_object* x) { return is_box(x) ? name_of(as_box(x)) : "nowhere"; };
    return "the cord from " + end(l->box1) + " to " + end(l->box2);
}

void require(bool holds, auto* x, const char* fault)
{
    if (!holds)
        throw Fault { name_of(x) + ' ' + fault };
}

std::vector<t_jbox*> check_order(t_jpatcher* p)
{
    std::vector<t_jbox*> boxes;
    t_jbox* behind = nullptr;
    for (auto* b = p->first_box(); b; behind = b, b = b->place->before) {
        require(is_box(b) && b->place, p, "lists a freed box");
        require(b->patcher == p, b, "is listed by a patcher that it isn't in");
        require(b->place->behind == behind, b, "has lost the box behind it");
        require(!behind || behind->background || !b->background, b, "is of the background, and in front of a box that isn't");
        boxes.push_back(b);
        require(int32_t(boxes.size()) <= p->box_count(), p, "has more boxes than it counts");
    }
    require(int32_t(boxes.size()) == p->box_count(), p, "has fewer boxes than it counts");
    require(p->last_object() == behind, p, "doesn't know its frontmost box");
    return boxes;
}

void check_names(t_jpatcher* p, t_jbox* b)
{
    require(p->box_by_id(b->id) == b, b, "isn't found by its id");
    require(b->varname == sym::empty || p->box_by_name(b->varname) == b, b, "isn't found by its name");
}

void check_end(t_jpatchline* l, t_object* end)
{
    if (!end && !l->is_whole())
        return;      // the user is still drawing it
    require(is_box(end) && as_box(end)->patcher == l->patcher && as_box(end)->place, l, "has lost a box");
    require(std::ranges::count(as_box(end)->place->cords, l) == 1, l, "isn't known to both its boxes");
}

bool is_connected(const t_jpatchline* l)
{
    auto& connections = *l->outlet->own;
    return std::any_of(connections.at, connections.at + connections.count, [=](auto& c) { return c.receiver == l->inlet; });
}

void check_cord(t_jpatcher* p, t_jpatchline* l)
{
    require(l->patcher == p, l, "is listed by a patcher that it isn't in");
    check_end(l, l->box1);
    check_end(l, l->box2);
    if (!l->is_whole())
        return;
    require(jbox_getoutlet(as_box(l->box1), l->outletnum) == l->outlet, l, "has the number of another outlet");
    require(jbox_getinlet(as_box(l->box2), l->inletnum) == l->inlet, l, "has the number of another inlet");
    require(l->disabled || is_connected(l), l, "carries no messages");
}

void check_cords(t_jpatcher* p, const std::vector<t_jbox*>& boxes)
{
    size_t ends = 0, known_ends = 0;
    t_jpatchline* previous = nullptr;
    for (auto* l = static_cast<t_jpatchline*>(p->first_line()); l; previous = l, l = l->next) {
        require(is_object(l) && l->previous == previous, p, "lists a freed cord");
        check_cord(p, l);
        ends += (l->box1 != nullptr) + (l->box2 != nullptr);
    }
    require(p->last_line() == previous, p, "doesn't know its last cord");
    for (auto* b : boxes)
        known_ends += b->place->cords.size();
    require(known_ends == ends, p, "has boxes that know a freed cord");
}

void check_patcher(t_jpatcher* p)
{
    auto boxes = check_order(p);
    check_cords(p, boxes);
    for (auto* b : boxes) {
        check_names(p, b);
        if (!is_patcher(b->object))
            continue;
        auto* inner = static_cast<t_jpatcher*>(b->object);
        require(inner->box == b, b, "holds a patcher that doesn't know it");
        check_patcher(inner);
    }
}

}

std::string check(t_jpatcher& p)
{
    try {
        check_patcher(&p);
        return {};
    } catch (const Fault& fault) {
        return fault.text;
    }
}
