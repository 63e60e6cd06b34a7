#include "graphics/sketch/texture.h"

#include <kiv/post.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "graphics/images/surface.h"

void set_default_texture_parameters()
{
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_MODULATE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_REPEAT);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_REPEAT);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
}

// Beyond the image its last column and row are repeated, so that filtering at its edges meets no other colour.
bool Texture::stage(const Bitmap& image)
{
    auto side_for = [](int32_t length) { return int64_t(std::bit_ceil(uint32_t(std::max(length, 4)))); };
    int64_t width = side_for(image.width), height = side_for(image.height);
    if (width != m_width || height != m_height)
        m_staging.reset();
    m_width = width;
    m_height = height;
    if (!m_staging && can_be_held(width, height))
        m_staging.reset(new (std::nothrow) uint32_t[size_t(width * height)]);
    if (!m_staging)
        return false;
    for (int64_t y = 0; y < height; y++) {
        auto* row = &m_staging[size_t(y * width)];
        std::memcpy(row, image.at(0, std::min<int64_t>(y, image.height - 1)), size_t(image.width) * 4);
        std::fill(row + image.width, row + width, row[image.width - 1]);
    }
    return true;
}

void Texture::bind(const Bitmap& image)
{
    glEnable(GL_TEXTURE_2D);
    if (!m_name) {
        glGenTextures(1, &m_name);
        sketch_glerror("bindtexture: glGenTextures");
    }
    if (!stage(image)) {
        error("sketch: could not allocate memory for texture");
        return;
    }
    glBindTexture(GL_TEXTURE_2D, m_name);
    sketch_glerror("bindtexture: glBindTexture");
    set_default_texture_parameters();
    sketch_glerror("bindtexture: glTexParameteri");
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, GLsizei(m_width), GLsizei(m_height), 0, GL_BGRA, GL_UNSIGNED_BYTE, m_staging.get());
    sketch_glerror("bindtexture: glTexImage2D");

    glMatrixMode(GL_TEXTURE);
    glLoadIdentity();
    glScalef(float(image.width) / float(m_width), float(image.height) / float(m_height), 1);
    glMatrixMode(GL_MODELVIEW);
}

void Texture::destroy(GlContext* context)
{
    if (!m_name)
        return;
    if (CurrentContext current { context }) {
        glDeleteTextures(1, &m_name);
        sketch_glerror("glDeleteTextures");
    }
    *this = {};
}
