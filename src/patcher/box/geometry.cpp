// Where a box is, how large it may be, and where its inlets and outlets lie.
#include <kiv/convenience.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/base/thread_state.h"
#include "patcher/box/box.h"
#include "patcher/box/iolet_places.h"
#include "patcher/box/to_box.h"
#include "system/events/main_queue.h"

t_rect* jbox_rect(t_jbox* b, t_symbol* which)
{
    return which == sym::patching_rect ? &b->patching_rect : which == sym::presentation_rect ? &b->presentation_rect : nullptr;
}

// ---- setting --------------------------------------------------------------------------------------------------------

static void limit(t_jbox* b, t_symbol* bound, t_rect& rect, const double& (*choose)(const double&, const double&))
{
    double size[2];
    if (object_attr_getdouble_array(object_attr_get(b, sym::patching_size), bound, 2, size) < 2)
        return;
    rect.width = choose(rect.width, size[0]);
    rect.height = choose(rect.height, size[1]);
}

static void fit_text(t_jbox* b, t_rect& rect)
{
    auto layout = lay_out_text(b, rect.width, rect.height);
    if (layout.least_width > rect.width) {
        rect.width = layout.least_width;
        layout = lay_out_text(b, rect.width, rect.height);
    }
    rect.height = std::max(rect.height, layout.height);
}

void jbox_constrainsize(t_rect& rect, t_jbox* b, t_symbol* which)
{
    bool is_leaving = which == sym::presentation_rect && !b->presentation && rect.width == 0 && rect.height == 0;
    if (b->boxstate & BOX_NOT_LAID_OUT || is_leaving)
        return;
    if (zgetfn(b, sym::oksize) && object_method(b, sym::oksize, &rect) == 0)
        return;
    limit(b, sym::min, rect, std::max<double>);
    limit(b, sym::max, rect, std::min<double>);
    if (b->textfield && !b->growboth && on_main_thread())
        fit_text(b, rect);
}

// Guards the boxes' rectangles while they are written. Whoever reads one takes no lock, as plug-ins don't.
static std::mutex& rect_lock = *new std::mutex;

// Stores the sides that are still as they were seen, or all of them; whether that changes anything.
static bool store(t_rect& place, const t_rect& rect, const t_rect* seen = nullptr)
{
    std::lock_guard lock(rect_lock);
    t_rect before = place;
    for (auto side : { &t_rect::x, &t_rect::y, &t_rect::width, &t_rect::height })
        if (!seen || place.*side == seen->*side)
            place.*side = rect.*side;
    return std::memcmp(&place, &before, sizeof before) != 0;
}

static void rect_changed(t_jbox* b, t_symbol* which)
{
    bool moves_cords = which == sym::patching_rect && b->boxstate & BOX_READY;
    if (moves_cords)
        refresh_iolets(b);
    jpatcher_sendboxnotify(b, which, b->patcher);
    if (moves_cords)
        box_moved(b);
}

static bool fit(t_jbox* b, t_symbol* which, const t_rect& seen, t_rect rect)
{
    jbox_constrainsize(rect, b, which);
    return store(*jbox_rect(b, which), rect, &seen);
}

void jbox_fitrect(t_jbox* b, t_symbol* which, const t_rect& seen, const t_rect& rect)
{
    if (!fit(b, which, seen, rect))
        return;
    rect_changed(b, which);
    object_attr_touch(b, which);
}

// The text of a box that another thread has sized has not had its say yet.
static void rect_changed_elsewhere(t_jbox* b, t_symbol* which)
{
    t_rect rect = *jbox_rect(b, which);
    if (fit(b, which, rect, rect))
        object_attr_touch(b, which);
    rect_changed(b, which);
}

