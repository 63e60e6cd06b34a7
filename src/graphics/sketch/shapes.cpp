// A sketch's pen, the points, lines and faces that are drawn with it, and the shapes that stand where it is.
#include <numbers>

#include "graphics/sketch/keywords.h"
#include "graphics/sketch/sketch.h"

namespace {

Vector operator+(const Vector& a, const Vector& b) { return { a[0] + b[0], a[1] + b[1], a[2] + b[2] }; }
Vector operator-(const Vector& a, const Vector& b) { return { a[0] - b[0], a[1] - b[1], a[2] - b[2] }; }
Vector operator*(float factor, const Vector& a) { return { factor * a[0], factor * a[1], factor * a[2] }; }

// ---- points, lines and faces -------------------------------------------------------------------------------------

Vector point_in(Arguments a, size_t index) { return a.from(index * 3).numbers<3>(); }

// Points and lines come by the thousand, so they don't take the context each for itself.
void defer_drawing(Sketch& x, const GlCall& call)
{
    if (!x.context())
        return;
    x.primitive.end(*x.canvas);
    x.canvas->begin_drawing();
    x.context()->defer(call);
}

template<GLenum mode> void send_points(const GlCall& c)
{
    glBegin(mode);
    glVertex3fv(&c.values[0]);
    if (mode == GL_LINES)
        glVertex3fv(&c.values[3]);
    glEnd();
}

void draw_point(Sketch& x, Arguments a)
{
    x.pen = point_in(a, 0);
    defer_drawing(x, { send_points<GL_POINTS>, { x.pen[0], x.pen[1], x.pen[2] } });
}

void draw_line(Sketch& x, Vector from, Vector to)
{
    x.pen = to;
    defer_drawing(x, { send_points<GL_LINES>, { from[0], from[1], from[2], to[0], to[1], to[2] } });
}

// The normal of the turn that an outline takes at a corner; (0, 0, 0) where it goes straight on.
Vector normal_at(const Vector& before, const Vector& corner, const Vector& after)
{
    Vector a = corner - before, b = after - corner;
    Vector cross = { a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0] };
    float length = std::hypot(cross[0], cross[1], cross[2]);
    return length > 0 ? 1 / length * cross : Vector {};
}

template<size_t count, GLenum mode> void draw_face(Sketch& x, Arguments a)
{
    Vector corners[count];
    for (size_t i = 0; i < count; i++)
        corners[i] = point_in(a, i);
    glBegin(mode);
    for (size_t i = 0; i < count; i++) {
        glNormal3fv(normal_at(corners[(i + count - 1) % count], corners[i], corners[(i + 1) % count]).data());
        glVertex3fv(corners[i].data());
    }
    glEnd();
    x.pen = corners[count - 1];
}

// ---- what shapes are made of -------------------------------------------------------------------------------------

// Moves the origin to the pen and turns the axes by the orientation while it lives.
struct Placement {
    explicit Placement(const Sketch& x)
    {
        glMatrixMode(GL_MODELVIEW);
        glPushMatrix();
        glTranslatef(x.pen[0], x.pen[1], x.pen[2]);
        glRotatef(x.orientation[0], 1, 0, 0);
        glRotatef(x.orientation[1], 0, 1, 0);
        glRotatef(x.orientation[2], 0, 0, 1);
    }
    ~Placement() { glPopMatrix(); }
};

struct Vertex {
    Vector normal;
    float s, t;
    Vector position;

    void send() const
    {
        glNormal3fv(normal.data());
        glTexCoord2f(s, t);
        glVertex3fv(position.data());
    }
};

constexpr Vector towards_viewer = { 0, 0, 1 };

struct Direction {
    float cos, sin;
};

// The steps + 1 directions from one angle to the other, in degrees.
std::vector<Direction> arc(double start, double end, int64_t steps)
{
    std::vector<Direction> directions;
    directions.reserve(size_t(steps + 1));
    for (int64_t i = 0; i <= steps; i++) {
        double angle = (start + (end - start) * double(i) / double(steps)) * std::numbers::pi / 180;
        directions.push_back({ float(std::cos(angle)), float(std::sin(angle)) });
    }
    return directions;
}

