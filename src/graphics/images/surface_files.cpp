// Surfaces from files and into them.
#include <kiv/post.h>

#include <unordered_map>

#include "files/paths/path_table.h"
#include "files/search/asking.h"
#include "graphics/images/surface.h"

// The shared surfaces by their files. The table holds no references: a surface that is freed removes its entry.
static auto& shared_surfaces()
{
    static auto& surfaces = *new std::unordered_map<std::string, t_jsurface*>;
    return surfaces;
}

t_jsurface::~t_jsurface()
{
    if (!shared_name.empty())
        shared_surfaces().erase(shared_name);
}

bool read_drawing_file(const char* function, const char* name, t_pathid path, std::string& bytes)
{
    constexpr int64_t largest = int64_t(1) << 30;      // twice the pixels of the largest picture that can be held
    if (name && read_file(name, path, bytes, largest) == 0)
        return true;
    if (is_collective(path))
        error("%s: unable to write temp file", function);
    return false;
}

t_jsurface* jgraphics_image_surface_create_from_file(const char* name, t_pathid path) noexcept
{
    std::string bytes;
    if (!read_drawing_file("jgraphics_image_surface_create_from_file", name, path, bytes))
        return nullptr;
    auto image = read_image(bytes.data(), bytes.size());
    return jgraphics_surface_from_juceimage(
        image.getFormat() == juce::Image::RGB ? image.convertedToFormat(juce::Image::ARGB) : image);
}

t_jsurface* jgraphics_image_surface_create_referenced(const char* name, t_pathid path) noexcept
{
    if (!name)
        return nullptr;
    auto folder = path ? path : folder_for(name);      // which may be another one at the next call
    auto key = std::string(name) + '_' + std::to_string(folder);
    if (auto found = shared_surfaces().find(key); found != shared_surfaces().end())
        return reference(found->second);
    auto* s = jgraphics_image_surface_create_from_file(name, path);
    if (s) {
        s->shared_name = key;
        shared_surfaces().emplace(key, s);
    }
    return s;
}

int32_t jgraphics_image_surface_writepng(const t_jsurface* s, const char* name, t_pathid path, int32_t dpi) noexcept
{
    if (!s || !s->image.isValid() || !name)
        return -1;
    auto png = png_data(s->image, dpi);
    return write_file(name, path, { static_cast<const char*>(png.getData()), png.getSize() }) == 0 ? 0 : -1;
}
