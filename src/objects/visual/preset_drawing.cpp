// How the box "preset" looks, and what the mouse does there.
#include <kiv/textlayout.h>

#include <algorithm>
#include <cmath>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/seen_part.h"
#include "objects/common/conversions.h"
#include "objects/visual/preset_box.h"
#include "patcher/hooks.h"

// ---- the grid ----------------------------------------------------------------------------------------------------
PresetBox::Grid PresetBox::grid(const t_rect& box) const
{
    int32_t step = std::max(bubblesize + spacing, 1);
    constexpr int32_t most_lamps = 100000;      // more than a large screen holds
    auto count = [&](double length) { return std::max(to_int(std::min((length - margin) / step, double(most_lamps))), 0); };
    int32_t columns = count(box.width), rows = columns > 0 ? std::min(count(box.height), most_lamps / columns) : 0;
    return { columns, rows, margin, step, bubblesize };
}

PresetBox::Lamps PresetBox::Grid::within(const t_rect& seen) const
{
    auto index = [&](double place, int32_t count) { return to_int(std::clamp((place - margin) / step, 0.0, double(count))); };
    auto past = [&](double place, int32_t count) { return index(place + step, count); };
    return { index(seen.x - size, columns), past(seen.x + seen.width, columns), index(seen.y - size, rows),
        past(seen.y + seen.height, rows) };
}

t_rect PresetBox::Grid::place(int32_t number) const
{
    return { double(margin + (number - 1) % columns * step), double(margin + (number - 1) / columns * step), double(size),
        double(size) };
}

// The number of the slot at a point; beside the lamps it is the nearest one.
int32_t PresetBox::number_at(void* view, t_pt point)
{
    t_rect box;
    jbox_get_rect_for_view(this, view, &box);
    auto lamps = grid(box);
    auto index = [&](double place, int32_t count) {
        return std::max(to_int(std::clamp((place - margin) / lamps.step, 0.0, std::max(count - 1.0, 0.0))), 0);
    };
    return lamps.columns * index(point.y, lamps.rows) + index(point.x, lamps.columns) + 1;
}

PresetBox::State PresetBox::state(int32_t number) const
{
    if (!m_slots.is_stored(number))
        return m_stores_on_release && number == m_clicked ? CLICKED : EMPTY;
    return number == m_clicked ? CLICKED : number == m_current ? ACTIVE : STORED;
}

// ---- drawing -----------------------------------------------------------------------------------------------------
void PresetBox::get_draw_parameters(void*, jbox_drawparams* parameters)
{
    parameters->corner_radius = 8;
    parameters->outline_width = 2;
    parameters->outline_color = { bordercolor[0], bordercolor[1], bordercolor[2], bordercolor[3] };
    parameters->fill_color = { bgcolor[0], bgcolor[1], bgcolor[2], bgcolor[3] };
}

static t_jpattern* gradient(const double (&top)[4], const double (&bottom)[4], const t_rect& lamp)
{
    auto* pattern = jgraphics_pattern_create_linear(lamp.x, lamp.y, lamp.x, lamp.y + lamp.height);
    jgraphics_pattern_add_color_stop_rgba(pattern, 0, top[0], top[1], top[2], top[3]);
    jgraphics_pattern_add_color_stop_rgba(pattern, 1, bottom[0], bottom[1], bottom[2], bottom[3]);
    return pattern;
}

