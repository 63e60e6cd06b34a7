// Drawing a ribbon: as one strip with one outline, or segment by segment where colours or the texture ask for that.
#include "graphics/sketch/sketch.h"
#include "graphics/sketch/strokes.h"

namespace {

enum Edge { FIRST, SECOND };

// A sample of the middle line, and how far the edges lie from it.
struct Rib {
    double x, y;
    double offset_x, offset_y;
};

std::vector<Rib> ribs_of(const Spline& spline)
{
    auto width = [&](size_t index) { return spline.sample(Ribbon::WIDTH, int64_t(index)); };
    std::vector<Rib> ribs(size_t(spline.sample_count()));
    for (size_t i = 0; i < ribs.size(); i++)
        ribs[i] = { spline.sample(Ribbon::X, int64_t(i)), spline.sample(Ribbon::Y, int64_t(i)) };

    size_t last = ribs.size() - 1;
    double along_x = 1, along_y = 0;      // kept where two samples coincide
    for (size_t i = 0; i < last; i++) {
        double dx = ribs[i + 1].x - ribs[i].x, dy = ribs[i + 1].y - ribs[i].y;
        if (double length = std::hypot(dx, dy); length != 0) {
            along_x = dx / length;
            along_y = dy / length;
        }
        double half_width = width(i) * 0.5;
        ribs[i].offset_x = half_width * along_y;
        ribs[i].offset_y = half_width * along_x;
    }
    if (spline.is_closed && spline.order > 1) {      // the ends meet without a crack
        ribs[last] = ribs[0];
        return ribs;
    }
    double growth = width(last - 1) != 0 ? width(last) / width(last - 1) : 0;
    ribs[last].offset_x = ribs[last - 1].offset_x * growth;
    ribs[last].offset_y = ribs[last - 1].offset_y * growth;
    return ribs;
}

class RibbonPainter {
public:
    RibbonPainter(const Ribbon& ribbon, bool is_textured)
        : m_spline(ribbon.spline)
        , m_ribs(ribs_of(ribbon.spline))
        , m_has_outline(ribbon.has_outline)
        , m_is_textured(is_textured)
    {
    }

    void draw_segments() const
    {
        size_t last = m_ribs.size() - 1;
        for (size_t i = 0; i < last; i++) {
            draw(GL_TRIANGLE_STRIP, Ribbon::FILL, { { i, FIRST }, { i, SECOND }, { i + 1, FIRST }, { i + 1, SECOND } });
            if (m_has_outline && i == 0 && !m_spline.is_closed)
                draw(GL_LINES, Ribbon::OUTLINE, { { i, FIRST }, { i, SECOND } });
            if (m_has_outline)
                draw(GL_LINES, Ribbon::OUTLINE, { { i, FIRST }, { i + 1, FIRST }, { i, SECOND }, { i + 1, SECOND } });
        }
        if (m_has_outline && !m_spline.is_closed) {
            draw(GL_LINES, Ribbon::OUTLINE, { { last, FIRST }, { last, SECOND } });
            sketch_glerror("YOWSER2");
        }
    }

    void draw_whole() const
    {
        send_stroke_color(m_spline, Ribbon::FILL, 0);
        glBegin(GL_TRIANGLE_STRIP);
        for (size_t i = 0; i < m_ribs.size(); i++)
            for (Edge edge : { FIRST, SECOND })
                send_vertex(i + 1 < m_ribs.size() ? smoothed(i) : m_ribs[i], i, edge);
        glEnd();
        if (!m_has_outline)
            return;
        glBegin(GL_LINE_LOOP);
        for (size_t i = 0; i < m_ribs.size(); i++)
            send_vertex(smoothed(i), i, SECOND);
        for (size_t i = m_ribs.size(); i-- > 0;)
            send_vertex(smoothed(i), i, FIRST);
        glEnd();
    }

private:
    // A rib with the mean of its own offset and that of the one before.
    Rib smoothed(size_t index) const
    {
        auto &rib = m_ribs[index], &before = m_ribs[index > 0 ? index - 1 : 0];
        return { rib.x, rib.y, (before.offset_x + rib.offset_x) * 0.5, (before.offset_y + rib.offset_y) * 0.5 };
    }

    void send_vertex(const Rib& rib, size_t index, Edge edge) const
    {
        if (m_is_textured)
            glTexCoord2d(m_spline.sample(Ribbon::TEXTURE, int64_t(index)), edge == FIRST ? 0 : 1);
        double side = edge == FIRST ? 1 : -1;
        glVertex2d(rib.x - side * rib.offset_x, rib.y + side * rib.offset_y);
    }

    // `color` is the first of the four channels that the vertices take their colour from.
    void draw(GLenum mode, size_t color, std::initializer_list<std::pair<size_t, Edge>> vertices) const
    {
        if (!m_spline.varies(color))
            send_stroke_color(m_spline, color, 0);
        glBegin(mode);
        for (auto [index, edge] : vertices) {
            if (m_spline.varies(color))
                send_stroke_color(m_spline, color, int64_t(index));
            send_vertex(m_ribs[index], index, edge);
        }
        glEnd();
    }

    const Spline& m_spline;
    std::vector<Rib> m_ribs;
    bool m_has_outline;
    bool m_is_textured;
};

}

void Ribbon::draw() const
{
    bool is_textured = glIsEnabled(GL_TEXTURE_2D);
    bool needs_segments = spline.varies(FILL) || (has_outline && (is_textured || has_outline_color));
    int vertices_per_sample = (needs_segments ? 4 : 2) * (has_outline ? 2 : 1);
    if (spline.sample_count() < 2 || !allow_vertices("stroke", double(spline.sample_count()) * vertices_per_sample))
        return;
    RibbonPainter painter(*this, is_textured);
    if (needs_segments)
        painter.draw_segments();
    else
        painter.draw_whole();
}
