#include "graphics/images/surface.h"

#include <kiv/memory.h>

namespace {

constexpr int64_t most_pixels = int64_t(1) << 27;

juce::Image::PixelFormat format_of(int32_t format)
{
    if (format == SURFACE_ARGB)
        return juce::Image::ARGB;
    return format == SURFACE_RGB ? juce::Image::RGB : juce::Image::SingleChannel;
}

// Pixels in the caller's memory.
class ForeignPixels : public juce::ImagePixelData {
public:
    ForeignPixels(
        uint8_t* data, int32_t format, int32_t width, int32_t height, int32_t rowbytes, void (*release)(void*), void* argument)
        : ImagePixelData(format_of(format), width, height)
        , m_data(data)
        , m_row_bytes(rowbytes)
        , m_release(release)
        , m_argument(argument)
    {
    }
    ~ForeignPixels() override
    {
        if (m_release)
            m_release(m_argument);
    }

    std::unique_ptr<juce::LowLevelGraphicsContext> createLowLevelContext() override
    {
        sendDataChangeMessage();
        return std::make_unique<juce::LowLevelGraphicsSoftwareRenderer>(juce::Image(Ptr(this)));
    }

    Ptr clone() override
    {
        juce::Image copy(pixelFormat, width, height, false);
        juce::Image::BitmapData from(juce::Image(Ptr(this)), juce::Image::BitmapData::readOnly);
        juce::Image::BitmapData to(copy, juce::Image::BitmapData::writeOnly);
        for (int y = 0; y < height; y++)
            memcpy(to.getLinePointer(y), from.getLinePointer(y), size_t(width) * size_t(from.pixelStride));
        return copy.getPixelData();
    }

    std::unique_ptr<juce::ImageType> createType() const override { return std::make_unique<juce::SoftwareImageType>(); }

    void initialiseBitmapData(juce::Image::BitmapData& bitmap, int x, int y, juce::Image::BitmapData::ReadWriteMode mode) override
    {
        bitmap.pixelFormat = pixelFormat;
        bitmap.pixelStride = pixelFormat == juce::Image::ARGB ? 4 : pixelFormat == juce::Image::RGB ? 3 : 1;
        bitmap.lineStride = m_row_bytes;
        bitmap.data = m_data + ptrdiff_t(y) * m_row_bytes + x * bitmap.pixelStride;
        bitmap.size = size_t(std::abs(m_row_bytes)) * size_t(height - y);
        if (mode != juce::Image::BitmapData::readOnly)
            sendDataChangeMessage();
    }

private:
    uint8_t* m_data;
    int32_t m_row_bytes;
    void (*m_release)(void*);
    void* m_argument;
};

bool is_within(const t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height)
{
    return s && s->image.isValid() && x >= 0 && y >= 0 && width > 0 && height > 0 && width <= s->image.getWidth() - x
        && height <= s->image.getHeight() - y;
}

// The part of an area that lies in the image, whatever the numbers.
juce::Rectangle<int> visible_part(const t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height)
{
    auto edge = [](int64_t at, int end) { return static_cast<int>(std::clamp<int64_t>(at, 0, end)); };
    int w = s->image.getWidth(), h = s->image.getHeight();
    return juce::Rectangle<int>::leftTopRightBottom(
        edge(x, w), edge(y, h), edge(int64_t(x) + width, w), edge(int64_t(y) + height, h));
}

}

bool can_be_held(int64_t width, int64_t height)
{
    return width > 0 && height > 0 && width <= most_pixels && height <= most_pixels / width;
}

juce::Graphics* t_jsurface::get_graphics()
{
    if (!graphics && image.isValid()) {
        own_graphics = std::make_unique<juce::Graphics>(image);
        graphics = own_graphics.get();
        graphics->setOrigin(jgraphics_round(offset_x), jgraphics_round(offset_y));
    }
    return graphics;
}

