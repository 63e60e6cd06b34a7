// An image's pixels to and from a named matrix of the video extension.
#include <kiv/matrixinfo.h>

#include "core/atoms/known_symbols.h"
#include "core/plugins/prastle.h"
#include "graphics/sketch/image.h"

namespace {

// Null without the extension, or without a matrix of that name.
void* find_matrix(kiv::Atoms atoms)
{
    if (atoms.empty() || !prastle_linkfunctions())
        return nullptr;
    return reinterpret_cast<void*>(kiv::call(prastle.object_findregistered, atom_getsym(&atoms[0])));
}

template<class Argument> t_word send(void* matrix, t_symbol* message, Argument argument)
{
    return kiv::call(prastle.object_method, matrix, message, argument, 0, 0, 0, 0, 0, 0, 0);
}

// A matrix whose cells stay where they are while this lives.
class LockedMatrix {
public:
    explicit LockedMatrix(void* matrix)
        : m_matrix(matrix)
        , m_previous_lock(send(matrix, sym::lock, 1))
    {
        send(matrix, sym::getinfo, &m_info);
        send(matrix, sym::getdata, &m_cells);
    }
    ~LockedMatrix() { send(m_matrix, sym::lock, m_previous_lock); }

    bool holds_pixels() const { return m_cells && m_info.type == sym::char_ && m_info.planecount == 4 && m_info.dimcount > 0; }
    Area bounds() const { return { 0, 0, m_info.dim[0], m_info.dimcount > 1 ? m_info.dim[1] : 1 }; }

    // The planes of a cell are the bytes of a pixel in reverse.
    template<class Function> void for_each_cell(const Bitmap& image, Function function) const
    {
        auto shared = bounds().within(image.bounds());
        for (int64_t y = 0; y < shared.bottom; y++)
            for (int64_t x = 0; x < shared.right; x++)
                function(m_cells + y * m_info.rowstride + x * 4, image.at(x, y));
    }

private:
    void* m_matrix;
    t_word m_previous_lock;
    t_matrix_info m_info = {};
    uint8_t* m_cells = nullptr;
};

}

int32_t SketchImage::to_named_matrix(t_symbol*, kiv::Atoms atoms)
{
    void* found = find_matrix(atoms);
    if (!found || !m_bitmap)
        return -1;
    t_matrix_info info = {};
    send(found, sym::getinfo, &info);
    info.dimcount = 2;
    std::ranges::copy(m_size, info.dim);
    info.type = sym::char_;
    send(found, sym::setinfo, &info);

    LockedMatrix matrix(found);
    if (!matrix.holds_pixels() || !m_bitmap)      // the matrix may have sent this image messages
        return -1;
    matrix.for_each_cell(*m_bitmap, [](uint8_t* cell, const uint8_t* pixel) { std::reverse_copy(pixel, pixel + 4, cell); });
    return 0;
}

int32_t SketchImage::from_named_matrix(t_symbol*, kiv::Atoms atoms)
{
    void* found = find_matrix(atoms);
    if (!found)
        return -1;
    LockedMatrix matrix(found);
    if (!matrix.holds_pixels() || !replace_bitmap(sketch_bitmap_new(matrix.bounds().right, matrix.bounds().bottom)))
        return -1;
    matrix.for_each_cell(*m_bitmap, [](const uint8_t* cell, uint8_t* pixel) { std::reverse_copy(cell, cell + 4, pixel); });
    return 0;
}
