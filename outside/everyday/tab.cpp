// The box "tab": names side by side, one of them chosen. Attached objects hear "attr_modified" of "activetab" with every choice.
//
// A menu can stand behind the chosen tab: "setdragcallback" takes a function (box, name, x, data) and its data. It is called
// when the mouse goes down, with the name of the chosen tab and the x of its left edge, or with null when another was pressed.
#include "choicebox.h"

namespace {

using PressCallback = void (*)(t_object* box, t_symbol* name, double x, void* data);

class Tabs : public ChoiceBox<Tabs> {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;
    static constexpr std::array assistance { "Choose a Tab by Its Index", "Index of the Chosen Tab", "The Chosen Tab" };

    static void set_up()
    {
        kiv::BoxClass<Tabs> c("tab", JBOXCLASS_FONT);
        add_choice_messages(c, "tabs");
        c.about({ .label = "Tabs", .category = "Items", .marks = "save basic paint contents" })
            .raw<&Tabs::set_callback>("setdragcallback")
            .raw<&Tabs::press>("mousedown")
            .raw<&Tabs::move>("mousedrag")
            .raw<&Tabs::release>("mouseup")
            .raw<&Tabs::move>("mousemove")
            .raw<&Tabs::leave>("mouseleave")
            .raw<&Tabs::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 200. 22." });

        c.attribute<&Tabs::value>("activetab").about({ .label = "Chosen Tab", .category = "Items" });
        c.attribute<&Tabs::get_name>("activetabname").about({ .label = "Name of the Chosen Tab", .category = "Items" });
        c.attribute<&Tabs::m_name>("annotation_name")
            .about({ .label = "Annotation Name", .category = "Description", .marks = "save" })
            .attribute<&Tabs::m_mode>("mode")
            .about({ .label = "Mode",
                .category = "Behavior",
                .style = "enumindex",
                .choices = "Buttons Tabs",
                .default_value = "1",
                .marks = "save basic paint" })
            .attribute<&Tabs::m_is_segmented>("segmented")
            .about({ .label = "Joined", .category = "Appearance", .style = "onoff", .default_value = "1", .marks = "save paint" })
            .attribute<&Tabs::m_rounded>("rounded")
            .about({ .label = "Corner Size", .category = "Appearance", .default_value = "8", .marks = "save paint" })
            .attribute<&Tabs::m_border>("border")
            .about({ .label = "Line Between Tabs", .category = "Appearance", .default_value = "1", .marks = "save paint" })
            .attribute<&Tabs::m_vertical_place>("valign")
            .about({ .label = "Vertical Alignment",
                .category = "Appearance",
                .style = "enumindex",
                .choices = "Top Middle Bottom",
                .default_value = "1",
                .marks = "save paint" });

        look::add_color<&Tabs::m_text_color>(c, "textcolor", "Text Color", "0.13 0.15 0.19 1.");
        look::add_color<&Tabs::m_color>(c, "tabcolor", "Tab Color", "0.875 0.895 0.92 1.");
        look::add_color<&Tabs::m_chosen_text_color>(c, "htextcolor", "Chosen Text Color", "1. 1. 1. 1.");
        look::add_color<&Tabs::m_chosen_color>(c, "htabcolor", "Chosen Tab Color", "0.42 0.47 0.55 1.");
        look::add_color<&Tabs::m_click_text_color>(c, "clicktextcolor", "Clicked Text Color", "0.13 0.15 0.19 1.");
        look::add_color<&Tabs::m_click_color>(c, "clicktabcolor", "Clicked Tab Color", "0.78 0.815 0.86 1.");
        look::add_color<&Tabs::m_hover_text_color>(c, "hovertextcolor", "Text Color Under the Mouse", "0.13 0.15 0.19 1.");
        look::add_color<&Tabs::m_hover_color>(c, "hovertabcolor", "Tab Color Under the Mouse", "0.83 0.855 0.89 1.");
        look::add_color<&Tabs::m_border_color>(c, "borderoncolor", "Line Color", "1. 1. 1. 1.");
    }

    void kept() { object_attr_touch(this, sym::activetab); }

private:
    enum { BUTTONS, TABS };
    static constexpr int32_t nowhere = -1;

    t_symbol* get_name() { return gensym(name_of(chosen()).c_str()); }

    // ---- the mouse --------------------------------------------------------------------------------------------------

    void set_callback(PressCallback callback, void* data)
    {
        m_callback = callback;
        m_callback_data = data;
    }

