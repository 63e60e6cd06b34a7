#include "patcherview/editing/clipboard_image.h"

#include <cstring>

#include "graphics/images/surface.h"
#include "ui/input/text_clipboard.h"

constexpr size_t header_size = 40;

// The last picture that was copied here, in both forms: it comes back byte for byte.
static std::string own_bitmap, own_png;

// The pixels follow the header, and the lowest line comes first.
t_jsurface* surface_of_bitmap(t_handle bitmap)
{
    if (sysmem_handlesize(bitmap) < header_size)
        return nullptr;
    auto number_at = [&](size_t place) {
        int32_t value;
        std::memcpy(&value, bitmap->data + place, sizeof value);
        return value;
    };
    int64_t width = number_at(4), height = number_at(8);
    bool has_alpha = (number_at(12) >> 16) != 24;
    int64_t row = has_alpha ? width * 4 : (width * 3 + 3) / 4 * 4;
    if (width <= 0 || height <= 0 || height > int64_t(sysmem_handlesize(bitmap) - header_size) / row)
        return nullptr;
    char* top = bitmap->data + header_size + row * (height - 1);
    return jgraphics_image_surface_create_for_data(
        top, has_alpha ? SURFACE_ARGB : SURFACE_RGB, int32_t(width), int32_t(height), int32_t(-row),
        [](void* handle) { sysmem_freehandle(static_cast<t_handle>(handle)); }, bitmap);
}

bool clipboard_setbitmap(std::string_view bitmap)
{
    auto* copy = sysmem_newhandle(bitmap.size());
    if (!copy)
        return false;
    bitmap.copy(copy->data, bitmap.size());
    auto* surface = surface_of_bitmap(copy);
    if (!surface) {
        sysmem_freehandle(copy);
        return false;
    }
    auto png = png_data(surface->image, 0);
    jgraphics_surface_destroy(surface);
    own_bitmap = bitmap;
    own_png.assign(png.begin(), png.end());
    return copy_bytes_to_clipboard(SelectionKind::PNG, own_png);
}

std::string clipboard_bitmap()
{
    auto png = clipboard_bytes(SelectionKind::PNG);
    if (png.empty() || png == own_png)
        return png.empty() ? png : own_bitmap;
    auto image = read_image(png.data(), png.size()).convertedToFormat(juce::Image::ARGB);
    if (image.isNull())
        return {};
    constexpr int32_t planes_and_bits = 1 | 32 << 16;
    const int32_t header[header_size / 4] { header_size, image.getWidth(), image.getHeight(), planes_and_bits };
    std::string bitmap(reinterpret_cast<const char*>(header), header_size);
    juce::Image::BitmapData pixels(image, juce::Image::BitmapData::readOnly);
    for (int y = pixels.height; y-- > 0;)
        bitmap.append(reinterpret_cast<const char*>(pixels.getLinePointer(y)), size_t(pixels.width) * 4);
    return bitmap;
}
