// The attributes that every box has: they expose its t_jbox header to scripts, inspectors and documents.
#include <kiv/convenience.h>
#include <kiv/memory.h>

#include <array>
#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/classes/class.h"
#include "core/messages/outlet.h"
#include "patcher/box/box.h"
#include "patcher/model/layers.h"
#include "system/desktop/box_color.h"
#include "system/events/main_queue.h"

// ---- rectangles -----------------------------------------------------------------------------------------------------

static t_symbol* rect_of(const t_attribute* a)
{
    return std::strncmp(a->name->name, "patching", 8) == 0 ? sym::patching_rect : sym::presentation_rect;
}

// A position or a size is a part of the rectangle, whose listeners hear of it, too.
static void change_rect(t_jbox* b, t_attribute* a, const t_rect& rect)
{
    jbox_setrect(b, rect_of(a), rect);
    if (a->name != rect_of(a))
        object_attr_touch(b, rect_of(a));
}

static void set_rect(t_jbox* b, t_attribute* a, kiv::Atoms values)
{
    t_rect rect = *jbox_rect(b, rect_of(a));
    double* sides[] { &rect.x, &rect.y, &rect.width, &rect.height };
    for (size_t i = 0; i < std::min(values.size(), std::size(sides)); ++i)
        *sides[i] = atom_getfloat(&values[i]);
    change_rect(b, a, rect);
}

static std::array<double, 2> get_position(t_jbox* b, t_attribute* a)
{
    auto* rect = jbox_rect(b, rect_of(a));
    return { rect->x, rect->y };
}
static void set_position(t_jbox* b, t_attribute* a, kiv::Atoms values)
{
    set_rect(b, a, values.first(std::min(values.size(), size_t(2))));
}

static std::array<double, 2> get_size(t_jbox* b, t_attribute* a)
{
    auto* rect = jbox_rect(b, rect_of(a));
    return { rect->width, rect->height };
}
static bool set_size(t_jbox* b, t_attribute* a, kiv::Atoms values)
{
    if (values.size() != 2)
        return false;
    t_rect rect = *jbox_rect(b, rect_of(a));
    rect.width = atom_getfloat(&values[0]);
    rect.height = atom_getfloat(&values[1]);
    change_rect(b, a, rect);
    return true;
}

// Sets the presentation and the patching attribute together, and notifies the listeners of each.
static int32_t set_both(t_jbox* b, t_symbol* in_presentation, t_symbol* in_patching, kiv::Atoms values)
{
    auto count = int32_t(values.size());
    int32_t result = object_attr_setvalueof(b, in_presentation, count, values.data());
    return result ? result : object_attr_setvalueof(b, in_patching, count, values.data());
}
static int32_t set_both_rects(t_jbox* b, kiv::Atoms values)
{
    return set_both(b, sym::presentation_rect, sym::patching_rect, values);
}
static int32_t set_both_positions(t_jbox* b, kiv::Atoms values)
{
    return set_both(b, sym::presentation_position, sym::patching_position, values);
}
static int32_t set_both_sizes(t_jbox* b, kiv::Atoms values)
{
    return set_both(b, sym::presentation_size, sym::patching_size, values);
}

// ---- flags ----------------------------------------------------------------------------------------------------------

// The setter of a flag that stands in a field.
static void set_flag(t_jbox* b, t_attribute* a, kiv::Atoms value)
{
    *static_cast<FieldAttribute*>(a)->field(b) = is_on(value);
    jpatcher_sendboxnotify(b, a->name, b->patcher);
}

static void set_presentation(t_jbox* b, kiv::Atoms value)
{
    char flag = is_on(value);
    if (flag == b->presentation)
        return;
    b->presentation = flag;
    jbox_setrect(b, sym::presentation_rect, flag ? b->patching_rect : t_rect {});
    object_attr_touch(b, sym::presentation_rect);
    jpatcher_sendboxnotify(b, sym::presentation, b->patcher);
}

static void layer_changed(t_jbox* b, t_symbol*)
{
    if (!b->place)
        return;
    enter_layer(b);
    jbox_sendtoback(b);
    jpatcher_sendboxnotify(b, sym::background, b->patcher);
}

static void set_background(t_jbox* b, kiv::Atoms value)
{
    char flag = is_on(value);
    if (flag == b->background)
        return;
    b->background = flag;
    follow<layer_changed>(b);
}

