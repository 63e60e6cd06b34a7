// A patcher that a box shows in place: a view of its own lies in the box's component and follows its size and zoom.
#pragma once

#include "patcherview/view/view.h"

class BoxComponent;

class BpatcherComponent : public juce::Component {
public:
    explicit BpatcherComponent(BoxComponent& box);
    ~BpatcherComponent() override;

    bool shows(t_object* patcher) const;

    void resized() override;

private:
    BoxComponent& m_box;
    t_patcherview* m_view;
    SafePointer<juce::Component> m_canvas;      // gone with the view
};

void bpatcherholder_initclass();
