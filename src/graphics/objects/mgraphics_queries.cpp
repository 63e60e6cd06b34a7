// What can be asked of a drawing by message.
#include <kiv/atomarray.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include "graphics/objects/mgraphics.h"

using kiv::Atoms;

static int32_t copy_path(Mgraphics& x, Atoms, t_atom* answer)
{
    auto* copy = x.context() ? kiv::make<PathObject>() : nullptr;
    if (!copy)
        return 0;
    copy->path = jgraphics_copy_path(x.context());
    return atom_setobj(answer, copy);
}

static int32_t pop_group(Mgraphics& x, Atoms, t_atom* answer)
{
    return x.context() ? answer_pattern(answer, jgraphics_pop_group(x.context())) : 0;
}

// ---- text --------------------------------------------------------------------------------------------------------

static int32_t font_extents(Mgraphics& x, Atoms, t_atom* answer)
{
    if (!x.context())
        return -1;
    t_jfont_extents e;
    jgraphics_font_extents(x.context(), &e);
    return answer_numbers(answer, { e.ascent, e.descent, e.height });
}

static int32_t text_measure(Mgraphics& x, Atoms atoms, t_atom* answer)
{
    if (!x.context() || atoms.empty())
        return -1;
    double width = 0, height = 0;
    jgraphics_text_measure(x.context(), atom_getsym(&atoms[0])->name, &width, &height);
    return answer_numbers(answer, { width, height });
}

static int32_t get_font_list(Mgraphics& x, Atoms, t_atom* answer)
{
    constexpr int32_t most = 512;
    int32_t count = 0;
    t_symbol** names = nullptr;
    if (int32_t failure = jfont_getfontlist(&count, &names))
        return failure;
    std::vector<t_atom> atoms(static_cast<size_t>(std::min(count, most)));
    for (size_t i = 0; i < atoms.size(); i++)
        atom_setsym(&atoms[i], names[i]);
    sysmem_freeptr(names);
    if (atoms.empty()) {
        object_error(&x, "no fonts available");
        return -1;
    }
    return atom_setobj(answer, atomarray_new(static_cast<int32_t>(atoms.size()), atoms.data()));
}

// ---- patterns ----------------------------------------------------------------------------------------------------

static int32_t create_rgba(Mgraphics&, Atoms atoms, t_atom* answer)
{
    auto n = finite_numbers_in<4>(atoms, { 0, 0, 0, 1 });
    return answer_pattern(answer, jgraphics_pattern_create_rgba(n[0], n[1], n[2], n[3]));
}

static int32_t create_linear(Mgraphics&, Atoms atoms, t_atom* answer)
{
    auto n = finite_numbers_in<4>(atoms);
    return answer_pattern(answer, jgraphics_pattern_create_linear(n[0], n[1], n[2], n[3]));
}

static int32_t create_radial(Mgraphics&, Atoms atoms, t_atom* answer)
{
    auto n = finite_numbers_in<6>(atoms);
    return answer_pattern(answer, jgraphics_pattern_create_radial(n[0], n[1], n[2], n[3], n[4], n[5]));
}

static int32_t create_for_surface(Mgraphics&, Atoms atoms, t_atom* answer)
{
    SurfaceArgument surface(atoms);
    return surface.get() ? answer_pattern(answer, jgraphics_pattern_create_for_surface(surface.get())) : 0;
}

// ---- the matrix and the path -------------------------------------------------------------------------------------

static int32_t answer_point(Mgraphics& x, t_atom* answer, double px, double py)
{
    return answer_numbers(answer, { x.from_device('x', px), x.from_device('y', py) });
}

static std::array<double, 2> point_in(Mgraphics& x, Atoms atoms)
{
    auto [px, py] = finite_numbers_in<2>(atoms);
    return { x.to_device('x', px), x.to_device('y', py) };
}

static int32_t get_matrix(Mgraphics& x, Atoms, t_atom* answer)
{
    if (!x.context())
        return 0;
    t_jmatrix m;
    jgraphics_get_matrix(x.context(), &m);
    return answer_numbers(answer, { m.xx, m.yx, m.xy, m.yy, x.from_device('l', m.x0), x.from_device('l', m.y0) });
}

template<void (*Map)(const t_jgraphics*, double*, double*)> static int32_t map_point(Mgraphics& x, Atoms atoms, t_atom* answer)
{
    if (!x.context())
        return 0;
    auto [px, py] = point_in(x, atoms);
    Map(x.context(), &px, &py);
    return answer_point(x, answer, px, py);
}

static int32_t get_current_point(Mgraphics& x, Atoms, t_atom* answer)
{
    if (!x.context())
        return 0;
    double px, py;
    jgraphics_get_current_point(x.context(), &px, &py);
    return answer_point(x, answer, px, py);
}

static int32_t in_fill(Mgraphics& x, Atoms atoms, t_atom* answer)
{
    if (atoms.size() < 2)
        error("mgraphics: in_fill needs x and y args");
    if (atoms.size() < 2 || !x.context())
        return -1;
    auto [px, py] = point_in(x, atoms);
    return atom_setlong(answer, jgraphics_in_fill(x.context(), px, py));
}

static int32_t fill_extents(Mgraphics& x, Atoms, t_atom* answer)
{
    double x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    jgraphics_fill_extents(x.context(), &x1, &y1, &x2, &y2);
    return answer_numbers(
        answer, { x.from_device('x', x1), x.from_device('y', y1), x.from_device('x', x2), x.from_device('y', y2) });
}

// ---- lines -------------------------------------------------------------------------------------------------------

static int32_t get_line_cap(Mgraphics& x, Atoms, t_atom* answer)
{
    return atom_setsym(answer, name_of_value(cap_names, jgraphics_get_line_cap(x.context())));
}

static int32_t get_line_join(Mgraphics& x, Atoms, t_atom* answer)
{
    return atom_setsym(answer, name_of_value(join_names, jgraphics_get_line_join(x.context())));
}

static int32_t get_line_width(Mgraphics& x, Atoms, t_atom* answer)
{
    return x.context() ? atom_setfloat(answer, jgraphics_get_line_width(x.context())) : -1;
}

std::span<const Question> mgraphics_questions()
{
    static constexpr Question questions[] = {
        { "copy_path", copy_path },
        { "get_current_point", get_current_point },
        { "font_extents", font_extents },
        { "text_measure", text_measure },
        { "getfontlist", get_font_list },
        { "pattern_create_rgba", create_rgba },
        { "pattern_create_linear", create_linear },
        { "pattern_create_radial", create_radial },
        { "pattern_create_for_surface", create_for_surface },
        { "get_matrix", get_matrix },
        { "user_to_device", map_point<jgraphics_user_to_device> },
        { "device_to_user", map_point<jgraphics_device_to_user> },
        { "pop_group", pop_group },
        { "get_line_cap", get_line_cap },
        { "get_line_join", get_line_join },
        { "get_line_width", get_line_width },
        { "in_fill", in_fill },
        { "fill_extents", fill_extents },
    };
    return questions;
}