t_jsurface* jgraphics_surface_from_juceimage(const juce::Image& image)
{
    if (!image.isValid())
        return nullptr;
    auto* s = new t_jsurface;
    s->image = image;
    return s;
}

t_jsurface* jgraphics_image_surface_create(int32_t format, int32_t width, int32_t height) noexcept
{
    width = width ? width : 1;
    height = height ? height : 1;
    return can_be_held(width, height) ? jgraphics_surface_from_juceimage({ format_of(format), width, height, true }) : nullptr;
}

t_jsurface* jgraphics_image_surface_create_for_data(
    void* data, int32_t format, int32_t width, int32_t height, int32_t rowbytes, void (*release)(void*), void* argument) noexcept
{
    if (!data || !can_be_held(width, height))
        return nullptr;
    return jgraphics_surface_from_juceimage(
        juce::Image(new ForeignPixels(static_cast<uint8_t*>(data), format, width, height, rowbytes, release, argument)));
}

t_jsurface* jgraphics_image_surface_create_for_data_premult(
    void* data, int32_t format, int32_t width, int32_t height, int32_t rowbytes, void (*release)(void*), void* argument) noexcept
{
    if (format == SURFACE_ARGB && data && can_be_held(width, height))
        for (int32_t y = 0; y < height; y++) {
            auto* pixel = static_cast<uint8_t*>(data) + ptrdiff_t(y) * rowbytes;
            for (int32_t x = 0; x < width; x++, pixel += 4) {
                int alpha = pixel[3];
                for (int i = 0; i < 3 && alpha < 255; i++)
                    pixel[i] = alpha ? static_cast<uint8_t>((pixel[i] * alpha + 127) >> 8) : 0;
            }
        }
    return jgraphics_image_surface_create_for_data(data, format, width, height, rowbytes, release, argument);
}

t_jsurface* jgraphics_image_surface_create_from_filedata(const void* data, size_t size) noexcept
{
    return jgraphics_surface_from_juceimage(read_image(data, size));
}

t_jsurface* jgraphics_image_surface_create_from_resource(const t_resource* module, const char* name) noexcept
{
    const void* data = nullptr;
    size_t size = 0;
    jgraphics_get_resource_data(module, name, 0, 0, &data, &size);
    return jgraphics_image_surface_create_from_filedata(data, size);
}

t_jsurface* jgraphics_surface_reference(t_jsurface* s) noexcept { return reference(s); }
void jgraphics_surface_destroy(t_jsurface* s) noexcept { release(s); }

int32_t jgraphics_image_surface_get_width(const t_jsurface* s) noexcept { return s ? s->image.getWidth() : 0; }
int32_t jgraphics_image_surface_get_height(const t_jsurface* s) noexcept { return s ? s->image.getHeight() : 0; }

void jgraphics_image_surface_get_pixel(const t_jsurface* s, int32_t x, int32_t y, t_jrgba* color) noexcept
{
    *color = jrgba_from_argb(s ? s->image.getPixelAt(x, y).getARGB() : 0);
}

void jgraphics_image_surface_set_pixel(t_jsurface* s, int32_t x, int32_t y, t_jrgba color) noexcept
{
    if (s)
        s->image.setPixelAt(x, y, color_of(color));
}

uint8_t* jgraphics_image_surface_lockpixels(
    t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height, int32_t* linestride, int32_t* pixelstride) noexcept
{
    if (s)
        s->lock.reset();
    if (!is_within(s, x, y, width, height))
        return nullptr;
    s->lock = std::make_unique<juce::Image::BitmapData>(s->image, x, y, width, height, juce::Image::BitmapData::readWrite);
    if (linestride)
        *linestride = s->lock->lineStride;
    if (pixelstride)
        *pixelstride = s->lock->pixelStride;
    return s->lock->data;
}

