#include "graphics/objects/mgraphics.h"

#include <kiv/post.h>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/graphics.h"
#include "graphics/objects/to_mgraphics.h"

template<> struct kiv::Field<t_jgraphics*> {
    static t_symbol* type() { return sym::object; }
};

// ---- messages that draw ------------------------------------------------------------------------------------------

namespace {

struct Given {
    kiv::Atoms atoms;
    double numbers[6];
};

struct Drawing {
    const char* name;
    const char* arguments;      // a letter for each, as Mgraphics::to_device knows them; s for what is no number
    void (*draw)(t_jgraphics* g, const Given& given);
    bool is_shape = false;      // filled at once when "autofill" is on
};

template<class... Numbers> void call(void (*function)(t_jgraphics*, Numbers...), t_jgraphics* g, const double* numbers)
{
    [&]<size_t... I>(std::index_sequence<I...>) { function(g, numbers[I]...); }(std::index_sequence_for<Numbers...>());
}

template<auto Function> void draw(t_jgraphics* g, const Given& given) { call(Function, g, given.numbers); }

template<void (*Function)(t_jgraphics*, const char*)> void draw_text(t_jgraphics* g, const Given& given)
{
    Function(g, atom_getsym(&given.atoms[0])->name);
}

template<void (*Function)(t_jgraphics*, const t_jmatrix*)> void use_matrix(t_jgraphics* g, const Given& given)
{
    auto& n = given.numbers;
    t_jmatrix matrix = { n[0], n[1], n[2], n[3], n[4], n[5] };
    Function(g, &matrix);
}

void set_source(t_jgraphics* g, const Given& given)
{
    auto* x = object_in<PatternObject>(given.atoms);
    if (x && x->pattern)
        jgraphics_set_source(g, x->pattern.get());
}

void set_source_surface(t_jgraphics* g, const Given& given)
{
    SurfaceArgument surface(given.atoms);
    auto [x, y] = finite_numbers_in<2>(surface.numbers());
    jgraphics_set_source_surface(g, surface.get(), x, y);
}

constexpr Drawing drawings[] = {
    { "new_path", "", draw<jgraphics_new_path> },
    { "close_path", "", draw<jgraphics_close_path> },
    { "path_roundcorners", "l", draw<jgraphics_path_roundcorners> },
    { "arc", "xyl..", draw<jgraphics_arc> },
    { "ovalarc", "xyll..", draw<jgraphics_ovalarc> },
    { "arc_negative", "xyl..", draw<jgraphics_arc_negative> },
    { "curve_to", "xyxyxy", draw<jgraphics_curve_to> },
    { "rel_curve_to", "lululu", draw<jgraphics_rel_curve_to> },
    { "line_to", "xy", draw<jgraphics_line_to> },
    { "rel_line_to", "lu", draw<jgraphics_rel_line_to> },
    { "move_to", "xy", draw<jgraphics_move_to> },
    { "rel_move_to", "lu", draw<jgraphics_rel_move_to> },
    { "rectangle", "xyll", draw<jgraphics_rectangle>, true },
    { "rectangle_rounded", "xyllll", draw<jgraphics_rectangle_rounded>, true },
    { "ellipse", "xyll", draw<jgraphics_ellipse>, true },
    { "set_font_size", ".", draw<jgraphics_set_font_size> },
    { "show_text", "s", draw_text<jgraphics_show_text> },
    { "text_path", "s", draw_text<jgraphics_text_path> },
    { "translate", "ll", draw<jgraphics_translate> },
    { "scale", "..", draw<jgraphics_scale> },
    { "rotate", ".", draw<jgraphics_rotate> },
    { "transform", "....ll", use_matrix<jgraphics_transform> },
    { "set_matrix", "....ll", use_matrix<jgraphics_set_matrix> },
    { "identity_matrix", "", draw<jgraphics_identity_matrix> },
    { "save", "", draw<jgraphics_save> },
    { "restore", "", draw<jgraphics_restore> },
    { "push_group", "", draw<jgraphics_push_group> },
    { "pop_group_to_source", "", draw<jgraphics_pop_group_to_source> },
    { "set_source_rgba", "....", draw<jgraphics_set_source_rgba> },
    { "set_source_rgb", "...", draw<jgraphics_set_source_rgb> },
    { "set_source", "s", set_source },
    { "set_source_surface", "s", set_source_surface },
    { "scale_source_rgba", "....", draw<jgraphics_scale_source_rgba> },
    { "translate_source_rgba", "....", draw<jgraphics_translate_source_rgba> },
    { "set_line_cap", "s",
        [](t_jgraphics* g, const Given& given) { jgraphics_set_line_cap(g, named_value(cap_names, given.atoms[0])); } },
    { "set_line_join", "s",
        [](t_jgraphics* g, const Given& given) { jgraphics_set_line_join(g, named_value(join_names, given.atoms[0])); } },
    { "set_line_width", "l", draw<jgraphics_set_line_width> },
    { "fill", "", draw<jgraphics_fill> },
    { "fill_preserve", "", draw<jgraphics_fill_preserve> },
    { "fill_with_alpha", ".", draw<jgraphics_fill_with_alpha> },
    { "fill_preserve_with_alpha", ".", draw<jgraphics_fill_preserve_with_alpha> },
    { "paint", "", draw<jgraphics_paint> },
    { "paint_with_alpha", ".", draw<jgraphics_paint_with_alpha> },
    { "stroke", "", draw<jgraphics_stroke> },
    { "stroke_preserve", "", draw<jgraphics_stroke_preserve> },
    { "stroke_with_alpha", ".", draw<jgraphics_stroke_with_alpha> },
    { "stroke_preserve_with_alpha", ".", draw<jgraphics_stroke_preserve_with_alpha> },
};

std::unordered_map<t_symbol*, const Drawing*> drawings_by_name;
std::unordered_map<t_symbol*, const Question*> questions_by_name;

}

