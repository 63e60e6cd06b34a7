// The box "searchentry", a search field. Whoever is attached to it hears "searchtext" and the text, a t_symbol*: with every key,
// or when the user presses Return. The magnifying glass brings back what was searched for before.
#include <vector>

#include "boxmenu.h"
#include "textline.h"

namespace {

class SearchEntry : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_GROWBOTH | JBOX_HILITE | JBOX_BACKGROUNDLAYER;

    static void set_up()
    {
        kiv::BoxClass<SearchEntry> c("searchentry", JBOXCLASS_FONT);
        c.on<&SearchEntry::clear_quietly>("safeclear")
            .raw<&SearchEntry::press>("mousedown")
            .raw<&SearchEntry::drag>("mousedrag")
            .raw<&SearchEntry::select_all>("mousedoubleclick")
            .raw<&SearchEntry::type>("key")
            .raw<&SearchEntry::gain_focus>("focusgained")
            .raw<&SearchEntry::lose_focus>("focuslost")
            .raw<&SearchEntry::get_draw_params>("getdrawparams")
            .raw<&SearchEntry::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 160. 22." });

        c.attribute<&SearchEntry::m_empty_text>("emptytext")
            .about({ .label = "Text When Empty", .category = "Appearance", .marks = "save basic paint" })
            .attribute<&SearchEntry::m_is_debossed>("deboss")
            .about({ .label = "Sunken", .category = "Appearance", .style = "onoff", .default_value = "0", .marks = "save paint" })
            .attribute<&SearchEntry::m_indent>("indent")
            .about({ .label = "Indent", .category = "Appearance", .default_value = "0", .marks = "save paint" })
            .attribute<&SearchEntry::m_has_history>("has_history_popup")
            .about({ .label = "Menu of Earlier Searches", .category = "Behavior", .default_value = "1", .marks = "save" })
            .attribute<&SearchEntry::m_notifies_every_key>("output_on_keypress")
            .about({ .label = "Search While Typing",
                .category = "Behavior",
                .style = "onoff",
                .default_value = "1",
                .marks = "save" })
            .attribute<&SearchEntry::m_repeats>("repetitious")
            .about({ .label = "Search Again for the Same",
                .category = "Behavior",
                .style = "onoff",
                .default_value = "0",
                .marks = "save" });
    }

private:
    // ---- what is searched for ---------------------------------------------------------------------------------------

    void notify_search()
    {
        m_last_notified = gensym(m_line.text.c_str());
        object_notify(this, sym::searchtext, m_last_notified);
    }
    void notify_if_new()
    {
        if (m_line.text != m_last_notified->name)
            notify_search();
    }
    void enter()
    {
        remember();
        if (m_repeats)
            notify_search();
        else
            notify_if_new();
    }
    void clear_quietly()
    {
        m_line = {};
        m_last_notified = gensym("");
        jbox_redraw(this);
    }
    void search_for(const char* text)
    {
        m_line.text = text;
        m_line.select(m_line.text.size(), m_line.text.size());
        jbox_redraw(this);
        notify_if_new();
    }

    void remember()
    {
        constexpr size_t most = 10;
        auto* text = gensym(m_line.text.c_str());
        if (!*text->name)
            return;
        std::erase(m_history, text);
        m_history.insert(m_history.begin(), text);
        m_history.resize(std::min(m_history.size(), most));
    }
    void show_history(t_object* view)
    {
        auto earlier = m_history;
        BoxMenu menu(this);
        for (auto* text : earlier)
            menu.add(text->name);
        if (int32_t index = menu.ask(view); index >= 0)
            search_for(earlier[size_t(index)]->name);
    }

    // ---- the mouse --------------------------------------------------------------------------------------------------

    void press(t_object* view, t_pt place, int32_t modifiers)
    {
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        m_is_selecting = false;
        if (place.x < text_begin() && m_has_history && !m_history.empty())
            return show_history(view);
        if (place.x > r.width - cross_width && !m_line.text.empty())
            return search_for("");
        auto at = place_at(place.x);
        m_line.select(modifiers & MODIFIER_SHIFT ? m_line.anchor : at, at);
        m_is_selecting = true;
        jbox_redraw(this);
    }
    void drag(void*, t_pt place)
    {
        if (!m_is_selecting)
            return;
        m_line.caret = place_at(place.x);
        jbox_redraw(this);
    }
    void select_all(void*)
    {
        m_line.select_all();
        jbox_redraw(this);
    }

    int32_t type(void*, int32_t key, int32_t modifiers, int32_t character)
    {
        if (key == KEY_RETURN) {
            enter();
            return 1;
        }
        if (key == KEY_ESCAPE && !m_line.text.empty()) {
            search_for("");
            return 1;
        }
        if (!m_line.type(key, modifiers, character))
            return 0;
        jbox_redraw(this);
        if (m_notifies_every_key)
            notify_if_new();
        return 1;
    }
    void gain_focus(void*)
    {
        m_has_focus = true;
        jbox_redraw(this);
    }
    void lose_focus(void*)
    {
        m_has_focus = false;
        remember();
        jbox_redraw(this);
    }