static void set_ignoreclick(t_jbox* b, t_attribute* a, kiv::Atoms value)
{
    char before = b->ignoreclick;
    set_flag(b, a, value);
    if (b->ignoreclick || before)
        object_attr_setdisabled(b, sym::annotation, b->ignoreclick);
}

static void set_editactive(t_jbox* b, kiv::Atoms value)
{
    char flag = is_on(value);
    if (std::exchange(b->editactive, flag) != flag)
        jbox_redraw(b);
}

// ---- names and texts ------------------------------------------------------------------------------------------------

static t_symbol* symbol_in(kiv::Atoms value)
{
    return !value.empty() && (value[0].type == ATOM_SYMBOL || atomisstring(&value[0])) ? atom_getsym(&value[0]) : sym::empty;
}

static void set_varname(t_jbox* b, kiv::Atoms value)
{
    bool was_named = b->varname != sym::empty;
    if (!b->patcher->set_name(b, symbol_in(value)))
        return;
    if (was_named)
        jpatcher_sendboxnotify(b, sym::varname_unset, b->patcher);
    jpatcher_sendboxnotify(b, sym::varname_set, b->patcher);
}

static void keep_text(char*& place, const char* text)
{
    size_t size = std::strlen(text) + 1;
    auto* copy = size > 1 ? static_cast<char*>(sysmem_newptr(size)) : nullptr;
    if (copy)
        std::memcpy(copy, text, size);
    replace_shared(place, copy);
}

int32_t jbox_set_hintstring(t_jbox* b, const char* text) noexcept
{
    if (!b)
        return -1;
    keep_text(b->hint, text ? text : "");
    return 0;
}

static t_symbol* get_hint(t_jbox* b) { return gensym(text_at(b->hint)); }
static int32_t set_hint(t_jbox* b, kiv::Atoms text)
{
    return !text.empty() && text[0].type == ATOM_SYMBOL ? jbox_set_hintstring(b, text[0].s->name) : -1;
}

static t_symbol* get_annotation(t_jbox* b) { return gensym(text_at(b->annotation)); }
static bool set_annotation(t_jbox* b, kiv::Atoms text)
{
    if (text.empty() || text[0].type != ATOM_SYMBOL)
        return false;
    keep_text(b->annotation, text[0].s->name);
    jpatcher_sendboxnotify(b, sym::annotation, b->patcher);
    return true;
}

// ---- colour and font ------------------------------------------------------------------------------------------------

static bool set_color(t_jbox* b, kiv::Atoms color)
{
    if (color.size() == 1) {
        int32_t index = atom_getlong(&color[0]);      // 0, and what the table lacks, is white here but grey for cords
        RGBColor indexed = index >= 1 && index <= 15 ? boxcolor_at(index) : RGBColor { 0xffff, 0xffff, 0xffff };
        b->color = { indexed.red / 65535.0, indexed.green / 65535.0, indexed.blue / 65535.0, 1 };
    } else if (atoms_to_jrgba(int32_t(color.size()), color.data(), &b->color) != 0) {
        return false;
    }
    jpatcher_sendboxnotify(b, sym::color, b->patcher);
    return true;
}

static void set_fontname(t_jbox* b, kiv::Atoms name) { jbox_setfont(b, symbol_in(name), b->fontsize, b->fontface); }

static bool set_fontface(t_jbox* b, kiv::Atoms value)
{
    if (value.empty())
        return false;
    auto* name = value[0].type == ATOM_SYMBOL ? value[0].s : nullptr;
    int32_t face = !name           ? atom_getlong(&value[0])
        : name == sym::bold        ? 1
        : name == sym::italic      ? 2
        : name == sym::bold_italic ? 3
                                   : 0;
    jbox_setfont(b, b->fontname, b->fontsize, static_cast<char>(std::clamp(face, 0, 3)));
    return true;
}

static bool set_fontsize(t_jbox* b, kiv::Atoms size)
{
    if (size.empty())
        return false;
    jbox_setfont(b, b->fontname, size_in_points(b, atom_getfloat(&size[0])), b->fontface);
    return true;
}

static int32_t set_textcolor(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    return b->textfield && argc == 4 ? object_attr_setvalueof(b->textfield, sym::textcolor, argc, argv) : -1;
}

