// The attributes that every box has: they expose its t_jbox header to scripts, inspectors and documents.
#include <kiv/convenience.h>
#include <kiv/memory.h>

#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/classes/class.h"
#include "core/messages/outlet.h"
#include "core/text/translation.h"
#include "patcher/box/box.h"
#include "system/desktop/box_color.h"

// offsetof is safe here: a box has no virtual functions and one base.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

// ---- rectangles -----------------------------------------------------------------------------------------------------

static t_symbol* rect_of(const t_attribute* a)
{
    return std::strncmp(a->name->name, "patching", 8) == 0 ? sym::patching_rect : sym::presentation_rect;
}

static int32_t set_rect(t_jbox* b, t_attribute* a, int32_t argc, t_atom* argv)
{
    t_rect rect = *jbox_rect(b, rect_of(a));
    double* values[] { &rect.x, &rect.y, &rect.width, &rect.height };
    for (int32_t i = 0; i < std::min(argc, 4); ++i)
        *values[i] = atom_getfloat(argv + i);
    jbox_setrect(b, rect_of(a), rect);
    return 0;
}

static int32_t set_position(t_jbox* b, t_attribute* a, int32_t argc, t_atom* argv)
{
    return set_rect(b, a, std::min(argc, 2), argv);
}

static int32_t set_size(t_jbox* b, t_attribute* a, int32_t argc, t_atom* argv)
{
    if (argc != 2)
        return -1;
    t_rect rect = *jbox_rect(b, rect_of(a));
    rect.width = atom_getfloat(argv);
    rect.height = atom_getfloat(argv + 1);
    jbox_setrect(b, rect_of(a), rect);
    return 0;
}

// Sets the presentation and the patching attribute together, and notifies the listeners of each.
static int32_t set_both(t_jbox* b, t_symbol* in_presentation, t_symbol* in_patching, int32_t argc, t_atom* argv)
{
    int32_t result = object_attr_setvalueof(b, in_presentation, argc, argv);
    return result ? result : object_attr_setvalueof(b, in_patching, argc, argv);
}
static int32_t set_both_rects(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    return set_both(b, sym::presentation_rect, sym::patching_rect, argc, argv);
}
static int32_t set_both_positions(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    return set_both(b, sym::presentation_position, sym::patching_position, argc, argv);
}
static int32_t set_both_sizes(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    return set_both(b, sym::presentation_size, sym::patching_size, argc, argv);
}

static int32_t set_presentation(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    char flag = argc > 0 && atom_getlong(argv) != 0;
    if (flag == b->presentation)
        return 0;
    b->presentation = flag;
    jbox_setrect(b, sym::presentation_rect, flag ? b->patching_rect : t_rect {});
    jpatcher_sendboxnotify(b, sym::presentation, b->patcher);
    return 0;
}

// ---- flags ----------------------------------------------------------------------------------------------------------

static char& flag_of(t_jbox* b, const t_attribute* a) { return *static_cast<const FieldAttribute*>(a)->field(b); }

static int32_t set_flag(t_jbox* b, t_attribute* a, int32_t argc, t_atom* argv)
{
    flag_of(b, a) = argc > 0 && atom_getlong(argv) != 0;
    jpatcher_sendboxnotify(b, a->name, b->patcher);
    return 0;
}

static int32_t set_background(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    char flag = argc > 0 && atom_getlong(argv) != 0;
    if (flag == b->background)
        return 0;
    b->background = flag;
    jbox_sendtoback(b);
    jpatcher_sendboxnotify(b, sym::background, b->patcher);
    return 0;
}

static int32_t set_ignoreclick(t_jbox* b, t_attribute* a, int32_t argc, t_atom* argv)
{
    char before = b->ignoreclick;
    set_flag(b, a, argc, argv);
    if (b->ignoreclick || before)
        object_attr_setdisabled(b, sym::annotation, b->ignoreclick);
    return 0;
}

static int32_t set_editactive(t_jbox* b, t_attribute* a, int32_t argc, t_atom* argv)
{
    char flag = argc > 0 && atom_getlong(argv) != 0;
    if (std::exchange(flag_of(b, a), flag) != flag)
        jbox_redraw(b);
    return 0;
}

// ---- names and texts ------------------------------------------------------------------------------------------------

static t_symbol* symbol_in(int32_t argc, const t_atom* argv)
{
    return argc > 0 && (argv->type == ATOM_SYMBOL || atomisstring(argv)) ? atom_getsym(argv) : sym::empty;
}

