// The selected boxes, or the selected cords, of a canvas, in the order in which they were selected. Selecting and deselecting
// one takes constant time. The view announces each change as one of its attribute "selectedboxes" or "selectedlines".
#pragma once

#include <kiv/box.h>

#include <list>
#include <unordered_map>
#include <vector>

class PatcherComponent;
class SelectableComponent;

class SelectedComponentSet {
public:
    SelectedComponentSet(PatcherComponent& canvas, t_symbol* attribute)
        : m_canvas(canvas)
        , m_attribute(attribute)
    {
    }

    void select(SelectableComponent& c);
    void deselect(SelectableComponent& c);
    void set_selected(SelectableComponent& c, bool flag) { flag ? select(c) : deselect(c); }
    void deselect_all();
    void select_atoms(kiv::Atoms atoms);      // and nothing else: objects, references, or boxes by their ids

    bool is_empty() const { return m_items.empty(); }
    size_t size() const { return m_items.size(); }
    auto begin() const { return m_items.begin(); }
    auto end() const { return m_items.end(); }
    std::vector<t_object*> objects() const;

    // The changes made while a batch lives are announced once, at its end.
    class Batch {
    public:
        explicit Batch(SelectedComponentSet& set);
        ~Batch();
        Batch(const Batch&) = delete;
        Batch& operator=(const Batch&) = delete;

    private:
        SelectedComponentSet& m_set;
    };

private:
    void item_changed(SelectableComponent& c, bool is_selected);

    PatcherComponent& m_canvas;
    t_symbol* m_attribute;
    std::list<SelectableComponent*> m_items;
    std::unordered_map<SelectableComponent*, std::list<SelectableComponent*>::iterator> m_places;
    int m_batches = 0;
    bool m_has_changed = false;
};
