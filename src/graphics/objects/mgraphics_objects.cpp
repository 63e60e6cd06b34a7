// The objects that drawing messages answer and take.
#include <kiv/atomarray.h>
#include <kiv/post.h>

#include "core/atoms/known_symbols.h"
#include "core/object/registry.h"
#include "files/paths/names.h"
#include "graphics/objects/mgraphics.h"
#include "graphics/objects/to_mgraphics.h"

int32_t named_value(Names names, const t_atom& atom)
{
    std::string_view wanted = atom_getsym(&atom)->name;
    auto found = std::find(names.begin(), names.end(), wanted);
    return found == names.end() ? 0 : static_cast<int32_t>(found - names.begin());
}

t_symbol* name_of_value(Names names, int32_t value)
{
    return gensym(names[value >= 0 && size_t(value) < names.size() ? size_t(value) : 0]);
}

int32_t answer_numbers(t_atom* answer, std::initializer_list<double> numbers)
{
    if (!answer)
        return -1;
    std::vector<t_atom> atoms(numbers.size());
    std::transform(numbers.begin(), numbers.end(), atoms.begin(), [](double number) {
        t_atom atom;
        atom_setfloat(&atom, number);
        return atom;
    });
    return atom_setobj(answer, atomarray_new(static_cast<int32_t>(atoms.size()), atoms.data()));
}

int32_t answer_pattern(t_atom* answer, t_jpattern* pattern)
{
    auto held = Ref<t_jpattern>::adopt(pattern);
    auto* x = answer ? kiv::make<PatternObject>() : nullptr;
    if (!x)
        return -1;
    x->pattern = held;
    return atom_setobj(answer, x);
}

// ---- surfaces ----------------------------------------------------------------------------------------------------

SurfaceArgument::SurfaceArgument(kiv::Atoms atoms)
{
    if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL && atoms[0].s == sym::prastle_matrix)
        atoms = atoms.subspan(1);
    if (atoms.empty())
        return;
    bool is_name = atoms[0].type == ATOM_SYMBOL;
    if (is_name)
        m_named = retain_registered(sym::prastle, atoms[0].s);
    if (is_name && !m_named)
        m_named = object_new_typed(sym::nobox, sym::sketch_image, 1, atoms.data());
    if (void* holder = is_name ? m_named : atom_getobj(&atoms[0]))
        m_surface = reinterpret_cast<t_jsurface*>(object_method(holder, sym::get_image_surface));
    m_numbers = atoms.subspan(1);
}

SurfaceArgument::~SurfaceArgument()
{
    if (m_named)
        object_free(m_named);
}

// ---- patterns ----------------------------------------------------------------------------------------------------

static constexpr const char* type_names[] = { "solid", "surface", "linear", "radial" };
static constexpr const char* extend_names[] = { "none", "repeat", "reflect", "pad" };

void PatternObject::add_color_stop(t_symbol*, kiv::Atoms atoms)
{
    auto n = finite_numbers_in<5>(atoms, { 0, 0, 0, 0, 1 });
    if (!atoms.empty())
        jgraphics_pattern_add_color_stop_rgba(pattern.get(), n[0], n[1], n[2], n[3], n[4]);
}

void PatternObject::set_extend(t_symbol*, kiv::Atoms atoms)
{
    if (!atoms.empty())
        jgraphics_pattern_set_extend(pattern.get(), named_value(extend_names, atoms[0]));
}

void PatternObject::set_matrix(t_symbol*, kiv::Atoms atoms)
{
    auto n = finite_numbers_in<6>(atoms, { 1, 0, 0, 1, 0, 0 });
    t_jmatrix matrix = { n[0], n[1], n[2], n[3], n[4], n[5] };
    jgraphics_pattern_set_matrix(pattern.get(), &matrix);
}

void PatternObject::translate(t_symbol*, kiv::Atoms atoms)
{
    auto [x, y] = finite_numbers_in<2>(atoms);
    jgraphics_pattern_translate(pattern.get(), x, y);
}

void PatternObject::scale(t_symbol*, kiv::Atoms atoms)
{
    auto [x, y] = finite_numbers_in<2>(atoms, { 1, 1 });
    jgraphics_pattern_scale(pattern.get(), x, y);
}

void PatternObject::rotate(t_symbol*, kiv::Atoms atoms)
{
    jgraphics_pattern_rotate(pattern.get(), finite_numbers_in<1>(atoms)[0]);
}

int32_t PatternObject::get_type(t_symbol*, kiv::Atoms, t_atom* answer)
{
    return atom_setsym(answer, name_of_value(type_names, jgraphics_pattern_get_type(pattern.get())));
}

int32_t PatternObject::get_extend(t_symbol*, kiv::Atoms, t_atom* answer)
{
    return atom_setsym(answer, name_of_value(extend_names, jgraphics_pattern_get_extend(pattern.get())));
}

int32_t PatternObject::get_matrix(t_symbol*, kiv::Atoms, t_atom* answer)
{
    t_jmatrix m = {};
    jgraphics_pattern_get_matrix(pattern.get(), &m);
    return answer_numbers(answer, { m.xx, m.yx, m.xy, m.yy, m.x0, m.y0 });
}

t_jsurface* PatternObject::get_surface()
{
    auto* surface = pattern ? std::get_if<Ref<t_jsurface>>(&pattern->content) : nullptr;
    return surface ? surface->get() : nullptr;
}

void PatternObject::set_up()
{
    kiv::Class<PatternObject>("mgraphics_pattern", sym::nobox)
        .on<&PatternObject::add_color_stop>("add_color_stop_rgba")
        .on<&PatternObject::get_type>("get_type")
        .on<&PatternObject::set_extend>("set_extend")
        .on<&PatternObject::get_extend>("get_extend")
        .on<&PatternObject::set_matrix>("set_matrix")
        .on<&PatternObject::get_matrix>("get_matrix")
        .on<&PatternObject::translate>("translate")
        .on<&PatternObject::scale>("scale")
        .on<&PatternObject::rotate>("rotate")
        .on<&PatternObject::identity_matrix>("identity_matrix")
        .on<&PatternObject::get_surface>(to_mgraphics::get_surface_private);
}

// ---- vector drawings ---------------------------------------------------------------------------------------------

SvgObject::SvgObject(kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    std::string_view text = atom_getsym(&atoms[0])->name;
    auto has = [&](const char* part) { return text.find(part) != text.npos; };
    char name[name_size];
    t_pathid path = 0;
    if (has("<svg") || has("<SVG") || has("</")) {
        svg = jsvg_create_from_xmlstring(text.data());
        if (!svg)
            error("could not create svg object from XML string");
    } else if (!put_name(name, text) || locatefile_extended(name, &path, nullptr, nullptr, 0) != 0) {
        error("could not locate svg file: %s", text.data());
    } else {
        svg = jsvg_create_from_file(name, path);
        if (!svg)
            error("could not create svg object for file: %s", text.data());
    }
    double width, height;
    jsvg_get_size(svg, &width, &height);
    size[0] = static_cast<float>(width);
    size[1] = static_cast<float>(height);
    is_loaded = svg != nullptr;
}

void SvgObject::set_up()
{
    kiv::Class<SvgObject>("mgraphics_svg", sym::nobox)
        .attribute<&SvgObject::is_loaded>("loaded")
        .attribute<&SvgObject::size>("size", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET);
}
