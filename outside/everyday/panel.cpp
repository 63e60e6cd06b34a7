// The box "panel": a coloured background for other boxes, plain or fading from one colour to another.
#include <algorithm>

#include "look.h"

namespace {

class Panel : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_NOOUTLINE | JBOX_GROWBOTH | JBOX_IGNORECLICK;

    static void set_up()
    {
        kiv::BoxClass<Panel> c("panel");
        c.raw<&Panel::paint>("paint").about("patching_rect", { .default_value = "0. 0. 128. 128." });
        c.attribute<&Panel::m_mode>("mode")
            .about({ .label = "Fill",
                .category = "Appearance",
                .style = "enumindex",
                .choices = "Plain Gradient",
                .default_value = "0",
                .marks = "save basic paint" })
            .attribute<&Panel::m_angle>("angle")
            .about({ .label = "Gradient Angle", .category = "Appearance", .default_value = "270.", .marks = "save paint" })
            .attribute<&Panel::m_border>("border")
            .about({ .label = "Border", .category = "Appearance", .default_value = "0", .marks = "save basic paint" })
            .attribute<&Panel::m_rounded>("rounded")
            .about({ .label = "Corner Size", .category = "Appearance", .default_value = "8", .marks = "save paint" });
        look::add_color<&Panel::m_color>(c, "grad1", "Color", "0.925 0.937 0.953 1.");
        look::add_color<&Panel::m_far_color>(c, "grad2", "Gradient's Second Color", "0.845 0.87 0.9 1.");
        look::add_color<&Panel::m_border_color>(c, "bordercolor", "Border Color", "0.66 0.7 0.76 1.");
    }

private:
    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        auto outer = look::on_pixels(g, { 0, 0, r.width, r.height });
        auto inner = look::on_pixels(g, { m_border, m_border, r.width - 2 * m_border, r.height - 2 * m_border });
        double inner_corner = std::max(0.0, m_rounded - 2 * m_border);
        auto add = [&](const t_rect& r, double corner) {
            jgraphics_rectangle_rounded(g, r.x, r.y, r.width, r.height, corner, corner);
        };
        if (m_mode == 0) {
            look::set_color(g, look::color_of(m_color));
        } else {
            auto* gradient = make_gradient(r.width, r.height);
            jgraphics_set_source(g, gradient);
            jgraphics_pattern_destroy(gradient);
        }
        add(inner, inner_corner);
        jgraphics_fill(g);
        if (m_border <= 0)
            return;
        look::set_color(g, look::color_of(m_border_color));
        jgraphics_set_fill_rule(g, FILL_EVEN_ODD);
        add(outer, m_rounded);
        add(inner, inner_corner);
        jgraphics_fill(g);
    }

    // At 0 degrees the gradient runs to the right, at 90 upwards. The colours meet the corners.
    t_jpattern* make_gradient(double width, double height) const
    {
        double angle = m_angle * M_PI / 180, right = std::cos(angle), down = -std::sin(angle);
        double half = (std::abs(right) * width + std::abs(down) * height) / 2, x = width / 2, y = height / 2;
        auto* p = jgraphics_pattern_create_linear(x - right * half, y - down * half, x + right * half, y + down * half);
        jgraphics_pattern_add_color_stop_rgba(p, 0, m_color[0], m_color[1], m_color[2], m_color[3]);
        jgraphics_pattern_add_color_stop_rgba(p, 1, m_far_color[0], m_far_color[1], m_far_color[2], m_far_color[3]);
        return p;
    }

    char m_mode = 0;
    double m_angle = 270;
    double m_border = 0;
    double m_rounded = 8;
    look::Color m_color, m_far_color, m_border_color;
};

}

int kiv_main(void*)
{
    Panel::set_up();
    return 0;
}
