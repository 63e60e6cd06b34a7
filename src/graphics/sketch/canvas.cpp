#include "graphics/sketch/canvas.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int64_t longest_side = 16384;

struct Setting {
    GLenum name;
    GLfloat plain;
};

// Gives GL settings their plain values while it lives, and then those of whoever draws again.
template<size_t Count> class PlainSettings {
public:
    PlainSettings(const Setting (&settings)[Count], void (*set)(GLenum, GLfloat))
        : m_settings(settings)
        , m_set(set)
    {
        for (size_t i = 0; i < Count; i++) {
            glGetFloatv(settings[i].name, &m_saved[i]);
            if (m_saved[i] != settings[i].plain)
                set(settings[i].name, settings[i].plain);
        }
    }
    ~PlainSettings()
    {
        for (size_t i = 0; i < Count; i++)
            if (m_saved[i] != m_settings[i].plain)
                m_set(m_settings[i].name, m_saved[i]);
    }

private:
    const Setting* m_settings;
    void (*m_set)(GLenum, GLfloat);
    GLfloat m_saved[Count] = {};
};

// Binds a buffer or framebuffer while it lives.
class Binding {
public:
    Binding(void (*bind)(GLenum, GLuint), GLenum target, GLenum query, GLuint name)
        : m_bind(bind)
        , m_target(target)
        , m_name(name)
    {
        glGetIntegerv(query, &m_saved);
        if (GLuint(m_saved) != name)
            bind(target, name);
    }
    ~Binding()
    {
        if (GLuint(m_saved) != m_name)
            m_bind(m_target, GLuint(m_saved));
    }

private:
    void (*m_bind)(GLenum, GLuint);
    GLenum m_target;
    GLuint m_name;
    GLint m_saved = 0;
};

constexpr Setting transfer_settings[] = { { GL_MAP_COLOR, 0 }, { GL_RED_SCALE, 1 }, { GL_GREEN_SCALE, 1 }, { GL_BLUE_SCALE, 1 },
    { GL_ALPHA_SCALE, 1 }, { GL_DEPTH_SCALE, 1 }, { GL_RED_BIAS, 0 }, { GL_GREEN_BIAS, 0 }, { GL_BLUE_BIAS, 0 },
    { GL_ALPHA_BIAS, 0 }, { GL_DEPTH_BIAS, 0 } };

// Rows arrive bottom-up, each `row_length` pixels behind the one before.
void read_pixels(GLuint framebuffer, const Area& from_bottom, GLenum format, GLenum type, int64_t row_length, void* to)
{
    const Setting pack_settings[] = { { GL_PACK_ROW_LENGTH, GLfloat(row_length) }, { GL_PACK_SKIP_ROWS, 0 },
        { GL_PACK_SKIP_PIXELS, 0 }, { GL_PACK_ALIGNMENT, 4 }, { GL_PACK_SWAP_BYTES, 0 } };
    PlainSettings pack(pack_settings, glPixelStoref);
    PlainSettings transfer(transfer_settings, glPixelTransferf);
    Binding buffer(glBindBuffer, GL_PIXEL_PACK_BUFFER, GL_PIXEL_PACK_BUFFER_BINDING, 0);
    Binding source(glBindFramebuffer, GL_READ_FRAMEBUFFER, GL_READ_FRAMEBUFFER_BINDING, framebuffer);
    glReadPixels(GLint(from_bottom.left), GLint(from_bottom.top), GLsizei(from_bottom.width()), GLsizei(from_bottom.height()),
        format, type, to);
}

// The same pixels with their rows counted from the other edge.
Area flipped(const Area& area, int64_t height) { return { area.left, height - area.bottom, area.right, height - area.top }; }

}

std::unique_ptr<Canvas> Canvas::create(int64_t width, int64_t height, bool has_depth)
{
    auto bitmap = std::max(width, height) <= longest_side ? sketch_bitmap_new(width, height) : nullptr;
    return bitmap ? std::make_unique<Canvas>(std::move(bitmap), has_depth) : nullptr;
}

Canvas::Canvas(std::unique_ptr<Bitmap> bitmap, bool has_depth)
    : m_bitmap(std::move(bitmap))
    , m_context(GlContext::create())
    , m_has_depth(has_depth)
    , m_columns(tiles_of(m_bitmap->bounds()).right)
    , m_tiles(size_t(m_columns * tiles_of(m_bitmap->bounds()).bottom), Tile::texture_is_newer)
{
    if (!make_framebuffer())
        m_context.reset();
}

