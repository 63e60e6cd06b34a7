// The box "jgraphics_tester" shows the drawing interface at work: one of the test drawings, or a picture or SVG file, over a
// pattern and under a transform that messages build.
#include <kiv/deferred.h>
#include <kiv/filedialog.h>
#include <kiv/patcherview.h>
#include <kiv/post.h>
#include <kiv/screen.h>
#include <kiv/svg.h>
#include <kiv/uibox.h>

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <mutex>
#include <numbers>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "files/paths/names.h"
#include "graphics/drawing/test_drawings.h"
#include "ui/ui.h"

namespace {

constexpr t_jmatrix identity_matrix { 1, 0, 0, 1, 0, 0 };

double number(kiv::Atoms atoms, size_t index, double usual = 0)
{
    return index < atoms.size() ? atom_getfloat(&atoms[index]) : usual;
}
double radians(double degrees) { return degrees * std::numbers::pi / 180; }

// Messages may come on any thread, so the pattern is kept as its description and made when the box is painted.
struct PatternRecipe {
    enum Kind { NONE, SOLID, GRADIENT };

    t_jpattern* make() const
    {
        if (kind == SOLID)
            return jgraphics_pattern_create_rgba(color.red, color.green, color.blue, color.alpha);
        if (kind == NONE || stops.size() < 2)
            return nullptr;
        auto* pattern = is_radial ? jgraphics_pattern_create_radial(from.x, from.y, from_radius, to.x, to.y, to_radius)
                                  : jgraphics_pattern_create_linear(from.x, from.y, to.x, to.y);
        for (auto& [offset, c] : stops)
            jgraphics_pattern_add_color_stop_rgba(pattern, offset, c.red, c.green, c.blue, c.alpha);
        return pattern;
    }

    Kind kind = NONE;
    t_jrgba color {};
    bool is_radial = false;
    t_pt from {}, to {};
    double from_radius = 0, to_radius = 0;
    std::vector<std::pair<double, t_jrgba>> stops;
};

struct Settings {
    enum { NO_DRAWING = -1, PICTURE = -2, SVG = -3 };

    int32_t drawing = NO_DRAWING;      // or the number of a test drawing
    t_jmatrix transform = identity_matrix, pattern_matrix = identity_matrix;
    PatternRecipe pattern;
    bool autoscale = false;
    t_symbol* text = gensym("testing the textlayout stuff");
    double parameters[4] {};
};

class GraphicsTester : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH | JBOX_HILITE;
    static void set_up();
    void closed();

private:
    using Matrix = t_jmatrix Settings::*;

    template<class Change> void change(Change how)
    {
        {
            std::lock_guard guard(m_lock);
            how(m_settings);
        }
        jbox_redraw(this);
    }

    template<Matrix M> void reset()
    {
        change([](auto& s) { s.*M = identity_matrix; });
    }
    template<Matrix M> void translate(double x, double y)
    {
        change([=](auto& s) { jgraphics_matrix_translate(&(s.*M), x, y); });
    }
    template<Matrix M> void scale(double x, double y)
    {
        change([=](auto& s) { jgraphics_matrix_scale(&(s.*M), x, y); });
    }
    template<int Index> void set_parameter(double value)
    {
        change([=](auto& s) { s.parameters[Index] = value; });
    }
    void rotate(t_symbol*, kiv::Atoms atoms);
    void rotate_pattern(double angle)
    {
        change([=](auto& s) { jgraphics_matrix_rotate(&s.pattern_matrix, radians(angle)); });
    }
    void set_autoscale(int32_t flag)
    {
        change([=](auto& s) { s.autoscale = flag; });
    }
    void set_text(t_symbol* text)
    {
        change([=](auto& s) { s.text = text; });
    }
    void select(int32_t n)
    {
        change([=](auto& s) { s.drawing = size_t(n) < test_drawings().size() ? n : s.drawing; });
    }
    void select_by_name(t_symbol* name)
    {
        change([=](auto& s) { s.drawing = name == sym::rectangle ? 0 : s.NO_DRAWING; });
    }
    void set_pattern(t_symbol*, kiv::Atoms atoms);
    void add_color_stop(t_symbol*, kiv::Atoms atoms);
    void clear_color_stops();
    void set_cursor(int32_t kind) { m_cursor = kind; }
    void resize(t_symbol*, kiv::Atoms atoms);
    void read_later(t_symbol* selector, kiv::Atoms atoms);
    void read(t_symbol*, kiv::Atoms atoms);
    void mouse_enters(t_object* view);
    void paint(t_object* view);
    void draw(int32_t drawing, TestScene scene);
    void draw_svg(const TestScene& scene);

