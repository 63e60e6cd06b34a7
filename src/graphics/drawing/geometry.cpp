#include <kiv/attribute.h>
#include <kiv/dictionary.h>

#include "core/attributes/to_attribute.h"
#include "graphics/drawing/convert.h"

int32_t jgraphics_ptinrect(t_pt pt, t_rect rect) noexcept
{
    return pt.x >= rect.x && pt.x < rect.x + rect.width && pt.y >= rect.y && pt.y < rect.y + rect.height;
}

int32_t jgraphics_ptinroundedrect(t_pt pt, t_rect rect, double corner_width, double corner_height) noexcept
{
    if (!jgraphics_ptinrect(pt, rect))
        return 0;
    // How far the point lies beyond the centre of the nearest corner's oval, in its radii.
    auto beyond = [](double at, double size, double corner) {
        double radius = std::min(corner, size / 2);
        return radius > 0 ? std::max({ radius - at, at - (size - radius), 0.0 }) / radius : 0.0;
    };
    double x = beyond(pt.x - rect.x, rect.width, corner_width), y = beyond(pt.y - rect.y, rect.height, corner_height);
    return std::hypot(x, y) <= 1;
}

int32_t jgraphics_rectcontainsrect(const t_rect* outer, const t_rect* inner) noexcept
{
    return inner->x >= outer->x && outer->x + outer->width >= inner->x + inner->width && inner->y >= outer->y
            && outer->y + outer->height >= inner->y + inner->height
        ? -1
        : 0;
}

int32_t jgraphics_rectintersectsrect(const t_rect* r1, const t_rect* r2) noexcept
{
    return r2->x < r1->x + r1->width && r2->y < r1->y + r1->height && r1->x < r2->x + r2->width && r1->y < r2->y + r2->height
            && r1->width > 0 && r1->height > 0
        ? -1
        : 0;
}

int32_t jgraphics_round(double x) noexcept
{
    if (std::isnan(x))
        return 0;
    return static_cast<int32_t>(std::lrint(std::clamp(x + 1.5e-8, double(INT32_MIN), double(INT32_MAX))));
}

t_jrgba* jrgba_set(t_jrgba* color, double red, double green, double blue, double alpha) noexcept
{
    *color = { red, green, blue, alpha };
    return color;
}

void jrgba_copy(t_jrgba* destination, const t_jrgba* source) noexcept
{
    if (destination && source)
        *destination = *source;
}

int32_t jrgba_compare(const t_jrgba* a, const t_jrgba* b) noexcept
{
    return a && b && a->red == b->red && a->green == b->green && a->blue == b->blue && a->alpha == b->alpha;
}

static double clipped(double channel) { return channel > 0 ? std::min(channel, 1.0) : 0.0; }

t_jrgba* jgraphics_clip_rgba(t_jrgba* color) noexcept
{
    return jrgba_set(color, clipped(color->red), clipped(color->green), clipped(color->blue), clipped(color->alpha));
}

juce::Colour color_of(const t_jrgba& color)
{
    auto byte = [](double channel) { return static_cast<uint8_t>(jgraphics_round(clipped(channel) * 255)); };
    return { byte(color.red), byte(color.green), byte(color.blue), byte(color.alpha) };
}

t_jrgba jrgba_from_argb(uint32_t argb)
{
    auto channel = [argb](int shift) { return (argb >> shift & 0xff) / 255.0; };
    return { channel(16), channel(8), channel(0), channel(24) };
}

void jrgba_to_atoms(const t_jrgba* color, t_atom* argv) noexcept
{
    atom_setfloat(argv, color->red);
    atom_setfloat(argv + 1, color->green);
    atom_setfloat(argv + 2, color->blue);
    atom_setfloat(argv + 3, color->alpha);
}

int32_t atoms_to_jrgba(int32_t argc, const t_atom* argv, t_jrgba* color) noexcept
{
    if (argc < 3)
        return -1;
    *color = { atom_getfloat(argv), atom_getfloat(argv + 1), atom_getfloat(argv + 2), argc > 3 ? atom_getfloat(argv + 3) : 1.0 };
    return 0;
}

// ---- colours as attributes ---------------------------------------------------------------------------------------

int32_t object_attr_getjrgba(void* x, t_symbol* name, t_jrgba* color) noexcept
{
    double channels[4] = { color->red, color->green, color->blue, color->alpha };
    int32_t count = object_attr_getdouble_array(x, name, 4, channels);
    if (count == 3)
        channels[3] = 1.0;
    *color = { channels[0], channels[1], channels[2], channels[3] };
    return count > 0 ? 0 : 1;
}

