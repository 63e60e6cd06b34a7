#include "core/atoms/atom.h"

#include <kiv/memory.h>

#include <algorithm>
#include <cmath>
#include <new>

#include "core/atoms/string.h"
#include "core/base/number.h"
#include "core/base/post.h"
#include "core/object/object_range.h"

namespace {

template<class Number> Number number_in(const t_symbol* s, std::optional<Number> (*read)(std::string_view))
{
    const char* text = name_of(s);
    if (auto number = read(text))
        return *number;
    post_warn("%s: bad number", text);
    return 0;
}

int32_t is_object_of_class(const t_atom* a, t_symbol* name)
{
    return a && a->type == ATOM_OBJECT && is_object(a->o) && object_classname_compare(a->o, name);
}

const t_atom* argument(const void* value, int32_t index, int32_t argc, const t_atom* argv)
{
    return value && argv && index >= 0 && index < argc ? argv + index : nullptr;
}

}

int32_t atom_gettype(const t_atom* a) noexcept { return a ? a->type : 0; }

int32_t atom_getlong(const t_atom* a) noexcept
{
    switch (atom_gettype(a)) {
    case ATOM_LONG: return a->l;
    case ATOM_FLOAT: return to_int(a->f);
    case ATOM_SYMBOL: return number_in(a->s, leading_int);
    default: return 0;
    }
}

float atom_getfloat(const t_atom* a) noexcept
{
    switch (atom_gettype(a)) {
    case ATOM_LONG: return static_cast<float>(a->l);
    case ATOM_FLOAT: return a->f;
    case ATOM_SYMBOL: return number_in(a->s, leading_float);
    default: return 0;
    }
}

t_symbol* atom_getsym(const t_atom* a) noexcept
{
    if (atom_gettype(a) == ATOM_SYMBOL && a->s)
        return a->s;
    if (atomisstring(a))
        return gensym(static_cast<t_string*>(a->o)->c_str());
    return sym::empty;
}

t_object* atom_getobj(const t_atom* a) noexcept { return atom_gettype(a) == ATOM_OBJECT ? a->o : nullptr; }

int32_t atom_getcharfix(const t_atom* a) noexcept
{
    switch (atom_gettype(a)) {
    case ATOM_LONG: return std::clamp(a->l, 0, 255);
    case ATOM_FLOAT: return to_int(std::min(255.0, std::max(0.0, a->f * 255.0)));      // in this order NaN gives 0
    default: return 0;
    }
}

int32_t atom_setlong(t_atom* a, int32_t value) noexcept
{
    if (!a)
        return -2;
    a->type = ATOM_LONG;
    a->l = value;
    return 0;
}

int32_t atom_setfloat(t_atom* a, double value) noexcept
{
    if (!a)
        return -2;
    a->type = ATOM_FLOAT;
    a->f = static_cast<float>(value);
    return 0;
}

int32_t atom_setsym(t_atom* a, t_symbol* value) noexcept
{
    if (!a)
        return -2;
    a->type = ATOM_SYMBOL;
    a->s = value;
    return 0;
}

int32_t atom_setobj(t_atom* a, void* value) noexcept
{
    if (!a)
        return -2;
    a->type = ATOM_OBJECT;
    a->o = static_cast<t_object*>(value);
    return 0;
}

int32_t atomisstring(const t_atom* a) noexcept { return is_object_of_class(a, sym::string); }

int32_t atomisdictionary(const t_atom* a) noexcept { return is_object_of_class(a, sym::dictionary); }

int32_t atomisatomarray(const t_atom* a) noexcept { return is_object_of_class(a, sym::atomarray); }

int32_t atom_arg_getlong(int32_t* value, int32_t index, int32_t argc, const t_atom* argv) noexcept
{
    auto* a = argument(value, index, argc, argv);
    if (!a)
        return -1;
    *value = atom_getlong(a);
    return 0;
}

