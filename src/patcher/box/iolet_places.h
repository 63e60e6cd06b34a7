// The rectangles of all inlets or outlets of a box. Who needs many of them takes them from here: they are counted only once.
#pragma once

#include "patcher/box/box.h"

class IoletPlaces {
public:
    IoletPlaces(t_jbox* b, void* view, bool is_outlet);
    t_rect operator[](int32_t index) const;
    const int32_t count;

private:
    t_jbox* m_box;
    double m_corner_radius, m_top, m_height;
};
