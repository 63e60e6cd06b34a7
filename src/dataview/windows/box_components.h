// The components in which views show a box that is made of JUCE's components. What they show lives in the box, so that it is
// there without a view and the same in all of them. The views own the components. Main thread only.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/uibox.h>

#include <memory>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "patcher/box/to_box.h"
#include "patcher/model/to_view.h"

template<class C> class BoxComponents {
public:
    // Null when the view has no place for it.
    C* add(t_jbox* box, t_object* view, std::unique_ptr<C> component)
    {
        if (to_view::setcontainedcomponent(view, box, component.get()) != 0)
            return nullptr;
        std::erase(m_components, nullptr);
        return m_components.emplace_back(component.release());
    }

    template<class Function> void each(Function function) const
    {
        for (auto& component : std::vector(m_components))
            if (component)
                function(*component);
    }

    void clear() { m_components.clear(); }      // when the box is closed: its destructor may run on any thread

private:
    std::vector<juce::Component::SafePointer<C>> m_components;
};

// What such a box class has in common. Its method add_view makes the component.
template<class T> void add_component_messages(kiv::BoxClass<T>& c)
{
    c.template on<&T::add_view>(to_box::newpatcherview);
    for (auto* unneeded : { "freepatcherview", "patcherview_vis", "patcherview_invis" })
        c.template raw<method_false>(unneeded);
    c.about("patching_rect", { .default_value = "0. 0. 100. 100." });
}
