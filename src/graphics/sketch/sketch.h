// The class "sketch" in "nobox": a canvas that plug-ins draw on by messages, with OpenGL and without a display. It takes no
// lock; one thread at a time may send it messages, and that may be another thread each time.
#pragma once

#include <span>

#include "graphics/sketch/arguments.h"
#include "graphics/sketch/primitive.h"
#include "graphics/sketch/texture.h"

using Vector = std::array<float, 3>;

class Sketch : public kiv::Object {
public:
    static Sketch* create(kiv::Atoms atoms) { return kiv::make<Sketch>(atoms); }
    static void set_up();
    explicit Sketch(Arguments arguments);
    void closed();

    // Pixels of the bitmap for one logical pixel, in each direction: 2 with "fsaa", else 1.
    int32_t scale() const { return m_fsaa && !m_nofsaa ? 2 : 1; }
    GlContext* context() const { return canvas ? canvas->context() : nullptr; }

    // What a rebuild loses.
    std::unique_ptr<Canvas> canvas;      // null when the bitmap could not be made
    Primitive primitive;
    Texture texture;
    t_object* stroke = nullptr;

    // What it keeps.
    Rgba color = { 0, 0, 0, 1 };
    Vector pen = {};
    Vector orientation = {};      // of shapes, in degrees about x, y and z
    std::array<int32_t, 2> slices = { 40, 40 };
    GLenum shape_primitive = GL_QUAD_STRIP;
    std::string_view font = "Arial";      // these three are the texts of symbols
    std::string_view horizontal_alignment = "left";
    std::string_view vertical_alignment = "bottom";
    float font_size = 9;

private:
    enum Mode : int32_t { FLAT, PERSPECTIVE, ORTHOGRAPHIC };

    void rebuild();
    void apply_default_state(Mode mode);
    template<Mode mode> void choose_default_state();
    void receive(t_symbol* name, kiv::Atoms atoms);
    int32_t answer(t_symbol* name, kiv::Atoms atoms, t_atom* answer);

    void set_context();
    void restore_context() { release_lent_context(); }
    void set_nofsaa(int32_t flag);
    void* get_offscreen();
    t_sketch_bitmap* get_native();
    void* get_native_data();
    int32_t get_native_rowbytes();

    template<void (Sketch::*set)(Arguments)> void set_if_given(kiv::Atoms atoms);
    int32_t get_fsaa() const { return scale() == 2; }
    void set_size(Arguments arguments);
    void set_fsaa(Arguments arguments);
    void set_default_mode(Arguments arguments);
    template<int32_t Sketch::*flag> void set_flag(Arguments arguments);

    int32_t m_size[2];
    int32_t m_default_mode = FLAT;
    int32_t m_depth_buffer = 1;
    int32_t m_fsaa = 1;
    int32_t m_nofsaa = 0;
    int32_t m_quality = 0;      // only stored
};

// What is prepared before a message's function runs.
enum class Needs {
    nothing,
    canvas,       // without a canvas the message is dropped
    context,      // which is then current; inside an open primitive the message is the GL error that its call would be
    drawing       // the context too, with an open primitive ended and the texture up to date
};

struct SketchMessage {
    const char* name;
    Needs needs;
    void (*run)(Sketch& x, Arguments arguments);
};

// A message with an answer. Its function prepares what it needs.
struct SketchQuery {
    const char* name;
    int32_t (*ask)(Sketch& x, Arguments arguments, t_atom* answer);
};

std::span<const SketchMessage> sketch_gl_messages();
std::span<const SketchMessage> sketch_shape_messages();
std::span<const SketchMessage> sketch_stroke_messages();
std::span<const SketchMessage> sketch_text_messages();
std::span<const SketchMessage> sketch_pixel_messages();
std::span<const SketchQuery> sketch_text_queries();
std::span<const SketchQuery> sketch_pixel_queries();

// Between drawing coordinates and logical pixels from the top left, with a depth. Nothing when the matrices don't allow it.
std::optional<Vector> world_to_screen(Sketch& x, const Vector& point);
std::optional<Vector> screen_to_world(Sketch& x, const Vector& point);

// False, with a line in the console, for a shape or stroke that would keep the program busy for minutes.
bool allow_vertices(const char* shape, double count);
