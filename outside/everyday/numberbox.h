// The base of "number" and "flonum": a number that is shown, and sent on whenever a new one comes in. "set" changes it quietly.
// The user drags it up and down, or types another.
#pragma once

#include <kiv/screen.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

#include "valuebox.h"

template<class Number> class NumberBox : public ValueBox<NumberBox<Number>, Number> {
    using Base = ValueBox<NumberBox<Number>, Number>;
    using Base::is_whole, Base::m_value, Base::take;

public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH | JBOX_HILITE | JBOX_DRAGDELTA | JBOX_BACKGROUNDLAYER;
    static constexpr std::array assistance { "Number to Show and Send", "The Number" };

    static void set_up(const char* name)
    {
        kiv::BoxClass<NumberBox> c(name, JBOXCLASS_FONT);
        Base::add_value_messages(c);
        c.template on<&NumberBox::send>("bang")
            .template raw<&NumberBox::press>("mousedown")
            .template raw<&NumberBox::drag>("mousedragdelta")
            .template raw<&NumberBox::type>("key")
            .template raw<&NumberBox::gain_focus>("focusgained")
            .template raw<&NumberBox::lose_focus>("focuslost")
            .template raw<&NumberBox::get_draw_params>("getdrawparams")
            .template raw<&NumberBox::paint>("paint")
            .about("patching_rect", { .default_value = "0. 0. 50. 22." });
    }

private:
    // ---- the mouse --------------------------------------------------------------------------------------------------

    static constexpr double text_place = 14;      // behind the triangle

    std::string parameter_text()
    {
        double linear = 0;
        char* made = nullptr;
        object_parameter_value_get(this, PARAMETER_SOURCE_CURRENT, PARAMETER_SCALE_LINEAR, &linear);
        object_parameter_string_get(this, linear, &made);
        std::string text = made ? made : "";
        sysmem_freeptr(made);
        return text;
    }

    std::string text()
    {
        if (m_is_typing)
            return m_typed;
        if (this->is_numeric_parameter())
            return parameter_text();
        char text[64];
        Number value = this->value();
        if constexpr (is_whole)
            std::snprintf(text, sizeof text, "%d", value);
        else
            std::snprintf(text, sizeof text, "%.6g%s", value, value == std::floor(value) && std::abs(value) < 1e6 ? "." : "");
        return text;
    }

    // The digit that was pressed changes: left of the point by 1, right of it by its own worth.
    void press(void*, t_pt place, int32_t)
    {
        this->want_focus();
        m_dragged = m_value;
        m_step = 1;
        if constexpr (!is_whole) {
            auto digits = text();
            auto point = digits.find('.');
            for (size_t end = point == digits.npos ? digits.size() : point + 1; end < std::max(digits.size(), point + 3); ++end) {
                if (place.x < text_place + look::width_of(this, digits.substr(0, end).c_str()))
                    break;
                m_step /= 10;
            }
        }
    }
    void drag(void*, t_pt way, int32_t modifiers)
    {
        m_dragged -= way.y * m_step * (modifiers & MODIFIER_SHIFT ? 0.1 : 1);
        if constexpr (is_whole) {
            if (auto value = nearest(m_dragged); value != m_value)
                take(value);
        } else {
            take(nearest(std::round(m_dragged / 0.001) * 0.001));
        }
    }
    static Number nearest(double value)
    {
        return is_whole ? Number(std::clamp(value, -2147483648.0, 2147483647.0)) : Number(value);
    }

    int32_t type(void*, int32_t, int32_t modifiers, int32_t character)
    {
        enum { BACKSPACE = 8, TAB = 9, RETURN = 13, ESCAPE = 27 };
        bool is_shortcut = modifiers & (MODIFIER_COMMAND | MODIFIER_ALT);
        bool is_digit = character >= '0' && character <= '9';
        bool is_part_of_unit = this->is_numeric_parameter() && character >= ' ' && character <= '~' && !is_shortcut;
        if (is_digit || is_part_of_unit || character == '-' || (!is_whole && (character == '.' || character == 'e'))) {
            m_typed = m_is_typing ? m_typed + char(character) : std::string(1, char(character));
            m_is_typing = true;
        } else if (!m_is_typing) {
            return 0;
        } else if (character == BACKSPACE) {
            if (!m_typed.empty())
                m_typed.pop_back();
        } else if (character == RETURN || character == TAB) {
            enter();
        } else if (character == ESCAPE) {
            m_is_typing = false;
        }
        jbox_redraw(this);
        return 1;
    }
    void enter()
    {
        if (!std::exchange(m_is_typing, false) || m_typed.empty())
            return;
        double value = std::strtod(m_typed.c_str(), nullptr);
        if (this->is_numeric_parameter())
            object_parameter_stringtovalue(this, &value, m_typed.c_str());
        take(nearest(value));
    }
    void gain_focus(void*)
    {
        m_has_focus = true;
        jbox_redraw(this);
    }
    void lose_focus(void*)
    {
        m_has_focus = false;
        enter();
        jbox_redraw(this);
    }

    // ---- painting ---------------------------------------------------------------------------------------------------

    void get_draw_params(void*, jbox_drawparams* p) { look::set_paper(p, 6, m_has_focus); }

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        double middle = r.height / 2, half = std::min(4.0, r.height / 4);
        look::set_color(g, m_has_focus ? look::alive : look::mark);
        jgraphics_move_to(g, 5, middle - half);
        jgraphics_line_to(g, 5 + half, middle);
        jgraphics_line_to(g, 5, middle + half);
        jgraphics_close_path(g);
        jgraphics_fill(g);

        t_rect place { text_place, 0, r.width - text_place - 3, r.height };
        look::draw_text(g, this, text().c_str(), place, JUSTIFY_LEFT, m_is_typing ? look::alive : look::text);
    }

    double m_dragged = 0;      // includes the fraction of a step
    double m_step = 1;
    std::string m_typed;
    bool m_is_typing = false;
    bool m_has_focus = false;
};