// A place in a grid: its column and row, and both as fractions from 0 to 1.
struct Knot {
    size_t column, row;
    float u, v;
};

struct Grid {
    int32_t columns, rows;

    bool is_empty() const { return columns < 1 || rows < 1; }
    double vertex_count() const { return 2 * (columns + 1.0) * rows; }

    // One strip for each row.
    template<class VertexAt> void draw(GLenum mode, VertexAt vertex_at) const
    {
        for (size_t row = 0; row < size_t(rows); row++) {
            float v = float(row) / float(rows), next_v = float(row + 1) / float(rows);
            glBegin(mode);
            for (size_t column = 0; column <= size_t(columns); column++) {
                float u = float(column) / float(columns);
                vertex_at(Knot { column, row, u, v }).send();
                vertex_at(Knot { column, row + 1, u, next_v }).send();
            }
            glEnd();
        }
    }
};

// The grid of the sketch's slice counts; nothing when the shape is not to be drawn.
std::optional<Grid> grid_for(const Sketch& x, const char* shape)
{
    Grid grid = { x.slices[0], x.slices[1] };
    return !grid.is_empty() && allow_vertices(shape, grid.vertex_count()) ? std::optional(grid) : std::nullopt;
}

// ---- shapes ------------------------------------------------------------------------------------------------------

void draw_oval(Sketch& x, const char* shape, GLenum mode, float rx, float ry, Arguments angles)
{
    if (x.slices[0] < 1 || !allow_vertices(shape, x.slices[0] + 2.0))
        return;
    auto rim = arc(angles.number(0), angles.number(1, 360), x.slices[0]);
    Placement placement(x);
    glBegin(mode);
    glNormal3fv(towards_viewer.data());
    if (mode == GL_TRIANGLE_FAN)
        glVertex3f(0, 0, 0);
    for (auto [cos, sin] : rim)
        glVertex3f(rx * cos, ry * sin, 0);
    glEnd();
}

template<GLenum mode> void draw_circle(Sketch& x, Arguments a)
{
    float radius = a.number(0, 1);
    draw_oval(x, "circle", mode, radius, radius, a.from(1));
}

template<GLenum mode> void draw_ellipse(Sketch& x, Arguments a)
{
    float rx = a.number(0, 1);
    draw_oval(x, "ellipse", mode, rx, a.number(1, rx), a.from(2));
}

void draw_sphere(Sketch& x, Arguments a)
{
    auto grid = grid_for(x, "sphere");
    if (!grid)
        return;
    float radius = a.number(0, 1);
    auto longitudes = arc(a.number(1), a.number(2, 360), grid->columns);
    auto latitudes = arc(a.number(3), a.number(4, 180), grid->rows);
    Placement placement(x);
    grid->draw(x.shape_primitive, [&](Knot k) {
        auto around = longitudes[k.column], down = latitudes[k.row];
        Vector normal = { down.sin * around.cos, down.sin * around.sin, down.cos };
        return Vertex { normal, k.u, k.v, radius * normal };
    });
}

void draw_cylinder(Sketch& x, Arguments a)
{
    auto grid = grid_for(x, "cylinder");
    if (!grid)
        return;
    float front = a.number(0, 1), back = a.number(1, front), half_length = std::abs(a.number(2, 1));
    float slope = front > back ? 1 - back / front : front < back ? front / back - 1 : 0;
    auto angles = arc(a.number(3), a.number(4, 360), grid->columns);
    Placement placement(x);
    grid->draw(x.shape_primitive, [&](Knot k) {
        auto [cos, sin] = angles[k.column];
        float radius = (1 - k.v) * front + k.v * back;
        return Vertex { { cos, sin, slope }, k.u, k.v, { radius * cos, radius * sin, half_length * (1 - 2 * k.v) } };
    });
}