void jbox_setrect(t_jbox* b, t_symbol* which, t_rect rect)
{
    auto* present = jbox_rect(b, which);
    if (!present)
        return;
    jbox_constrainsize(rect, b, which);
    if (!store(*present, rect))
        return;
    if (on_main_thread())
        rect_changed(b, which);
    else
        follow<rect_changed_elsewhere>(b, which);
}

static void validate_rects(t_jbox* b, t_symbol*)
{
    for (auto* which : { sym::patching_rect, sym::presentation_rect })
        if (t_rect rect = *jbox_rect(b, which); which == sym::patching_rect || b->presentation)
            jbox_fitrect(b, which, rect, rect);
}

void jbox_validaterects(t_jbox* b) noexcept
{
    if (b && !(b->boxstate & BOX_NOT_LAID_OUT))
        follow<validate_rects>(b);
}

t_symbol* rect_shown_in(void* view)
{
    return view && object_attr_getchar(view, sym::presentation) ? sym::presentation_rect : sym::patching_rect;
}

int32_t jbox_get_patching_rect(t_jbox* b, t_rect* rect) noexcept
{
    if (!b || !rect)
        return -1;
    *rect = b->patching_rect;
    return 0;
}

int32_t jbox_get_rect_for_view(t_jbox* b, void* view, t_rect* rect) noexcept
{
    if (!b || !rect)
        return -1;
    *rect = *jbox_rect(b, rect_shown_in(view));
    return 0;
}

int32_t jbox_set_rect_for_view(t_jbox* b, void* view, const t_rect* rect) noexcept
{
    if (!b || !rect)
        return -1;
    const double values[] { rect->x, rect->y, rect->width, rect->height };
    return object_attr_setdouble_array(b, rect_shown_in(view), 4, values);
}

// ---- inlets and outlets ---------------------------------------------------------------------------------------------

void jbox_getiometrics(t_jbox* b, void* view, jbox_drawparams* metrics)
{
    *metrics = b->patcher->iolets;
    if (!b->outline)
        metrics->outline_width = 0;
    to_box::getdrawparams(b, static_cast<t_object*>(view), metrics);
}

double jbox_iolet_width(t_jbox* b)
{
    if (!b->patcher)
        return 0;
    double width = b->patcher->inlettargetwidth;
    int32_t count = std::max(jbox_countinlets(b), jbox_countoutlets(b));
    return count * width + 2 * b->patcher->inletinset + 0.5 * width * (count - 1);
}

namespace {

struct Span {
    double x, width;
};

}

// In a narrow box the only inlet moves in from the right edge, or fills most of the box.
static Span only_iolet(double total, double inset, double width)
{
    if (0.5 * width + inset <= total - 3)
        return { std::max(0.0, inset - 0.5 * width), width };
    double half = total - 3 - inset;
    if (half >= 3)
        return { std::max(0.0, inset - half), 2 * half };
    if (total - 9 > 1)
        return { total - 9, 6 };
    return { 0.1 * total, std::min(0.8 * total, 6.0) };
}

// The centres of several inlets or outlets are spread evenly between the insets.
static Span iolet_of_many(int32_t index, int32_t count, double total, double inset, double target, double ratio, double corner)
{
    constexpr double narrowest = 4;
    double width = std::min((total - 2 * inset) * ratio / (count - ratio), target);
    if (width < narrowest) {
        if (count * narrowest > total - 2 * inset + narrowest)
            inset = std::max(0.5 * (total - (count - 1) * narrowest), 0.3 * corner);
        width = narrowest;
    }
    double centre = inset + (total - 2 * inset) * index / (count - 1);
    return { std::max(0.0, centre - 0.5 * width), width };
}

IoletPlaces::IoletPlaces(t_jbox* b, void* view, bool is_outlet)
    : count(is_outlet ? jbox_countoutlets(b) : jbox_countinlets(b))
    , m_box(b)
{
    jbox_drawparams metrics;
    jbox_getiometrics(b, view, &metrics);
    m_corner_radius = metrics.corner_radius;
    m_top = is_outlet ? b->patching_rect.height - metrics.outlet_height - metrics.outlet_bottom : metrics.inlet_top;
    m_height = is_outlet ? metrics.outlet_height : metrics.inlet_height;
}