static int32_t get_textcolor(t_jbox* b, t_attribute*, int32_t* argc, t_atom** argv)
{
    return b->textfield ? object_attr_getvalueof(b->textfield, sym::textcolor, argc, argv) : -1;
}

static bool set_justification(t_jbox* b, kiv::Atoms side)
{
    if (side.empty() || (side[0].type != ATOM_LONG && side[0].type != ATOM_FLOAT))
        return false;
    constexpr int32_t layout_codes[] { 1, 36, 2 };
    int32_t value = atom_getlong(&side[0]);
    b->textjustification = static_cast<char>(value >= 0 && value <= 2 ? value : 0);
    if (b->textfield)
        object_attr_setlong(b->textfield, sym::justification, layout_codes[int(b->textjustification)]);
    jbox_redraw(b);
    return true;
}

// ---- what is computed -----------------------------------------------------------------------------------------------

static t_symbol* class_name(t_jbox* b) { return object_classname(object_of(b)); }
static t_symbol* file_name(t_jbox* b)
{
    auto* name = real(object_class(object_of(b)))->file_name;
    return name ? name : sym::empty;
}
static t_object* next_object(t_jbox* b) { return b->place ? b->place->before : nullptr; }
static t_object* previous_object(t_jbox* b) { return b->place ? b->place->behind : nullptr; }

static t_symbol* description(t_jbox* b)
{
    char text[2048];
    jbox_gethelpname(b, text);
    return gensym(text);
}

static int32_t get_outlet_types(t_jbox* b, t_attribute*, int32_t* argc, t_atom** argv)
{
    AtomList types;
    for (auto* o = object_of(b)->outlets; o; o = o->next)
        types.append(as_atom(o->type ? o->type : sym::empty));
    return atoms_copyout(argc, argv, types.size(), types.data());
}

// An array, since documents hold a list of them even where there is one.
static void add_outlet_types(kiv::Members<t_jbox>& c, int32_t flags, const kiv::About& about)
{
    class_addattr(c.get(),
        attr_offset_array_new("outlettype", sym::symbol, 0, flags, reinterpret_cast<t_method>(get_outlet_types),
            reinterpret_cast<t_method>(method_false), 0, 0));
    c.about("outlettype", about);
}

// The "droprole" attribute: the roles that the box has in a drag that starts on it.
static int32_t get_droprole(t_jbox* b, t_attribute*, int32_t* argc, t_atom** argv)
{
    auto* x = object_of(b);
    bool is_locked = b->dropview ? object_attr_getchar(b->dropview, sym::locked) : b->patcher->locked;
    if (is_locked)
        return object_attr_getvalueof(x, sym::droprole_locked, argc, argv);
    ReceivedAtoms roles;
    object_attr_getvalueof(x, sym::droprole_unlocked, &roles.argc, &roles.argv);
    AtomList all;
    all.append(as_atom(sym::box));
    all.append(roles.argc, roles.argv);
    return atoms_copyout(argc, argv, all.size(), all.data());
}

// ---- declaring them -------------------------------------------------------------------------------------------------

// None of them is taken from a dictionary as it comes: a new box sets them in an order of its own.
enum {
    USUAL = ATTR_FLAG_NODICT,
    HIDDEN = USUAL | ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET,
    TOLD = HIDDEN | ATTR_FLAG_NOSET,
    SET_ONLY = USUAL | ATTR_FLAG_NOGET | ATTR_FLAG_USER_NOGET
};

static constexpr kiv::About plain { .marks = "jboxattr" };
static constexpr kiv::About internal { .marks = "jboxattr invisible" };
static constexpr kiv::About saved { .marks = "jboxattr save invisible" };

static constexpr kiv::About switch_for(const char* label)
{
    return { .label = label, .category = "Appearance", .style = "onoff", .default_value = "0", .marks = "jboxattr save" };
}

