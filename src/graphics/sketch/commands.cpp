// The messages of a sketch that are OpenGL's own commands.
#include <tuple>

#include "graphics/sketch/image.h"
#include "graphics/sketch/keywords.h"
#include "graphics/sketch/sketch.h"

namespace {

using namespace keywords;

// A command that takes the message's first numbers as they are.
template<auto command, size_t count = 0> void pass(Sketch&, Arguments a) { std::apply(command, a.numbers<count>()); }

// ---- primitives --------------------------------------------------------------------------------------------------

void begin(Sketch& x, Arguments a)
{
    x.primitive.begin(*x.canvas, choose(primitives, a, 0, choose(long_primitives, a, 0, GL_LINES)));
}

void end(Sketch& x, Arguments)
{
    x.primitive.end(*x.canvas);
    if (x.canvas->is_handed_out())
        x.canvas->read_all();
}

void finish(Sketch& x, Arguments)
{
    x.primitive.end(*x.canvas);
    x.canvas->read_all();
}

template<void (*command)(const GLfloat*)> void add_values(Sketch& x, const std::array<float, 4>& values)
{
    if (x.canvas)
        x.primitive.add(*x.canvas, { [](auto& c) { command(c.values.data()); }, { values[0], values[1], values[2], values[3] } });
}

void vertex(Sketch& x, Arguments a)
{
    x.pen = a.numbers<3>();
    add_values<glVertex3fv>(x, { x.pen[0], x.pen[1], x.pen[2] });
}

void normal(Sketch& x, Arguments a) { add_values<glNormal3fv>(x, a.numbers<4>()); }
void texture_coordinate(Sketch& x, Arguments a) { add_values<glTexCoord2fv>(x, a.numbers<4>()); }

void set_edge_flag(const GLfloat* flag) { glEdgeFlag(*flag != 0); }
void edge_flag(Sketch& x, Arguments a) { add_values<set_edge_flag>(x, { a.number(0) }); }

void set_color_and_material(const GLfloat* color)
{
    glColor4fv(color);
    glMaterialfv(GL_FRONT_AND_BACK, GL_AMBIENT_AND_DIFFUSE, color);
}

void color(Sketch& x, Arguments a)
{
    x.color = a.numbers<4>({ 0, 0, 0, 1 });
    add_values<set_color_and_material>(x, x.color);
    if (x.primitive.is_open())
        x.primitive.held_alpha = x.color[3];
}

GLenum face(Arguments a) { return choose(faces, a, 0, GL_FRONT_AND_BACK); }
GLenum material_parameter(Arguments a) { return choose(materials, a, 1, GL_AMBIENT_AND_DIFFUSE); }

void material(Sketch& x, Arguments a)
{
    auto call = [](const GlCall& c) { glMaterialfv(c.face, c.parameter, c.values.data()); };
    x.primitive.add(*x.canvas, { call, a.from(2).numbers<6>(), face(a), material_parameter(a) });
}

void clear(Sketch& x, Arguments a) { x.canvas->clear(choose(buffers, a, 0, GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT)); }

void rectangle(Sketch& x, Arguments a)
{
    x.canvas->begin_drawing();
    pass<glRectf, 4>(x, a);
}

// ---- state -------------------------------------------------------------------------------------------------------

template<void (*command)(GLenum)> void switch_capability(Sketch&, Arguments a)
{
    GLenum capability = a.is_number(0) ? 0 : choose(capabilities, a, 0, choose(lights, a, 0, choose(clip_planes, a, 0, 0)));
    if (capability)
        command(capability);
}

void blend_function(Sketch&, Arguments a)
{
    glBlendFunc(choose(blend_factors, a, 0, a.has(0) ? GL_ZERO : GL_SRC_ALPHA),
        choose(blend_factors, a, 1, a.has(1) ? GL_ZERO : GL_ONE_MINUS_SRC_ALPHA));
}

void clip_plane(Sketch&, Arguments a)
{
    glClipPlane(choose(clip_planes, a, 0, GL_CLIP_PLANE0), a.from(1).numbers<4, double>().data());
}

void color_mask(Sketch&, Arguments a) { glColorMask(a.number(0) != 0, a.number(1) != 0, a.number(2) != 0, a.number(3) != 0); }

void fog(Sketch&, Arguments a)
{
    GLenum mode = choose(fog_modes, a, 0, GL_LINEAR);
    glFogi(GL_FOG_MODE, GLint(mode));
    if (float value = a.number(1); value > 0)
        glFogf(mode == GL_LINEAR ? GL_FOG_END : GL_FOG_DENSITY, value);
}

void light(Sketch&, Arguments a)
{
    glLightfv(choose(lights, a, 0, GL_LIGHT0), choose(light_parameters, a, 1, GL_AMBIENT), a.from(2).numbers<4>().data());
}

void light_model(Sketch&, Arguments a)
{
    glLightModelfv(choose(light_models, a, 0, GL_LIGHT_MODEL_AMBIENT), a.from(1).numbers<4>().data());
}

void shade_model(Sketch&, Arguments a)
{
    bool is_smooth = a.is_number(0) ? a.number(0) != 0 : a.word(0) == "smooth";
    glShadeModel(is_smooth ? GL_SMOOTH : GL_FLAT);
}

void viewport(Sketch& x, Arguments a)
{
    auto doubled = [&](size_t index) { return saturated(int64_t(a.integer(index)) * x.scale()); };
    glViewport(doubled(0), doubled(1), doubled(2), doubled(3));
}

template<void (*command)(const GLdouble*)> void pass_matrix(Sketch&, Arguments a)
{
    command(a.numbers<16, double>({ 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1 }).data());
}

// ---- textures ----------------------------------------------------------------------------------------------------

void bind_texture(Sketch& x, Arguments a)
{
    if (auto* image = a.instance<SketchImage>(0); image && image->bitmap())
        x.texture.bind(*image->bitmap());
}

void texture_environment(Sketch&, Arguments a)
{
    if (a.word(0) == "color")
        glTexEnvfv(GL_TEXTURE_ENV, GL_TEXTURE_ENV_COLOR, a.from(1).numbers<4>().data());
    else
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GLint(choose(environment_modes, a, 1, GL_MODULATE)));
}

