// The box "ostrin.line": a rule through the middle of its rectangle, along the longer side.
#include "look.h"

namespace {

class Rule : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_NOOUTLINE | JBOX_GROWBOTH | JBOX_IGNORECLICK;

    static void set_up()
    {
        kiv::BoxClass<Rule> c("ostrin.line");
        c.raw<&Rule::paint>("paint").about("patching_rect", { .default_value = "0. 0. 128. 8." });
        look::add_color<&Rule::m_color>(c, "linecolor", "Line Color", "0.66 0.7 0.76 1.");
    }

private:
    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        look::set_color(g, look::color_of(m_color));
        look::fill_sharp(
            g, r.width >= r.height ? t_rect { 0, (r.height - 1) / 2, r.width, 1 } : t_rect { (r.width - 1) / 2, 0, 1, r.height });
    }

    look::Color m_color;
};

}

int kiv_main(void*)
{
    Rule::set_up();
    return 0;
}
