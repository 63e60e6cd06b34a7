// The box "textbutton": a button with words on it. It sends a bang, or, as a switch, 1 and 0 in turn. Whoever is attached to it
// hears "mousedown" and "mouseup".
#include "valuebox.h"

namespace {

class TextButton : public ValueBox<TextButton> {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH | JBOX_BACKGROUNDLAYER;
    static constexpr std::array assistance { "A Bang Acts Like a Click", "A Bang, or 1 and 0 as a Switch" };

    static void set_up()
    {
        kiv::BoxClass<TextButton> c("textbutton", JBOXCLASS_FONT);
        add_value_messages(c);
        c.on<&TextButton::act>("bang")
            .raw<&TextButton::press>("mousedown")
            .raw<&TextButton::drag>("mousedrag")
            .raw<&TextButton::release>("mouseup")
            .raw<&TextButton::enter>("mouseenter")
            .raw<&TextButton::leave>("mouseleave")
            .raw<&TextButton::get_draw_params>("getdrawparams")
            .raw<&TextButton::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 100. 22." });

        c.attribute<&TextButton::m_mode>("mode")
            .about({ .label = "Mode",
                .category = "Behavior",
                .style = "enumindex",
                .choices = "Button Toggle",
                .default_value = "0",
                .marks = "save basic paint" })
            .attribute<&TextButton::m_text>("text")
            .about({ .label = "Text", .category = "Appearance", .default_value = "Button", .marks = "save basic paint" })
            .attribute<&TextButton::m_text_on>("texton")
            .about({ .label = "Text When On", .category = "Appearance", .marks = "save paint" })
            .attribute<&TextButton::m_is_underlined>("underline")
            .about(
                { .label = "Underline", .category = "Appearance", .style = "onoff", .default_value = "0", .marks = "save paint" })
            .attribute<&TextButton::m_border>("border")
            .about({ .label = "Border", .category = "Appearance", .default_value = "1", .marks = "save paint" });

        look::add_color<&TextButton::m_border_color>(c, "bordercolor", "Border Color", "0.66 0.7 0.76 1.");
        look::add_color<&TextButton::m_text_color>(c, "textcolor", "Text Color", "0.13 0.15 0.19 1.");
        look::add_color<&TextButton::m_text_over_color>(c, "textovercolor", "Text Color Under the Mouse", "0.13 0.15 0.19 1.");
        look::add_color<&TextButton::m_text_on_color>(c, "textoncolor", "Text Color When On", "0.13 0.15 0.19 1.");
        look::add_color<&TextButton::m_color>(c, "bgcolor", "Background Color", "0.95 0.96 0.973 1.");
        look::add_color<&TextButton::m_over_color>(c, "bgovercolor", "Background Color Under the Mouse", "0.91 0.925 0.945 1.");
        look::add_color<&TextButton::m_on_color>(c, "bgoncolor", "Background Color When On", "0.78 0.815 0.86 1.");
        look::add_color<&TextButton::m_over_on_color>(
            c, "bgoveroncolor", "Background Color When On, Under the Mouse", "0.75 0.79 0.84 1.");
    }

    static constexpr const char* outlet_type = nullptr;      // bangs or numbers, as the mode says
    static constexpr int32_t parameter_type = PARAMETER_ENUM;
    void describe_parameter() { describe_as_switch(); }

    bool is_stored() const { return m_mode == TOGGLE; }      // else recalling it would press the button
    int32_t fit(int32_t value) const { return m_mode == TOGGLE && value != 0; }
    void send()
    {
        if (m_mode == TOGGLE)
            outlet_int(m_out, m_value);
        else
            outlet_bang(m_out);
    }

private:
    enum { BUTTON, TOGGLE };

    void act() { take(!m_value); }

    // ---- the mouse: the button acts on release, unless the pointer has left it ----------------------------------------

    void press(void*)
    {
        want_focus();
        show_pressed(true);
        object_notify(this, sym::mousedown, nullptr);
    }
    void drag(void* view, t_pt place)
    {
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        if (bool is_inside = jgraphics_ptinrect(place, { 0, 0, r.width, r.height }); is_inside != m_is_pressed)
            show_pressed(is_inside);
    }
    void release(void*)
    {
        bool was_pressed = m_is_pressed;
        show_pressed(false);
        if (was_pressed)
            act();
        object_notify(this, sym::mouseup, nullptr);
    }
    void enter(void*) { show_over(true); }
    void leave(void*) { show_over(false); }

    void show_pressed(bool is_pressed)
    {
        m_is_pressed = is_pressed;
        jbox_redraw(this);
    }
    void show_over(bool is_over)
    {
        m_is_over = is_over;
        jbox_redraw(this);
    }

    // ---- painting ---------------------------------------------------------------------------------------------------

    bool looks_on() const { return (m_value != 0) != m_is_pressed; }      // as it will be when it is let go
    t_symbol* words() const { return m_value && *m_text_on->name ? m_text_on : m_text; }

    void get_draw_params(void*, jbox_drawparams* p)
    {
        p->corner_radius = 8;
        p->outline_width = float(m_border);
        p->outline_color = look::color_of(m_border_color);
        p->fill_color = look::color_of(looks_on() ? (m_is_over ? m_over_on_color : m_on_color)
                : m_is_over                       ? m_over_color
                                                  : m_color);
    }

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        auto* font = jbox_createfont(this);
        jfont_set_underline(font, m_is_underlined);
        look::draw_text(g, font, words()->name, { 0, 0, r.width, r.height }, JUSTIFY_CENTERED,
            look::color_of(looks_on() ? m_text_on_color
                    : m_is_over       ? m_text_over_color
                                      : m_text_color));
        jfont_destroy(font);
    }

    char m_mode = BUTTON;
    char m_is_underlined = 0;
    t_symbol* m_text = gensym("Button");
    t_symbol* m_text_on = sym::empty;      // empty: the same text as when off
    double m_border = 1;
    look::Color m_text_color, m_text_over_color, m_text_on_color, m_color, m_over_color, m_on_color, m_over_on_color,
        m_border_color;
    bool m_is_pressed = false;
    bool m_is_over = false;
};

}

int kiv_main(void*)
{
    TextButton::set_up();
    return 0;
}