static int32_t set_varname(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    auto* wanted = symbol_in(argc, argv);
    if (wanted == b->varname)
        return 0;
    auto* name = b->patcher->unique_name(wanted, b);
    if (name == b->varname)
        return 0;
    if (name != wanted)
        b->patcher->translate(wanted, name);
    if (b->varname != sym::empty)
        jpatcher_sendboxnotify(b, sym::varname_unset, b->patcher);
    b->patcher->set_name(b, name);
    jpatcher_sendboxnotify(b, sym::varname_set, b->patcher);
    return 0;
}

static void keep_text(char*& place, const char* text)
{
    size_t size = std::strlen(text) + 1;
    auto* copy = size > 1 ? static_cast<char*>(sysmem_newptr(size)) : nullptr;
    if (copy)
        std::memcpy(copy, text, size);
    sysmem_freeptr(std::exchange(place, copy));
}

int32_t jbox_set_hintstring(t_jbox* b, const char* text) noexcept
{
    if (!b)
        return -1;
    keep_text(b->hint, text ? text : "");
    return 0;
}

static int32_t set_hint(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    return argc > 0 && argv->type == ATOM_SYMBOL ? jbox_set_hintstring(b, argv->s->name) : -1;
}

static int32_t set_annotation(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc < 1 || argv->type != ATOM_SYMBOL)
        return -1;
    keep_text(b->annotation, argv->s->name);
    jpatcher_sendboxnotify(b, sym::annotation, b->patcher);
    return 0;
}

// ---- colour and font ------------------------------------------------------------------------------------------------

static int32_t set_color(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc == 1) {
        RGBColor indexed = boxcolor_at(atom_getlong(argv));
        b->color = { indexed.red / 65535.0, indexed.green / 65535.0, indexed.blue / 65535.0, 1 };
    } else if (atoms_to_jrgba(argc, argv, &b->color) != 0) {
        return -1;
    }
    jpatcher_sendboxnotify(b, sym::color, b->patcher);
    return 0;
}

static int32_t set_fontname(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    jbox_setfont(b, symbol_in(argc, argv), b->fontsize, b->fontface);
    return 0;
}

static int32_t set_fontface(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc < 1)
        return -1;
    auto* name = argv->type == ATOM_SYMBOL ? argv->s : nullptr;
    int32_t face = !name           ? atom_getlong(argv)
        : name == sym::bold        ? 1
        : name == sym::italic      ? 2
        : name == sym::bold_italic ? 3
                                   : 0;
    jbox_setfont(b, b->fontname, b->fontsize, static_cast<char>(std::clamp(face, 0, 3)));
    return 0;
}

static int32_t set_fontsize(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc < 1)
        return -1;
    jbox_setfont(b, b->fontname, size_in_points(b, atom_getfloat(argv)), b->fontface);
    return 0;
}

static int32_t set_textcolor(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    return b->textfield && argc == 4 ? object_attr_setvalueof(b->textfield, sym::textcolor, argc, argv) : -1;
}

static int32_t get_textcolor(t_jbox* b, t_attribute*, int32_t* argc, t_atom** argv)
{
    return b->textfield ? object_attr_getvalueof(b->textfield, sym::textcolor, argc, argv) : -1;
}

static int32_t set_justification(t_jbox* b, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc < 1 || (argv->type != ATOM_LONG && argv->type != ATOM_FLOAT))
        return -1;
    constexpr int32_t layout_codes[] { 1, 36, 2 };
    int32_t value = atom_getlong(argv);
    b->textjustification = static_cast<char>(value >= 0 && value <= 2 ? value : 0);
    if (b->textfield)
        object_attr_setlong(b->textfield, sym::justification, layout_codes[int(b->textjustification)]);
    jbox_redraw(b);
    return 0;
}

// ---- what is computed -----------------------------------------------------------------------------------------------

template<auto Read> static int32_t answer(t_jbox* b, t_attribute*, int32_t* argc, t_atom** argv)
{
    t_atom value = as_atom(Read(b));
    return atoms_copyout(argc, argv, 1, &value);
}