// The texture has no alpha bits, or blending would make the picture translucent.
bool Canvas::make_framebuffer()
{
    CurrentContext current(context());
    if (!current)
        return false;
    GLsizei width = m_bitmap->width, height = m_bitmap->height;
    glCreateFramebuffers(1, &m_framebuffer);
    glCreateTextures(GL_TEXTURE_2D, 1, &m_texture);
    glTextureStorage2D(m_texture, 1, GL_RGB8, width, height);
    glNamedFramebufferTexture(m_framebuffer, GL_COLOR_ATTACHMENT0, m_texture, 0);
    if (m_has_depth) {
        GLuint depth = 0;
        glCreateRenderbuffers(1, &depth);
        glNamedRenderbufferStorage(depth, GL_DEPTH_COMPONENT16, width, height);
        glNamedFramebufferRenderbuffer(m_framebuffer, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, depth);
    }
    glBindFramebuffer(GL_FRAMEBUFFER, m_framebuffer);
    glViewport(0, 0, width, height);
    glScissor(0, 0, width, height);
    return glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE && glGetError() == GL_NO_ERROR;
}

// ---- tiles -------------------------------------------------------------------------------------------------------

Area Canvas::tiles_of(const Area& pixels) const
{
    auto area = pixels.within(m_bitmap->bounds());
    if (area.is_empty())
        return {};
    return { area.left / tile_size, area.top / tile_size, (area.right - 1) / tile_size + 1, (area.bottom - 1) / tile_size + 1 };
}

Area Canvas::pixels_of(const Area& tiles) const
{
    return m_bitmap->bounds().within(
        { tiles.left * tile_size, tiles.top * tile_size, tiles.right * tile_size, tiles.bottom * tile_size });
}

int64_t Canvas::count(const Area& tiles, Tile state)
{
    int64_t found = 0;
    for (auto row = tiles.top; row < tiles.bottom; row++)
        found += std::count(&tile(tiles.left, row), &tile(tiles.left, row) + tiles.width(), state);
    return found;
}

void Canvas::mark(const Area& tiles, Tile state)
{
    for (auto row = tiles.top; row < tiles.bottom; row++)
        std::fill_n(&tile(tiles.left, row), tiles.width(), state);
}

// Moves the tiles that are in this state: at once when that is all of them, else those that lie side by side together.
void Canvas::move_tiles(const Area& tiles, Tile state, void (Canvas::*move)(const Area&))
{
    auto move_block = [&](const Area& block) {
        (this->*move)(pixels_of(block));
        mark(block, Tile::same);
    };
    if (count(tiles, state) == tiles.width() * tiles.height()) {
        move_block(tiles);
        return;
    }
    for (auto row = tiles.top; row < tiles.bottom; row++)
        for (auto column = tiles.left; column < tiles.right; column++) {
            auto first = column;
            while (column < tiles.right && tile(column, row) == state)
                column++;
            if (column > first)
                move_block({ first, row, column, row + 1 });
        }
}

// ---- from the texture to the bitmap ------------------------------------------------------------------------------

const Bitmap& Canvas::read(const Area& area)
{
    auto tiles = tiles_of(area);
    if (count(tiles, Tile::texture_is_newer) == 0)
        return *m_bitmap;
    if (CurrentContext current { context() }) {
        move_tiles(tiles, Tile::texture_is_newer, &Canvas::download);
        m_seen_tiles = m_seen_tiles.joined(tiles);
    }
    return *m_bitmap;
}

Bitmap& Canvas::edit_colors(const Area& area)
{
    read(area);
    if (auto tiles = tiles_of(area); count(tiles, Tile::texture_is_newer) == 0)      // else the context could not be taken
        mark(tiles, Tile::bitmap_is_newer);
    return *m_bitmap;
}

Bitmap& Canvas::edit(const Area& area)
{
    auto& bitmap = edit_colors(area);
    m_is_opaque = false;
    return bitmap;
}

Bitmap& Canvas::hand_out()
{
    read_all();
    m_is_opaque = false;
    if (!m_shadow) {
        m_shadow = sketch_bitmap_new(m_bitmap->width, m_bitmap->height);
        if (m_shadow)
            m_shadow->copy_area(*m_bitmap, m_bitmap->bounds());
    }
    return *m_bitmap;
}