// The positions and sizes are other names for parts of the rectangles.
static void add_rectangles(kiv::Members<t_jbox>& c)
{
    c.attribute<set_both_rects>("rect", SET_ONLY, sym::float64).about(plain);
    c.attribute<&t_jbox::presentation_rect, set_rect>("presentation_rect", USUAL)
        .about({ .label = "Presentation Rectangle",
            .category = "Appearance",
            .style = "rect",
            .default_value = "0. 0. 0. 0.",
            .marks = "jboxattr save" });
    c.attribute<&t_jbox::patching_rect, set_rect>("patching_rect", USUAL)
        .about({ .label = "Patching Rectangle", .category = "Appearance", .style = "rect", .marks = "jboxattr save" });
    c.attribute<set_both_positions>("position", SET_ONLY, sym::float64).about(plain);
    c.attribute<get_position, set_position>("presentation_position", USUAL).about(plain);
    c.attribute<get_position, set_position>("patching_position", USUAL).about(plain);
    c.attribute<set_both_sizes>("size", SET_ONLY, sym::float64).about(plain);
    c.attribute<get_size, set_size>("presentation_size", USUAL).about(plain);
    c.attribute<get_size, set_size>("patching_size", USUAL).about(plain);
    for (auto [name, rect] :
        { std::pair(sym::presentation_position, sym::presentation_rect), { sym::presentation_size, sym::presentation_rect },
            { sym::patching_position, sym::patching_rect }, { sym::patching_size, sym::patching_rect } }) {
        t_atom target = as_atom(rect);
        class_attr_addattr_atoms(c.get(), name, "alias", sym::symbol, 0, 1, &target);
    }
    class_attr_addattr_parse(c.get(), sym::patching_size, "min", sym::float64, 0, "10. 10.");
}

static void add_font_attributes(kiv::Members<t_jbox>& c)
{
    c.attribute<&t_jbox::fontname, set_fontname>("fontname", USUAL)
        .about({ .label = "Font Name", .category = "Font", .style = "font", .marks = "jboxattr save paint" });
    c.attribute<&t_jbox::fontface, set_fontface>("fontface", USUAL)
        .about({ .label = "Font Style",
            .category = "Font",
            .style = "enumindex",
            .choices = "regular bold italic \"bold italic\"",
            .default_value = "0",
            .marks = "jboxattr save paint" });
    c.attribute<&t_jbox::fontsize, set_fontsize>("fontsize", USUAL)
        .about({ .label = "Font Size",
            .category = "Font",
            .style = "enum",
            .choices = "8 9 10 11 12 13 14 16 18 20 24 30 36 48 64 72",
            .marks = "jboxattr save paint" });
    c.attribute<get_textcolor, set_textcolor>("textcolor", USUAL, sym::float64)
        .about({ .label = "Text Color", .category = "Color", .style = "rgba", .marks = "jboxattr save paint" });
    attr_addfilterset_clip(class_attr_get(c.get(), sym::fontsize), 4, 0, 1, 0);
}

