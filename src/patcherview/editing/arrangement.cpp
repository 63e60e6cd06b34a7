// Boxes put in line with each other, or at equal distances. Their sizes stay.
#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "patcherview/editing/controller.h"

static double right_of(const t_rect& r) { return r.x + r.width; }
static double bottom_of(const t_rect& r) { return r.y + r.height; }

void t_jpatchercontroller::place(t_jbox* b, t_symbol* which, double x, double y)
{
    auto& r = *jbox_rect(b, which);
    auto message = edits::setboxrect(which, as_atom(static_cast<t_object*>(b)), { x, y, r.width, r.height });
    set_rect(message.name, message.atoms);
}

t_word t_jpatchercontroller::align(t_symbol*, kiv::Atoms atoms)
{
    auto* which = atoms.size() < 4 ? nullptr : name_in(atoms[0]);
    if (which != sym::patching_rect && which != sym::presentation_rect)
        return 0;
    auto* how = name_in(atoms[1]);
    auto boxes = boxes_in(atoms.subspan(2));
    double left = 1e10, right = -1e10, top = 1e10, bottom = -1e10;
    for (auto* b : boxes) {
        auto& r = *jbox_rect(b, which);
        left = std::min(left, r.x);
        right = std::max(right, right_of(r));
        top = std::min(top, r.y);
        bottom = std::max(bottom, bottom_of(r));
    }
    Transaction transaction(this, menu_label(sym::alignmenu, how));
    for (auto* b : boxes) {
        t_rect r = *jbox_rect(b, which);
        if (how == sym::align_left)
            place(b, which, left, r.y);
        else if (how == sym::align_center)
            place(b, which, (left + right - r.width) / 2, r.y);
        else if (how == sym::align_right)
            place(b, which, right - r.width, r.y);
        else if (how == sym::align_top)
            place(b, which, r.x, top);
        else if (how == sym::align_middle)
            place(b, which, r.x, (top + bottom - r.height) / 2);
        else if (how == sym::align_bottom)
            place(b, which, r.x, bottom - r.height);
    }
    return 0;
}

// Spreads boxes evenly. The first stays, and boxes that have no space between them touch.
t_word t_jpatchercontroller::distribute(t_symbol*, kiv::Atoms atoms)
{
    auto* which = atoms.size() < 5 ? nullptr : name_in(atoms[0]);
    auto* how = atoms.size() < 5 ? nullptr : name_in(atoms[1]);
    bool is_across = how == sym::distribute_horizontally;
    if ((which != sym::patching_rect && which != sym::presentation_rect) || (!is_across && how != sym::distribute_vertically))
        return 0;
    auto boxes = boxes_in(atoms.subspan(2));
    if (boxes.size() < 2)
        return 0;
    auto start = [=](t_jbox* b) { return is_across ? jbox_rect(b, which)->x : jbox_rect(b, which)->y; };
    auto size = [=](t_jbox* b) { return is_across ? jbox_rect(b, which)->width : jbox_rect(b, which)->height; };
    std::stable_sort(boxes.begin(), boxes.end(), [&](auto* a, auto* b) { return start(a) < start(b); });
    double end = -1e10, sum = 0;
    for (auto* b : boxes) {
        end = std::max(end, start(b) + size(b));
        sum += size(b);
    }
    double gap = std::max(0.0, (end - start(boxes[0]) - sum) / double(boxes.size() - 1));

    Transaction transaction(this, menu_label(sym::distributemenu, how));
    double position = start(boxes[0]);
    for (auto* b : boxes) {
        auto& r = *jbox_rect(b, which);
        if (b != boxes[0])
            place(b, which, is_across ? position : r.x, is_across ? r.y : position);
        position += size(b) + gap;
    }
    return 0;
}

// Lines boxes up in a row or in a column, whichever their present places are nearer to.
t_word t_jpatchercontroller::line_up(t_symbol*, kiv::Atoms atoms)
{
    auto* which = atoms.size() < 3 ? nullptr : name_in(atoms[0]);
    if (which != sym::patching_rect && which != sym::presentation_rect)
        return 0;
    auto boxes = boxes_in(atoms.subspan(1));
    if (boxes.empty())
        return 0;
    auto by_x = [=](auto* a, auto* b) { return jbox_rect(a, which)->x < jbox_rect(b, which)->x; };
    auto by_y = [=](auto* a, auto* b) { return jbox_rect(a, which)->y < jbox_rect(b, which)->y; };
    auto [leftmost, rightmost] = std::minmax_element(boxes.begin(), boxes.end(), by_x);
    auto [highest, lowest] = std::minmax_element(boxes.begin(), boxes.end(), by_y);
    bool is_row = jbox_rect(*rightmost, which)->x - jbox_rect(*leftmost, which)->x
        > jbox_rect(*lowest, which)->y - jbox_rect(*highest, which)->y;
    double x = jbox_rect(*highest, which)->x, y = jbox_rect(*leftmost, which)->y;
    Transaction transaction(this, command_label(sym::lineup));
    for (auto* b : boxes) {
        auto& r = *jbox_rect(b, which);
        place(b, which, is_row ? r.x : x, is_row ? y : r.y);
    }
    return 0;
}
