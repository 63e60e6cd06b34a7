// The base of "number" and "flonum": a number that is shown, and sent on whenever a new one comes in. "set" changes it quietly.
// The user drags it up and down, or clicks it and types another. Keys that begin no number go on to whoever hears them.
#pragma once

#include <kiv/screen.h>
#include <kiv/typednumber.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <optional>
#include <string>
#include <string_view>

#include "typedtext.h"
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
            .template raw<&NumberBox::release>("mouseup")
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
        if (m_typed.is_open())
            return m_typed.text();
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
        m_typed.press();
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
        double pixels = m_typed.drag(way.y);
        if (pixels == 0)
            return;
        m_dragged -= pixels * m_step * (modifiers & MODIFIER_SHIFT ? 0.1 : 1);
        if constexpr (is_whole) {
            if (auto value = nearest(m_dragged); value != m_value)
                take(value);
        } else {
            take(nearest(std::round(m_dragged / 0.001) * 0.001));
        }
    }
    void release(void* view, t_pt, int32_t modifiers)
    {
        drag(view, {}, modifiers);
        jbox_redraw(this);
    }
    static Number nearest(double value)
    {
        return is_whole ? Number(std::clamp(value, -2147483648.0, 2147483647.0)) : Number(value);
    }

    // ---- the keys ---------------------------------------------------------------------------------------------------

    bool hears_keys() const { return m_has_focus && m_typed.is_click(); }

    // Only a value that has a name can be typed with letters.
    bool begins_value(int32_t character)
    {
        enum { UNIT_PAN = 6, UNIT_NOTE = 8 };
        constexpr std::string_view beginnings = "0123456789+-.,";
        if (character < 128 && beginnings.find(char(character)) != beginnings.npos)
            return true;
        int32_t style = this->is_numeric_parameter() ? this->parameter_setting(PARAMETER_INFO_UNITSTYLE) : 0;
        return character > ' ' && character != 127 && (is_choice() || style == UNIT_PAN || style == UNIT_NOTE);
    }
    bool is_choice() { return this->is_numeric_parameter() && this->parameter_setting(PARAMETER_INFO_TYPE) == PARAMETER_ENUM; }

    int32_t type(void*, int32_t, int32_t modifiers, int32_t character)
    {
        if (m_typed.is_click() && !m_typed.is_open() && !TypedText::is_shortcut(modifiers) && begins_value(character))
            m_typed.begin();
        auto result = m_typed.take(modifiers, character);
        if (result != TypedText::PASSED_ON)
            jbox_redraw(this);
        if (result == TypedText::ENTERED)
            enter();
        return result != TypedText::PASSED_ON;
    }

    static double value_in(const t_atom& number) { return number.type == ATOM_LONG ? number.l : number.f; }

    // Parameters know numbers by a plain point, whatever follows.
    static std::string written_plainly(std::string text)
    {
        char digits[128];
        size_t end = std::min(text.find(' '), text.size());
        if (auto number = kiv::typed_number(text.substr(0, end)))
            text.replace(
                0, end, { digits, std::to_chars(digits, std::end(digits), value_in(*number), std::chars_format::fixed).ptr });
        std::ranges::replace(text, ',', '.');
        return text;
    }

    std::optional<double> typed_value()
    {
        auto& text = m_typed.text();
        double value = 0;
        if (this->is_numeric_parameter()) {
            bool is_read =
                object_parameter_stringtovalue(this, &value, (is_choice() ? text : written_plainly(text)).c_str()) == 0;
            return is_read ? std::optional(value) : std::nullopt;
        }
        auto numbers = kiv::typed_numbers(text);
        return numbers.size() == 1 ? std::optional(value_in(numbers[0])) : std::nullopt;
    }
    void enter()
    {
        if (!m_typed.close())
            return;
        if (auto value = typed_value())
            take(nearest(*value));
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

    void get_draw_params(void*, jbox_drawparams* p) { look::set_paper(p, 6, hears_keys()); }

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        double middle = r.height / 2, half = std::min(4.0, r.height / 4);
        look::set_color(g, hears_keys() ? look::alive : look::mark);
        jgraphics_move_to(g, 5, middle - half);
        jgraphics_line_to(g, 5 + half, middle);
        jgraphics_line_to(g, 5, middle + half);
        jgraphics_close_path(g);
        jgraphics_fill(g);

        t_rect place { text_place, 0, r.width - text_place - 3, r.height };
        look::draw_text(g, this, text().c_str(), place, JUSTIFY_LEFT, m_typed.is_open() ? look::alive : look::text);
    }

    double m_dragged = 0;      // includes the fraction of a step
    double m_step = 1;
    TypedText m_typed;
    bool m_has_focus = false;
};
