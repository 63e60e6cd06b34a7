#include "core/attributes/attribute.h"

#include <atomic>
#include <unordered_map>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/attributes/to_attribute.h"
#include "core/base/post.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"

// ---- the record ----------------------------------------------------------------------------------------------------

Element element_of(t_symbol* type)
{
    // clang-format off
    const std::pair<t_symbol*, Element> types[] = {
        { sym::char_, Element::CHAR }, { sym::long_, Element::LONG }, { sym::int32, Element::LONG },
        { sym::atom_long, Element::LONG }, { sym::float32, Element::FLOAT32 }, { sym::float64, Element::FLOAT64 },
        { sym::symbol, Element::SYMBOL }, { sym::object, Element::OBJECT }, { sym::pointer, Element::OBJECT },
        { sym::atom, Element::ATOM }, { sym::filepath, Element::FILEPATH },
    };
    // clang-format on
    for (auto [name, element] : types)
        if (name == type)
            return element;
    return Element::UNKNOWN;
}

int32_t attribute_typesize(t_symbol* type)
{
    auto element = element_of(type);
    if (element == Element::UNKNOWN)
        post("attribute: unknown type '%s'", type ? type->name : "NULL");
    return static_cast<int32_t>(element_size(element));
}

t_attribute::t_attribute(
    const AttributeKind& kind, const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter)
    : kind(&kind)
    , name(gensym(name ? name : ""))
    , type(type)
    , element(kind.element(type))
    , flags(flags)
    , getter(getter ? reinterpret_cast<AttributeGetter>(getter) : kind.get)
    , setter(setter ? reinterpret_cast<AttributeSetter>(setter) : kind.set)
{
}

t_attribute::~t_attribute()
{
    for (auto* filter : { get_filter, set_filter })
        if (is_object(filter))
            object_free(filter);
}

void t_attribute::set_type(t_symbol* new_type)
{
    type = new_type && new_type != sym::empty ? new_type : sym::atom;
    element = kind->element(type);
}

template<class T> static t_attribute* clone(t_attribute* a)
{
    auto* copy = clone_object(static_cast<T*>(a));
    if (copy) {
        copy->get_filter = is_object(a->get_filter) ? static_cast<t_object*>(object_clone(a->get_filter)) : nullptr;
        copy->set_filter = is_object(a->set_filter) ? static_cast<t_object*>(object_clone(a->set_filter)) : nullptr;
    }
    return copy;
}

static int32_t one_value(const t_attribute*) { return 1; }

// Only a single field can hold a path.
static Element element_but_path(t_symbol* type) { return type == sym::filepath ? Element::UNKNOWN : element_of(type); }

// ---- a value in the attribute --------------------------------------------------------------------------------------

static t_atom converted(Element element, const t_atom& a)
{
    alignas(t_atom) char value[sizeof(t_atom)];
    write_element(element, value, a);
    return read_element(element, value);
}

static int32_t get_stored(void*, t_attribute* a, int32_t* argc, t_atom** argv)
{
    auto values = static_cast<StoredAttribute*>(a)->values();
    if (int32_t error = atoms_reserve(argc, argv, static_cast<int32_t>(values.size())))
        return error;
    for (int32_t i = 0; i < *argc; ++i)
        (*argv)[i] = converted(a->element, values[i]);
    return 0;
}

static int32_t set_stored(void*, t_attribute* a, int32_t argc, t_atom* argv)
{
    std::vector<t_atom> values;
    for (int32_t i = 0; argv && i < argc; ++i)
        values.push_back(converted(a->element, argv[i]));
    auto* stored = static_cast<StoredAttribute*>(a);
    std::lock_guard lock(stored->lock);
    stored->atoms.swap(values);
    return 0;
}

static int32_t stored_size(const t_attribute* a)
{
    return static_cast<int32_t>(static_cast<const StoredAttribute*>(a)->atoms.size());
}

static const AttributeKind stored_kind { get_stored, set_stored, stored_size, clone<StoredAttribute>, element_but_path };

StoredAttribute::StoredAttribute(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter)
    : t_attribute(stored_kind, name, type, flags, getter, setter)
    , atoms(1)
{
    set_type(type);
    attribute_typesize(this->type);      // posts an error for an unknown type
}

StoredAttribute::StoredAttribute(const StoredAttribute& other)
    : t_attribute(other)
    , atoms(other.values())
{
}

std::vector<t_atom> StoredAttribute::values() const
{
    std::lock_guard hold(lock);
    return atoms;
}

// ---- values in a field of the object -------------------------------------------------------------------------------

int32_t FieldAttribute::count(const void* x) const
{
    return count_offset ? std::clamp(value_at<int32_t>(static_cast<const char*>(x) + count_offset), 0, size) : size;
}

int32_t get_field(void* x, t_attribute* a, int32_t* argc, t_atom** argv)
{
    if (!x || !a)
        return -2;
    auto* attribute = static_cast<FieldAttribute*>(a);
    if (int32_t error = atoms_reserve(argc, argv, attribute->count(x)))
        return error;
    for (int32_t i = 0; i < *argc; ++i)
        (*argv)[i] = read_element(a->element, attribute->field(x) + i * element_size(a->element));
    return 0;
}

static int32_t set_field(void* x, t_attribute* a, int32_t argc, t_atom* argv)
{
    if (!x || !a || argc < 1 || !argv)
        return -2;
    write_element(a->element, static_cast<FieldAttribute*>(a)->field(x), *argv);
    return 0;
}

