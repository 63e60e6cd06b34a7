// Where an image's pixels come from, and the messages that edit them.
#include "graphics/sketch/image.h"

#include <kiv/imageimport.h>
#include <kiv/post.h>

#include <cstdlib>
#include <cstring>

#include "core/atoms/known_symbols.h"
#include "files/paths/names.h"
#include "graphics/objects/to_mgraphics.h"
#include "graphics/sketch/sketch.h"

CopySource::CopySource(Arguments arguments)
    : m_sketch(arguments.instance<Sketch>(0))
{
    if (auto* image = arguments.instance<SketchImage>(0))
        m_bitmap = image->bitmap();
    else if (m_sketch && m_sketch->canvas)
        m_bitmap = &m_sketch->canvas->bitmap();
}

bool CopySource::is_doubled() const { return m_sketch && m_sketch->scale() == 2; }

const Bitmap& CopySource::read(const Area& area) const
{
    if (!m_sketch)
        return *m_bitmap;
    release_lent_context();
    return m_sketch->canvas->read(area);
}

BlockCopy block_copy_in(Arguments n)
{
    return { n.integer(0), n.integer(1), n.integer(2), n.integer(3), n.integer(4), n.integer(5) };
}

// ---- edits -------------------------------------------------------------------------------------------------------

namespace {

constexpr Rgba opaque_black = { 0, 0, 0, 1 };

uint8_t clamped_byte(int64_t value) { return uint8_t(std::clamp<int64_t>(value, 0, 255)); }

std::optional<Channel> channel_in(Arguments a, size_t index)
{
    constexpr std::string_view names[] = { "blue", "green", "red", "alpha" };
    auto found = std::ranges::find(names, a.word(index, "red"));
    return found != std::end(names) ? std::optional(Channel(found - names)) : std::nullopt;
}

void clear(Bitmap& image, Arguments a) { image.fill(a.numbers<4>(opaque_black)); }
void set_pixel(Bitmap& image, Arguments a) { image.put_pixel(a.integer(0), a.integer(1), a.from(2).numbers<4>(opaque_black)); }

void clear_channel(Bitmap& image, Arguments a)
{
    uint8_t value = byte_of(a.number(1, 1));
    if (auto channel = channel_in(a, 0))
        image.for_each_pixel(image.bounds(), [&](uint8_t* pixel) { pixel[*channel] = value; });
}

void adjust_channel(Bitmap& image, Arguments a)
{
    int64_t scale = truncated(a.number(1, 1) * 256), offset = truncated(a.number(2) * 255);
    if (auto channel = channel_in(a, 0))
        image.for_each_pixel(
            image.bounds(), [&](uint8_t* pixel) { pixel[*channel] = clamped_byte(offset + (scale * pixel[*channel] >> 8)); });
}

void alpha_chroma(Bitmap& image, Arguments a)
{
    int red = byte_of(a.number(0)), green = byte_of(a.number(1)), blue = byte_of(a.number(2));
    int64_t tolerance = truncated(std::abs(a.number(3)) * 256), fade = truncated(std::abs(a.number(4)) * 256);
    uint8_t lower = byte_of(a.number(5)), upper = byte_of(a.number(6, 1));
    image.for_each_pixel(image.bounds(), [&](uint8_t* pixel) {
        int64_t beyond = std::abs(pixel[RED] - red) + std::abs(pixel[GREEN] - green) + std::abs(pixel[BLUE] - blue) - tolerance;
        if (beyond <= 0)
            pixel[ALPHA] = lower;
        else if (beyond >= fade)
            pixel[ALPHA] = upper;
        else
            pixel[ALPHA] = uint8_t(lower + (beyond * 256 / fade * (upper - lower) >> 8));
    });
}

void copy_block(Bitmap& image, const CopySource& source, BlockCopy copy)
{
    if (source.is_sketch())
        copy.flags |= BlockCopy::IGNORE_ALPHA;
    if (source.is_doubled())
        copy.flags |= BlockCopy::SOURCE_DOUBLED;
    if (auto areas = source.bitmap() ? copy.clipped(*source.bitmap(), image) : std::nullopt)
        copy.run(source.read(areas->source), image, *areas);
}

void copy_pixels(Bitmap& image, Arguments a) { copy_block(image, CopySource(a), block_copy_in(a.from(1))); }

void blend_pixels(Bitmap& image, Arguments a)
{
    auto copy = block_copy_in(a.from(2));
    copy.flags = BlockCopy::BLEND;
    copy.opacity = a.number(1, 1);
    copy_block(image, CopySource(a), copy);
}

// `options` are the source's channel, the image's, and whether the source is inverted. A weight of 256 copies.
void mix_channel(Bitmap& image, const SketchImage* other, int64_t weight, Arguments options)
{
    auto* source = other ? other->bitmap() : nullptr;
    auto from = channel_in(options, 0), to = channel_in(options, 1);
    if (!source || !from || !to)
        return;
    int inversion = options.integer(2) != 0 ? 255 : 0;
    auto shared = image.bounds().within(source->bounds());
    for (int64_t y = 0; y < shared.bottom; y++)
        for (int64_t x = 0; x < shared.right; x++) {
            uint8_t& value = image.at(x, y)[*to];
            value = clamped_byte((weight * (source->at(x, y)[*from] ^ inversion) + (256 - weight) * value) >> 8);
        }
}

void copy_channel(Bitmap& image, Arguments a) { mix_channel(image, a.instance<SketchImage>(0), 256, a.from(1)); }

void blend_channel(Bitmap& image, Arguments a)
{
    mix_channel(image, a.instance<SketchImage>(0), truncated(a.number(1, 1) * 256), a.from(2));
}

void flip(Bitmap& image, Arguments a)
{
    auto row = [&](int64_t y) { return std::span(reinterpret_cast<uint32_t*>(image.at(0, y)), size_t(image.width)); };
    if (a.integer(0, 1) != 0)
        for (int64_t y = 0; y < image.height; y++)
            std::ranges::reverse(row(y));
    if (a.integer(1, 1) != 0)
        for (int64_t y = 0; y < image.height / 2; y++)
            std::ranges::swap_ranges(row(y), row(image.height - 1 - y));
}

// Null when there is no memory for it. The rows are given from the top, with the bytes of a pixel in a bitmap's order.
std::unique_ptr<Bitmap> bitmap_from_rows(const uint8_t* rows, int32_t width, int32_t height, int32_t rowbytes)
{
    auto bitmap = sketch_bitmap_new(width, height);
    for (int64_t y = 0; bitmap && y < height; y++)
        std::memcpy(bitmap->at(0, y), rows + y * rowbytes, size_t(width) * 4);
    return bitmap;
}

}

