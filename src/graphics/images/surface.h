// The image behind t_jsurface, or the window that a component is painting at this moment.
#pragma once

#include "graphics/drawing/convert.h"
#include "graphics/drawing/reference.h"
#include "graphics/images/reduced.h"

struct t_jpath {
    juce::Path path;
};

struct t_jsurface : Counted {
    t_jsurface() = default;
    ~t_jsurface();

    juce::Image image;
    ReducedImages reduced;
    std::unique_ptr<juce::Graphics> own_graphics;
    juce::Graphics* graphics = nullptr;      // what draws here, from the first context on; null while there is no image
    double width = 0;                        // of a component that is painted
    double height = 0;
    double offset_x = 0;
    double offset_y = 0;
    std::unique_ptr<juce::Image::BitmapData> lock;
    std::string shared_name;      // under which jgraphics_image_surface_create_referenced finds it

    juce::Graphics* get_graphics();
};

// One reference to a surface around the image; null for no image.
t_jsurface* jgraphics_surface_from_juceimage(const juce::Image& image);

// Reads the bytes of a picture or drawing. Errors are posted under the name `function`.
bool read_drawing_file(const char* function, const char* name, t_pathid path, std::string& bytes);

// The image as a PNG file, with its resolution when dpi is above 0.
juce::MemoryBlock png_data(const juce::Image& image, double dpi);

// Decodes PNG, JPEG or, where gdk-pixbuf is installed, GIF: of an animation the first frame, of a cut file the part that is there.
// No image when the data is none of these, or the picture is too large to be held.
juce::Image read_image(const void* data, size_t size);
bool can_be_held(int64_t width, int64_t height);