void draw_torus(Sketch& x, Arguments a)
{
    auto grid = grid_for(x, "torus");
    if (!grid)
        return;
    float ring_radius = a.number(0, 1), tube_radius = a.number(1, 0.25f);
    auto tube_angles = arc(a.number(2), a.number(3, 360), grid->columns);
    auto ring_angles = arc(a.number(4), a.number(5, 360), grid->rows);
    Placement placement(x);
    grid->draw(x.shape_primitive, [&](Knot k) {
        auto tube = tube_angles[k.column], ring = ring_angles[k.row];
        Vector normal = { tube.cos * ring.cos, tube.cos * ring.sin, tube.sin };
        return Vertex { normal, k.u, k.v, ring_radius * Vector { ring.cos, ring.sin, 0 } + tube_radius * normal };
    });
}

void draw_cube(Sketch& x, Arguments a)
{
    constexpr struct {
        Vector normal, along_u, along_v;
    } faces[] = {
        { { 0, 0, 1 }, { -1, 0, 0 }, { 0, 1, 0 } },
        { { 0, 0, -1 }, { 1, 0, 0 }, { 0, 1, 0 } },
        { { 0, -1, 0 }, { -1, 0, 0 }, { 0, 0, 1 } },
        { { 0, 1, 0 }, { 1, 0, 0 }, { 0, 0, 1 } },
        { { -1, 0, 0 }, { 0, 1, 0 }, { 0, 0, 1 } },
        { { 1, 0, 0 }, { 0, -1, 0 }, { 0, 0, 1 } },
    };
    Grid grid = { x.slices[0] / 2, x.slices[0] / 2 };
    if (grid.is_empty() || !allow_vertices("cube", 6 * grid.vertex_count()))
        return;
    float sx = a.number(0, 1), sy = a.number(1, sx), sz = a.number(2, sx);
    Placement placement(x);
    for (auto& face : faces)
        grid.draw(x.shape_primitive, [&](Knot k) {
            auto p = face.normal + (2 * k.u - 1) * face.along_u + (2 * k.v - 1) * face.along_v;
            return Vertex { face.normal, k.u, k.v, { p[0] * sx, p[1] * sy, p[2] * sz } };
        });
}

void draw_plane(Sketch& x, Arguments a)
{
    auto grid = grid_for(x, "plane");
    if (!grid)
        return;
    float top = a.number(0, 1), left = a.number(1, top), bottom = a.number(2, top), right = a.number(3, left);      // halves
    Placement placement(x);
    grid->draw(x.shape_primitive, [&](Knot k) {
        Vector position = { (2 * k.u - 1) * std::lerp(top, bottom, k.v), (1 - 2 * k.v) * std::lerp(left, right, k.u), 0 };
        return Vertex { towards_viewer, k.u, k.v, position };
    });
}

// An inner rectangle with a band along each side and a fan at each corner. In the texture the inner rectangle counts 1 and
// each band as much as the radius.
class RoundedPlane {
public:
    explicit RoundedPlane(Arguments a)
    {
        float half_width = a.number(1, 1), half_height = a.number(2, half_width);
        m_radius = std::max(a.number(0, 0.1f), 0.0f);
        for (float limit : { half_width, half_height })
            if (limit >= 0 && limit < m_radius)
                m_radius = limit;
        m_inner_x = half_width - m_radius;
        m_inner_y = half_height - m_radius;
    }

    static double vertex_count(const Grid& grid) { return grid.vertex_count() + 4.0 * grid.columns + 12.0 * grid.rows + 16; }