void add_box_attributes(t_class* given, int32_t flags)
{
    bool ignores_clicks = flags & JBOXCLASS_IGNORECLICK;
    kiv::Members<t_jbox> c(given);
    add_rectangles(c);
    c.attribute<class_name>("kivclass", TOLD).about(internal);
    c.attribute<object_of>("object", TOLD).about(internal);
    c.attribute<&t_jbox::patcher>("patcher", TOLD).about(internal);
    c.attribute<&t_jbox::hidden, set_flag>("hidden", USUAL).about(switch_for("Hide on Lock"));
    if (flags & (JBOXCLASS_TEXT | JBOXCLASS_FONT))
        add_font_attributes(c);
    if (flags & JBOXCLASS_JUSTIFICATION)
        c.attribute<&t_jbox::textjustification, set_justification>("textjustification", USUAL)
            .about({ .label = "Text Justification",
                .category = "Font",
                .style = "enumindex",
                .choices = "left center right",
                .default_value = "0",
                .marks = "jboxattr save paint" });
    c.attribute<get_hint, set_hint>("hint", USUAL)
        .about({ .label = "Hint", .category = "Description", .style = "text_onesymbol", .marks = "jboxattr" });
    c.attribute<&t_jbox::hinttrack>("hinttrack", TOLD).about(internal);
    if (flags & JBOXCLASS_COLOR)
        c.attribute<&t_jbox::color, set_color>("color", USUAL)
            .about({ .label = "Color", .category = "Color", .style = "rgba", .marks = "jboxattr save" });
    c.attribute<next_object>("nextobject", TOLD).about(internal);
    c.attribute<previous_object>("prevobject", TOLD).about(internal);
    c.attribute<&t_jbox::varname, set_varname>("varname", USUAL)
        .about({ .label = "Scripting Name", .category = "Name", .style = "filtertext", .marks = "jboxattr unique" });
    t_atom separators = as_atom(sym::dot_colon);
    class_attr_addattr_atoms(given, sym::varname, "filterval", sym::symbol, 0, 1, &separators);
    c.attribute<&t_jbox::id>("id", TOLD).about({ .label = "Object ID", .style = "text", .marks = "jboxattr save invisible" });
    c.attribute<&t_jbox::canhilite>("canhilite", TOLD).about(internal);
    c.attribute<&t_jbox::background, set_background>("background", USUAL).about(switch_for("Include in Background"));
    c.attribute<&t_jbox::ignoreclick, set_ignoreclick>("ignoreclick", ignores_clicks ? TOLD : USUAL)
        .about({ .label = "Ignore Click",
            .category = "Behavior",
            .style = "onoff",
            .default_value = ignores_clicks ? "1" : "0",
            .marks = ignores_clicks ? "jboxattr save invisible" : "jboxattr save" });
    c.attribute<file_name>("kivfilename", TOLD).about(internal);
    c.attribute<description>("description", TOLD).about(internal);
    c.attribute<&t_jbox::drawfirstin>("drawfirstin", TOLD).about(internal);
    c.attribute<&t_jbox::growy>("growy", TOLD).about(internal);
    c.attribute<&t_jbox::growboth>("growboth", TOLD).about(internal);
    c.attribute<&t_jbox::nogrow>("nogrow", TOLD).about(internal);
    c.attribute<&t_jbox::drawinlast>("drawinlast", TOLD).about(internal);
    c.attribute<&t_jbox::mousedragdelta>("mousedragdelta", HIDDEN).about(internal);
    c.attribute<&t_jbox::textfield>("textfield", TOLD).about(internal);
    c.attribute<&t_jbox::opaque, set_flag>("opaque", HIDDEN).about(internal);
    c.attribute<&t_jbox::editactive, set_editactive>("editactive", HIDDEN).about(internal);
    c.attribute<&t_jbox::useimagebuffer, set_flag>("useimagebuffer", HIDDEN).about(internal);
    c.attribute<&t_jbox::paintoverchildren>("paintoverchildren", HIDDEN).about(internal);
    c.attribute<&t_jbox::prototypename>("prototypename", HIDDEN).about(internal);
    c.attribute<&t_jbox::presentation, set_presentation>("presentation", USUAL).about(switch_for("Include in Presentation"));
    c.attribute<get_droprole>("droprole", TOLD).about(internal);
    c.attribute<get_annotation, set_annotation>("annotation", USUAL)
        .about({ .label = "Annotation",
            .category = "Description",
            .style = "text_onesymbol",
            .marks = ignores_clicks ? "jboxattr disabled" : "jboxattr" });
    c.attribute<jbox_countinlets>("numinlets", TOLD).about(saved);
    c.attribute<jbox_countoutlets>("numoutlets", TOLD).about(saved);
    add_outlet_types(c, TOLD, saved);
}

// ---- the interface's functions --------------------------------------------------------------------------------------

t_jpatcher* jbox_get_patcher(t_jbox* b) noexcept { return b ? b->patcher : nullptr; }
t_object* jbox_get_object(t_jbox* b) noexcept { return b ? object_of(b) : nullptr; }
t_object* jbox_get_textfield(t_jbox* b) noexcept { return b ? b->textfield : nullptr; }
t_symbol* jbox_get_varname(t_jbox* b) noexcept { return b ? b->varname : sym::empty; }
double jbox_get_fontsize(t_jbox* b) noexcept { return b ? b->fontsize : 0; }
int32_t jbox_set_varname(t_jbox* b, t_symbol* name) noexcept { return b ? object_attr_setsym(b, sym::varname, name) : -1; }
int32_t jbox_set_hidden(t_jbox* b, int32_t flag) noexcept { return b ? object_attr_setlong(b, sym::hidden, flag) : -1; }
int32_t jbox_set_ignoreclick(t_jbox* b, int32_t flag) noexcept { return b ? object_attr_setlong(b, sym::ignoreclick, flag) : -1; }
int32_t jbox_set_fontsize(t_jbox* b, double size) noexcept
{
    return b ? object_attr_setfloat(b, sym::fontsize, float(size)) : -1;
}
