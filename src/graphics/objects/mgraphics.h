// Drawing by messages, for code that has no other means: an object draws on a surface of its own, or in the context that it
// was given. What its messages answer and take are objects too. All of them belong to the thread that draws, so what they
// hold is let go in closed(), not in a destructor.
#pragma once

#include <kiv/box.h>
#include <kiv/svg.h>

#include "core/atoms/atom.h"
#include "graphics/drawing/context.h"

class PatternObject : public kiv::Object {
public:
    static PatternObject* create(kiv::Atoms) { return kiv::make<PatternObject>(); }
    static void set_up();
    void closed() { pattern = {}; }

    Ref<t_jpattern> pattern;      // null: empty

private:
    void add_color_stop(t_symbol*, kiv::Atoms atoms);
    void set_extend(t_symbol*, kiv::Atoms atoms);
    void set_matrix(t_symbol*, kiv::Atoms atoms);
    void translate(t_symbol*, kiv::Atoms atoms);
    void scale(t_symbol*, kiv::Atoms atoms);
    void rotate(t_symbol*, kiv::Atoms atoms);
    void identity_matrix() { jgraphics_pattern_identity_matrix(pattern.get()); }

    int32_t get_type(t_symbol*, kiv::Atoms, t_atom* answer);
    int32_t get_extend(t_symbol*, kiv::Atoms, t_atom* answer);
    int32_t get_matrix(t_symbol*, kiv::Atoms, t_atom* answer);
    t_jsurface* get_surface();
};

struct PathObject : kiv::Object {
    static PathObject* create(kiv::Atoms) { return kiv::make<PathObject>(); }
    static void set_up() { kiv::Class<PathObject>("mgraphics_path", sym::nobox); }
    void closed() { jgraphics_path_destroy(std::exchange(path, nullptr)); }

    t_jpath* path = nullptr;
};

// From a text that is a drawing, or that names the file of one.
struct SvgObject : kiv::Object {
    static SvgObject* create(kiv::Atoms atoms) { return kiv::make<SvgObject>(atoms); }
    static void set_up();
    explicit SvgObject(kiv::Atoms atoms);
    void closed() { jsvg_destroy(std::exchange(svg, nullptr)); }

    t_jsvg* svg = nullptr;
    int32_t is_loaded = 0;
    float size[2] = {};
};

class Mgraphics : public kiv::Object {
public:
    static Mgraphics* create(kiv::Atoms atoms) { return kiv::make<Mgraphics>(atoms); }
    static void set_up();
    explicit Mgraphics(kiv::Atoms atoms);
    void closed();

    t_jgraphics* context() const { return m_context; }

    // Relative coordinates count in halves of the height, from the centre, upwards. The letter says what a number is: x or
    // y of a point, l a length, u a length upwards; anything else stays as it is.
    double to_device(char kind, double number) const;
    double from_device(char kind, double number) const;

private:
    void init();
    void redraw();
    void clear_surface() { jgraphics_image_surface_clear(m_own_surface.get(), 0, 0, m_size[0], m_size[1]); }
    void draw(t_symbol* name, kiv::Atoms atoms);
    int32_t answer(t_symbol* name, kiv::Atoms atoms, t_atom* answer);

    void append_path(t_symbol*, kiv::Atoms atoms);
    void select_font_face(t_symbol*, kiv::Atoms atoms);
    void draw_image(t_symbol*, kiv::Atoms atoms);
    void draw_image_fast(t_symbol*, kiv::Atoms atoms);
    void render_svg(t_symbol*, kiv::Atoms atoms);
    t_jsurface* get_surface() { return jgraphics_get_target(m_context); }

    int32_t m_autosketch = 1;
    int32_t m_autopaint = 0;
    int32_t m_autofill = 0;
    int32_t m_relative_coords = 0;
    int32_t m_size[2] = {};
    t_jgraphics* m_context = nullptr;      // what is drawn in, whoever it belongs to
    Ref<t_jgraphics> m_own_context;
    Ref<t_jsurface> m_own_surface;
    t_object* m_box = nullptr;
};

// A message with an answer.
struct Question {
    const char* name;
    int32_t (*ask)(Mgraphics& x, kiv::Atoms atoms, t_atom* answer);
};
std::span<const Question> mgraphics_questions();

// ---- what the messages have in common ----------------------------------------------------------------------------

inline double finite_or_zero(double number) { return std::isfinite(number) ? number : 0; }

// As numbers_in, with 0 for what is not finite.
template<size_t Count> std::array<double, Count> finite_numbers_in(kiv::Atoms atoms, std::array<double, Count> usual = {})
{
    auto numbers = numbers_in(atoms, usual);
    for (auto& number : numbers)
        number = finite_or_zero(number);
    return numbers;
}

// Values that messages call by name. One that isn't there is the first.
using Names = std::span<const char* const>;
int32_t named_value(Names names, const t_atom& atom);
t_symbol* name_of_value(Names names, int32_t value);
constexpr const char* cap_names[] = { "butt", "round", "square" };
constexpr const char* join_names[] = { "miter", "round", "bevel" };

int32_t answer_numbers(t_atom* answer, std::initializer_list<double> numbers);
int32_t answer_pattern(t_atom* answer, t_jpattern* pattern);      // takes over the caller's reference

// The object when it is of class T, else null.
template<class T> T* object_in(kiv::Atoms atoms)
{
    auto* x = atoms.empty() ? nullptr : atom_getobj(&atoms[0]);
    return x && object_class(x) == kiv::class_of<T> ? static_cast<T*>(x) : nullptr;
}

// The surface that a message names: that of an object, or a picture file's, which is kept for as long as this lives.
class SurfaceArgument {
public:
    explicit SurfaceArgument(kiv::Atoms atoms);
    ~SurfaceArgument();
    SurfaceArgument(const SurfaceArgument&) = delete;
    SurfaceArgument& operator=(const SurfaceArgument&) = delete;

    t_jsurface* get() const { return m_surface; }
    kiv::Atoms numbers() const { return m_numbers; }      // the atoms behind the surface's

private:
    t_jsurface* m_surface = nullptr;
    void* m_named = nullptr;      // the registered object that the message named, or an image made of the file
    kiv::Atoms m_numbers;
};
