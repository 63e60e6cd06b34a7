// The life of a sketch, its attributes and default states, and the way of a message to its function.
#include "graphics/sketch/sketch.h"

#include <kiv/post.h>

#include <unordered_map>
#include <utility>

#include "graphics/graphics.h"
#include "graphics/sketch/image.h"
#include "graphics/sketch/strokes.h"

namespace {

std::unordered_map<t_symbol*, const SketchMessage*> messages_by_name;
std::unordered_map<t_symbol*, const SketchQuery*> queries_by_name;

void set_enabled(GLenum capability, bool is_on) { (is_on ? glEnable : glDisable)(capability); }

void set_default_lighting(const Rgba& color, bool is_lit)
{
    glColor4fv(color.data());
    glShadeModel(GL_SMOOTH);
    for (GLenum capability : { GL_LIGHTING, GL_LIGHT0, GL_NORMALIZE })
        set_enabled(capability, is_lit);
    if (is_lit) {
        glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, GL_TRUE);
        glMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE, color.data());
    }
}

void set_default_camera(double aspect, bool has_perspective)
{
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    if (has_perspective)
        gluPerspective(53, aspect, 0.1, 100);
    else
        glOrtho(-aspect, aspect, -1, 1, -1, 100);
    glMatrixMode(GL_MODELVIEW);
    glLoadIdentity();
    gluLookAt(0, 0, 2, 0, 0, 0, 0, 1, 0);
}

}

bool allow_vertices(const char* shape, double count)
{
    constexpr double most_vertices = 16'000'000;
    if (count > most_vertices)
        error("sketch: %s has too many vertices", shape);
    return count <= most_vertices;
}

Sketch::Sketch(Arguments arguments)
    : m_size { std::clamp(arguments.integer(0, 32), 8, 2048), std::clamp(arguments.integer(1, 32), 8, 2048) }
{
    rebuild();
}

void Sketch::closed()
{
    release_lent_context();
    if (stroke)
        object_free(std::exchange(stroke, nullptr));
    auto old_canvas = std::move(canvas);
    auto old_texture = std::exchange(texture, {});
    primitive = {};
    if (old_canvas)
        old_texture.destroy(old_canvas->context());
}

void Sketch::rebuild()
{
    closed();
    canvas = Canvas::create(int64_t(m_size[0]) * scale(), int64_t(m_size[1]) * scale(), m_depth_buffer);
    if (!canvas)
        error("sketch: could not create offscreen");
    if (!context())
        error("sketch: could not create context");
    else
        apply_default_state(m_default_mode == PERSPECTIVE || m_default_mode == ORTHOGRAPHIC ? Mode(m_default_mode) : FLAT);
}

void Sketch::apply_default_state(Mode mode)
{
    m_default_mode = mode;
    if (canvas)
        primitive.end(*canvas);
    CurrentContext current(context());
    if (!current)
        return;
    glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
    sketch_glerror("sketch poly_mode");
    glPointSize(float(scale()));
    glLineWidth(float(scale()));
    sketch_glerror("pointsize/linewidth");
    set_enabled(GL_DEPTH_TEST, mode != FLAT);
    sketch_glerror("depthtest");
    glDisable(GL_FOG);
    sketch_glerror("fog");
    set_default_texture_parameters();
    glDisable(GL_TEXTURE_2D);
    sketch_glerror("texture");
    set_default_lighting(color, mode != FLAT);
    sketch_glerror("lighting/shading");
    set_default_camera(double(m_size[0]) / m_size[1], mode == PERSPECTIVE);
    sketch_glerror("camera/view/lookat");
    glClearColor(1, 1, 1, 1);
    canvas->clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    glEnable(GL_BLEND);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
}

template<Sketch::Mode mode> void Sketch::choose_default_state()
{
    release_lent_context();
    apply_default_state(mode);
}

// ---- messages ----------------------------------------------------------------------------------------------------

void Sketch::receive(t_symbol* name, kiv::Atoms atoms)
{
    release_lent_context();
    auto found = messages_by_name.find(name);
    if (found == messages_by_name.end())
        return;
    auto& message = *found->second;
    if (message.needs == Needs::nothing || message.needs == Needs::canvas) {
        if (canvas || message.needs == Needs::nothing)
            message.run(*this, atoms);
        return;
    }
    if (message.needs == Needs::drawing && canvas)
        primitive.end(*canvas);
    CurrentContext current(context());
    if (!current)
        return;
    if (message.needs == Needs::drawing)
        canvas->begin_drawing();
    if (primitive.is_open())
        glEnd();      // OpenGL is outside of the primitive, so this is the invalid operation
    else
        message.run(*this, atoms);
}

