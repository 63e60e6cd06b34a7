// The box "toggle". It sends 1 when it goes on and 0 when it goes off; a click or a bang turns it over.
#include <algorithm>

#include "valuebox.h"

namespace {

class Toggle : public ValueBox<Toggle> {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH | JBOX_BACKGROUNDLAYER;
    static constexpr std::array assistance { "Turn On With a Number, Off With 0, Over With a Bang", "1 When On, 0 When Off" };

    static void set_up()
    {
        kiv::BoxClass<Toggle> c("toggle");
        add_value_messages(c);
        c.on<&Toggle::turn_over>("bang")
            .raw<&Toggle::press>("mousedown")
            .raw<&Toggle::get_draw_params>("getdrawparams")
            .raw<&Toggle::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 24. 24." });
    }

    static constexpr int32_t parameter_type = PARAMETER_ENUM;
    void describe_parameter() { describe_as_switch(); }

    int32_t fit(int32_t value) const { return value != 0; }

private:
    void turn_over() { take(!m_value); }

    void press(void*)
    {
        want_focus();
        turn_over();
    }

    void get_draw_params(void*, jbox_drawparams* p) { look::set_paper(p, 8); }

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        double side = std::min(r.width, r.height), line_width = std::max(1.5, 0.085 * side);
        look::draw_cross(g, { r.width / 2, r.height / 2 }, 0.23 * side, line_width, m_value ? look::alive : look::button);
    }
};

}

int kiv_main(void*)
{
    Toggle::set_up();
    return 0;
}