void Canvas::download(const Area& area)
{
    auto from_bottom = flipped(area, m_bitmap->height);
    if (m_is_opaque) {
        auto* lowest_row = m_bitmap->at(area.left, area.bottom - 1);
        read_pixels(m_framebuffer, from_bottom, GL_BGRA, GL_UNSIGNED_BYTE, m_bitmap->width, lowest_row);
        return;
    }
    auto drawn = std::make_unique_for_overwrite<uint32_t[]>(size_t(area.width() * area.height()));
    read_pixels(m_framebuffer, from_bottom, GL_BGRA, GL_UNSIGNED_BYTE, area.width(), drawn.get());
    constexpr uint32_t alpha = 0xff000000;
    for (auto y = area.top; y < area.bottom; y++) {
        auto* from = &drawn[size_t((area.bottom - 1 - y) * area.width())];
        auto* to = reinterpret_cast<uint32_t*>(m_bitmap->at(area.left, y));
        auto* shadow = m_shadow ? reinterpret_cast<uint32_t*>(m_shadow->at(area.left, y)) : to;
        for (int64_t x = 0, width = area.width(); x < width; x++) {
            bool is_written_from_outside = ((to[x] ^ shadow[x]) & ~alpha) != 0;      // since the texture was drawn into
            shadow[x] = (from[x] & ~alpha) | (to[x] & alpha);
            if (!is_written_from_outside)
                to[x] = shadow[x];
        }
    }
}

float Canvas::depth_at(int64_t x, int64_t row_from_bottom) const
{
    Area pixel = { x, row_from_bottom, x + 1, row_from_bottom + 1 };
    float depth = 0;
    if (m_has_depth && !pixel.within(m_bitmap->bounds()).is_empty())
        read_pixels(m_framebuffer, pixel, GL_DEPTH_COMPONENT, GL_FLOAT, 1, &depth);
    return depth;
}

// ---- from the bitmap to the texture ------------------------------------------------------------------------------

void Canvas::begin_drawing()
{
    if (m_seen_tiles.is_empty())
        return;
    CurrentContext current(context());
    if (!current)
        return;
    if (m_shadow)
        find_outside_writes();
    move_tiles(m_seen_tiles, Tile::bitmap_is_newer, &Canvas::upload);
    mark(m_seen_tiles, Tile::texture_is_newer);
    m_seen_tiles = {};
}

void Canvas::find_outside_writes()
{
    auto differs = [&](const Area& area) {
        for (auto y = area.top; y < area.bottom; y++)
            if (std::memcmp(m_bitmap->at(area.left, y), m_shadow->at(area.left, y), size_t(area.width()) * 4) != 0)
                return true;
        return false;
    };
    for (auto row = m_seen_tiles.top; row < m_seen_tiles.bottom; row++)
        for (auto column = m_seen_tiles.left; column < m_seen_tiles.right; column++)
            if (tile(column, row) == Tile::same && differs(pixels_of({ column, row, column + 1, row + 1 })))
                tile(column, row) = Tile::bitmap_is_newer;
}

// Not with glDrawPixels, which would obey the scissor box, the colour mask and the fog.
void Canvas::upload(const Area& area)
{
    const Setting unpack_settings[] = { { GL_UNPACK_ROW_LENGTH, GLfloat(m_bitmap->width) }, { GL_UNPACK_SKIP_ROWS, 0 },
        { GL_UNPACK_SKIP_PIXELS, 0 }, { GL_UNPACK_ALIGNMENT, 4 } };
    PlainSettings unpack(unpack_settings, glPixelStoref);
    PlainSettings transfer(transfer_settings, glPixelTransferf);
    Binding buffer(glBindBuffer, GL_PIXEL_UNPACK_BUFFER, GL_PIXEL_UNPACK_BUFFER_BINDING, 0);
    glTextureSubImage2D(m_texture, 0, GLint(area.left), GLint(m_bitmap->height - area.bottom), GLsizei(area.width()),
        GLsizei(area.height()), GL_BGRA, GL_UNSIGNED_BYTE, m_bitmap->at(area.left, area.bottom - 1));
    if (m_shadow)
        m_shadow->copy_area(*m_bitmap, area);
}

void Canvas::clear(GLbitfield buffers)
{
    begin_drawing();
    glClear(buffers);
    if (!(buffers & GL_COLOR_BUFFER_BIT) || m_is_opaque)
        return;

    auto area = m_bitmap->bounds();
    if (glIsEnabled(GL_SCISSOR_TEST)) {
        GLint box[4] = {};
        glGetIntegerv(GL_SCISSOR_BOX, box);
        area = area.within(flipped({ box[0], box[1], int64_t(box[0]) + box[2], int64_t(box[1]) + box[3] }, m_bitmap->height));
    }
    if (area.is_empty())
        return;
    m_bitmap->for_each_pixel(area, [](uint8_t* pixel) { pixel[ALPHA] = 255; });
    if (m_shadow)
        m_shadow->copy_area(*m_bitmap, area);      // what outside callers wrote there is cleared too
    m_is_opaque = !m_shadow && area == m_bitmap->bounds();
}
