// GIF, BMP, TIFF and TGA files, read by gdk-pixbuf. It is loaded when the first such file comes, since linking it would slow
// every start down. Its loaders are always named by type: left to itself it would try any that is installed.
#define GLIB_DISABLE_DEPRECATION_WARNINGS      // animations take their time as a GTimeVal
#include <dlfcn.h>
#include <gdk-pixbuf/gdk-pixbuf.h>

#include <algorithm>
#include <memory>

#include "graphics/images/picture.h"
#include "graphics/images/surface.h"

namespace {

using namespace std::string_view_literals;
using Bytes = std::span<const uint8_t>;

struct Pixbuf {
    void* library = dlopen("libgdk_pixbuf-2.0.so.0", RTLD_NOW);
    bool is_available = library;

    void* find(const char* name)
    {
        void* function = library ? dlsym(library, name) : nullptr;
        is_available = is_available && function;
        return function;
    }

#define FUNCTION(prefix, name) decltype(&prefix##name) name = reinterpret_cast<decltype(&prefix##name)>(find(#prefix #name))
    FUNCTION(g_, object_unref);
    FUNCTION(g_, signal_connect_data);
    FUNCTION(g_, error_free);
    FUNCTION(gdk_pixbuf_, loader_new_with_type);
    FUNCTION(gdk_pixbuf_, loader_set_size);
    FUNCTION(gdk_pixbuf_, loader_write);
    FUNCTION(gdk_pixbuf_, loader_close);
    FUNCTION(gdk_pixbuf_, loader_get_animation);
    FUNCTION(gdk_pixbuf_, animation_get_iter);
    FUNCTION(gdk_pixbuf_, animation_iter_advance);
    FUNCTION(gdk_pixbuf_, animation_iter_get_delay_time);
    FUNCTION(gdk_pixbuf_, animation_iter_on_currently_loading_frame);
    FUNCTION(gdk_pixbuf_, animation_iter_get_pixbuf);
    FUNCTION(gdk_pixbuf_, get_width);
    FUNCTION(gdk_pixbuf_, get_height);
    FUNCTION(gdk_pixbuf_, get_rowstride);
    FUNCTION(gdk_pixbuf_, get_has_alpha);
    FUNCTION(gdk_pixbuf_, read_pixels);
#undef FUNCTION
};

const Pixbuf& pixbuf()
{
    static const Pixbuf functions;
    return functions;
}

struct Unref {
    void operator()(void* object) const { pixbuf().object_unref(object); }
};
template<class T> using Owned = std::unique_ptr<T, Unref>;

// A loader of one file. Those for BMP and TGA take a file that was cut for a whole one, so the rows that arrive are noted.
class Loader {
public:
    explicit Loader(const char* type)
        : m_loader(pixbuf().loader_new_with_type(type, &m_error))
    {
    }
    ~Loader()
    {
        if (m_error)
            pixbuf().error_free(m_error);
    }

    // Null when not even a part could be read. The animation belongs to the loader; a still picture is one of a single frame.
    GdkPixbufAnimation* load(Bytes bytes)
    {
        if (!m_loader)
            return nullptr;
        connect("size-prepared", G_CALLBACK(check_size));
        connect("area-updated", G_CALLBACK(note_rows));
        bool is_written = pixbuf().loader_write(m_loader.get(), bytes.data(), bytes.size(), &m_error);
        m_has_all_rows = m_top <= 0 && m_bottom >= m_height;      // closing fills in what is missing
        m_has_failed = !pixbuf().loader_close(m_loader.get(), is_written ? &m_error : nullptr) || !is_written;
        return m_is_refused ? nullptr : pixbuf().loader_get_animation(m_loader.get());
    }

    bool has_failed() const { return m_has_failed; }
    bool has_all_rows() const { return m_has_all_rows; }

private:
    void connect(const char* signal, GCallback function)
    {
        pixbuf().signal_connect_data(m_loader.get(), signal, function, this, nullptr, GConnectFlags());
    }

    static void check_size(GdkPixbufLoader* loader, int width, int height, Loader* x)
    {
        x->m_height = height;
        x->m_is_refused = !can_be_held(width, height);
        if (x->m_is_refused)
            pixbuf().loader_set_size(loader, 0, 0);
    }

    static void note_rows(GdkPixbufLoader*, int, int y, int, int height, Loader* x)
    {
        x->m_top = std::min(x->m_top, y);
        x->m_bottom = std::max(x->m_bottom, y + height);
    }

