// The box "slider": a number in a range, set with the mouse. The track lies along the longer side of the box.
#include <kiv/screen.h>

#include <algorithm>

#include "valuebox.h"

namespace {

class Slider : public ValueBox<Slider> {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH | JBOX_BACKGROUNDLAYER;
    static constexpr std::array assistance { "Set the Slider", "The Slider's Value" };

    static void set_up()
    {
        kiv::BoxClass<Slider> c("slider");
        add_value_messages(c);
        c.on<&Slider::send>("bang")
            .raw<&Slider::press>("mousedown")
            .raw<&Slider::drag>("mousedrag")
            .raw<&Slider::release>("mouseup")
            .raw<&Slider::get_draw_params>("getdrawparams")
            .raw<&Slider::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 20. 140." });
        c.attribute<&Slider::m_range>("range").about(
            { .label = "Range", .category = "Value", .default_value = "0 127", .marks = "save basic paint" });
    }

    int32_t fit(int32_t value) const
    {
        auto [least, most] = limits();
        return std::clamp(value, least, most);
    }

    void describe_parameter()
    {
        constexpr double most_whole_values = 256;
        t_atom type[1], range[2];
        atom_setlong(type, std::abs(span()) < most_whole_values ? PARAMETER_INT : PARAMETER_FLOAT);
        set_parameter_setting("parameter_type", type);
        atom_setlong(&range[0], limits().first);
        atom_setlong(&range[1], limits().second);
        set_parameter_setting("parameter_range", range);
    }

private:
    std::pair<int32_t, int32_t> limits() const
    {
        int32_t a = m_range[0], b = m_range[1];      // read once: another thread may set them meanwhile
        return std::minmax({ a, b });
    }
    double span() const { return double(m_range[1]) - m_range[0]; }

    // ---- the mouse --------------------------------------------------------------------------------------------------

    static constexpr double edge = 3, thumb = 4;

    struct Track {
        bool is_upright;
        double length;      // of the thumb's way
    };
    Track track_in(void* view)
    {
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        bool is_upright = r.height >= r.width;
        return { is_upright, std::max(1.0, (is_upright ? r.height : r.width) - 2 * edge - thumb) };
    }
    // How far the point is along the track, from 0 to 1.
    static double part_at(const Track& track, t_pt place)
    {
        double way = (track.is_upright ? place.y : place.x) - edge - thumb / 2;
        return track.is_upright ? 1 - way / track.length : way / track.length;
    }

    void press(void* view, t_pt place, int32_t)
    {
        want_focus();
        m_is_pressed = true;
        m_part = m_pointer = part_at(track_in(view), place);
        take_part();
    }
    // With the Shift key the thumb moves a tenth as far as the mouse.
    void drag(void* view, t_pt place, int32_t modifiers)
    {
        double pointer = part_at(track_in(view), place), way = pointer - std::exchange(m_pointer, pointer);
        m_is_fine |= (modifiers & MODIFIER_SHIFT) != 0;
        m_part = m_is_fine ? m_part + way * (modifiers & MODIFIER_SHIFT ? 0.1 : 1) : pointer;
        take_part();
    }
    void take_part()
    {
        auto value = int32_t(std::round(m_range[0] + span() * std::clamp(m_part, 0.0, 1.0)));
        jbox_redraw(this);
        if (value != m_value)
            take(value);
    }
    void release(void*)
    {
        m_is_pressed = m_is_fine = false;
        jbox_redraw(this);
    }

    // ---- painting ---------------------------------------------------------------------------------------------------

    void get_draw_params(void*, jbox_drawparams* p) { look::set_paper(p, 6); }

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        auto track = track_in(view);
        double whole = span(), part = whole == 0 ? 0 : std::clamp((double(m_value) - m_range[0]) / whole, 0.0, 1.0);
        double way = part * track.length;
        auto fill = [&](const t_jrgba& color, double from, double length) {
            look::set_color(g, color);
            if (track.is_upright)
                look::fill_sharp(g, { edge, r.height - edge - from - length, r.width - 2 * edge, length });
            else
                look::fill_sharp(g, { edge + from, edge, length, r.height - 2 * edge });
        };
        fill(look::button, 0, way);
        fill(m_is_pressed ? look::alive : look::mark, way, thumb);
    }

    int32_t m_range[2] = { 0, 127 };
    double m_part = 0;         // of the track's length; includes the fraction of a step
    double m_pointer = 0;      // the mouse's last position
    bool m_is_pressed = false;
    bool m_is_fine = false;
};

}

int kiv_main(void*)
{
    Slider::set_up();
    return 0;
}
