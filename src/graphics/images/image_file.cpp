// Reading and writing picture files. JUCE's own readers let libpng and libjpeg go on after an error, which ends in a crash,
// so files are read here.
#include <csetjmp>
#include <cstdio>
#include <optional>
#include <span>

#include <jpeglib.h>      // wants <cstdio> before it

#include <jerror.h>
#include <png.h>
#include <zlib.h>

#include "graphics/images/picture.h"
#include "graphics/images/surface.h"

namespace {

using Bytes = std::span<const uint8_t>;

juce::Image read_png(Bytes bytes)
{
    png_image png = {};
    png.version = PNG_IMAGE_VERSION;
    std::unique_ptr<png_image, decltype(&png_image_free)> guard(&png, png_image_free);
    if (!png_image_begin_read_from_memory(&png, bytes.data(), bytes.size()) || !can_be_held(png.width, png.height))
        return {};

    png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;      // else 16 bits without a gamma count as linear, and come out pale
    bool has_alpha = png.format & PNG_FORMAT_FLAG_ALPHA;
    png.format = has_alpha ? PNG_FORMAT_BGRA : PNG_FORMAT_BGR;
    juce::Image image(has_alpha ? juce::Image::ARGB : juce::Image::RGB, int(png.width), int(png.height), true);
    juce::Image::BitmapData pixels(image, juce::Image::BitmapData::readWrite);
    return png_image_finish_read(&png, nullptr, pixels.data, pixels.lineStride, nullptr) ? image : juce::Image();
}

juce::Image premultiplied(juce::Image image)
{
    if (!image.isARGB())
        return image;
    juce::Image::BitmapData pixels(image, juce::Image::BitmapData::readWrite);
    for (int y = 0; y < pixels.height; y++)
        for (int x = 0; x < pixels.width; x++)
            reinterpret_cast<juce::PixelARGB*>(pixels.getPixelPointer(x, y))->premultiply();
    return image;
}

// An error leaves libjpeg by a jump, so nothing that needs a destructor may live in the function that the jump leaves.
class JpegReader {
public:
    JpegReader()
    {
        m_info.err = jpeg_std_error(&m_errors);
        m_errors.error_exit = [](j_common_ptr info) { std::longjmp(static_cast<JpegReader*>(info->client_data)->m_escape, 1); };
        m_errors.output_message = [](j_common_ptr) {};
        m_errors.emit_message = [](j_common_ptr info, int) {
            if (info->err->msg_code == JWRN_JPEG_EOF || info->err->msg_code == JWRN_HIT_MARKER)
                static_cast<JpegReader*>(info->client_data)->m_lacks_data = true;
        };
        m_info.client_data = this;
    }
    ~JpegReader() { jpeg_destroy_decompress(&m_info); }

    Picture read(Bytes bytes)
    {
        decode(bytes);
        return { m_image, !m_lacks_data && m_info.output_scanline == m_info.output_height };
    }

private:
    static constexpr int most_scans = 100;      // each scan goes over the whole picture once more

    void decode(Bytes bytes)
    {
        if (setjmp(m_escape))
            return;
        jpeg_create_decompress(&m_info);
        m_progress.progress_monitor = [](j_common_ptr info) {
            if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number > most_scans)
                info->err->error_exit(info);
        };
        m_info.progress = &m_progress;
        jpeg_mem_src(&m_info, bytes.data(), bytes.size());
        jpeg_read_header(&m_info, TRUE);
        if (!can_be_held(m_info.image_width, m_info.image_height))
            return;
        m_info.out_color_space = JCS_EXT_BGR;
        jpeg_start_decompress(&m_info);
        make_image();
        while (m_info.output_scanline < m_info.output_height) {
            JSAMPROW line = m_pixels->getLinePointer(int(m_info.output_scanline));
            jpeg_read_scanlines(&m_info, &line, 1);
        }
    }

    void make_image()
    {
        m_image = juce::Image(juce::Image::RGB, int(m_info.output_width), int(m_info.output_height), true);
        m_pixels.emplace(m_image, juce::Image::BitmapData::writeOnly);
    }

    jpeg_decompress_struct m_info = {};
    jpeg_error_mgr m_errors;
    jpeg_progress_mgr m_progress = {};
    std::jmp_buf m_escape;
    bool m_lacks_data = false;
    juce::Image m_image;
    std::optional<juce::Image::BitmapData> m_pixels;
};

}

bool begins_with(Bytes bytes, std::string_view signature)
{
    return bytes.size() >= signature.size() && memcmp(bytes.data(), signature.data(), signature.size()) == 0;
}

std::optional<Picture> read_png_or_jpeg(Bytes bytes)
{
    if (begins_with(bytes, "\x89PNG"))
        return Picture { read_png(bytes) };
    if (begins_with(bytes, "\xff\xd8"))
        return JpegReader().read(bytes);
    return {};
}

juce::Image read_image(const void* data, size_t size)
{
    Bytes bytes(static_cast<const uint8_t*>(data), data ? size : 0);
    if (auto picture = read_png_or_jpeg(bytes))
        return premultiplied(picture->image);
    if (begins_with(bytes, "GIF8") && qtimage_checkquicktime())
        return premultiplied(read_with_pixbuf(bytes, "gif", 0).image);
    return {};
}

juce::MemoryBlock png_data(const juce::Image& image, double dpi)
{
    juce::MemoryBlock data;
    {
        // JUCE's writer assumes four bytes a pixel for every image that has alpha.
        bool is_alpha_only = image.getFormat() == juce::Image::SingleChannel;
        juce::MemoryOutputStream stream(data, false);
        juce::PNGImageFormat().writeImageToStream(is_alpha_only ? image.convertedToFormat(juce::Image::ARGB) : image, stream);
    }
    constexpr size_t behind_header = 33;
    if (!(dpi > 0) || data.getSize() < behind_header)
        return data;

    int per_metre = jgraphics_round(dpi * 39.3700787);
    juce::MemoryOutputStream chunk;
    chunk.writeIntBigEndian(9);
    chunk.write("pHYs", 4);
    chunk.writeIntBigEndian(per_metre);
    chunk.writeIntBigEndian(per_metre);
    chunk.writeByte(1);
    chunk.writeIntBigEndian(int(crc32(0, static_cast<const Bytef*>(chunk.getData()) + 4, 13)));
    data.insert(chunk.getData(), chunk.getDataSize(), behind_header);
    return data;
}
