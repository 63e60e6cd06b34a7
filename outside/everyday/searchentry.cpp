// The box "searchentry", a search field. Whoever is attached to it hears "searchtext" and the text, a t_symbol*: with every key,
// or when the user presses Return. The magnifying glass brings back what was searched for before.
#include <kiv/contents.h>
#include <kiv/queue.h>
#include <kiv/screen.h>
#include <kiv/textfield.h>

#include <algorithm>
#include <vector>

#include "boxmenu.h"

namespace {

class SearchEntry : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_GROWBOTH | JBOX_HILITE | JBOX_TEXTFIELD | JBOX_BACKGROUNDLAYER;

    static void set_up()
    {
        kiv::BoxClass<SearchEntry> c("searchentry", JBOXCLASS_FONT);
        c.on<&SearchEntry::ask_to_clear>("safeclear")
            .raw<&SearchEntry::press>("mousedown")
            .raw<&SearchEntry::take_typed>("settext")
            .raw<&SearchEntry::filter_key>("keyfilter")
            .raw<&SearchEntry::gain_focus>("focusgained")
            .raw<&SearchEntry::lose_focus>("focuslost")
            .raw<&SearchEntry::get_draw_params>("getdrawparams")
            .raw<&SearchEntry::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 160. 22." })
            .about("textcolor", { .default_value = "0.13 0.15 0.19 1." });
        kiv::keep_contents<&SearchEntry::state, &SearchEntry::set_state>(c);

        c.attribute<&SearchEntry::m_empty_text>("emptytext")
            .about({ .label = "Text When Empty", .category = "Appearance", .marks = "save basic paint" })
            .attribute<&SearchEntry::m_is_debossed>("deboss")
            .about({ .label = "Sunken", .category = "Appearance", .style = "onoff", .default_value = "0", .marks = "save paint" })
            .attribute<&SearchEntry::m_indent, &SearchEntry::set_indent>("indent")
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

    void build(t_dictionary*)
    {
        textfield_set_wordwrap(textfield, 0);
        textfield_set_autoscroll(textfield, 1);
        textfield_set_wantsreturn(textfield, 0);
        textfield_set_justification(textfield, JUSTIFY_LEFT | JUSTIFY_MIDDLE);
        set_margins();
    }

private:
    const char* text() const { return reinterpret_cast<const char*>(object_method(textfield, sym::getptr)); }
    void set_text(const char* words)
    {
        object_method(textfield, sym::settext, words);
        jbox_redraw(this);
    }

    struct Kept {
        t_symbol* text;
        std::vector<t_symbol*> history;
        size_t bytes() const { return kiv::bytes_of(history); }
    };
    Kept state() { return { gensym(text()), m_history }; }
    void set_state(const Kept& kept)
    {
        m_history = kept.history;
        m_last_notified = kept.text;
        set_text(kept.text->name);
    }

    // ---- what is searched for ---------------------------------------------------------------------------------------

    void notify_search()
    {
        m_last_notified = gensym(text());
        object_notify(this, sym::searchtext, m_last_notified);
    }
    void notify_if_new()
    {
        if (gensym(text()) != m_last_notified)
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
    void ask_to_clear() { m_clear.follow(); }
    void clear_quietly()
    {
        set_text("");
        m_last_notified = sym::empty;
    }
    void search_for(const char* words)
    {
        set_text(words);
        notify_if_new();
    }

    void remember()
    {
        constexpr size_t most = 10;
        auto* words = gensym(text());
        if (!*words->name)
            return;
        std::erase(m_history, words);
        m_history.insert(m_history.begin(), words);
        m_history.resize(std::min(m_history.size(), most));
    }
    void show_history(t_object* view)
    {
        auto earlier = m_history;
        BoxMenu menu(this);
        for (auto* words : earlier)
            menu.add(words->name);
        if (int32_t index = menu.ask(view); index >= 0)
            search_for(earlier[size_t(index)]->name);
    }

    // ---- the mouse and keys: the text field has what isn't taken here ------------------------------------------------

    void press(t_object* view, t_pt place, int32_t)
    {
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        if (place.x < text_begin() && m_has_history && !m_history.empty())
            show_history(view);
        else if (place.x > r.width - cross_width && *text())
            search_for("");
    }
    void take_typed(const char* words)
    {
        set_text(words);
        if (m_notifies_every_key)
            notify_if_new();
    }
    int32_t filter_key(void*, int32_t* key, int32_t*, int32_t*)
    {
        if (*key == KEY_RETURN)
            enter();
        else if (*key == KEY_ESCAPE && *text())
            search_for("");
        else
            return 1;
        return 0;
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
    void set_margins() { textfield_set_textmargins(textfield, text_begin(), 0, cross_width, 0); }
    void set_indent(kiv::Atoms atoms)
    {
        m_indent = atoms.empty() ? 0 : atom_getfloat(&atoms[0]);
        set_margins();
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
        t_rect place { text_begin(), 0, std::max(0.0, r.width - text_begin() - cross_width), r.height };
        if (*text())
            paint_cross(g, r.width - 11, r.height / 2);
        else
            look::draw_text(g, this, m_empty_text->name, place, JUSTIFY_LEFT, look::quiet_text);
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
    static void paint_cross(t_jgraphics* g, double x, double y) { look::draw_cross(g, { x, y }, 2.5, 1.5, look::mark); }

    kiv::QueueElement m_clear { this, kiv::method<&SearchEntry::clear_quietly> };
    t_symbol* m_last_notified = sym::empty;
    std::vector<t_symbol*> m_history;

    t_symbol* m_empty_text = sym::empty;
    double m_indent = 0;
    char m_is_debossed = 0;
    char m_has_history = 1;
    char m_notifies_every_key = 1;
    char m_repeats = 0;
    bool m_has_focus = false;
};

}

int kiv_main(void*)
{
    SearchEntry::set_up();
    return 0;
}