    std::mutex m_lock;      // of the settings
    Settings m_settings;
    std::atomic<int32_t> m_cursor = -1;
    t_jsurface* m_picture = nullptr;
    t_jsvg* m_svg = nullptr;
};

void GraphicsTester::closed()
{
    jgraphics_surface_destroy(std::exchange(m_picture, nullptr));
    jsvg_destroy(std::exchange(m_svg, nullptr));
}

void GraphicsTester::rotate(t_symbol*, kiv::Atoms atoms)
{
    double angle = radians(number(atoms, 0)), x = number(atoms, 1), y = number(atoms, 2);
    change([=](auto& s) {
        jgraphics_matrix_translate(&s.transform, -x, -y);
        jgraphics_matrix_rotate(&s.transform, angle);
        jgraphics_matrix_translate(&s.transform, x, y);
    });
}

// ---- the pattern -------------------------------------------------------------------------------------------------------------

void GraphicsTester::set_pattern(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    auto* word = atoms[0].type == ATOM_SYMBOL ? atoms[0].s : nullptr;
    change([&](Settings& s) {
        auto& p = s.pattern;
        p.kind = p.NONE;
        if (atoms[0].type == ATOM_FLOAT) {
            p.kind = p.SOLID;
            p.color = { number(atoms, 0), number(atoms, 1), number(atoms, 2), number(atoms, 3, 1) };
        } else if (word == sym::linear || word == sym::radial) {
            p.kind = p.GRADIENT;
            p.is_radial = word == sym::radial;
            size_t second = p.is_radial ? 4 : 3;
            p.from = { number(atoms, 1), number(atoms, 2) };
            p.to = { number(atoms, second), number(atoms, second + 1) };
            p.from_radius = number(atoms, 3, 1);
            p.to_radius = number(atoms, 6, 1);
        }
    });
}

void GraphicsTester::add_color_stop(t_symbol*, kiv::Atoms atoms)
{
    std::pair stop(number(atoms, 0), t_jrgba { number(atoms, 1), number(atoms, 2), number(atoms, 3), number(atoms, 4, 1) });
    change([&](auto& s) {
        s.pattern.stops.push_back(stop);
        s.pattern.kind = PatternRecipe::GRADIENT;
    });
}

void GraphicsTester::clear_color_stops()
{
    std::lock_guard guard(m_lock);
    m_settings.pattern.stops.clear();
}

// ---- size, files and the pointer ---------------------------------------------------------------------------------------------

void GraphicsTester::resize(t_symbol*, kiv::Atoms atoms)
{
    const double size[] { std::trunc(number(atoms, 0)), std::trunc(number(atoms, 1)) };
    if (object_attr_setdouble_array(this, sym::presentation_size, 2, size) == 0)
        object_attr_setdouble_array(this, sym::patching_size, 2, size);
}

void GraphicsTester::read_later(t_symbol* selector, kiv::Atoms atoms)
{
    auto read = kiv::gimme_method<&GraphicsTester::read>;
    if (atoms.empty())
        defer_question(this, read, selector, 0, nullptr);
    else
        defer_low(this, read, selector, int32_t(atoms.size()), atoms.data());
}

void GraphicsTester::read(t_symbol*, kiv::Atoms atoms)
{
    char name[name_size] = "";
    t_pathid folder = 0;
    uint32_t type = 0;
    if (!atoms.empty())
        put_name(name, atom_getsym(&atoms[0])->name);
    if ((*name ? locatefile_extended(name, &folder, &type, nullptr, 0) : open_dialog(name, &folder, &type, nullptr, 0)) != 0)
        return;
    if (size_t length = std::strlen(name); length > 4 && strcasecmp(name + length - 4, ".svg") == 0) {
        if (auto* svg = jsvg_create_from_file(name, folder)) {
            jsvg_destroy(std::exchange(m_svg, svg));
            change([](auto& s) { s.drawing = s.SVG; });
        }
    } else if (auto* picture = jgraphics_image_surface_create_from_file(name, folder)) {
        jgraphics_surface_destroy(std::exchange(m_picture, picture));
        change([](auto& s) { s.drawing = s.PICTURE; });
    }
}

void GraphicsTester::mouse_enters(t_object* view)
{
    constexpr int32_t drawn_cursor = -2;
    if (m_cursor >= 0)
        jmouse_setcursor(view, this, m_cursor);
    if (m_cursor != drawn_cursor)
        return;
    auto* surface = jgraphics_image_surface_create(SURFACE_ARGB, 32, 32);
    auto* g = jgraphics_create(surface);
    jgraphics_arc(g, 16, 16, 15, 0, radians(360));
    jgraphics_set_source_rgba(g, 0.8, 0.1, 0.1, 0.5);
    jgraphics_fill_preserve(g);
    jgraphics_set_source_rgb(g, 0, 0, 0);
    jgraphics_set_line_width(g, 1);
    jgraphics_stroke(g);
    jgraphics_destroy(g);
    jmouse_setcursor_surface(view, this, surface, 16, 16);
    jgraphics_surface_destroy(surface);
}

