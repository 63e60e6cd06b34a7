#include "graphics/sketch/strokes.h"

#include <utility>

#include "core/atoms/known_symbols.h"
#include "graphics/sketch/sketch.h"

void send_stroke_color(const Spline& spline, size_t first_channel, int64_t index)
{
    auto channel = [&](size_t i) { return spline.sample(first_channel + i, index); };
    glColor4d(channel(0), channel(1), channel(2), channel(3));
}

namespace {

// Makes the values that are given current.
void set_current(Spline& spline, size_t first, size_t count, Arguments values)
{
    for (size_t i = 0; i < count && values.has(i); i++)
        spline.current[first + i] = values.number(i);
}

// A value that changes after the first point varies along the stroke from then on.
void set_channels(Spline& spline, size_t first, size_t count, Arguments values)
{
    set_current(spline, first, count, values);
    if (values.has(0) && spline.has_points())
        spline.let_vary(first, count);
}

// The parameters that both styles have. `color` is the first channel of the colour.
void set_common_parameter(Spline& spline, size_t color, std::string_view name, Arguments values)
{
    if (!values.has(0))
        return;
    if (name == "segments" || name == "slices") {
        spline.segments = std::max(values.integer(0), 1);
    } else if (name == "order") {
        spline.order = std::clamp(values.integer(0), 1, Spline::highest_order);
    } else if (name == "color") {
        set_channels(spline, color, 4, values);
    } else if (name == "alpha") {
        set_current(spline, color + 3, 1, values);
        if (spline.has_points())
            spline.let_vary(color, 4);
    }
}

struct LineStroke : kiv::Object {
    enum : size_t { X, Y, Z, COLOR };

    static LineStroke* create(kiv::Atoms) { return kiv::make<LineStroke>(); }

    void add_point(Arguments position)
    {
        set_current(spline, X, 3, position);
        spline.add_point();
    }

    void set_parameter(Arguments a) { set_common_parameter(spline, COLOR, a.word(0), a.from(1)); }

    void draw(Arguments)
    {
        int64_t count = spline.sample_count();
        if (count == 0 || !allow_vertices("stroke", double(count)))
            return;
        send_stroke_color(spline, COLOR, 0);
        glBegin(GL_LINE_STRIP);
        for (int64_t i = 0; i < count; i++) {
            if (spline.varies(COLOR))
                send_stroke_color(spline, COLOR, i);
            glVertex3d(spline.sample(X, i), spline.sample(Y, i), spline.sample(Z, i));
        }
        glEnd();
    }

    Spline spline { { 0, 0, 0, 0, 0, 0, 1 }, 3 };
};

struct RibbonStroke : kiv::Object {
    static RibbonStroke* create(kiv::Atoms) { return kiv::make<RibbonStroke>(); }

    void add_point(Arguments position)
    {
        set_current(ribbon.spline, Ribbon::X, 2, position);
        ribbon.spline.add_point();
    }

    void set_parameter(Arguments a)
    {
        auto name = a.word(0);
        auto values = a.from(1);
        auto& spline = ribbon.spline;
        set_common_parameter(spline, Ribbon::FILL, name, values);
        if (name == "color" && values.has(0) && !ribbon.has_outline_color) {
            std::copy_n(&spline.current[Ribbon::FILL], 4, &spline.current[Ribbon::OUTLINE]);
        } else if (name == "outcolor") {
            ribbon.has_outline_color = true;
            set_channels(spline, Ribbon::OUTLINE, 4, values);
        } else if (name == "scale") {
            set_channels(spline, Ribbon::WIDTH, 1, values);
        } else if (name == "texture") {
            set_channels(spline, Ribbon::TEXTURE, 1, values);
        } else if (name == "closed") {
            spline.is_closed = true;
        } else if (name == "outline" && values.has(0)) {
            ribbon.has_outline = values.number(0) != 0;
        }
    }

    void draw(Arguments) { ribbon.draw(); }

    Ribbon ribbon;
};

template<class Stroke, void (Stroke::*method)(Arguments)> void call_with_atoms(Stroke* x, t_symbol*, int32_t argc, t_atom* argv)
{
    (x->*method)(kiv::Atoms(argv, argv ? size_t(std::max(argc, 0)) : 0));
}

template<class Stroke> void set_up(const char* name)
{
    kiv::Class<Stroke>(name, sym::nobox)
        .template raw<call_with_atoms<Stroke, &Stroke::add_point>>("strokepoint")
        .template raw<call_with_atoms<Stroke, &Stroke::set_parameter>>("strokeparam")
        .template raw<call_with_atoms<Stroke, &Stroke::draw>>("endstroke");
}

// ---- the sketch's messages ---------------------------------------------------------------------------------------

void send_to_stroke(t_object* stroke, t_symbol* message, kiv::Atoms atoms)
{
    if (stroke)
        object_method(stroke, message, message, int32_t(atoms.size()), atoms.data());
}

void end_stroke(Sketch& x, Arguments)
{
    auto* stroke = std::exchange(x.stroke, nullptr);
    if (!stroke)
        return;
    if (x.canvas)
        x.primitive.end(*x.canvas);
    if (CurrentContext current { x.context() }) {
        x.canvas->begin_drawing();
        send_to_stroke(stroke, sym::endstroke, {});
    }
    object_free(stroke);
}

void begin_stroke(Sketch& x, Arguments a)
{
    end_stroke(x, a);
    auto* style = a.word(0) == "basic2d" ? sym::sketch_stroke_basic2d : sym::sketch_stroke_line;
    x.stroke = static_cast<t_object*>(object_new_typed(sym::nobox, style, 0, nullptr));
}

constexpr SketchMessage messages[] = {
    { "beginstroke", Needs::nothing, begin_stroke },
    { "strokepoint", Needs::nothing, [](Sketch& x, Arguments a) { send_to_stroke(x.stroke, sym::strokepoint, a.atoms()); } },
    { "strokeparam", Needs::nothing, [](Sketch& x, Arguments a) { send_to_stroke(x.stroke, sym::strokeparam, a.atoms()); } },
    { "endstroke", Needs::nothing, end_stroke },
};

}

std::span<const SketchMessage> sketch_stroke_messages() { return messages; }

void sketch_strokes_initclass()
{
    set_up<LineStroke>("sketch_stroke_line");
    set_up<RibbonStroke>("sketch_stroke_basic2d");
}
