// The picture import: decodes a file, places the picture by the caller's options and draws it into an offscreen.
#include <kiv/imageimport.h>
#include <kiv/memory.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "core/base/post.h"
#include "files/paths/path_table.h"
#include "graphics/images/picture.h"
#include "graphics/images/surface.h"

struct t_qti_offscreen {
    Rect bounds;
    int32_t format;
    std::unique_ptr<uint8_t[]> pixels;

    int width() const { return bounds.right - bounds.left; }
    int height() const { return bounds.bottom - bounds.top; }
};

namespace {

constexpr int longest_side = INT16_MAX;

bool is_known_format(int32_t format) { return format == QTI_ARGB || format == QTI_BGRA; }

// A map of the plane that keeps straight lines straight, laid out like t_qti_matrix.
struct Placement {
    double m[3][3] = { { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, 1 } };

    juce::Point<double> apply(double x, double y) const
    {
        double w = x * m[0][2] + y * m[1][2] + m[2][2];
        return { (x * m[0][0] + y * m[1][0] + m[2][0]) / w, (x * m[0][1] + y * m[1][1] + m[2][1]) / w };
    }

    // Nothing when the map flattens the picture. The inverse lacks a common factor, which `apply` cancels.
    std::optional<Placement> inverted() const
    {
        Placement inverse;
        for (int i = 0; i < 3; i++)
            for (int j = 0; j < 3; j++) {
                int i1 = (i + 1) % 3, i2 = (i + 2) % 3, j1 = (j + 1) % 3, j2 = (j + 2) % 3;
                inverse.m[j][i] = m[i1][j1] * m[i2][j2] - m[i1][j2] * m[i2][j1];
            }
        double determinant = m[0][0] * inverse.m[0][0] + m[0][1] * inverse.m[1][0] + m[0][2] * inverse.m[2][0];
        return determinant != 0 ? std::optional(inverse) : std::nullopt;
    }
};

Placement stretched_over(const Rect& box, const juce::Image& image)
{
    double width = std::max(box.right - box.left, 0), height = std::max(box.bottom - box.top, 0);
    return { { { width / image.getWidth(), 0, 0 }, { 0, height / image.getHeight(), 0 },
        { double(box.left), double(box.top), 1 } } };
}

Placement placement_of(const juce::Image& image, const t_qti_extra* extra, const t_qti_offscreen* offscreen)
{
    int32_t mode = extra ? extra->scalemode : QTI_SCALE_NONE;
    if (mode == QTI_SCALE_RECT && extra->rect)
        return stretched_over(*extra->rect, image);
    if (mode == QTI_SCALE_OFFSCREEN && offscreen)
        return stretched_over(offscreen->bounds, image);
    Placement placement;
    if (mode == QTI_SCALE_MATRIX && extra->matrix)
        for (int i = 0; i < 3; i++)
            for (int j = 0; j < 3; j++)
                placement.m[i][j] = std::ldexp(extra->matrix->matrix[i][j], j == 2 ? -30 : -16);
    return placement;
}

// An offscreen from (0, 0) to the far corner of the placed picture.
int32_t make_offscreen(t_qti_offscreen** offscreen, int32_t format, const juce::Image& image, const Placement& placement)
{
    Rect bounds = { 0, 0, 1, 1 };
    for (int x : { 0, image.getWidth() })
        for (int y : { 0, image.getHeight() }) {
            auto corner = placement.apply(x, y);
            if (!(std::round(corner.x) <= longest_side && std::round(corner.y) <= longest_side))
                return -1;
            bounds.right = int16_t(std::max<double>(bounds.right, std::round(corner.x)));
            bounds.bottom = int16_t(std::max<double>(bounds.bottom, std::round(corner.y)));
        }
    return qti_offscreen_new(offscreen, format, &bounds);
}

using Color = std::array<uint8_t, 4>;      // blue, green, red, alpha

Color pixel_at(const juce::Image::BitmapData& pixels, int x, int y)
{
    auto* pixel = pixels.getPixelPointer(std::clamp(x, 0, pixels.width - 1), std::clamp(y, 0, pixels.height - 1));
    return { pixel[0], pixel[1], pixel[2], pixels.pixelFormat == juce::Image::ARGB ? pixel[3] : uint8_t(255) };
}

// The colour at a point of the picture, between those of the four nearest pixels.
Color color_at(const juce::Image::BitmapData& pixels, juce::Point<double> point)
{
    int x = int(point.x + 0.5) - 1, y = int(point.y + 0.5) - 1;
    double across = point.x - 0.5 - x, down = point.y - 0.5 - y;
    Color color = pixel_at(pixels, x, y);
    if (across == 0 && down == 0)
        return color;
    Color right = pixel_at(pixels, x + 1, y), below = pixel_at(pixels, x, y + 1), far = pixel_at(pixels, x + 1, y + 1);
    for (size_t i = 0; i < color.size(); i++)
        color[i] = uint8_t(std::lerp(std::lerp(color[i], right[i], across), std::lerp(below[i], far[i], across), down) + 0.5);
    return color;
}

void draw(const juce::Image& image, const Placement& placement, t_qti_offscreen& offscreen)
{
    auto inverse = placement.inverted();
    if (!inverse)
        return;
    juce::Image::BitmapData pixels(image, juce::Image::BitmapData::readOnly);
    auto* to = offscreen.pixels.get();
    for (int y = offscreen.bounds.top; y < offscreen.bounds.bottom; y++)
        for (int x = offscreen.bounds.left; x < offscreen.bounds.right; x++, to += 4) {
            auto point = inverse->apply(x + 0.5, y + 0.5);
            if (!(point.x >= 0 && point.x < pixels.width && point.y >= 0 && point.y < pixels.height))
                continue;
            auto color = color_at(pixels, point);
            if (offscreen.format == QTI_BGRA)
                std::ranges::copy(color, to);
            else
                std::ranges::reverse_copy(color, to);
        }
}

// Many programs write an alpha channel of zeros where they mean none.
void make_opaque_unless_alpha_is_used(t_qti_offscreen& offscreen, bool has_alpha)
{
    size_t size = size_t(offscreen.width()) * size_t(offscreen.height()) * 4, first = offscreen.format == QTI_BGRA ? 3 : 0;
    for (size_t i = first; has_alpha && i < size; i += 4)
        if (offscreen.pixels[i] != 0)
            return;
    for (size_t i = first; i < size; i += 4)
        offscreen.pixels[i] = 255;
}

Picture decode(const std::string& file, double milliseconds)
{
    std::span bytes(reinterpret_cast<const uint8_t*>(file.data()), file.size());
    if (auto picture = read_png_or_jpeg(bytes))
        return *picture;
    auto* type = pixbuf_type_of(bytes);
    if (!type)
        return {};
    if (qtimage_checkquicktime())
        return read_with_pixbuf(bytes, type, milliseconds);
    post("qtimage_open: quicktime is not installed");
    return {};
}

template<class T> int32_t copy_value(T* to, const T* from)
{
    if (!to || !from)
        return -1;
    *to = *from;
    return 0;
}

template<class T> int32_t set_field(t_qti_extra* extra, T t_qti_extra::*field, T value)
{
    return extra ? copy_value(&(extra->*field), &value) : -1;
}

template<class T> int32_t get_field(const t_qti_extra* extra, T t_qti_extra::*field, T* value)
{
    return extra ? copy_value(value, &(extra->*field)) : -1;
}

template<class T> T* new_block(const T& value)
{
    auto* block = static_cast<T*>(sysmem_newptr(sizeof(T)));
    copy_value(block, &value);
    return block;
}

}