// ---- painting ----------------------------------------------------------------------------------------------------------------

void GraphicsTester::paint(t_object* view)
{
    auto s = [this] {
        std::lock_guard guard(m_lock);
        return m_settings;
    }();
    auto* g = patcherview_get_jgraphics(view);
    t_rect r {};
    jbox_get_rect_for_view(this, view, &r);
    jgraphics_transform(g, &s.transform);
    if (s.autoscale) {
        jgraphics_scale(g, r.width, r.height);
        r.width = r.height = 1;
    }
    if (auto* pattern = s.pattern.make()) {
        jgraphics_pattern_set_matrix(pattern, &s.pattern_matrix);
        jgraphics_set_source(g, pattern);
        jgraphics_paint(g);
        jgraphics_pattern_destroy(pattern);
    }
    jgraphics_set_source_rgb(g, 0, 0, 0);
    draw(s.drawing, { g, r.width, r.height, nullptr, s.text->name });
}

t_jsurface* load_test_picture()
{
    char name[name_size] = "prototypes1.png";
    t_pathid folder = 0;
    uint32_t type = 0;
    if (locatefile_extended(name, &folder, &type, nullptr, 0) == 0)
        return jgraphics_image_surface_create_from_file(name, folder);
    post("can't find prototypes1.png");
    return nullptr;
}

void GraphicsTester::draw(int32_t drawing, TestScene scene)
{
    constexpr int32_t turned_picture = 8, repeated_picture = 9;
    if (drawing == Settings::SVG) {
        draw_svg(scene);
    } else if (drawing == Settings::PICTURE) {
        double width = jgraphics_image_surface_get_width(m_picture), height = jgraphics_image_surface_get_height(m_picture);
        jgraphics_image_surface_draw(scene.g, m_picture, { 0, 0, width, height }, { 0, 0, scene.width, scene.height });
    } else if (drawing != Settings::NO_DRAWING) {
        if ((drawing == turned_picture || drawing == repeated_picture) && !(scene.picture = load_test_picture()))
            return;
        test_drawings()[size_t(drawing)](scene);
        jgraphics_surface_destroy(scene.picture);
    }
}

// As high as the box, side by side as often as it fits, and at least once.
void GraphicsTester::draw_svg(const TestScene& scene)
{
    constexpr double gap = 5, most_copies = 1000;
    double width = 0, height = 0;
    jsvg_get_size(m_svg, &width, &height);
    if (!(width > 0 && height > 0))
        return;
    double factor = scene.height / height, step = width * factor + gap;
    double copies = std::clamp(std::floor((scene.width + gap) / step), 1.0, most_copies);
    for (int i = 0; i < copies; ++i) {
        jgraphics_save(scene.g);
        jgraphics_translate(scene.g, i * step, 0);
        jgraphics_scale(scene.g, factor, factor);
        jsvg_render(m_svg, scene.g);
        jgraphics_restore(scene.g);
    }
}

void GraphicsTester::set_up()
{
    using T = GraphicsTester;
    constexpr Matrix transform = &Settings::transform, pattern = &Settings::pattern_matrix;
    kiv::BoxClass<T>("jgraphics_tester")
        .about("patching_rect", { .default_value = "0. 0. 128. 128." })
        .raw<&T::paint>("paint")
        .raw<&T::mouse_enters>("mouseenter")
        .on<&T::set_cursor>("setmouse")
        .on<&T::read_later>("read")
        .on<&T::select>("int")
        .on<&T::select_by_name>("paintmeth")
        .on<&T::reset<transform>>("identity")
        .on<&T::translate<transform>>("translate")
        .on<&T::rotate>("rotate")
        .on<&T::scale<transform>>("scale")
        .on<&T::reset<pattern>>("patternidentity")
        .on<&T::translate<pattern>>("patterntranslate")
        .on<&T::rotate_pattern>("patternrotate")
        .on<&T::scale<pattern>>("patternscale")
        .on<&T::set_pattern>("setpattern")
        .on<&T::add_color_stop>("addcolorstop")
        .on<&T::clear_color_stops>("clearcolorstops")
        .on<&T::set_autoscale>("autoscale")
        .on<kiv::on_main_thread<&T::resize>>("size")
        .on<&T::set_parameter<0>>("param1")
        .on<&T::set_parameter<1>>("param2")
        .on<&T::set_parameter<2>>("param3")
        .on<&T::set_parameter<3>>("param4")
        .on<&T::set_text>("settext");
}

}

void jgraphics_tester_initclass() { GraphicsTester::set_up(); }