    void draw(const Grid& grid, GLenum mode) const
    {
        constexpr struct {
            float u, v;      // of the corner where the side begins, clockwise
            Direction outwards;
        } sides[] = { { 0, 0, { 0, 1 } }, { 1, 0, { 1, 0 } }, { 1, 1, { 0, -1 } }, { 0, 1, { -1, 0 } } };
        for (size_t i = 0; i < 4; i++) {
            auto &side = sides[i], &next = sides[(i + 1) % 4];
            double angle = 180 - 90.0 * double(i);
            glBegin(GL_TRIANGLE_FAN);
            vertex(side.u, side.v, {}).send();
            for (auto direction : arc(angle, angle - 90, 2 * int64_t(grid.rows)))
                vertex(side.u, side.v, direction).send();
            glEnd();
            Grid { i % 2 == 0 ? grid.columns : grid.rows, 1 }.draw(mode, [&](Knot k) {
                return vertex(
                    std::lerp(side.u, next.u, k.u), std::lerp(side.v, next.v, k.u), k.row ? side.outwards : Direction {});
            });
        }
        grid.draw(mode, [&](Knot k) { return vertex(k.u, k.v, {}); });
    }

private:
    // The point of the inner rectangle at (u, v) from its top left, moved outwards by the radius.
    Vertex vertex(float u, float v, Direction outwards) const
    {
        float dx = m_radius * outwards.cos, dy = m_radius * outwards.sin, length = 1 + 2 * m_radius;
        return { towards_viewer, (m_radius + u + dx) / length, (m_radius + v - dy) / length,
            { (2 * u - 1) * m_inner_x + dx, (1 - 2 * v) * m_inner_y + dy, 0 } };
    }

    float m_radius, m_inner_x, m_inner_y;
};

void draw_rounded_plane(Sketch& x, Arguments a)
{
    Grid grid = { x.slices[0], x.slices[1] };
    if (grid.is_empty() || !allow_vertices("roundedplane", RoundedPlane::vertex_count(grid)))
        return;
    RoundedPlane plane(a);
    Placement placement(x);
    plane.draw(grid, x.shape_primitive);
}

using enum Needs;

constexpr SketchMessage messages[] = {
    { "move", nothing, [](Sketch& x, Arguments a) { x.pen = x.pen + point_in(a, 0); } },
    { "moveto", nothing, [](Sketch& x, Arguments a) { x.pen = point_in(a, 0); } },
    { "shapeorient", nothing, [](Sketch& x, Arguments a) { x.orientation = a.numbers<3>(); } },
    { "shapeslice", nothing,
        [](Sketch& x, Arguments a) {
            x.slices = { a.integer(0), a.integer(1, a.integer(0)) };
        } },
    { "shapeprim", nothing,
        [](Sketch& x, Arguments a) { x.shape_primitive = choose(keywords::primitives, a, 0, GL_QUAD_STRIP); } },
    { "point", nothing, draw_point },
    { "line", nothing, [](Sketch& x, Arguments a) { draw_line(x, x.pen, x.pen + point_in(a, 0)); } },
    { "lineto", nothing, [](Sketch& x, Arguments a) { draw_line(x, x.pen, point_in(a, 0)); } },
    { "linesegment", nothing, [](Sketch& x, Arguments a) { draw_line(x, point_in(a, 0), point_in(a, 1)); } },
    { "tri", drawing, draw_face<3, GL_TRIANGLES> },
    { "frametri", drawing, draw_face<3, GL_LINE_LOOP> },
    { "quad", drawing, draw_face<4, GL_QUADS> },
    { "framequad", drawing, draw_face<4, GL_LINE_LOOP> },
    { "circle", drawing, draw_circle<GL_TRIANGLE_FAN> },
    { "framecircle", drawing, draw_circle<GL_LINE_STRIP> },
    { "ellipse", drawing, draw_ellipse<GL_TRIANGLE_FAN> },
    { "frameellipse", drawing, draw_ellipse<GL_LINE_STRIP> },
    { "sphere", drawing, draw_sphere },
    { "cylinder", drawing, draw_cylinder },
    { "torus", drawing, draw_torus },
    { "cube", drawing, draw_cube },
    { "plane", drawing, draw_plane },
    { "roundedplane", drawing, draw_rounded_plane },
};

}

std::span<const SketchMessage> sketch_shape_messages() { return messages; }