int32_t qtimage_open(const char* name, t_pathid path, t_qti_offscreen** offscreen, const t_qti_extra* extra) noexcept
{
    int32_t format = extra ? extra->pixelformat : QTI_ARGB;
    if (!name || !offscreen || !is_known_format(format))
        return -1;
    std::string file;
    if (int32_t result = read_file(name, path, file))
        return result;
    auto [image, is_complete] = decode(file, extra ? extra->time : 0);
    if (!image.isValid() || !is_complete || std::max(image.getWidth(), image.getHeight()) > longest_side)
        return -1;

    auto placement = placement_of(image, extra, *offscreen);
    if (int32_t result = *offscreen ? 0 : make_offscreen(offscreen, format, image, placement))
        return result;
    draw(image, placement, **offscreen);
    make_opaque_unless_alpha_is_used(**offscreen, image.hasAlphaChannel());
    return 0;
}

int32_t qtimage_getrect() noexcept
{
    post_bug("qtimage_getrect: need to fix for windows");
    return -1;
}

int32_t handle2tempfile() noexcept
{
    post_bug("handle2tempfile: needs to be done for windows");
    return -1;
}

// ---- offscreens --------------------------------------------------------------------------------------------------

int32_t qti_offscreen_new(t_qti_offscreen** offscreen, int32_t pixelformat, const Rect* bounds) noexcept
{
    if (!offscreen || !bounds || !is_known_format(pixelformat) || bounds->right <= bounds->left || bounds->bottom <= bounds->top)
        return -1;
    t_qti_offscreen made = { *bounds, pixelformat };
    if (can_be_held(made.width(), made.height()))
        made.pixels.reset(new (std::nothrow) uint8_t[size_t(made.width()) * size_t(made.height()) * 4]());
    if (!made.pixels)
        return QTI_NO_MEMORY;
    *offscreen = new t_qti_offscreen(std::move(made));
    return 0;
}

