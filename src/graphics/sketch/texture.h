// The one texture of a sketch, loaded from an image. Its sides are powers of two; the texture matrix makes the coordinates
// 0 to 1 span the image alone.
#pragma once

#include "graphics/sketch/bitmap.h"
#include "graphics/sketch/gl_context.h"

class Texture {
public:
    void bind(const Bitmap& image);      // in the current context
    void destroy(GlContext* context);

private:
    bool stage(const Bitmap& image);

    GLuint m_name = 0;
    int64_t m_width = 0;
    int64_t m_height = 0;
    std::unique_ptr<uint32_t[]> m_staging;      // the image's top row first
};

// Modulating, repeating and linear, for the texture that is bound.
void set_default_texture_parameters();