template<void (*edit)(Bitmap&, Arguments)> void SketchImage::apply(t_symbol*, kiv::Atoms atoms)
{
    if (m_bitmap)
        edit(*m_bitmap, atoms);
}

int32_t SketchImage::get_pixel(t_symbol*, kiv::Atoms atoms, t_atom* answer)
{
    Arguments a = atoms;
    auto color = opaque_black;
    if (m_bitmap)
        m_bitmap->get_pixel(a.integer(0), a.integer(1), color);
    return answer_list(answer, color[0], color[1], color[2], color[3]);
}

// ---- new bitmaps -------------------------------------------------------------------------------------------------

SketchImage::SketchImage(Arguments arguments)
{
    bool has_source = arguments.has(0) && !arguments.is_number(0);
    if (auto size = arguments.from(has_source ? 1 : 0); size.has(0)) {
        m_size[0] = std::max(size.integer(0), 1);
        m_size[1] = std::max(size.integer(1, m_size[0]), 1);
    }
    if (!has_source)
        make_new_image();
    else if (arguments.atoms()[0].type == ATOM_OBJECT)
        copy_object(arguments);
    else
        read(nullptr, arguments.atoms());
}

void SketchImage::closed()
{
    m_surface = {};
    m_bitmap.reset();
}

bool SketchImage::replace_bitmap(std::unique_ptr<Bitmap> bitmap)
{
    if (!bitmap) {
        error("sketch_image: could not create image");
        return false;
    }
    m_size[0] = bitmap->width;
    m_size[1] = bitmap->height;
    m_surface = {};
    m_bitmap = std::move(bitmap);
    return true;
}

void SketchImage::make_new_image()
{
    closed();
    if (replace_bitmap(sketch_bitmap_new(m_size[0], m_size[1])))
        m_bitmap->fill(opaque_black);
}

void SketchImage::set_size(kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    m_size[0] = atom_getlong(&atoms[0]);
    m_size[1] = atoms.size() > 1 ? atom_getlong(&atoms[1]) : m_size[0];
    make_new_image();
}

void SketchImage::copy_object(Arguments arguments)
{
    auto* object = arguments.object(0);
    if (CopySource source(arguments); source.bitmap()) {
        int32_t scale = source.is_doubled() ? 2 : 1;
        if (replace_bitmap(sketch_bitmap_new(source.bitmap()->width / scale, source.bitmap()->height / scale)))
            copy_block(*m_bitmap, source, {});
    } else if (auto* name = object_classname(object); name == sym::mgraphics || name == sym::mgraphics_pattern) {
        copy_surface(to_mgraphics::get_surface_private(object));
    } else {
        make_new_image();
    }
}