    void press(void* view, t_pt place)
    {
        want_focus();
        m_pressed = m_hovered = tab_at(view, place);
        jbox_redraw(this);
        if (!m_callback || m_pressed == nowhere)
            return;
        bool is_chosen = m_pressed == chosen();
        m_callback(this, is_chosen ? gensym(name_of(m_pressed).c_str()) : nullptr, is_chosen ? rect_of(view, m_pressed).x : 0,
            m_callback_data);
    }
    void release(void* view, t_pt place)
    {
        auto pressed = std::exchange(m_pressed, nowhere);
        jbox_redraw(this);
        if (pressed != nowhere && pressed == tab_at(view, place) && (m_mode == BUTTONS || pressed != chosen()))
            take(pressed);
    }
    void move(void* view, t_pt place) { show_hovered(tab_at(view, place)); }
    void leave(void*) { show_hovered(nowhere); }
    void show_hovered(int32_t tab)
    {
        if (std::exchange(m_hovered, tab) != tab)
            jbox_redraw(this);
    }

    int32_t tab_at(void* view, t_pt place)
    {
        for (int32_t i = 0; i < count(); ++i)
            if (jgraphics_ptinrect(place, rect_of(view, i)))
                return i;
        return nowhere;
    }
    t_rect rect_of(void* view, int32_t tab)
    {
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        double gap = m_is_segmented ? 0 : 3, step = (r.width + gap) / std::max(count(), 1);
        return { tab * step, 0, step - gap, r.height };
    }

    // ---- painting ---------------------------------------------------------------------------------------------------

    void paint(void* view)
    {
        constexpr int32_t justifications[] = { JUSTIFY_TOP, JUSTIFY_MIDDLE, JUSTIFY_BOTTOM };
        auto* g = patcherview_get_jgraphics(view);
        for (int32_t i = 0; i < count(); ++i) {
            auto [color, text_color] = colors_of(i);
            auto r = rect_of(view, i);
            look::set_color(g, color);
            add_shape(g, look::on_pixels(g, r), !m_is_segmented || i == 0, !m_is_segmented || i == count() - 1);
            jgraphics_fill(g);
            if (m_is_segmented && i > 0) {
                look::set_color(g, look::color_of(m_border_color));
                look::fill_sharp(g, { r.x - m_border / 2, r.y, m_border, r.height });
            }
            look::draw_text(g, this, name_of(i).c_str(), { r.x + 2, r.y, r.width - 4, r.height },
                JUSTIFY_CENTERED | justifications[std::clamp<int>(m_vertical_place, 0, 2)], text_color);
        }
    }

    std::pair<t_jrgba, t_jrgba> colors_of(int32_t tab) const
    {
        auto pair = [](const look::Color& color, const look::Color& text) {
            return std::pair(look::color_of(color), look::color_of(text));
        };
        if (tab == m_pressed && tab == m_hovered)
            return pair(m_click_color, m_click_text_color);
        if (tab == chosen() && m_mode == TABS)
            return pair(m_chosen_color, m_chosen_text_color);
        if (tab == m_hovered && m_pressed == nowhere)
            return pair(m_hover_color, m_hover_text_color);
        return pair(m_color, m_text_color);
    }

    // Adds a tab's outline, with round corners only at the ends that stand free.
    void add_shape(t_jgraphics* g, const t_rect& r, bool is_left_free, bool is_right_free) const
    {
        double corner = std::clamp(m_rounded / 2, 0.0, std::min(r.width, r.height) / 2), right = r.x + r.width,
               bottom = r.y + r.height;
        auto add_corner = [&](bool is_round, double x, double y, double inwards_x, double inwards_y, double angle) {
            if (is_round && corner > 0)
                jgraphics_arc(g, x + inwards_x * corner, y + inwards_y * corner, corner, angle, angle + M_PI / 2);
            else
                jgraphics_line_to(g, x, y);
        };
        jgraphics_move_to(g, r.x + (is_left_free ? corner : 0), r.y);
        add_corner(is_right_free, right, r.y, -1, 1, -M_PI / 2);
        add_corner(is_right_free, right, bottom, -1, -1, 0);
        add_corner(is_left_free, r.x, bottom, 1, -1, M_PI / 2);
        add_corner(is_left_free, r.x, r.y, 1, 1, M_PI);
        jgraphics_close_path(g);
    }

    int32_t m_pressed = nowhere, m_hovered = nowhere;
    PressCallback m_callback = nullptr;
    void* m_callback_data = nullptr;

    t_symbol* m_name = sym::empty;
    char m_mode = TABS;
    char m_is_segmented = 1;
    char m_vertical_place = 1;
    double m_rounded = 8;
    double m_border = 1;
    look::Color m_text_color, m_color, m_chosen_text_color, m_chosen_color, m_click_text_color, m_click_color, m_hover_text_color,
        m_hover_color, m_border_color;
};

}

int kiv_main(void*)
{
    Tabs::set_up();
    return 0;
}