int32_t Sketch::answer(t_symbol* name, kiv::Atoms atoms, t_atom* answer)
{
    release_lent_context();
    auto found = queries_by_name.find(name);
    return found != queries_by_name.end() && answer ? found->second->ask(*this, atoms, answer) : -1;
}

void Sketch::set_context()
{
    release_lent_context();
    CurrentContext current(context(), CurrentContext::KEEP_PRIMITIVE);
    if (!current)
        return;
    canvas->begin_drawing();
    primitive.send(*canvas);
    current.lend();
}

void* Sketch::get_offscreen()
{
    release_lent_context();
    return canvas ? canvas->read_all().handle : nullptr;
}

t_sketch_bitmap* Sketch::get_native()
{
    release_lent_context();
    return canvas ? &canvas->hand_out() : nullptr;
}

void* Sketch::get_native_data()
{
    auto* bitmap = get_native();
    return bitmap ? bitmap->pixels : nullptr;
}

int32_t Sketch::get_native_rowbytes()
{
    release_lent_context();
    return canvas ? canvas->read_all().rowbytes : 0;
}

// ---- attributes --------------------------------------------------------------------------------------------------

template<void (Sketch::*set)(Arguments)> void Sketch::set_if_given(kiv::Atoms atoms)
{
    if (!atoms.empty())
        (this->*set)(atoms);
}

void Sketch::set_size(Arguments arguments)
{
    m_size[0] = arguments.integer(0);
    m_size[1] = arguments.integer(1, m_size[0]);
    rebuild();
}

template<int32_t Sketch::*flag> void Sketch::set_flag(Arguments arguments)
{
    this->*flag = arguments.integer(0) != 0;
    rebuild();
}

void Sketch::set_fsaa(Arguments arguments)
{
    release_lent_context();
    m_fsaa = arguments.integer(0) != 0;
    if (!m_nofsaa)
        rebuild();
}

void Sketch::set_nofsaa(int32_t flag)
{
    release_lent_context();
    if (std::exchange(m_nofsaa, flag != 0) != (flag != 0))
        rebuild();
}

void Sketch::set_default_mode(Arguments arguments)
{
    m_default_mode = arguments.integer(0);
    rebuild();
}

void Sketch::set_up()
{
    kiv::Class<Sketch> c("sketch", sym::nobox);
    c.attribute<&Sketch::m_size, &Sketch::set_if_given<&Sketch::set_size>>("size")
        .attribute<&Sketch::m_fsaa, &Sketch::get_fsaa, &Sketch::set_if_given<&Sketch::set_fsaa>>("fsaa")
        .attribute<&Sketch::m_depth_buffer, &Sketch::set_if_given<&Sketch::set_flag<&Sketch::m_depth_buffer>>>("depthbuffer")
        .attribute<&Sketch::m_quality, &Sketch::set_if_given<&Sketch::set_flag<&Sketch::m_quality>>>("quality")
        .attribute<&Sketch::m_default_mode, &Sketch::set_if_given<&Sketch::set_default_mode>>("defaultmode")
        .raw<&Sketch::get_offscreen>("getoffscreen")
        .raw<&Sketch::get_native>("getnative")
        .raw<&Sketch::get_native_data>("getnativedata")
        .raw<&Sketch::get_native_rowbytes>("getnativerowbytes")
        .raw<&Sketch::set_nofsaa>("nofsaa")
        .on<&Sketch::set_context>("setcontext")
        .on<&Sketch::restore_context>("restorecontext")
        .on<&Sketch::choose_default_state<FLAT>>("default2d")
        .on<&Sketch::choose_default_state<PERSPECTIVE>>("default3d")
        .on<&Sketch::choose_default_state<ORTHOGRAPHIC>>("ortho3d");
    for (auto messages : { sketch_gl_messages(), sketch_shape_messages(), sketch_text_messages(), sketch_pixel_messages(),
             sketch_stroke_messages() })
        for (auto& message : messages) {
            messages_by_name[gensym(message.name)] = &message;
            c.on<&Sketch::receive>(message.name);
        }
    for (auto queries : { sketch_text_queries(), sketch_pixel_queries() })
        for (auto& query : queries) {
            queries_by_name[gensym(query.name)] = &query;
            c.on<&Sketch::answer>(query.name);
        }
}

void sketch_initclass()
{
    Sketch::set_up();
    SketchImage::set_up();
    sketch_strokes_initclass();
}
