#include "patcher/model/returning_boxes.h"

#include <algorithm>
#include <unordered_set>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/messages/outlet.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/contents.h"
#include "patcher/document/saved_attributes.h"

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

// Documents have the hint and the annotation of every box, without a mark.
static bool is_kept(t_attribute* a)
{
    return a->user_can_set() && (a->name == sym::hint || a->name == sym::annotation || object_attr_getlong(a, sym::save));
}

const std::vector<t_symbol*>& ReturningBoxes::kept_attributes_of(t_object* x)
{
    auto [known, is_new] = m_kept_attributes.try_emplace(object_class(x));
    if (is_new)
        for (auto* a : shared_attributes_of(x))
            if (is_kept(a))
                known->second.push_back(a->name);
    return known->second;
}

void ReturningBoxes::remember_settings_of(t_object* x)
{
    for (auto* name : kept_attributes_of(x)) {
        ReceivedAtoms value;
        object_attr_getvalueof(x, name, &value.argc, &value.argv);
        std::vector atoms(value.argv, value.argv + value.argc);
        if (!atoms.empty() && std::ranges::none_of(atoms, [](auto& atom) { return atom.type == ATOM_OBJECT; }))
            m_settings.push_back({ x, name, std::move(atoms) });
    }
}

// An abstraction whose file has changed begins as that says.
void ReturningBoxes::remember_settings(t_jbox* b)
{
    remember_settings_of(b);
    auto* x = object_of(b);
    auto* p = is_patcher(x) ? static_cast<t_jpatcher*>(x) : nullptr;
    if (p && p->is_abstraction && !has_its_boxes_back(p))
        return;
    if (x != b)
        remember_settings_of(x);
    for (auto* inner : p ? p->boxes() : std::vector<t_jbox*>())
        remember_settings(inner);
}

void ReturningBoxes::restore_settings()
{
    for (auto& [x, name, former] : m_settings) {
        if (!is_object(x))
            continue;
        ReceivedAtoms present;
        object_attr_getvalueof(x, name, &present.argc, &present.argv);
        if (!std::ranges::equal(std::span(present.argv, size_t(present.argc)), former, same_value))
            object_attr_setvalueof(x, name, int32_t(former.size()), former.data());
    }
}

void ReturningBoxes::before_start()
{
    ContentsAroundStart whole;
    for (auto& returning : m_boxes)
        if (is_object(returning.box)) {
            m_before.push_back(contents_of(returning.box));
            remember_settings(returning.box);
        }
    cut_cords_to_others();
}

// The start may have freed some of them.
void ReturningBoxes::after_start()
{
    restore_settings();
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