    // ---- painting ---------------------------------------------------------------------------------------------------

    static constexpr double glass_width = 20, cross_width = 18;

    double text_begin() const { return glass_width + m_indent; }
    double width_between(size_t from, size_t to) { return look::width_of(this, m_line.text.substr(from, to - from).c_str()); }

    size_t place_at(double x)
    {
        auto place = m_first;
        for (double left = text_begin(); place < m_line.text.size(); place = m_line.after(place)) {
            double begin = left + width_between(m_first, place), end = left + width_between(m_first, m_line.after(place));
            if (x < (begin + end) / 2)
                break;
        }
        return place;
    }

    void get_draw_params(void* view, jbox_drawparams* p)
    {
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        look::set_paper(p, std::min(r.height, r.width), m_has_focus);
    }

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        if (m_is_debossed)
            paint_shade(g, r);
        paint_glass(g, r.height / 2);
        if (!m_line.text.empty())
            paint_cross(g, r.width - 11, r.height / 2);

        t_rect place { text_begin(), 0, std::max(0.0, r.width - text_begin() - cross_width), r.height };
        if (m_line.text.empty())
            look::draw_text(g, this, m_empty_text->name, place, JUSTIFY_LEFT, look::quiet_text);
        else
            paint_line(g, place);
        if (m_has_focus && m_line.caret == m_line.anchor) {
            look::set_color(g, look::text);
            look::fill_sharp(g, { place.x + width_between(m_first, m_line.caret), r.height * 0.2, 1, r.height * 0.6 });
        }
    }

    // The line moves under the field so that the caret is in sight.
    void paint_line(t_jgraphics* g, const t_rect& place)
    {
        m_first = std::min(m_first, m_line.caret);
        while (m_first < m_line.caret && width_between(m_first, m_line.caret) > place.width)
            m_first = m_line.after(m_first);
        if (m_has_focus && m_line.caret != m_line.anchor) {
            auto [from, to] = std::minmax({ std::max(m_line.anchor, m_first), m_line.caret });
            double begin = width_between(m_first, from), end = std::min(width_between(m_first, to), place.width);
            jgraphics_set_source_rgba(g, look::alive.red, look::alive.green, look::alive.blue, 0.3);
            look::fill_sharp(g, { place.x + begin, place.height * 0.15, end - begin, place.height * 0.7 });
        }
        look::draw_text(g, this, m_line.text.c_str() + m_first, place, JUSTIFY_LEFT, look::text);
    }

    // The upper edge throws a shadow into the field.
    static void paint_shade(t_jgraphics* g, const t_rect& r)
    {
        constexpr double depth = 2;
        double width = r.width - 2, height = r.height - 2;
        jgraphics_save(g);
        jgraphics_set_source_rgba(g, 0, 0, 0, 0.08);
        jgraphics_set_fill_rule(g, FILL_EVEN_ODD);
        jgraphics_rectangle_rounded(g, 1, 1, width, height, height, height);
        jgraphics_rectangle_rounded(g, 1, 1 + depth, width, height - depth, height - depth, height - depth);
        jgraphics_fill(g);
        jgraphics_restore(g);
    }
    void paint_glass(t_jgraphics* g, double y)
    {
        look::set_color(g, m_has_focus ? look::alive : look::mark);
        jgraphics_set_line_width(g, 1.5);
        jgraphics_set_line_cap(g, CAP_ROUND);
        jgraphics_ellipse(g, 7, y - 4.5, 7, 7);
        jgraphics_move_to(g, 13, y + 1.5);
        jgraphics_line_to(g, 16, y + 4.5);
        jgraphics_stroke(g);
    }
    static void paint_cross(t_jgraphics* g, double x, double y)
    {
        constexpr double half = 2.5;
        look::set_color(g, look::mark);
        jgraphics_set_line_width(g, 1.5);
        jgraphics_set_line_cap(g, CAP_ROUND);
        jgraphics_move_to(g, x - half, y - half);
        jgraphics_line_to(g, x + half, y + half);
        jgraphics_move_to(g, x + half, y - half);
        jgraphics_line_to(g, x - half, y + half);
        jgraphics_stroke(g);
    }

    TextLine m_line;
    size_t m_first = 0;      // the first character in sight
    t_symbol* m_last_notified = gensym("");
    std::vector<t_symbol*> m_history;

    t_symbol* m_empty_text = gensym("");
    double m_indent = 0;
    char m_is_debossed = 0;
    char m_has_history = 1;
    char m_notifies_every_key = 1;
    char m_repeats = 0;
    bool m_has_focus = false;
    bool m_is_selecting = false;
};

}

int kiv_main(void*)
{
    SearchEntry::set_up();
    return 0;
}
