// The box "button": a click, or anything that comes in, sends a bang, and the button lights up.
#include <kiv/clock.h>
#include <kiv/uibox.h>

#include <algorithm>

#include "look.h"

namespace {

class Button : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH | JBOX_BACKGROUNDLAYER;

    static void set_up()
    {
        kiv::BoxClass<Button>("button")
            .on<&Button::bang>("bang")
            .on<&Button::take_int>("int")
            .on<&Button::take_float>("float")
            .on<&Button::take_words>("list")
            .on<&Button::take_words>("anything")
            .raw<&Button::press>("mousedown")
            .raw<&Button::release>("mouseup")
            .raw<&Button::get_draw_params>("getdrawparams")
            .raw<&Button::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 24. 24." });
    }

    void build(t_dictionary*) { m_out = outlet_new(this, "bang"); }

private:
    void bang()
    {
        constexpr double flash = 100;
        m_is_lit = true;
        m_flash.delay(flash);
        jbox_redraw(this);
        outlet_bang(m_out);
    }
    void take_int(int32_t) { bang(); }
    void take_float(double) { bang(); }
    void take_words(t_symbol*, kiv::Atoms) { bang(); }

    void press(void*)
    {
        m_is_pressed = true;
        bang();
    }
    void release(void*)
    {
        m_is_pressed = false;
        jbox_redraw(this);
    }
    void end_flash()
    {
        m_is_lit = false;
        jbox_redraw(this);
    }

    void get_draw_params(void*, jbox_drawparams* p) { look::set_paper(p, 8); }

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        double side = std::min(r.width, r.height), ring = 0.62 * side, core = 0.4 * side;
        auto add_circle = [&](double size) { jgraphics_ellipse(g, (r.width - size) / 2, (r.height - size) / 2, size, size); };
        bool is_lit = m_is_lit || m_is_pressed;
        look::set_color(g, is_lit ? look::alive : look::mark);
        jgraphics_set_line_width(g, std::max(1.0, 0.07 * side));
        add_circle(ring);
        jgraphics_stroke(g);
        if (is_lit) {
            add_circle(core);
            jgraphics_fill(g);
        }
    }

    t_outlet* m_out = nullptr;
    bool m_is_lit = false;
    bool m_is_pressed = false;
    kiv::Clock m_flash { this, kiv::method<&Button::end_flash> };
};

}

int kiv_main(void*)
{
    Button::set_up();
    return 0;
}