void PresetBox::paint(void* view)
{
    t_rect box;
    auto* g = patcher_hooks.graphics_of(view);
    if (!g || jbox_get_rect_for_view(this, view, &box) != 0)
        return;
    auto lamps = grid(box);
    t_jpattern* gradients[EMPTY] {};      // of one row
    auto release = [&] {
        for (auto& pattern : gradients)
            jgraphics_pattern_destroy(std::exchange(pattern, nullptr));
    };
    auto seen = lamps.within(seen_part(g));
    for (int32_t row = seen.first_row; row < seen.end_row; ++row) {
        auto first = lamps.place(row * lamps.columns + 1);
        release();
        gradients[CLICKED] = gradient(clicked1, clicked2, first);
        gradients[ACTIVE] = gradient(active1, active2, first);
        gradients[STORED] = gradient(stored1, stored2, first);
        for (int32_t column = seen.first_column; column < seen.end_column; ++column) {
            int32_t number = row * lamps.columns + column + 1;
            auto lamp = lamps.place(number);
            if (auto how = state(number); how == EMPTY)
                jgraphics_set_source_rgba(g, emptycolor[0], emptycolor[1], emptycolor[2], emptycolor[3]);
            else
                jgraphics_set_source(g, gradients[how]);
            jgraphics_ellipse(g, lamp.x, lamp.y, lamp.width, lamp.height);
            jgraphics_fill(g);
        }
    }
    release();
    if (m_hovered < 1 || m_hovered > lamps.columns * lamps.rows)
        return;
    auto lamp = lamps.place(m_hovered);
    jgraphics_set_source_rgba(g, circlecolor[0], circlecolor[1], circlecolor[2], 1);
    jgraphics_set_line_width(g, spacing);
    jgraphics_ellipse(g, lamp.x - 1, lamp.y - 1, lamp.width + 2, lamp.height + 2);
    jgraphics_stroke(g);
    if (showtrack)
        paint_label(g, lamp, box);
}

std::string PresetBox::label(int32_t number) const
{
    auto text = std::to_string(number);
    t_atom atom = as_atom(number), name {};
    if (auto* x = storage(); x && object_method_typed(x, sym::slotname_get, 1, &atom, &name) == 0 && *symbol_from(name)->name)
        text += std::string(": ") + symbol_from(name)->name;
    return text.substr(0, 255);
}

void PresetBox::paint_label(t_jgraphics* g, const t_rect& lamp, const t_rect& box)
{
    auto text = label(m_hovered);
    auto* font = jbox_createfont(this);
    double width, height;
    jfont_text_measure(font, text.c_str(), &width, &height);
    t_rect place = label_place(lamp, box, width, height);
    t_jrgba color { textcolor[0], textcolor[1], textcolor[2], textcolor[3] };
    auto* layout = jtextlayout_create();
    jtextlayout_set(layout, text.c_str(), font, place.x, place.y, place.width, place.height, JUSTIFY_CENTERED | JUSTIFY_MIDDLE,
        LAYOUT_ONE_LINE);
    jtextlayout_settextcolor(layout, &color);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

// Where a slot's label goes: in the lamp when it fits, else beside it, at its right or where the box has more space.
t_rect PresetBox::label_place(const t_rect& lamp, const t_rect& box, double width, double height) const
{
    double size = lamp.width, right = lamp.x + size;
    if (size > width + 1 && size > height + 2)
        return lamp;
    bool is_small = width < size && height < size;
    t_rect place { 0, std::min(lamp.y, box.height - height), is_small ? size : width, std::max(height, size) };
    place.x = right + width + 5 <= box.width - 2 ? right + spacing : lamp.x - spacing - place.width;
    if (is_small || place.x >= 5)
        return place;
    double space_at_right = box.width - 2 - right - spacing, space_at_left = lamp.x - spacing - 2;
    bool is_at_right = space_at_right >= space_at_left;
    place.x = is_at_right ? right + spacing : 2;
    place.width = is_at_right ? space_at_right : space_at_left;
    return place;
}

// ---- the mouse ---------------------------------------------------------------------------------------------------

void PresetBox::press(void* view, t_pt point, int32_t modifiers)
{
    bool has_shift = modifiers & 2, has_alt = modifiers & 8;
    m_stores_on_release = false;
    m_clicked = 0;
    int32_t number = number_at(view, point);
    if (has_shift && has_alt)
        return clear(number);
    if (!has_shift && state(number) == EMPTY)
        return;
    if (!has_shift)
        take_int(number);
    m_clicked = number;
    m_stores_on_release = has_shift;
    jbox_redraw(this);
}

void PresetBox::release(void*, t_pt, int32_t)
{
    if (m_clicked == 0)
        return;
    if (m_stores_on_release) {
        store(m_clicked);
        outlet_int(m_stored, m_clicked);
        m_stores_on_release = false;
    }
    m_clicked = 0;
    jbox_redraw(this);
}

void PresetBox::move(void* view, t_pt point, int32_t) { hover(number_at(view, point)); }
void PresetBox::leave(void*, t_pt, int32_t) { hover(0); }

void PresetBox::hover(int32_t number)
{
    if (std::exchange(m_hovered, number) != number)
        jbox_redraw(this);
}