static t_symbol* class_name(t_jbox* b) { return object_classname(object_of(b)); }
static t_symbol* file_name(t_jbox* b)
{
    auto* name = real(object_class(object_of(b)))->file_name;
    return name ? name : sym::empty;
}
static t_object* next_object(t_jbox* b) { return b->place ? b->place->before : nullptr; }
static t_object* previous_object(t_jbox* b) { return b->place ? b->place->behind : nullptr; }
static t_symbol* hint_text(t_jbox* b) { return b->hint ? gensym(b->hint) : sym::empty; }
static t_symbol* annotation_text(t_jbox* b) { return b->annotation ? gensym(b->annotation) : sym::empty; }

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

// The "droprole" attribute: the roles that the box has in a drag that starts on it.
static int32_t get_droprole(t_jbox* b, t_attribute*, int32_t* argc, t_atom** argv)
{
    auto* x = object_of(b);
    bool is_locked = b->dropview ? object_attr_getchar(b->dropview, sym::locked) : b->patcher->locked;
    if (is_locked)
        return object_attr_getvalueof(x, gensym("droprole_locked"), argc, argv);
    ReceivedAtoms roles;
    object_attr_getvalueof(x, gensym("droprole_unlocked"), &roles.argc, &roles.argv);
    AtomList all;
    all.append(as_atom(sym::box));
    all.append(roles.argc, roles.argv);
    return atoms_copyout(argc, argv, all.size(), all.data());
}

// ---- the table ------------------------------------------------------------------------------------------------------

namespace {

enum {
    HIDDEN = ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET,
    TOLD = HIDDEN | ATTR_FLAG_NOSET,
    SET_ONLY = ATTR_FLAG_NOGET | ATTR_FLAG_USER_NOGET
};
enum Mark { PLAIN = 0, SAVE = 1, PAINT = 2, INVISIBLE = 4 };
constexpr size_t no_field = 0;

struct Row {
    const char* name;
    t_symbol* type;
    int32_t size;
    size_t field;
    int32_t flags;
    t_method get;
    t_method set;
    int marks = PLAIN;
    const char* style = nullptr;
    const char* label = nullptr;
    const char* category = nullptr;
    const char* default_value = nullptr;
};

template<class Function> t_method method(Function function) { return reinterpret_cast<t_method>(function); }

void describe(t_class* c, const Row& row, const char* name, t_atom value)
{
    auto* type = value.type == ATOM_LONG ? sym::long_ : sym::symbol;
    class_attr_addattr_atoms(c, gensym(row.name), name, type, 0, 1, &value);
}

void add(t_class* c, const Row& row)
{
    int32_t flags = row.flags | ATTR_FLAG_NODICT;
    int32_t offset = static_cast<int32_t>(row.field);
    class_addattr(c,
        row.field == no_field ? attribute_new(row.name, row.type, flags, row.get, row.set)
            : row.size > 1    ? attr_offset_array_new(row.name, row.type, row.size, flags, row.get, row.set, 0, offset)
                              : attr_offset_new(row.name, row.type, flags, row.get, row.set, offset));
    describe(c, row, "jboxattr", as_atom(1));
    if (row.marks & SAVE)
        describe(c, row, "save", as_atom(1));
    if (row.marks & PAINT)
        describe(c, row, "paint", as_atom(1));
    if (row.marks & INVISIBLE)
        describe(c, row, "invisible", as_atom(1));
    if (row.style)
        describe(c, row, "style", as_atom(gensym(row.style)));
    if (row.label)
        describe(c, row, "label", as_atom(gensym_tr(row.label)));
    if (row.category)
        describe(c, row, "category", as_atom(gensym_tr(row.category)));
    if (row.default_value)
        class_attr_addattr_parse(c, gensym(row.name), "default", row.type, 0, row.default_value);
}

void add_all(t_class* c, std::initializer_list<Row> rows)
{
    for (auto& row : rows)
        add(c, row);
}

}

#define FIELD(name) offsetof(t_jbox, name)

static void add_font_attributes(t_class* c)
{
    add_all(c,
        {
            { "fontname", sym::symbol, 1, FIELD(fontname), 0, nullptr, method(set_fontname), SAVE | PAINT, "font", "Font Name",
                "Font" },
            { "fontface", sym::char_, 1, FIELD(fontface), 0, nullptr, method(set_fontface), SAVE | PAINT, "enumindex",
                "Font Style", "Font", "0" },
            { "fontsize", sym::float64, 1, FIELD(fontsize), 0, nullptr, method(set_fontsize), SAVE | PAINT, "enum", "Font Size",
                "Font" },
            { "textcolor", sym::float64, 4, no_field, 0, method(get_textcolor), method(set_textcolor), SAVE | PAINT, "rgba",
                "Text Color", "Color" },
        });
    t_symbol* faces[] { gensym_tr("regular"), gensym_tr("bold"), gensym_tr("italic"), gensym_tr("bold italic") };
    AtomList names(4, faces);
    class_attr_addattr_atoms(c, sym::fontface, "enumvals", sym::symbol, 0, names.size(), names.data());
    class_attr_addattr_parse(c, sym::fontsize, "enumvals", sym::atom, 0, "8 9 10 11 12 13 14 16 18 20 24 30 36 48 64 72");
    attr_addfilterset_clip(class_attr_get(c, sym::fontsize), 4, 0, 1, 0);
}