void SketchImage::copy_surface(t_jsurface* surface)
{
    int32_t width = jgraphics_image_surface_get_width(surface), height = jgraphics_image_surface_get_height(surface);
    int32_t rowbytes = 0, pixel_size = 0;
    auto* rows = jgraphics_image_surface_lockpixels_readonly(surface, 0, 0, width, height, &rowbytes, &pixel_size);
    if (rows && pixel_size == 4)
        replace_bitmap(bitmap_from_rows(rows, width, height, rowbytes));
    jgraphics_image_surface_unlockpixels_readonly(surface, rows);
}

void SketchImage::read(t_symbol*, kiv::Atoms atoms)
{
    auto file = Arguments(atoms).word(0);
    char name[name_size];
    t_pathid path = 0;
    if (!put_name(name, file) || locatefile_extended(name, &path, nullptr, nullptr, 0) != 0) {
        error("sketch_image: can't find file %s", file.data());
        return;
    }
    const t_qti_extra options = { .pixelformat = QTI_BGRA };
    t_qti_offscreen* picture = nullptr;
    if (int32_t result = qtimage_open(name, path, &picture, &options)) {
        if (!m_bitmap)
            make_new_image();
        if (result == QTI_NO_MEMORY)
            error("sketch_image: not enough memory to open %s", file.data());
        else
            error("sketch_image: %s error %d opening file", file.data(), result);
        return;
    }
    Rect bounds = {};
    int32_t rowbytes = 0;
    qti_offscreen_bounds(picture, &bounds);
    auto* rows = qti_offscreen_pixels(picture, &rowbytes);
    replace_bitmap(bitmap_from_rows(rows, bounds.right, bounds.bottom, rowbytes));
    qti_offscreen_free(picture);
}

void SketchImage::swap_xy()
{
    if (!m_bitmap)
        return;
    auto swapped = sketch_bitmap_new(m_bitmap->height, m_bitmap->width);
    for (int64_t y = 0; swapped && y < swapped->height; y++)
        for (int64_t x = 0; x < swapped->width; x++)
            std::memcpy(swapped->at(x, y), m_bitmap->at(y, x), 4);
    replace_bitmap(std::move(swapped));
}

void SketchImage::scale(t_symbol*, kiv::Atoms atoms)
{
    Arguments a = atoms;
    if (!m_bitmap || !a.has(0))
        return;
    auto scaled = sketch_bitmap_new(std::max(a.integer(0), 4), std::max(a.integer(1, a.integer(0)), 4));
    if (scaled)
        bitwrap_interp(m_bitmap.get(), scaled.get(), bitwrap_mitchell_filter, 2);
    replace_bitmap(std::move(scaled));
}

t_jsurface* SketchImage::get_surface()
{
    if (m_surface || !m_bitmap)
        return m_surface.get();
    int32_t width = m_bitmap->width, height = m_bitmap->height;
    auto* rows = static_cast<uint8_t*>(std::malloc(size_t(width) * size_t(height) * 4));
    if (!rows)
        return nullptr;
    m_bitmap->for_each_pixel(m_bitmap->bounds(), [to = rows](const uint8_t* pixel) mutable {
        for (int channel = 0; channel < ALPHA; channel++)
            *to++ = uint8_t(pixel[channel] * pixel[ALPHA] >> 8);
        *to++ = pixel[ALPHA];
    });
    m_surface = Ref<t_jsurface>::adopt(
        jgraphics_image_surface_create_for_data(rows, SURFACE_ARGB, width, height, width * 4, std::free, rows));
    return m_surface.get();
}

void SketchImage::set_up()
{
    kiv::Class<SketchImage>("sketch_image", sym::nobox)
        .attribute<&SketchImage::m_size, &SketchImage::set_size>("size")
        .on<&SketchImage::read>("read")
        .on<&SketchImage::apply<clear>>("clear")
        .on<&SketchImage::apply<set_pixel>>("setpixel")
        .on<&SketchImage::get_pixel>("getpixel")
        .on<&SketchImage::apply<clear_channel>>("clearchannel")
        .on<&SketchImage::apply<adjust_channel>>("adjustchannel")
        .on<&SketchImage::apply<alpha_chroma>>("alphachroma")
        .on<&SketchImage::apply<copy_pixels>>("copypixels")
        .on<&SketchImage::apply<blend_pixels>>("blendpixels")
        .on<&SketchImage::apply<copy_channel>>("copychannel")
        .on<&SketchImage::apply<blend_channel>>("blendchannel")
        .on<&SketchImage::apply<flip>>("flip")
        .on<&SketchImage::swap_xy>("swapxy")
        .on<&SketchImage::scale>("scale")
        .on<&SketchImage::from_named_matrix>("fromnamedmatrix")
        .on<&SketchImage::to_named_matrix>("tonamedmatrix")
        .raw<&SketchImage::get_native>("getnative")
        .raw<&SketchImage::get_surface>("get_image_surface");
}