void texture_generation(Sketch&, Arguments a)
{
    GLenum coordinate = choose(texture_coordinates, a, 0, a.is_number(0) ? 0 : GL_S);
    GLenum parameter = choose(generation_parameters, a, 1, GL_TEXTURE_GEN_MODE);
    if (parameter == GL_TEXTURE_GEN_MODE && a.has(2))
        glTexGeni(coordinate, parameter, GLint(choose(generation_modes, a, 2, GL_OBJECT_LINEAR)));
    else
        glTexGenfv(coordinate, parameter, a.from(2).numbers<4>().data());
}

void texture_parameter(Sketch&, Arguments a)
{
    GLenum parameter = choose(texture_parameters, a, 0, 0);
    if (parameter == GL_TEXTURE_BORDER_COLOR)
        glTexParameterfv(GL_TEXTURE_2D, parameter, a.from(1).numbers<4>().data());
    else
        glTexParameteri(GL_TEXTURE_2D, parameter, GLint(choose(texture_values, a, 1, 0)));
}

using enum Needs;

constexpr SketchMessage messages[] = {
    { "glbegin", canvas, begin },
    { "glend", canvas, end },
    { "glfinish", canvas, finish },
    { "glflush", canvas, finish },
    { "glvertex", nothing, vertex },
    { "glnormal", nothing, normal },
    { "gltexcoord", nothing, texture_coordinate },
    { "gledgeflag", nothing, edge_flag },
    { "glcolor", nothing, color },
    { "glmaterial", canvas, material },
    { "glclear", context, clear },
    { "glrect", context, rectangle },

    { "glenable", context, switch_capability<glEnable> },
    { "gldisable", context, switch_capability<glDisable> },
    { "glpushattrib", context, [](Sketch&, Arguments) { glPushAttrib(0xFFFFF); } },
    { "glpopattrib", context, pass<glPopAttrib> },
    { "glblendfunc", context, blend_function },
    { "glclearcolor", context, pass<glClearColor, 4> },
    { "glcleardepth", context, pass<glClearDepth, 1> },
    { "glclipplane", context, clip_plane },
    { "glcolormask", context, color_mask },
    { "glcolormaterial", context, [](Sketch&, Arguments a) { glColorMaterial(face(a), material_parameter(a)); } },
    { "glcullface", context, [](Sketch&, Arguments a) { glCullFace(choose(faces, a, 0, GL_BACK)); } },
    { "gldepthmask", context, [](Sketch&, Arguments a) { glDepthMask(a.number(0) != 0); } },
    { "gldepthrange", context, pass<glDepthRange, 2> },
    { "glfog", context, fog },
    { "glhint", context, [](Sketch&, Arguments a) { glHint(choose(hint_targets, a, 0, 0), choose(hint_modes, a, 1, 0)); } },
    { "gllight", context, light },
    { "gllightmodel", context, light_model },
    { "gllinestipple", context, [](Sketch&, Arguments a) { glLineStipple(a.integer(0, 1), GLushort(a.integer(1, 240))); } },
    { "gllinewidth", context, [](Sketch& x, Arguments a) { glLineWidth(a.number(0) * float(x.scale())); } },
    { "glpointsize", context, [](Sketch& x, Arguments a) { glPointSize(a.number(0) * float(x.scale())); } },
    { "gllogicop", context, [](Sketch&, Arguments a) { glLogicOp(choose(logic_operations, a, 0, GL_COPY)); } },
    { "glpolygonmode", context, [](Sketch&, Arguments a) { glPolygonMode(face(a), choose(polygon_modes, a, 1, GL_FILL)); } },
    { "glpolygonoffset", context, pass<glPolygonOffset, 2> },
    { "glscissor", context, [](Sketch&, Arguments a) { glScissor(a.integer(0), a.integer(1), a.integer(2), a.integer(3)); } },
    { "glshademodel", context, shade_model },
    { "glviewport", context, viewport },

    { "glmatrixmode", context, [](Sketch&, Arguments a) { glMatrixMode(choose(matrices, a, 0, GL_MODELVIEW)); } },
    { "glloadidentity", context, pass<glLoadIdentity> },
    { "glloadmatrix", context, pass_matrix<glLoadMatrixd> },
    { "glmultmatrix", context, pass_matrix<glMultMatrixd> },
    { "glpushmatrix", context, pass<glPushMatrix> },
    { "glpopmatrix", context, pass<glPopMatrix> },
    { "glrotate", context, pass<glRotatef, 4> },
    { "glscale", context, pass<glScalef, 3> },
    { "gltranslate", context, pass<glTranslatef, 3> },
    { "glfrustum", context, pass<glFrustum, 6> },
    { "glortho", context, pass<glOrtho, 6> },
    { "gluortho2d", context, pass<gluOrtho2D, 4> },
    { "gluperspective", context, pass<gluPerspective, 4> },
    { "glulookat", context, pass<gluLookAt, 9> },

    { "glbindtexture", context, bind_texture },
    { "gltexenv", context, texture_environment },
    { "gltexgen", context, texture_generation },
    { "gltexparameter", context, texture_parameter },
};

}

std::span<const SketchMessage> sketch_gl_messages() { return messages; }