int32_t atom_arg_getfloat(float* value, int32_t index, int32_t argc, const t_atom* argv) noexcept
{
    auto* a = argument(value, index, argc, argv);
    if (!a)
        return -1;
    *value = atom_getfloat(a);
    return 0;
}

int32_t atom_arg_getdouble(double* value, int32_t index, int32_t argc, const t_atom* argv) noexcept
{
    auto* a = argument(value, index, argc, argv);
    if (!a)
        return -1;
    *value = atom_getfloat(a);
    return 0;
}

int32_t atom_arg_getsym(t_symbol** value, int32_t index, int32_t argc, const t_atom* argv) noexcept
{
    auto* a = argument(value, index, argc, argv);
    if (!a)
        return -1;
    *value = atom_getsym(a);
    return 0;
}

int32_t atom_alloc(int32_t* argc, t_atom** argv, char* was_allocated) noexcept
{
    if (argc && argv && *argc && *argv) {
        if (was_allocated)
            *was_allocated = 0;
        return 0;
    }
    return atom_alloc_array(1, argc, argv, was_allocated);
}

int32_t atom_alloc_array(int32_t least, int32_t* argc, t_atom** argv, char* was_allocated) noexcept
{
    if (!argc || !argv)
        return -2;
    if (*argc && *argv) {
        if (was_allocated)
            *was_allocated = 0;
        if (*argc < least)
            return -1;
        *argc = least;
        return 0;
    }
    *argc = 0;
    *argv = least < 0 ? nullptr : static_cast<t_atom*>(sysmem_newptr(least * sizeof(t_atom)));
    if (!*argv)
        return -4;
    if (was_allocated)
        *was_allocated = 1;
    *argc = least;
    return 0;
}

t_atom* atom_dynamic_start(t_atom* fixed, int32_t capacity, int32_t needed) noexcept
{
    return needed < 1 || needed <= capacity ? fixed : static_cast<t_atom*>(sysmem_newptr(needed * sizeof(t_atom)));
}

void atom_dynamic_end(t_atom* fixed, t_atom* used) noexcept
{
    if (used && used != fixed)
        sysmem_freeptr(used);
}

int32_t atoms_reserve(int32_t* argc, t_atom** argv, int32_t count)
{
    if (!argc || !argv)
        return -2;
    if (*argc && *argv) {
        *argc = std::min(*argc, count);
        return 0;
    }
    *argv = static_cast<t_atom*>(sysmem_newptr(count * sizeof(t_atom)));
    *argc = *argv ? count : 0;
    return *argc == count ? 0 : -4;
}

int32_t atoms_copyout(int32_t* argc, t_atom** argv, int32_t count, const t_atom* source)
{
    if (atoms_reserve(argc, argv, count))
        return -1;
    std::copy_n(source, *argc, *argv);
    return 0;
}

bool atom_isequal(const t_atom* a, const t_atom* b)
{
    if (a->type == ATOM_FLOAT && b->type == ATOM_LONG)
        std::swap(a, b);
    if (a->type == ATOM_LONG && b->type == ATOM_FLOAT)
        return a->l == to_int(b->f) && std::fabs(b->f - std::trunc(b->f)) < 0.001;
    if (a->type != b->type)
        return false;
    switch (a->type) {
    case ATOM_SYMBOL: return a->s == b->s;
    case ATOM_LONG: return a->l == b->l;
    case ATOM_FLOAT: return a->f == b->f;
    default: return false;
    }
}

AtomList::~AtomList()
{
    if (m_atoms != m_few)
        delete[] m_atoms;
}

void AtomList::resize(int32_t size)
{
    if (size > m_capacity) {
        auto capacity = std::max(size, 2 * m_capacity);
        auto* atoms = std::copy(begin(), end(), new t_atom[capacity]) - m_size;
        if (m_atoms != m_few)
            delete[] m_atoms;
        m_atoms = atoms;
        m_capacity = capacity;
    }
    m_size = size;
}