static int32_t set_field_array(void* x, t_attribute* a, int32_t argc, t_atom* argv)
{
    if (!x || !a)
        return -2;
    auto* attribute = static_cast<FieldAttribute*>(a);
    auto* field = attribute->field(x);
    auto size = element_size(a->element);
    int32_t count = argv ? std::clamp(argc, 0, attribute->size) : 0;
    for (int32_t i = 0; i < count; ++i)
        write_element(a->element, field + i * size, argv[i]);
    if (attribute->count_offset)
        std::memcpy(static_cast<char*>(x) + attribute->count_offset, &count, sizeof count);
    else if (a->element != Element::ATOM)
        std::memset(field + count * size, 0, (attribute->size - count) * size);
    return 0;
}

static int32_t field_size(const t_attribute* a) { return static_cast<const FieldAttribute*>(a)->size; }

static const AttributeKind field_kind { get_field, set_field, one_value, clone<FieldAttribute>, element_of };
static const AttributeKind field_array_kind { get_field, set_field_array, field_size, clone<FieldArrayAttribute>,
    element_but_path };

FieldAttribute::FieldAttribute(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter, int32_t offset)
    : t_attribute(field_kind, name, type, flags, getter, setter)
    , offset(offset)
{
}

FieldArrayAttribute::FieldArrayAttribute(const char* name, t_symbol* type, int32_t size, int32_t flags, t_method getter,
    t_method setter, int32_t count_offset, int32_t offset)
    : FieldAttribute(field_array_kind, name, type, flags, getter, setter)
{
    this->offset = offset;
    this->size = std::max(size, 0);
    this->count_offset = count_offset;
}

// ---- a value for each thread ---------------------------------------------------------------------------------------

static thread_local std::unordered_map<int32_t, int32_t> thread_values;

static int32_t get_thread_value(void*, t_attribute* a, int32_t* argc, t_atom** argv)
{
    if (int32_t error = atoms_reserve(argc, argv, 1))
        return error;
    auto found = thread_values.find(static_cast<ThreadAttribute*>(a)->number);
    **argv = as_atom(found == thread_values.end() ? 0 : found->second);
    return 0;
}

static int32_t set_thread_value(void*, t_attribute* a, int32_t argc, t_atom* argv)
{
    thread_values[static_cast<ThreadAttribute*>(a)->number] = argc > 0 ? atom_getlong(argv) : 0;
    return 0;
}

static const AttributeKind thread_kind { get_thread_value, set_thread_value, one_value, clone<ThreadAttribute>, element_of };

static int32_t next_thread_number()
{
    static std::atomic<int32_t> last;
    return ++last;
}

ThreadAttribute::ThreadAttribute(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter)
    : t_attribute(thread_kind, name, type, flags, getter, setter)
    , number(next_thread_number())
{
    set_type(type);
}

ThreadAttribute::ThreadAttribute(const ThreadAttribute& other)
    : t_attribute(other)
    , number(next_thread_number())
{
}

// ---- making them ---------------------------------------------------------------------------------------------------

t_attribute* attribute_new(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter) noexcept
{
    return kiv::make<StoredAttribute>(name, type, flags, getter, setter);
}

t_attribute* attribute_threadspecific_new(const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter)
{
    return kiv::make<ThreadAttribute>(name, type, flags, getter, setter);
}

t_attribute* attr_offset_new(
    const char* name, t_symbol* type, int32_t flags, t_method getter, t_method setter, int32_t offset) noexcept
{
    return kiv::make<FieldAttribute>(name, type, flags, getter, setter, offset);
}

t_attribute* attr_offset_array_new(const char* name, t_symbol* type, int32_t size, int32_t flags, t_method getter,
    t_method setter, int32_t count_offset, int32_t offset) noexcept
{
    return kiv::make<FieldArrayAttribute>(name, type, size, flags, getter, setter, count_offset, offset);
}

static void resize_stored(StoredAttribute* a, int32_t size)
{
    std::lock_guard lock(a->lock);
    a->atoms.resize(std::max(size, 0));
}
static void resize_array(FieldArrayAttribute* a, int32_t size) { a->size = std::max(size, 0); }

template<auto Member> static void set_place(FieldAttribute* a, int32_t place) { a->*Member = place; }
template<auto Member> static int32_t get_place(FieldAttribute* a) { return a->*Member; }

void attribute_initclass()
{
    {
        kiv::Class<StoredAttribute> stored("attribute", sym::nobox);
        add_attribute_messages(stored.get());
        stored.raw<resize_stored>("size");
    }
    {
        kiv::Class<ThreadAttribute> thread("attribute_threadspecific", sym::nobox);
        add_attribute_messages(thread.get());
        thread.raw<method_false>("size");
    }
    {
        kiv::Class<FieldAttribute> field("attr_offset", sym::nobox);
        add_attribute_messages(field.get());
        field.raw<set_place<&FieldAttribute::offset>>("offset").on<get_place<&FieldAttribute::offset>>(to_attribute::getoffset);
    }
    {
        kiv::Class<FieldArrayAttribute> array("attr_offset_array", sym::nobox);
        add_attribute_messages(array.get());
        array.raw<set_place<&FieldAttribute::offset>>("offset")
            .on<get_place<&FieldAttribute::offset>>(to_attribute::getoffset)
            .raw<set_place<&FieldAttribute::count_offset>>("offsetcount")
            .raw<get_place<&FieldAttribute::count_offset>>("getoffsetcount")
            .raw<resize_array>("size");
    }
    make_filter_classes();
}
