#include "patcherview/companions/circle_menu.h"

#include "graphics/drawing/convert.h"

// Clockwise from twelve o'clock.
constexpr t_jrgba sector_colors[] { { 0.8353, 0.902, 0.3059, 1 }, { 0.4157, 0.8196, 1, 1 }, { 0.8353, 0.902, 0.3059, 1 },
    { 0.7255, 0.6471, 0.9725, 1 }, { 0.87, 0.87, 0.87, 1 }, { 1, 0.5725, 0.1804, 1 } };
constexpr float sector_angle = juce::MathConstants<float>::pi / 3;

std::unique_ptr<BoxCompanion> make_circle_menu(BoxComponent&) { return nullptr; }

bool circlemenu_inspot(const BoxComponent& box, t_pt place)
{
    t_rect r = box.rect();
    double x = place.x - r.x, y = place.y - r.y;
    return r.height >= 8 && x >= 0 && x < std::min(r.width * 0.2, 8.0) && y >= r.height * 0.25 && y < r.height * 0.75;
}

void circlemenu_painticon(juce::Graphics& g, bool is_highlighted)
{
    float angle = 0;
    for (int sector : { 4, 4, 4, 1, 5, 0 }) {
        juce::Path slice;
        slice.addPieSegment(0, 0, 13, 13, angle, angle + sector_angle, 0.35f);
        g.setColour(color_of(sector_colors[sector]).brighter(is_highlighted ? 0.2f : 0));
        g.fillPath(slice);
        angle += sector_angle;
    }
}