int32_t object_attr_setjrgba(void* x, t_symbol* name, const t_jrgba* color) noexcept
{
    double channels[4] = { color->red, color->green, color->blue, color->alpha };
    return object_attr_setdouble_array(x, name, 4, channels);
}

// Reads an attribute's four numbers, or none of them.
static int32_t four_values(void* x, t_symbol* name, double (&values)[4])
{
    return x && name && object_attr_get(x, name) && object_attr_getdouble_array(x, name, 4, values) == 4 ? 0 : -1;
}

int32_t object_attr_getcolor(void* x, t_symbol* name, t_jrgba* color) noexcept
{
    double c[4];
    if (!color || four_values(x, name, c) != 0)
        return -1;
    *color = { c[0], c[1], c[2], c[3] };
    return 0;
}

int32_t object_attr_get_rect(void* x, t_symbol* name, t_rect* rect) noexcept
{
    double r[4];
    if (!rect || four_values(x, name, r) != 0)
        return -1;
    *rect = { r[0], r[1], r[2], r[3] };
    return 0;
}

int32_t object_attr_set_rect(void* x, t_symbol* name, const t_rect* rect) noexcept
{
    if (!x || !name || !rect || !object_attr_get(x, name))
        return -1;
    const double values[] { rect->x, rect->y, rect->width, rect->height };
    return object_attr_setdouble_array(x, name, 4, values);
}

void atomstojrgba(int32_t argc, const t_atom* argv, t_jrgba* color) noexcept
{
    auto channel = [&](int32_t i, double missing) { return i < argc ? atom_getfloat(argv + i) : missing; };
    *color = { channel(0, 0), channel(1, 0), channel(2, 0), channel(3, 1) };
}

static void store_color(void* x, void* attribute, const t_jrgba& color)
{
    if (auto offset = x ? to_attribute::getoffset(attribute) : 0)
        *reinterpret_cast<t_jrgba*>(static_cast<char*>(x) + offset) = color;
}

int32_t jgraphics_attr_setrgba(void* x, void* attribute, int32_t argc, t_atom* argv) noexcept
{
    auto channel = [&](int32_t index, double missing) { return argc > index ? atom_getfloat(argv + index) : missing; };
    store_color(x, attribute, { channel(0, 0), channel(1, 0), channel(2, 0), channel(3, 1) });
    return 0;
}

int32_t jgraphics_attr_setrgb_alias(void* x, void* attribute, int32_t argc, t_atom* argv) noexcept
{
    auto channel = [&](int32_t index) { return argc > index ? clipped(atom_getfloat(argv + index) / 255.0) : 0.0; };
    t_jrgba color = { channel(0), channel(1), channel(2), 1.0 };
    t_atom atoms[4];
    jrgba_to_atoms(&color, atoms);

    auto* alias = object_attr_getsym(attribute, sym::alias);
    if (alias && alias != sym::empty && alias != sym::attrname)
        return object_attr_setvalueof(x, alias, 4, atoms);
    return jgraphics_attr_setrgba(x, attribute, 4, atoms);
}

// ---- in dictionaries ---------------------------------------------------------------------------------------------

int32_t dictionary_appendtrect(t_dictionary* d, t_symbol* key, const t_rect* rect) noexcept
{
    t_atom atoms[4];
    atom_setfloat(&atoms[0], rect->x);
    atom_setfloat(&atoms[1], rect->y);
    atom_setfloat(&atoms[2], rect->width);
    atom_setfloat(&atoms[3], rect->height);
    return dictionary_appendatoms(d, key, 4, atoms);
}

int32_t dictionary_gettrect(t_dictionary* d, t_symbol* key, t_rect* rect) noexcept
{
    int32_t argc = 0;
    t_atom* argv = nullptr;
    if (int32_t result = dictionary_getatoms(d, key, &argc, &argv); result != 0)
        return result;
    if (argc < 4)
        return -1;
    *rect = rect_in(argv);
    return 0;
}

int32_t dictionary_getdefjrgba(t_dictionary* d, t_symbol* key, t_jrgba* color, const t_jrgba* usual) noexcept
{
    int32_t argc = 0;
    t_atom* argv = nullptr;
    if (dictionary_getatoms(d, key, &argc, &argv) == 0 && atoms_to_jrgba(argc, argv, color) == 0)
        return 0;
    *color = *usual;
    return -1;
}
