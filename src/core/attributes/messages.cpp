// What an attribute answers to messages. All kinds answer these alike.
#include "core/attributes/attribute.h"

#include <kiv/atomtext.h>
#include <kiv/charset.h>
#include <kiv/memory.h>

#include <string>
#include <utility>

#include "core/attributes/to_attribute.h"

// ---- the value as text ---------------------------------------------------------------------------------------------

static bool has_text(Element element)
{
    return element != Element::UNKNOWN && element != Element::OBJECT && element != Element::FILEPATH;
}

// The value in one line, at most so many atoms and characters of it (0: all).
static std::string value_text(
    int32_t argc, t_atom* argv, Element element, int32_t most_atoms, int32_t most_characters, int32_t flags)
{
    bool is_number = element != Element::SYMBOL && element != Element::ATOM;
    bool is_cut = is_number && most_atoms > 0 && most_atoms < argc;

    int32_t size = 0;
    char* written = nullptr;
    atom_gettext(is_cut ? most_atoms : argc, argv, &size, &written, flags);
    std::string text = written ? written : "";
    sysmem_freeptr(written);

    int32_t bytes = 0;
    if (most_characters > 0 && most_characters < charset_utf8_count(text.c_str(), &bytes)) {
        charset_utf8_offset(text.c_str(), most_characters, &bytes);
        text.resize(bytes);
        is_cut = true;
    }
    return is_cut ? text + " ..." : text;
}

static t_word get_text(
    t_attribute* a, void* x, int32_t* size, char** text, int32_t most_atoms, int32_t most_characters, int32_t flags)
{
    if (!x || !size || !text)
        return -1;
    ReceivedAtoms value;
    a->get(x, &value.argc, &value.argv);
    if (value.argc <= 0 || !has_text(a->element))
        return 0;
    auto written = value_text(value.argc, value.argv, a->element, most_atoms, most_characters, flags);
    if (*size <= 0 || !*text) {
        *size = static_cast<int32_t>(written.size()) + 1;
        *text = static_cast<char*>(sysmem_newptr(*size));
    }
    if (*text)
        (*text)[written.copy(*text, *size - 1)] = 0;
    return 0;
}

// ---- messages ------------------------------------------------------------------------------------------------------

// One placeholder for each value, as a message that sets them would have.
static t_word get_format(t_attribute* a, void* x, int32_t* argc, t_atom** argv)
{
    auto count = a->kind->size(a);
    if (count > 4) {
        ReceivedAtoms value;
        a->get(x, &value.argc, &value.argv);
        if (value.argc > 0)
            count = value.argc;
    }
    count = std::clamp(count, 1, 9);
    if (atom_alloc_array(count, argc, argv, nullptr))
        return 0;
    for (int32_t i = 0; i < count; ++i)
        (*argv)[i] = { .type = ATOM_DOLLAR, .l = i + 1 };
    return count;
}

static t_word method_type(t_attribute* a, t_symbol* which)
{
    if (which != sym::get && which != sym::set)
        return ATOM_GIMME;
    int32_t kinds = a->flags >> (which == sym::get ? 16 : 24) & 0xf;
    const std::pair<int32_t, int32_t> types[] = { { 8, 68 }, { 2, 66 }, { 4, 67 }, { 1, 65 } };
    for (auto [flag, type] : types)
        if (kinds & flag)
            return type;
    return ATOM_GIMME;
}

static t_method accessor(t_attribute* a, t_symbol* which)
{
    if (which == sym::get)
        return reinterpret_cast<t_method>(a->getter_in_use());
    if (which == sym::set)
        return reinterpret_cast<t_method>(a->setter_in_use());
    return nullptr;
}

static void set_accessor(t_attribute* a, t_symbol* which, t_method function)
{
    if (which == sym::get)
        a->getter = function ? reinterpret_cast<AttributeGetter>(function) : a->kind->get;
    if (which == sym::set)
        a->setter = function ? reinterpret_cast<AttributeSetter>(function) : a->kind->set;
}

// The old filter is not freed.
static t_word put_filter(t_object*& place, t_object* filter)
{
    if (filter && object_getmethod(filter, sym::filter) == reinterpret_cast<t_method>(method_false))
        return -1;
    place = filter;
    return 0;
}

static t_word put_get_filter(t_attribute* a, t_object* filter) { return put_filter(a->get_filter, filter); }
static t_word put_set_filter(t_attribute* a, t_object* filter) { return put_filter(a->set_filter, filter); }
static t_object* get_set_filter(t_attribute* a) { return a->set_filter; }

static void read(t_attribute* a, void* x, int32_t* argc, t_atom** argv) { a->get(x, argc, argv); }
static void write(t_attribute* a, void* x, int32_t argc, t_atom* argv) { a->set(x, argc, argv); }
static AttributeGetter usual_getter(t_attribute* a) { return a->kind->get; }
static AttributeSetter usual_setter(t_attribute* a) { return a->kind->set; }

static t_symbol* get_name(t_attribute* a) { return a->name; }
static void set_name(t_attribute* a, t_symbol* name) { a->name = name ? name : sym::empty; }
static t_symbol* get_type(t_attribute* a) { return a->type ? a->type : sym::empty; }
static int32_t get_flags(t_attribute* a) { return a->flags; }
static void set_flags(t_attribute* a, int32_t flags) { a->flags = flags; }
static bool can_get(t_attribute* a) { return !(a->flags & ATTR_FLAG_NOGET); }
static bool can_set(t_attribute* a) { return !(a->flags & ATTR_FLAG_NOSET); }
static int32_t get_size(t_attribute* a) { return a->kind->size(a); }
static t_attribute* make_copy(t_attribute* a) { return a->kind->clone(a); }

void add_attribute_messages(t_class* c)
{
    kiv::Members<t_attribute>(c)
        .on<get_name>(to_attribute::getname)
        .raw<get_type>("gettype")
        .raw<accessor>("getmethod")
        .raw<method_type>("getmethodtype")
        .raw<can_get>("canget")
        .raw<can_set>("canset")
        .raw<&t_attribute::user_can_get>("usercanget")
        .raw<&t_attribute::user_can_set>("usercanset")
        .raw<put_get_filter>("filterget")
        .raw<put_set_filter>("filterset")
        .raw<get_set_filter>("get_filterset")
        .raw<read>("get")
        .raw<write>("set")
        .on<get_text>(to_attribute::gettext)
        .raw<set_name>("setname")
        .raw<&t_attribute::set_type>("settype")
        .raw<set_accessor>("setmethod")
        .raw<set_flags>("setflags")
        .raw<get_flags>("getflags")
        .on<get_format>(to_attribute::getformat)
        .raw<object_register>("register")
        .raw<method_true>("class_attribute")
        .raw<get_size>("getsize")
        .raw<make_copy>("object_clone")
        .raw<usual_getter>("get_default")
        .raw<usual_setter>("set_default");
}
