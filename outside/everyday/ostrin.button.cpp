// The box "ostrin.button": a small round button for the program's own overlays. Whoever is attached to it hears "modified" when
// it is clicked.
#include "look.h"

namespace {

class RoundButton : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_NOOUTLINE | JBOX_GROWBOTH;

    static void set_up()
    {
        kiv::BoxClass<RoundButton> c("ostrin.button");
        c.raw<&RoundButton::press>("mousedown")
            .raw<&RoundButton::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 15. 15." });
        look::add_color<&RoundButton::m_color>(c, "activebgcolor", "Background Color", "0.66 0.7 0.76 1.");
    }

private:
    void press(void*) { object_notify(this, sym::modified, nullptr); }

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        look::set_color(g, look::color_of(m_color));
        jgraphics_ellipse(g, 0, 0, r.width, r.height);
        jgraphics_fill(g);
    }

    look::Color m_color;
};

}

int kiv_main(void*)
{
    RoundButton::set_up();
    return 0;
}
