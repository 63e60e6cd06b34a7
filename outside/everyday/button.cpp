// A click, or anything that comes in, sends a bang.
#include <kiv/uibox.h>

namespace {

class Button : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH;

    static void set_up()
    {
        kiv::BoxClass<Button>("button")
            .on<&Button::bang>("bang")
            .on<&Button::take_int>("int")
            .on<&Button::take_float>("float")
            .on<&Button::take_words>("list")
            .on<&Button::take_words>("anything")
            .raw<&Button::click>("mousedown")
            .about("patching_rect", { .default_value = "0. 0. 24. 24." });
    }

    void build(t_dictionary*) { m_out = outlet_new(this, "bang"); }

private:
    void bang()
    {
        jbox_redraw(this);
        outlet_bang(m_out);
    }
    void click(void*) { bang(); }
    void take_int(int32_t) { bang(); }
    void take_float(double) { bang(); }
    void take_words(t_symbol*, kiv::Atoms) { bang(); }

    t_outlet* m_out = nullptr;
};

}

int kiv_main(void*)
{
    Button::set_up();
    return 0;
}