void Mgraphics::draw(t_symbol* name, kiv::Atoms atoms)
{
    auto found = drawings_by_name.find(name);
    if (found == drawings_by_name.end()) {
        error("mgraphics: %s is an unrecognized method", name->name);
        return;
    }
    auto& drawing = *found->second;
    std::string_view arguments = drawing.arguments;
    if (atoms.size() < arguments.size()) {
        error("mgraphics: not enough arguments for %s", name->name);
        return;
    }
    if (!m_context) {
        error("mgraphics: no jgraphics context");
        return;
    }
    Ref<t_jgraphics> g(m_context);      // a picture's object may free this one
    Given given = { atoms, {} };
    for (size_t i = 0; i < arguments.size(); i++)
        if (arguments[i] != 's')
            given.numbers[i] = to_device(arguments[i], finite_or_zero(atom_getfloat(&atoms[i])));
    drawing.draw(g.get(), given);
    if (drawing.is_shape && m_autofill)
        jgraphics_fill(g.get());
}

int32_t Mgraphics::answer(t_symbol* name, kiv::Atoms atoms, t_atom* answer)
{
    auto found = questions_by_name.find(name);
    return found != questions_by_name.end() && answer ? found->second->ask(*this, atoms, answer) : -1;
}

double Mgraphics::to_device(char kind, double number) const
{
    if (!m_relative_coords)
        return number;
    double unit = m_size[1] * 0.5;
    switch (kind) {
    case 'x': return m_size[0] * 0.5 + number * unit;
    case 'y': return unit - number * unit;
    case 'l': return number * unit;
    case 'u': return -number * unit;
    default: return number;
    }
}

double Mgraphics::from_device(char kind, double number) const
{
    if (!m_relative_coords)
        return number;
    double unit = m_size[1] ? m_size[1] * 0.5 : 1;
    switch (kind) {
    case 'x': return (number - m_size[0] * 0.5) / unit;
    case 'y': return 1 - number / unit;
    case 'l': return number / unit;
    default: return number;
    }
}

// ---- other messages ----------------------------------------------------------------------------------------------

void Mgraphics::append_path(t_symbol*, kiv::Atoms atoms)
{
    if (auto* x = object_in<PathObject>(atoms))
        jgraphics_append_path(m_context, x->path);
}

void Mgraphics::select_font_face(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    auto has = [&](std::string_view style) {
        return std::any_of(atoms.begin() + 1, atoms.end(), [&](auto& atom) { return atom_getsym(&atom)->name == style; });
    };
    jgraphics_select_font_face(m_context, atom_getsym(&atoms[0])->name, has("italic"), has("bold"));
}

