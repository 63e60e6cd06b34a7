// A sketch's messages for single pixels and blocks of them, and the way between drawing coordinates and pixels.
#include "graphics/sketch/image.h"
#include "graphics/sketch/sketch.h"

namespace {

// The pixels of the bitmap that the logical pixel of a message stands for.
Area logical_pixel(const Sketch& x, Arguments a)
{
    int64_t left = int64_t(a.integer(0)) * x.scale(), top = int64_t(a.integer(1)) * x.scale();
    return { left, top, left + x.scale(), top + x.scale() };
}

void set_pixel(Sketch& x, Arguments a)
{
    auto area = logical_pixel(x, a);
    auto color = a.from(2).numbers<4>({ 0, 0, 0, 1 });
    auto& bitmap = x.canvas->edit(area);
    for (auto row = area.top; row < area.bottom; row++)
        for (auto column = area.left; column < area.right; column++)
            bitmap.put_pixel(column, row, color);
}

int32_t get_pixel(Sketch& x, Arguments a, t_atom* answer)
{
    auto area = logical_pixel(x, a);
    auto* bitmap = x.canvas ? &x.canvas->read(area) : nullptr;
    std::array<double, 4> mean = {};
    for (auto row = area.top; row < area.bottom; row++)
        for (auto column = area.left; column < area.right; column++) {
            Rgba color = { 0, 0, 0, 1 };
            if (bitmap)
                bitmap->get_pixel(column, row, color);
            for (size_t i = 0; i < mean.size(); i++)
                mean[i] += double(color[i]) / (x.scale() * x.scale());
        }
    return answer_list(answer, mean[0], mean[1], mean[2], mean[3]);
}

// A copy blends when OpenGL would, with the alpha of the current colour.
void take_blending(Sketch& x, BlockCopy& copy)
{
    CurrentContext current(x.context());
    if (!current || !glIsEnabled(GL_BLEND))
        return;
    Rgba color = {};
    glGetFloatv(GL_CURRENT_COLOR, color.data());
    copy.flags |= BlockCopy::BLEND;
    copy.opacity = x.primitive.held_alpha.value_or(color[3]);
}

void copy_pixels(Sketch& x, Arguments a)
{
    CopySource source(a);
    if (!source.bitmap())
        return;
    auto copy = block_copy_in(a.from(1));
    take_blending(x, copy);
    if (source.is_sketch() && copy.flags & BlockCopy::BLEND)
        copy.flags |= BlockCopy::IGNORE_ALPHA;
    if (source.is_doubled() && x.scale() == 2) {
        for (auto* number : { &copy.to_x, &copy.to_y, &copy.from_x, &copy.from_y, &copy.width, &copy.height })
            *number *= 2;
    } else if (source.is_doubled()) {
        copy.flags |= BlockCopy::SOURCE_DOUBLED;
    } else if (x.scale() == 2) {
        copy.flags |= BlockCopy::DESTINATION_DOUBLED;
    }
    if (auto areas = copy.clipped(*source.bitmap(), x.canvas->bitmap()))
        copy.run(source.read(areas->source), x.canvas->edit(areas->destination), *areas);
}

// ---- projection --------------------------------------------------------------------------------------------------

// The viewport and matrices of a sketch. Without a context they are all 0, and project nothing.
struct Camera {
    GLint viewport[4] = {};
    GLdouble model_view[16] = {};
    GLdouble projection[16] = {};

    explicit Camera(Sketch& x)
    {
        if (CurrentContext current { x.context() }) {
            glGetIntegerv(GL_VIEWPORT, viewport);
            glGetDoublev(GL_MODELVIEW_MATRIX, model_view);
            glGetDoublev(GL_PROJECTION_MATRIX, projection);
        }
    }

    double height() const { return viewport[3]; }
};

std::optional<Vector> finite_point(double x, double y, double z)
{
    Vector point = { float(x), float(y), float(z) };
    return std::ranges::all_of(point, [](float value) { return std::isfinite(value); }) ? std::optional(point) : std::nullopt;
}

int32_t answer_point(t_atom* answer, const std::optional<Vector>& point)
{
    auto [x, y, z] = point.value_or(Vector {});
    answer_list(answer, x, y, z);
    return point ? 0 : -1;
}

int32_t ask_world_to_screen(Sketch& x, Arguments a, t_atom* answer)
{
    return answer_point(answer, world_to_screen(x, a.numbers<3>()));
}

int32_t ask_screen_to_world(Sketch& x, Arguments a, t_atom* answer)
{
    auto origin = world_to_screen(x, {}).value_or(Vector {});
    return answer_point(answer, screen_to_world(x, a.numbers<3>(origin)));
}

int32_t depth_at_pixel(Sketch& x, Arguments a, t_atom* answer)
{
    double left = double(a.number(0)) * x.scale(), top = double(a.number(1)) * x.scale();
    CurrentContext current(x.context());
    if (!current)
        return atom_setfloat(answer, 0);
    int64_t row = truncated(Camera(x).height() - top);
    if (top == 0 && row == x.canvas->bitmap().height)
        row--;      // the upper edge belongs to the top row
    return atom_setfloat(answer, x.canvas->depth_at(truncated(left), row));
}

constexpr SketchMessage messages[] = {
    { "setpixel", Needs::canvas, set_pixel },
    { "copypixels", Needs::canvas, copy_pixels },
};

constexpr SketchQuery queries[] = {
    { "getpixel", get_pixel },
    { "depthatpixel", depth_at_pixel },
    { "worldtoscreen", ask_world_to_screen },
    { "screentoworld", ask_screen_to_world },
};

}

std::optional<Vector> world_to_screen(Sketch& x, const Vector& point)
{
    Camera camera(x);
    GLdouble left, up, depth;
    if (!gluProject(point[0], point[1], point[2], camera.model_view, camera.projection, camera.viewport, &left, &up, &depth))
        return {};
    double top = camera.height() - up;
    if (x.scale() == 2)
        return finite_point(std::trunc((left + 0.5) * 0.5), std::trunc(top + 0.5) * 0.5, depth);
    return finite_point(left, top, depth);
}

std::optional<Vector> screen_to_world(Sketch& x, const Vector& point)
{
    Camera camera(x);
    GLdouble left = double(point[0]) * x.scale(), up = camera.height() - double(point[1]) * x.scale(), world[3];
    if (!gluUnProject(left, up, point[2], camera.model_view, camera.projection, camera.viewport, world, world + 1, world + 2))
        return {};
    return finite_point(world[0], world[1], world[2]);
}

std::span<const SketchMessage> sketch_pixel_messages() { return messages; }
std::span<const SketchQuery> sketch_pixel_queries() { return queries; }