t_rect IoletPlaces::operator[](int32_t index) const
{
    auto* p = m_box->patcher;
    double total = m_box->patching_rect.width;
    double inset = 0.5 * p->inlettargetwidth + p->inletinset;
    Span span = count > 1 ? iolet_of_many(index, count, total, inset, p->inlettargetwidth, p->inletscaleratio, m_corner_radius)
                          : only_iolet(total, inset, p->inlettargetwidth);
    return { span.x, m_top, span.width, m_height };
}

int32_t jbox_getioletrect(t_jbox* b, void* view, int32_t index, t_rect* rect, double* corner_radius, int32_t is_outlet)
{
    if (index < 0 || !rect)
        return -1;
    IoletPlaces places(b, view, is_outlet);
    if (index >= places.count)
        return -1;
    *rect = places[index];
    if (corner_radius)
        *corner_radius = b->patcher->inlet_corner_radius;
    return 0;
}

// ---- hits -----------------------------------------------------------------------------------------------------------

static int32_t iolet_at(t_jbox* b, void* view, t_pt point, bool is_outlet)
{
    IoletPlaces places(b, view, is_outlet);
    double corner = b->patcher->inlet_corner_radius;
    for (int32_t i = 0; i < places.count; ++i) {
        t_rect rect = places[i];
        if (is_outlet)
            rect.height += 2;      // an outlet is easier to hit than to see
        if (jgraphics_ptinroundedrect(point, rect, corner, corner))
            return i;
    }
    return -1;
}

static bool hits_body(t_jbox* b, void* view, bool is_locked, t_rect body, t_pt point)
{
    auto* x = object_of(b);
    if (is_locked && zgetfn(x, sym::hittest))
        return object_method(x, sym::hittest, b, view, point.x, point.y) != 0;
    jbox_drawparams metrics;
    jbox_getiometrics(b, view, &metrics);
    return jgraphics_ptinroundedrect(point, body, metrics.corner_radius, metrics.corner_radius);
}

void jbox_hittest(t_jbox* b, void* view, double x, double y, BoxPart* part, int32_t* index)
{
    *part = BoxPart::NOTHING;
    *index = 0;
    bool is_presented = rect_shown_in(view) == sym::presentation_rect;
    bool is_locked = view && (object_attr_getchar(view, sym::locked) || object_attr_getchar(view, sym::unlockedinteraction));
    t_rect rect = *jbox_rect(b, rect_shown_in(view));
    t_pt point { x - rect.x, y - rect.y };
    if (!is_locked && !is_presented) {
        jbox_drawparams metrics;
        jbox_getiometrics(b, view, &metrics);
        bool is_at_top = point.y <= metrics.inlet_top + metrics.inlet_height;
        bool is_at_bottom = point.y >= rect.height - metrics.outlet_height - metrics.outlet_bottom;
        int32_t hit = is_at_top ? iolet_at(b, view, point, false) : is_at_bottom ? iolet_at(b, view, point, true) : -1;
        if (hit >= 0) {
            *part = is_at_top ? BoxPart::INLET : BoxPart::OUTLET;
            *index = hit;
            return;
        }
    }
    bool is_inside = point.x >= 0 && point.x <= rect.width && point.y >= 0 && point.y <= rect.height;
    if (is_inside && hits_body(b, view, is_locked, { 0, 0, rect.width, rect.height }, point))
        *part = BoxPart::BODY;
}

int32_t jbox_hiddeninview(void* view, t_jbox* b)
{
    bool is_hidden = b->hidden && object_attr_getchar(view, sym::locked);
    return is_hidden || (!b->presentation && rect_shown_in(view) == sym::presentation_rect) ? -1 : 0;
}
