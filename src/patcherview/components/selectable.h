// What a user can pick on the canvas: boxes and cords. Each component stands for an object of the patcher, which may go at
// any time; the canvas takes the component away with it.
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
    bool isSelected() const { return getProperties()["selected"]; }
    void setSelected(bool flag)
    {
        if (getProperties().set("selected", flag))
            repaint();
    }
};
