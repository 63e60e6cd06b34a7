// A sketch's picture. It exists twice: as the texture that OpenGL draws into, and as the bitmap that pixel messages, text and
// outside callers work on. The canvas knows for each tile which of the two is newer, and moves a tile only when the other
// side needs it, without touching the GL state or the GL errors of whoever draws. Alpha lives in the bitmap alone.
#pragma once

#include <vector>

#include "graphics/sketch/bitmap.h"
#include "graphics/sketch/gl_context.h"

class Canvas {
public:
    // Null when there is no bitmap of that size. A canvas whose context can't be made is a bitmap only.
    static std::unique_ptr<Canvas> create(int64_t width, int64_t height, bool has_depth);
    Canvas(std::unique_ptr<Bitmap> bitmap, bool has_depth);

    GlContext* context() const { return m_context.get(); }
    const Bitmap& bitmap() const { return *m_bitmap; }      // its pixels may be out of date

    // The bitmap with an area brought up to date, to read that area or to change it.
    const Bitmap& read(const Area& area);
    const Bitmap& read_all() { return read(m_bitmap->bounds()); }
    Bitmap& edit_colors(const Area& area);
    Bitmap& edit(const Area& area);      // alpha too

    // The bitmap for an outside caller, who may write into it from now on.
    Bitmap& hand_out();
    bool is_handed_out() const { return m_shadow != nullptr; }

    void begin_drawing();      // before any GL call that draws

    // These two need the context to be current.
    void clear(GLbitfield buffers);
    float depth_at(int64_t x, int64_t row_from_bottom) const;      // 0 outside, and without a depth buffer

private:
    enum class Tile : uint8_t { texture_is_newer, same, bitmap_is_newer };
    static constexpr int64_t tile_size = 32;

    bool make_framebuffer();
    Area tiles_of(const Area& pixels) const;
    Area pixels_of(const Area& tiles) const;
    Tile& tile(int64_t column, int64_t row) { return m_tiles[size_t(row * m_columns + column)]; }
    int64_t count(const Area& tiles, Tile state);
    void mark(const Area& tiles, Tile state);
    void move_tiles(const Area& tiles, Tile state, void (Canvas::*move)(const Area&));
    void find_outside_writes();
    void download(const Area& area);
    void upload(const Area& area);

    std::unique_ptr<Bitmap> m_bitmap;
    std::unique_ptr<Bitmap> m_shadow;      // the bitmap as last exchanged with the texture: shows what outside callers wrote
    std::unique_ptr<GlContext> m_context;
    GLuint m_framebuffer = 0;
    GLuint m_texture = 0;
    bool m_has_depth;
    bool m_is_opaque = false;      // every alpha byte is known to be 255

    int64_t m_columns;
    std::vector<Tile> m_tiles;
    Area m_seen_tiles;      // in all tiles outside of it the texture is newer
};