void add_box_attributes(t_class* c, int32_t flags)
{
    bool ignores_clicks = flags & JBOXCLASS_IGNORECLICK;
    // clang-format off
    add_all(c, {
        { "rect", sym::float64, 4, no_field, SET_ONLY, nullptr, method(set_both_rects) },
        { "presentation_rect", sym::float64, 4, FIELD(presentation_rect), 0, nullptr, method(set_rect),
            SAVE, "rect", "Presentation Rectangle", "Appearance", "0. 0. 0. 0." },
        { "patching_rect", sym::float64, 4, FIELD(patching_rect), 0, nullptr, method(set_rect),
            SAVE, "rect", "Patching Rectangle", "Appearance" },
        { "position", sym::float64, 2, no_field, SET_ONLY, nullptr, method(set_both_positions) },
        { "presentation_position", sym::float64, 2, FIELD(presentation_rect.x), 0, nullptr, method(set_position) },
        { "patching_position", sym::float64, 2, FIELD(patching_rect.x), 0, nullptr, method(set_position) },
        { "size", sym::float64, 2, no_field, SET_ONLY, nullptr, method(set_both_sizes) },
        { "presentation_size", sym::float64, 2, FIELD(presentation_rect.width), 0, nullptr, method(set_size) },
        { "patching_size", sym::float64, 2, FIELD(patching_rect.width), 0, nullptr, method(set_size) },
        { "kivclass", sym::symbol, 1, no_field, TOLD, method(answer<class_name>), nullptr, INVISIBLE },
        { "object", sym::object, 1, no_field, TOLD, method(answer<object_of>), nullptr, INVISIBLE },
        { "patcher", sym::object, 1, FIELD(patcher), TOLD, nullptr, nullptr, INVISIBLE },
        { "hidden", sym::char_, 1, FIELD(hidden), 0, nullptr, method(set_flag),
            SAVE, "onoff", "Hide on Lock", "Appearance", "0" },
    });
    // clang-format on
    if (flags & (JBOXCLASS_TEXT | JBOXCLASS_FONT))
        add_font_attributes(c);
    if (flags & JBOXCLASS_JUSTIFICATION) {
        add(c,
            { "textjustification", sym::char_, 1, FIELD(textjustification), 0, nullptr, method(set_justification), SAVE | PAINT,
                "enumindex", "Text Justification", "Font", "0" });
        t_symbol* sides[] { gensym_tr("left"), gensym_tr("center"), gensym_tr("right") };
        AtomList names(3, sides);
        class_attr_addattr_atoms(c, sym::textjustification, "enumvals", sym::symbol, 0, names.size(), names.data());
    }
    add_all(c,
        {
            { "hint", sym::symbol, 1, no_field, 0, method(answer<hint_text>), method(set_hint), PLAIN, "text_onesymbol", "Hint",
                "Description" },
            { "hinttrack", sym::char_, 1, FIELD(hinttrack), TOLD, nullptr, nullptr, INVISIBLE },
        });
    if (flags & JBOXCLASS_COLOR)
        add(c, { "color", sym::float64, 4, FIELD(color), 0, nullptr, method(set_color), SAVE, "rgba", "Color", "Color" });
    // clang-format off
    add_all(c, {
        { "nextobject", sym::object, 1, no_field, TOLD, method(answer<next_object>), nullptr, INVISIBLE },
        { "prevobject", sym::object, 1, no_field, TOLD, method(answer<previous_object>), nullptr, INVISIBLE },
        { "varname", sym::symbol, 1, FIELD(varname), 0, nullptr, method(set_varname),
            PLAIN, "filtertext", "Scripting Name", "Name" },
        { "id", sym::symbol, 1, FIELD(id), TOLD, nullptr, nullptr, SAVE | INVISIBLE, "text", "Object ID" },
        { "canhilite", sym::char_, 1, FIELD(canhilite), TOLD, nullptr, nullptr, INVISIBLE },
        { "background", sym::char_, 1, FIELD(background), 0, nullptr, method(set_background),
            SAVE, "onoff", "Include in Background", "Appearance", "0" },
        { "ignoreclick", sym::char_, 1, FIELD(ignoreclick), ignores_clicks ? TOLD : 0, nullptr, method(set_ignoreclick),
            SAVE | (ignores_clicks ? INVISIBLE : PLAIN), "onoff", "Ignore Click", "Behavior", ignores_clicks ? "1" : "0" },
        { "kivfilename", sym::symbol, 1, no_field, TOLD, method(answer<file_name>), nullptr, INVISIBLE },
        { "description", sym::symbol, 1, no_field, TOLD, method(answer<description>), nullptr, INVISIBLE },
        { "drawfirstin", sym::char_, 1, FIELD(drawfirstin), TOLD, nullptr, nullptr, INVISIBLE },
        { "growy", sym::char_, 1, FIELD(growy), TOLD, nullptr, nullptr, INVISIBLE },
        { "growboth", sym::char_, 1, FIELD(growboth), TOLD, nullptr, nullptr, INVISIBLE },
        { "nogrow", sym::char_, 1, FIELD(nogrow), TOLD, nullptr, nullptr, INVISIBLE },
        { "drawinlast", sym::char_, 1, FIELD(drawinlast), TOLD, nullptr, nullptr, INVISIBLE },
        { "mousedragdelta", sym::char_, 1, FIELD(mousedragdelta), HIDDEN, nullptr, nullptr, INVISIBLE },
        { "textfield", sym::object, 1, FIELD(textfield), TOLD, nullptr, nullptr, INVISIBLE },
        { "opaque", sym::char_, 1, FIELD(opaque), HIDDEN, nullptr, method(set_flag), INVISIBLE },
        { "editactive", sym::char_, 1, FIELD(editactive), HIDDEN, nullptr, method(set_editactive), INVISIBLE },
        { "useimagebuffer", sym::char_, 1, FIELD(useimagebuffer), HIDDEN, nullptr, method(set_flag), INVISIBLE },
        { "paintoverchildren", sym::char_, 1, FIELD(paintoverchildren), HIDDEN, nullptr, nullptr, INVISIBLE },
        { "prototypename", sym::symbol, 1, FIELD(prototypename), HIDDEN, nullptr, nullptr, INVISIBLE },
        { "presentation", sym::char_, 1, FIELD(presentation), 0, nullptr, method(set_presentation),
            SAVE, "onoff", "Include in Presentation", "Appearance", "0" },
        { "droprole", sym::atom, 1, no_field, TOLD, method(get_droprole), nullptr, INVISIBLE },
        { "annotation", sym::symbol, 1, no_field, 0, method(answer<annotation_text>), method(set_annotation),
            PLAIN, "text_onesymbol", "Annotation", "Description" },
        { "numinlets", sym::long_, 1, no_field, TOLD, method(answer<jbox_countinlets>), nullptr, SAVE | INVISIBLE },
        { "numoutlets", sym::long_, 1, no_field, TOLD, method(answer<jbox_countoutlets>), nullptr, SAVE | INVISIBLE },
        { "outlettype", sym::symbol, 1, no_field, TOLD, method(get_outlet_types), nullptr, SAVE | INVISIBLE },
    });
    // clang-format on
    t_atom one = as_atom(1);
    for (auto [alias, name] :
        { std::pair(sym::presentation_position, sym::presentation_rect), { sym::presentation_size, sym::presentation_rect },
            { sym::patching_position, sym::patching_rect }, { sym::patching_size, sym::patching_rect } }) {
        t_atom target = as_atom(name);
        class_attr_addattr_atoms(c, alias, "alias", sym::symbol, 0, 1, &target);
    }
    class_attr_addattr_parse(c, sym::patching_size, "min", sym::float64, 0, "10. 10.");
    t_atom separators = as_atom(gensym(".:"));
    class_attr_addattr_atoms(c, sym::varname, "filterval", sym::symbol, 0, 1, &separators);
    class_attr_addattr_atoms(c, sym::varname, "unique", sym::long_, 0, 1, &one);
    if (ignores_clicks)
        class_attr_addattr_atoms(c, sym::annotation, "disabled", sym::long_, 0, 1, &one);
}

#undef FIELD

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