void Mgraphics::draw_image(t_symbol*, kiv::Atoms atoms)
{
    Ref<t_jgraphics> g(m_context);
    SurfaceArgument surface(atoms);
    if (!surface.get())
        return;
    auto rectangle = [](kiv::Atoms numbers) {
        auto [x, y, width, height] = finite_numbers_in<4>(numbers);
        return t_rect { x, y, width, height };
    };
    auto numbers = surface.numbers();
    t_rect from = { 0, 0, double(jgraphics_image_surface_get_width(surface.get())),
        double(jgraphics_image_surface_get_height(surface.get())) };
    if (numbers.size() >= 4)
        from = rectangle(numbers);
    t_rect to = numbers.size() >= 8 ? rectangle(numbers.subspan(4)) : from;
    jgraphics_image_surface_draw(g.get(), surface.get(), from,
        { to_device('x', to.x), to_device('y', to.y), to_device('l', to.width), to_device('l', to.height) });
}

void Mgraphics::draw_image_fast(t_symbol*, kiv::Atoms atoms)
{
    Ref<t_jgraphics> g(m_context);
    jgraphics_image_surface_draw_fast(g.get(), SurfaceArgument(atoms).get());
}

void Mgraphics::render_svg(t_symbol*, kiv::Atoms atoms)
{
    if (auto* x = object_in<SvgObject>(atoms)) {
        jsvg_render(x->svg, m_context);
    } else if (auto* made = m_context ? SvgObject::create(atoms) : nullptr) {
        jsvg_render(made->svg, m_context);
        object_free(made);
    }
}

// ---- the object --------------------------------------------------------------------------------------------------

Mgraphics::Mgraphics(kiv::Atoms atoms)
{
    if (!atoms.empty() && atoms[0].type == ATOM_OBJECT) {
        m_box = atoms[0].o;
        return;
    }
    auto length = [&](size_t index) { return atoms[index].type == ATOM_SYMBOL ? 1 : std::max(1, atom_getlong(&atoms[index])); };
    m_size[0] = atoms.empty() ? 64 : length(0);
    m_size[1] = atoms.size() > 1 ? length(1) : m_size[0];
    m_own_surface = Ref<t_jsurface>::adopt(jgraphics_image_surface_create(SURFACE_ARGB, m_size[0], m_size[1]));
    if (!m_own_surface)
        return;      // too large
    m_own_context = Ref<t_jgraphics>::adopt(jgraphics_create(m_own_surface.get()));
    m_context = m_own_context.get();
}

void Mgraphics::closed()
{
    m_context = nullptr;
    m_own_context = {};
    m_own_surface = {};
}

void Mgraphics::init()
{
    m_autosketch = 0;
    m_autopaint = 1;
}

void Mgraphics::redraw()
{
    if (is_object(m_box))
        graphics_hooks.redraw_box(m_box);
}

void Mgraphics::set_up()
{
    kiv::Class<Mgraphics> c("mgraphics", sym::nobox);
    c.attribute<&Mgraphics::m_autosketch>("autosketch")
        .attribute<&Mgraphics::m_autopaint>("autopaint")
        .attribute<&Mgraphics::m_autofill>("autofill")
        .attribute<&Mgraphics::m_relative_coords>("relative_coords")
        .attribute<&Mgraphics::m_size>("size")
        .attribute<&Mgraphics::m_context>("jgraphics", ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET)
        .on<&Mgraphics::init>("init")
        .on<&Mgraphics::redraw>("redraw")
        .on<&Mgraphics::clear_surface>("clear_surface")
        .on<&Mgraphics::append_path>("append_path")
        .on<&Mgraphics::select_font_face>("select_font_face")
        .on<&Mgraphics::draw_image>("image_surface_draw")
        .on<&Mgraphics::draw_image_fast>("image_surface_draw_fast")
        .on<&Mgraphics::render_svg>("svg_render")
        .on<&Mgraphics::get_surface>(to_mgraphics::get_surface_private);
    for (auto& drawing : drawings) {
        drawings_by_name[gensym(drawing.name)] = &drawing;
        c.on<&Mgraphics::draw>(drawing.name);
    }
    for (auto& question : mgraphics_questions()) {
        questions_by_name[gensym(question.name)] = &question;
        c.on<&Mgraphics::answer>(question.name);
    }
}

void mgraphics_initclass()
{
    Mgraphics::set_up();
    PatternObject::set_up();
    PathObject::set_up();
    SvgObject::set_up();
}
