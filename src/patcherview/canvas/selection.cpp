#include "patcherview/canvas/selection.h"

#include <utility>

#include "patcher/box/sets.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/companions/companions.h"
#include "ui/windows/assume_showing.h"

SelectedComponentSet::Batch::Batch(SelectedComponentSet& set)
    : m_set(set)
{
    ++set.m_batches;
}

SelectedComponentSet::Batch::~Batch()
{
    if (--m_set.m_batches == 0 && std::exchange(m_set.m_has_changed, false))
        m_set.m_canvas.selectionChanged(m_set.m_attribute);
}

void SelectedComponentSet::select(SelectableComponent& c)
{
    if (m_places.contains(&c) || !c.canBeSelected() || m_canvas.view->is_locked())
        return;
    m_places[&c] = m_items.insert(m_items.end(), &c);
    item_changed(c, true);
}

void SelectedComponentSet::deselect(SelectableComponent& c)
{
    auto node = m_places.extract(&c);
    if (node.empty())
        return;
    m_items.erase(node.mapped());
    item_changed(c, false);
}

void SelectedComponentSet::deselect_all()
{
    Batch batch(*this);
    while (!m_items.empty())
        deselect(*m_items.back());
}

void SelectedComponentSet::item_changed(SelectableComponent& c, bool is_selected)
{
    Batch batch(*this);
    AssumeShowing assumed;
    m_has_changed = true;
    m_canvas.countChange();
    c.getProperties().set("selected", is_selected);
    c.selectionChanged(is_selected);
    c.repaint();
}

void SelectedComponentSet::select_atoms(kiv::Atoms atoms)
{
    CanvasEvent event(m_canvas);
    Batch batch(*this);
    deselect_all();
    for (auto& atom : atoms) {
        auto* c = m_canvas.findComponent(atom);
        if (c && &m_canvas.selectionFor(*c) == this && (c->isVisible() || !m_canvas.view->presentation))
            select(*c);
    }
}

std::vector<t_object*> SelectedComponentSet::objects() const
{
    std::vector<t_object*> all;
    all.reserve(m_items.size());
    for (auto* c : m_items)
        all.push_back(c->getObject());
    return all;
}
