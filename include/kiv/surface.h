// Surfaces: images that are drawn into and onto others, and whose pixels can be read and written. They are counted: who
// makes one has one reference, and the last jgraphics_surface_destroy frees it. One thread at a time may use a surface.
#pragma once

#include <kiv/geometry.h>
#include <kiv/path.h>

typedef struct t_jsurface t_jsurface;
typedef struct t_jpath t_jpath;

enum {
    SURFACE_ARGB,      // four bytes a pixel: blue, green, red, alpha; the colours are multiplied by alpha
    SURFACE_RGB,       // three bytes a pixel: blue, green, red
    SURFACE_ALPHA      // one byte a pixel
};

// A picture or drawing that a plug-in brings along. A table of them ends with a null name; its address is the `module`
// that the functions below ask for.
typedef struct t_resource {
    const char* name;
    const void* data;
    size_t size;
} t_resource;

KIV_BEGIN

// Makes an empty surface. Null for an impossible format or size, without memory, or for more than 134 million pixels.
t_jsurface* jgraphics_image_surface_create(int32_t format, int32_t width, int32_t height) noexcept;
t_jsurface* jgraphics_image_surface_create_from_filedata(const void* data, size_t size) noexcept;
t_jsurface* jgraphics_image_surface_create_from_resource(const t_resource* module, const char* name) noexcept;

// Reads a file into a surface with alpha. The "referenced" variant answers the same surface again as long as somebody holds it.
t_jsurface* jgraphics_image_surface_create_from_file(const char* name, t_pathid path) noexcept;
t_jsurface* jgraphics_image_surface_create_referenced(const char* name, t_pathid path) noexcept;

// A surface over the caller's pixels, which are in use until `release` is called. Where lines go upwards, rowbytes is below 0.
t_jsurface* jgraphics_image_surface_create_for_data(void* data, int32_t format, int32_t width, int32_t height, int32_t rowbytes,
    void (*release)(void* argument), void* argument) noexcept;
t_jsurface* jgraphics_image_surface_create_for_data_premult(void* data, int32_t format, int32_t width, int32_t height,
    int32_t rowbytes, void (*release)(void* argument), void* argument) noexcept;      // multiplies them by alpha first

t_jsurface* jgraphics_surface_reference(t_jsurface* s) noexcept;
void jgraphics_surface_destroy(t_jsurface* s) noexcept;

int32_t jgraphics_image_surface_get_width(const t_jsurface* s) noexcept;
int32_t jgraphics_image_surface_get_height(const t_jsurface* s) noexcept;
void jgraphics_image_surface_get_pixel(const t_jsurface* s, int32_t x, int32_t y, t_jrgba* color) noexcept;
void jgraphics_image_surface_set_pixel(t_jsurface* s, int32_t x, int32_t y, t_jrgba color) noexcept;

// Locks an area's pixels; null unless the area lies within the image. A surface has one lock; a new one ends the old.
uint8_t* jgraphics_image_surface_lockpixels(
    t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height, int32_t* linestride, int32_t* pixelstride) noexcept;
uint8_t* jgraphics_image_surface_lockpixels_readonly(
    t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height, int32_t* linestride, int32_t* pixelstride) noexcept;
void jgraphics_image_surface_unlockpixels(t_jsurface* s) noexcept;
void jgraphics_image_surface_unlockpixels_readonly(t_jsurface* s, const void* data) noexcept;

void jgraphics_image_surface_clear(t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height) noexcept;

// Moves what the area shows. `exposed`, when given, receives a new path around the part that has to be drawn again.
void jgraphics_image_surface_scroll(
    t_jsurface* s, int32_t x, int32_t y, int32_t width, int32_t height, int32_t dx, int32_t dy, t_jpath** exposed) noexcept;

void jgraphics_surface_get_device_offset(const t_jsurface* s, double* x, double* y) noexcept;
void jgraphics_surface_set_device_offset(t_jsurface* s, double x, double y) noexcept;

// 0, or -1 when the file could not be written; an old one is then as it was. A dpi above 0 is stored as the resolution.
int32_t jgraphics_image_surface_writepng(const t_jsurface* s, const char* name, t_pathid path, int32_t dpi) noexcept;

enum { SURFACE_FILE_PNG, SURFACE_FILE_JPEG };

// The caller frees `data` with sysmem_freeptr.
void jgraphics_write_image_surface_to_filedata(const t_jsurface* s, int32_t fileformat, void** data, size_t* size) noexcept;

// File types of pictures, as four characters each. The list is not the caller's.
void jgraphics_getfiletypes(void* unused, int32_t* count, const uint32_t** types, char* was_allocated) noexcept;

// Leaves the data and the size as they are when the module has no such resource.
int32_t jgraphics_get_resource_data(
    const t_resource* module, const char* name, t_word unused, t_word unused2, const void** data, size_t* size) noexcept;

KIV_END
