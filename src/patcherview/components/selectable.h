// What a user can pick on the canvas: boxes and cords. Each component stands for an object of the patcher, which may go at
// any time; the canvas takes the component away with it. The canvas's selection sets select it.
#pragma once

#include "patcherview/canvas/zoomable.h"

class SelectableComponent : public ZoomableComponent {
public:
    explicit SelectableComponent(ViewTransform& transform)
        : ZoomableComponent(transform)
    {
        getProperties().set("selected", false);
    }

    virtual t_object* getObject() const = 0;
    virtual t_symbol* getObjectType() const = 0;      // "box" or "patchline"
    virtual bool canBeSelected() const { return true; }
    virtual void selectionChanged(bool flag) { m_is_selected = flag; }
    bool isSelected() const { return m_is_selected; }

    bool is_leaving = false;      // its object is being freed, and must not be asked to paint

private:
    bool m_is_selected = false;
};