uint8_t* jgraphics_image_surface_lockpixels_readonly(
    t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height, int32_t* linestride, int32_t* pixelstride) noexcept
{
    return jgraphics_image_surface_lockpixels(s, x, y, width, height, linestride, pixelstride);
}

void jgraphics_image_surface_unlockpixels(t_jsurface* s) noexcept
{
    if (s)
        s->lock.reset();
}

void jgraphics_image_surface_unlockpixels_readonly(t_jsurface* s, const void*) noexcept
{
    jgraphics_image_surface_unlockpixels(s);
}

void jgraphics_image_surface_clear(t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height) noexcept
{
    if (s && s->image.isValid())
        s->image.clear(visible_part(s, x, y, width, height));
}

void jgraphics_image_surface_scroll(
    t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height, int32_t dx, int32_t dy, t_jpath** exposed) noexcept
{
    if (!s || !s->image.isValid())
        return;
    auto area = visible_part(s, x, y, width, height);
    dx = std::clamp(dx, -s->image.getWidth(), s->image.getWidth());
    dy = std::clamp(dy, -s->image.getHeight(), s->image.getHeight());
    if (exposed) {
        juce::RectangleList<int> uncovered(area);
        uncovered.subtract(area.translated(dx, dy));
        *exposed = new t_jpath { uncovered.toPath() };
    }
    s->image.moveImageSection(area.getX() + dx, area.getY() + dy, area.getX(), area.getY(), area.getWidth(), area.getHeight());
}

void jgraphics_surface_get_device_offset(const t_jsurface* s, double* x, double* y) noexcept
{
    if (s && x)
        *x = s->offset_x;
    if (s && y)
        *y = s->offset_y;
}

void jgraphics_surface_set_device_offset(t_jsurface* s, double x, double y) noexcept
{
    if (!s || !are_finite(x, y))
        return;
    if (s->graphics)
        s->graphics->setOrigin(jgraphics_round(x - s->offset_x), jgraphics_round(y - s->offset_y));
    s->offset_x = x;
    s->offset_y = y;
}

void jgraphics_write_image_surface_to_filedata(const t_jsurface* s, int32_t fileformat, void** data, size_t* size) noexcept
{
    juce::MemoryBlock encoded;
    if (s && s->image.isValid() && fileformat == SURFACE_FILE_PNG)
        encoded = png_data(s->image, 0);
    if (s && s->image.isValid() && fileformat == SURFACE_FILE_JPEG) {
        juce::MemoryOutputStream stream(encoded, false);
        juce::JPEGImageFormat().writeImageToStream(s->image, stream);
    }
    *size = encoded.getSize();
    *data = sysmem_newptr(encoded.getSize());
    if (*data)
        encoded.copyTo(*data, 0, encoded.getSize());
}

void jgraphics_getfiletypes(void*, int32_t* count, const uint32_t** types, char* was_allocated) noexcept
{
    static constexpr auto known = [] {
        constexpr char names[] =
            "MooVsooVTVexMPG MPEGVfW dvc!FLI GIFfBINAqmedCachSWFLRTSPSDP SwaT.SMIJPEG3DMFMPGvMPGxBMP 8BPSPNGf"
            "PNG qdgxqtifSGI TPICTIFFFLI PICSPICTsvg ";
        std::array<uint32_t, sizeof names / 4> codes {};
        for (size_t i = 0; i < codes.size() * 4; i++)
            codes[i / 4] = codes[i / 4] << 8 | static_cast<uint8_t>(names[i]);
        return codes;
    }();
    *count = known.size();
    *types = known.data();
    *was_allocated = 0;
}

int32_t jgraphics_get_resource_data(
    const t_resource* module, const char* name, t_word, t_word, const void** data, size_t* size) noexcept
{
    for (; name && module && module->name; module++)
        if (strcasecmp(module->name, name) == 0) {
            *data = module->data;
            if (module->data)
                *size = module->size;
            break;
        }
    return 0;
}
