// Pictures out of old patchers, whose text brings them as a list of numbers: "#N picture", then "#K replace" with how many
// there are, then "#K set" with an index and some of them, again and again.
#include <kiv/box.h>
#include <kiv/post.h>
#include <kiv/surface.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "objects/visual/pict.h"

namespace {

class Picture : public kiv::Object {
public:
    static void set_up();
    ~Picture() { free_words(); }

private:
    void replace(t_symbol*, kiv::Atoms atoms);
    void set(t_symbol*, kiv::Atoms atoms);
    void get_data(t_handle* words, int32_t* count);
    t_jsurface* get_surface(t_jsurface** surface);

    uint32_t* words() const { return reinterpret_cast<uint32_t*>(m_words->data); }
    void free_words();

    t_handle m_words;
    int32_t m_count;
    bool m_is_complete;      // the words have the byte order of picture data then
};

void Picture::free_words()
{
    if (m_words)
        sysmem_freehandle(m_words);
    m_words = nullptr;
    m_count = 0;
}

void Picture::replace(t_symbol*, kiv::Atoms atoms)
{
    constexpr int32_t most = 1 << 24;
    int32_t count = atoms.empty() ? 0 : int_from(atoms[0]);
    if (count < 0 || count > most)
        return object_error(this, "replace: bad size %d", count);
    free_words();
    m_words = sysmem_newhandleclear(std::max<size_t>(size_t(count) * sizeof(uint32_t), 16));
    m_count = m_words ? count : 0;
    m_is_complete = false;
}

void Picture::set(t_symbol*, kiv::Atoms atoms)
{
    if (!m_words || atoms.empty() || int_from(atoms[0]) < 0)
        return;
    int64_t place = int_from(atoms[0]);
    for (auto& a : atoms.subspan(1)) {
        int32_t value = int_from(a);
        if (a.type == ATOM_SYMBOL) {
            auto number = leading_int(name_of(a.s));
            if (!number)
                post_warn("%s: bad number", name_of(a.s));
            value = number.value_or(0);
        }
        if (place < m_count)
            words()[place] = m_is_complete ? __builtin_bswap32(uint32_t(value)) : uint32_t(value);
        ++place;
    }
    if (m_is_complete || place < m_count)
        return;
    std::transform(words(), words() + m_count, words(), [](uint32_t word) { return __builtin_bswap32(word); });
    m_is_complete = true;
}

void Picture::get_data(t_handle* data, int32_t* count)
{
    *data = m_words;
    *count = m_count;
}

t_jsurface* Picture::get_surface(t_jsurface** surface)
{
    *surface = nullptr;
    if (!m_words)
        return nullptr;
    auto* image = new PictImage(draw_pict({ m_words->data, size_t(m_count) * sizeof(uint32_t) }));
    auto release = [](void* image) { delete static_cast<PictImage*>(image); };
    if (image->pixels.empty()) {
        release(image);
        return nullptr;
    }
    *surface = jgraphics_image_surface_create_for_data_premult(
        image->pixels.data(), SURFACE_ARGB, image->width, image->height, image->width * 4, release, image);
    return *surface;
}

void Picture::set_up()
{
    kiv::Class<Picture>("picture", sym::nobox)
        .on<&Picture::replace>("replace")
        .on<&Picture::set>("set")
        .raw<&Picture::get_data>("getpictdata")
        .raw<&Picture::get_surface>("getpictsurface");
    auto create = +[](t_symbol*, int32_t, t_atom*) -> void* { return sym::hash_K->thing = kiv::make<Picture>(); };
    class_addmethod(object_class(sym::hash_N->thing), reinterpret_cast<t_method>(create), "picture", ATOM_GIMME, 0);
}

}

void picture_initclass() { Picture::set_up(); }
