#include "patcher/model/returning_boxes.h"

#include <algorithm>
#include <unordered_set>

#include "core/atoms/known_symbols.h"
#include "core/messages/outlet.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/contents.h"

ReturningBoxes::~ReturningBoxes()
{
    for (auto& returning : m_boxes)
        object_free(returning.contents);
}

void ReturningBoxes::add(t_jbox* b, t_object* contents)
{
    m_boxes.push_back({ b, contents && object_retain(contents) == 0 ? contents : nullptr });
}

// An inlet or outlet box has the cords at this end of the box around its patcher.
static t_object* outer_end(t_jbox* b)
{
    auto* kind = object_classname(b);
    return kind == sym::inlet || kind == sym::outlet ? object_attr_getobj(b, kind) : nullptr;
}

void ReturningBoxes::cut_cords_to_others()
{
    std::unordered_set<void*> returning;
    for (auto& each : m_boxes)
        returning.insert(each.box);
    auto cut = [&](t_jpatchline* l) {
        if (l->is_whole() && !(returning.contains(l->box1) && returning.contains(l->box2)))
            m_cut.push_back(l);
    };
    for (auto& [b, contents] : m_boxes) {
        if (!is_object(b) || !b->place)
            continue;
        for (auto* l : b->place->cords)
            cut(l);
        auto* end = outer_end(b);
        auto* holder = end && b->patcher && b->patcher->box ? as_box(b->patcher->box) : nullptr;
        for (auto* l : holder && holder->place ? holder->place->cords : std::vector<t_jpatchline*>())
            if (l->inlet == end || static_cast<t_object*>(l->outlet) == end)
                cut(l);
    }
    std::ranges::sort(m_cut);
    m_cut.erase(std::unique(m_cut.begin(), m_cut.end()), m_cut.end());
    for (auto* l : m_cut)
        l->disconnect();
}

void ReturningBoxes::before_start()
{
    ContentsAroundStart whole;
    for (auto& returning : m_boxes)
        if (is_object(returning.box))
            m_before.push_back(contents_of(returning.box));
    cut_cords_to_others();
}

// The start may have freed some of them.
void ReturningBoxes::after_start()
{
    {
        ContentsAroundStart whole;
        for (auto& [b, contents] : m_boxes)
            if (is_object(b))
                set_contents(b, contents);
    }
    for (auto* contents : m_before)
        object_free(contents);
    join_cords_to_others();
}

void ReturningBoxes::join_cords_to_others()
{
    std::unordered_set<t_outlet*> joined;
    for (auto* l : m_cut) {
        if (!is_object(l) || !is_object(l->box1) || !is_object(l->box2))
            continue;
        if (l->join())
            joined.insert(l->outlet);
        else
            object_free(l);
    }
    for (auto* o : joined)
        jbox_sortconnections(o);
}
