// The box "umenu": a menu that shows what was chosen last.
#include "boxmenu.h"
#include "choicebox.h"

namespace {

class Menu : public ChoiceBox<Menu> {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH | JBOX_BACKGROUNDLAYER;
    static constexpr std::array assistance { "Choose an Item by Its Index", "Index of the Chosen Item", "The Chosen Item" };

    static void set_up()
    {
        kiv::BoxClass<Menu> c("umenu", JBOXCLASS_FONT);
        add_choice_messages(c, "items");
        c.about({ .label = "Items", .category = "Items", .marks = "save basic paint contents" })
            .raw<&Menu::press>("mousedown")
            .raw<&Menu::get_draw_params>("getdrawparams")
            .raw<&Menu::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 100. 22." });
    }

private:
    void press(t_object* view)
    {
        want_focus();
        BoxMenu menu(this);
        for (int32_t i = 0; i < count(); ++i)
            menu.add(name_of(i).c_str(), i == chosen());
        show_open(true);
        int32_t index = menu.ask(view);
        show_open(false);
        if (index >= 0)
            take(index);
    }
    void show_open(bool is_open)
    {
        m_is_open = is_open;
        jbox_redraw(this);
    }

    void get_draw_params(void*, jbox_drawparams* p) { look::set_paper(p, 6, m_is_open); }

    void paint(void* view)
    {
        constexpr double arrow_place = 16;
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        look::draw_text(
            g, this, name_of(chosen()).c_str(), { 6, 0, r.width - 6 - arrow_place, r.height }, JUSTIFY_LEFT, look::text);

        double x = r.width - 10, y = r.height / 2, half = 3;
        look::set_color(g, m_is_open ? look::alive : look::mark);
        jgraphics_set_line_width(g, 1.5);
        jgraphics_set_line_cap(g, CAP_ROUND);
        jgraphics_move_to(g, x - half, y - half / 2);
        jgraphics_line_to(g, x, y + half / 2);
        jgraphics_line_to(g, x + half, y - half / 2);
        jgraphics_stroke(g);
    }

    bool m_is_open = false;
};

}

int kiv_main(void*)
{
    Menu::set_up();
    return 0;
}
