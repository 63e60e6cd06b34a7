#include "patcher/model/returning_boxes.h"

#include <kiv/contents.h>

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/extra.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/document/contents.h"
#include "patcher/document/saved_attributes.h"
#include "system/names/relay.h"

void ReturningBoxes::add(t_jbox* b)
{
    m_boxes.push_back(b);
    m_returned.insert(b);
}

// ---- whom they reach ------------------------------------------------------------------------------------------------

// Null for what has no place of its own, as an object or a patcher that a box has made for itself.
static t_jbox* own_box_of(t_object* x)
{
    auto* p = as_patcher(x);
    return p ? box_of(p->box) : box_of(x);
}

// The same, or the box around the patcher.
static t_jbox* box_around(t_object* x)
{
    if (auto* b = own_box_of(x))
        return b;
    auto* patcher = patcher_around(x);
    return is_patcher(patcher) && patcher != x ? own_box_of(patcher) : nullptr;
}

bool ReturningBoxes::has_returned(t_object* x) const
{
    auto* b = is_object(x) ? box_around(x) : nullptr;
    while (b && !m_returned.contains(b))
        b = b->patcher ? box_around(b->patcher) : nullptr;
    return b != nullptr;
}

// What has no place of its own hands on what it gets. Of those that have a name only a relay does so.
bool ReturningBoxes::includes(t_object* receiver, t_object* sender) const
{
    if (has_returned(receiver) || (m_may_use_names && !has_returned(sender)))
        return true;
    return !is_patcher(receiver) && !own_box_of(receiver) && (sender || object_class(receiver) == kiv::class_of<t_through>);
}

// A control that is new in a changed file has no value to keep.
bool ReturningBoxes::starts_again(t_object* x) const
{
    return is_box(x) && zgetfn(x, sym::getcontents) ? m_returned.contains(as_box(x)) : has_returned(x);
}

int32_t box_starts_again(void* x) noexcept
{
    auto* returning = ReturningBoxes::starting();
    return returning && returning->starts_again(static_cast<t_object*>(x));
}

int32_t contents_around_start() noexcept { return ReturningBoxes::starting() != nullptr; }

// ---- how they stand -------------------------------------------------------------------------------------------------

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
    auto* p = as_patcher(x);
    if (p && p->is_abstraction && !has_its_boxes_back(p))
        return;
    if (x != b)
        remember_settings_of(x);
    for (auto* inner : p ? p->boxes() : std::vector<t_jbox*>())
        remember_settings(inner);
}

void ReturningBoxes::remember()
{
    SpeakingTo each_other(this);
    for (auto* b : m_boxes) {
        m_contents.push_back(is_object(b) ? contents_of(b) : nullptr);
        if (is_object(b))
            remember_settings(b);
    }
}

// The start may have freed some of them.
void ReturningBoxes::restore()
{
    SpeakingTo each_other(this);
    for (auto& [x, name, former] : std::exchange(m_settings, {})) {
        if (!is_object(x))
            continue;
        ReceivedAtoms present;
        object_attr_getvalueof(x, name, &present.argc, &present.argv);
        if (!std::ranges::equal(std::span(present.argv, size_t(present.argc)), former, same_value))
            object_attr_setvalueof(x, name, int32_t(former.size()), former.data());
    }
    for (size_t i = 0; auto* contents : std::exchange(m_contents, {})) {
        if (auto* b = m_boxes[i++]; is_object(b))
            set_contents(b, contents);
        object_free(contents);
    }
}

void ReturningBoxes::around_start(const std::function<void()>& start)
{
    if (m_boxes.empty())
        return start();
    remember();
    {
        SpeakingTo each_other(this);
        start();
    }
    restore();
}