int32_t qti_offscreen_bounds(const t_qti_offscreen* offscreen, Rect* bounds) noexcept
{
    return offscreen ? copy_value(bounds, &offscreen->bounds) : -1;
}

uint8_t* qti_offscreen_pixels(t_qti_offscreen* offscreen, int32_t* rowbytes) noexcept
{
    if (rowbytes)
        *rowbytes = offscreen ? offscreen->width() * 4 : 0;
    return offscreen ? offscreen->pixels.get() : nullptr;
}

void qti_offscreen_free(t_qti_offscreen* offscreen) noexcept { delete offscreen; }

// ---- options -----------------------------------------------------------------------------------------------------

t_qti_extra* qti_extra_new() noexcept
{
    constexpr t_qti_matrix identity = { { { 1 << 16, 0, 0 }, { 0, 1 << 16, 0 }, { 0, 0, 1 << 30 } } };
    auto* extra = new_block(t_qti_extra { .pixelformat = QTI_ARGB });
    if (extra) {
        extra->matrix = new_block(identity);
        extra->rect = new_block(Rect {});
    }
    return extra;
}

void qti_extra_free(t_qti_extra* extra) noexcept
{
    if (!extra)
        return;
    sysmem_freeptr(extra->matrix);
    sysmem_freeptr(extra->rect);
    sysmem_freeptr(extra);
}

int32_t qti_extra_flags_set(t_qti_extra* extra, int32_t flags) noexcept { return set_field(extra, &t_qti_extra::flags, flags); }
int32_t qti_extra_time_set(t_qti_extra* extra, double time) noexcept { return set_field(extra, &t_qti_extra::time, time); }
int32_t qti_extra_time_get(const t_qti_extra* extra, double* time) noexcept { return get_field(extra, &t_qti_extra::time, time); }
int32_t qti_extra_rect_set(t_qti_extra* extra, const Rect* rect) noexcept { return extra ? copy_value(extra->rect, rect) : -1; }
int32_t qti_extra_rect_get(const t_qti_extra* extra, Rect* rect) noexcept { return extra ? copy_value(rect, extra->rect) : -1; }

int32_t qti_extra_flags_get(const t_qti_extra* extra, int32_t* flags) noexcept
{
    return get_field(extra, &t_qti_extra::flags, flags);
}

int32_t qti_extra_scalemode_set(t_qti_extra* extra, int32_t scalemode) noexcept
{
    return set_field(extra, &t_qti_extra::scalemode, scalemode);
}

int32_t qti_extra_scalemode_get(const t_qti_extra* extra, int32_t* scalemode) noexcept
{
    return get_field(extra, &t_qti_extra::scalemode, scalemode);
}

int32_t qti_extra_matrix_set(t_qti_extra* extra, const t_qti_matrix* matrix) noexcept
{
    return extra ? copy_value(extra->matrix, matrix) : -1;
}

int32_t qti_extra_matrix_get(const t_qti_extra* extra, t_qti_matrix* matrix) noexcept
{
    return extra ? copy_value(matrix, extra->matrix) : -1;
}

int32_t qti_extra_pixelformat_set(t_qti_extra* extra, int32_t pixelformat) noexcept
{
    return pixelformat != 0 ? set_field(extra, &t_qti_extra::pixelformat, pixelformat) : -1;
}

int32_t qti_extra_pixelformat_get(const t_qti_extra* extra, int32_t* pixelformat) noexcept
{
    return get_field(extra, &t_qti_extra::pixelformat, pixelformat);
}
