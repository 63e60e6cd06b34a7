// The class "sketch_image" in "nobox": pixels from a file, a sketch, a drawing or a matrix, which messages edit and which serve
// as a texture or a surface. It needs no OpenGL. An image may have no bitmap; its messages then do nothing.
#pragma once

#include "graphics/images/surface.h"
#include "graphics/sketch/arguments.h"
#include "graphics/sketch/bitmap.h"

class Sketch;

class SketchImage : public kiv::Object {
public:
    static SketchImage* create(kiv::Atoms atoms) { return kiv::make<SketchImage>(atoms); }
    static void set_up();
    explicit SketchImage(Arguments arguments);
    void closed();

    Bitmap* bitmap() const { return m_bitmap.get(); }

    // Takes a new bitmap and its size. Null stands for one that could not be made: the image stays as it is, and says so.
    bool replace_bitmap(std::unique_ptr<Bitmap> bitmap);

private:
    void make_new_image();
    void copy_object(Arguments arguments);
    void copy_surface(t_jsurface* surface);
    void set_size(kiv::Atoms atoms);

    void read(t_symbol*, kiv::Atoms atoms);
    void swap_xy();
    void scale(t_symbol*, kiv::Atoms atoms);
    template<void (*edit)(Bitmap&, Arguments)> void apply(t_symbol*, kiv::Atoms atoms);
    int32_t get_pixel(t_symbol*, kiv::Atoms atoms, t_atom* answer);
    int32_t to_named_matrix(t_symbol*, kiv::Atoms atoms);
    int32_t from_named_matrix(t_symbol*, kiv::Atoms atoms);
    t_sketch_bitmap* get_native() { return m_bitmap.get(); }
    t_jsurface* get_surface();

    int32_t m_size[2] = { 32, 32 };
    std::unique_ptr<Bitmap> m_bitmap;
    Ref<t_jsurface> m_surface;      // the pixels as they were when it was first asked for; dropped with the bitmap
};

// The image or sketch that a message names first, as the source of a block copy.
class CopySource {
public:
    explicit CopySource(Arguments arguments);

    const Bitmap* bitmap() const { return m_bitmap; }      // null when there is nothing to copy
    bool is_sketch() const { return m_sketch; }
    bool is_doubled() const;
    const Bitmap& read(const Area& area) const;      // the bitmap with that area up to date

private:
    Sketch* m_sketch;
    const Bitmap* m_bitmap = nullptr;
};

// From the numbers: destination x and y, source x and y, width and height.
BlockCopy block_copy_in(Arguments numbers);