    GError* m_error = nullptr;
    Owned<GdkPixbufLoader> m_loader;
    int m_height = 0;
    int m_top = INT_MAX;
    int m_bottom = 0;
    bool m_is_refused = false;
    bool m_has_failed = false;
    bool m_has_all_rows = false;
};

// Goes frame by frame and stops at the last one: given the time at once, the animation would loop.
void advance_to(GdkPixbufAnimationIter* frames, double milliseconds)
{
    int64_t time = 0;
    while (!pixbuf().animation_iter_on_currently_loading_frame(frames)) {
        int delay = pixbuf().animation_iter_get_delay_time(frames);
        time += delay;
        if (delay <= 0 || !(double(time) <= milliseconds) || time > INT_MAX)
            return;
        GTimeVal now = { time / 1000, time % 1000 * 1000 };
        pixbuf().animation_iter_advance(frames, &now);
    }
}

juce::Image image_of(const GdkPixbuf* frame, bool is_premultiplied)
{
    bool has_alpha = pixbuf().get_has_alpha(frame);
    juce::Image image(
        has_alpha ? juce::Image::ARGB : juce::Image::RGB, pixbuf().get_width(frame), pixbuf().get_height(frame), false);
    juce::Image::BitmapData pixels(image, juce::Image::BitmapData::writeOnly);
    for (int y = 0; y < pixels.height; y++) {
        auto* from = pixbuf().read_pixels(frame) + ptrdiff_t(y) * pixbuf().get_rowstride(frame);
        auto* to = pixels.getLinePointer(y);
        for (int x = 0; x < pixels.width; x++, from += has_alpha ? 4 : 3, to += pixels.pixelStride) {
            std::reverse_copy(from, from + 3, to);
            if (!has_alpha)
                continue;
            int alpha = to[3] = from[3];
            for (int i = 0; i < 3 && is_premultiplied && alpha > 0 && alpha < 255; i++)
                to[i] = uint8_t(std::min((to[i] * 255 + alpha / 2) / alpha, 255));
        }
    }
    return image;
}

// gdk-pixbuf sets memory aside for a BMP file's header, and for all before its pixels, by the sizes that the file names.
bool has_bmp_header(Bytes bytes)
{
    constexpr size_t pixels_place = 10, header_size = 14;
    return bytes.size() >= header_size + 4 && juce::ByteOrder::littleEndianInt(&bytes[pixels_place]) <= bytes.size()
        && juce::ByteOrder::littleEndianInt(&bytes[header_size]) <= bytes.size();
}

// A TGA file has no signature: its header must name a kind of picture, a depth and a size that make sense.
bool has_tga_header(Bytes bytes)
{
    auto is_among = [](int value, std::initializer_list<int> values) { return std::ranges::count(values, value) > 0; };
    return bytes.size() >= 18 && bytes[1] <= 1 && is_among(bytes[2], { 1, 2, 3, 9, 10, 11 })
        && is_among(bytes[16], { 8, 15, 16, 24, 32 }) && can_be_held(bytes[12] | bytes[13] << 8, bytes[14] | bytes[15] << 8);
}

}

const char* pixbuf_type_of(Bytes bytes)
{
    if (begins_with(bytes, "GIF8"))
        return "gif";
    if (begins_with(bytes, "BM"))
        return "bmp";
    if (begins_with(bytes, "II*\0"sv) || begins_with(bytes, "MM\0*"sv))
        return "tiff";
    return has_tga_header(bytes) ? "tga" : nullptr;
}

bool qtimage_checkquicktime() { return pixbuf().is_available; }

Picture read_with_pixbuf(Bytes bytes, const char* type, double milliseconds)
{
    if (type == "bmp"sv && !has_bmp_header(bytes))
        return {};
    Loader loader(type);
    auto* animation = loader.load(bytes);
    bool notices_cuts = type == "gif"sv || type == "tiff"sv;
    if (!animation)
        return {};
    GTimeVal start = {};
    Owned<GdkPixbufAnimationIter> frames(pixbuf().animation_get_iter(animation, &start));
    advance_to(frames.get(), milliseconds);
    auto* frame = pixbuf().animation_iter_get_pixbuf(frames.get());
    bool is_complete = !loader.has_failed() && (notices_cuts || loader.has_all_rows());
    return { frame ? image_of(frame, type == "tiff"sv) : juce::Image(), is_complete };
}
