#include "core/atoms/atomarray.h"

#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/string.h"
#include "core/atoms/to_value.h"
#include "core/object/object_range.h"
#include "core/text/to_json.h"

t_atomarray* atomarray_new(int32_t argc, const t_atom* argv) noexcept
{
    auto* x = kiv::make<t_atomarray>();
    atomarray_setatoms(x, argc, argv);
    return x;
}

void t_atomarray::closed()
{
    if (flags & ATOMARRAY_FLAG_OWNER)
        for (auto& a : std::exchange(atoms, {}))
            if (a.type == ATOM_OBJECT && is_object(a.o))
                freeobject(a.o);
}

t_atomarray* atomarray_duplicate(t_atomarray* x) noexcept
{
    if (!x)
        return nullptr;
    auto* copy = atomarray_new(int32_t(x->atoms.size()), x->atoms.data());
    if (copy)
        copy->wide_atoms = x->wide_atoms;
    return copy;
}

int32_t atomarray_getflags(t_atomarray* x) noexcept { return x->flags; }
int32_t atomarray_flags(t_atomarray* x, int32_t flags) noexcept { return x->flags = flags; }

// ---- reading -----------------------------------------------------------------------------------------------------
int32_t atomarray_getsize(t_atomarray* x) noexcept { return x ? int32_t(x->atoms.size()) : 0; }

int32_t atomarray_getindex(t_atomarray* x, int32_t index, t_atom* atom) noexcept
{
    if (!atom || index < 0 || index >= atomarray_getsize(x))
        return -1;
    *atom = x->atoms[size_t(index)];
    return 0;
}

int32_t atomarray_getatoms(t_atomarray* x, int32_t* argc, t_atom** argv) noexcept
{
    if (!x || !argc || !argv)
        return -1;
    *argc = int32_t(x->atoms.size());
    *argv = x->atoms.empty() ? nullptr : x->atoms.data();
    return 0;
}

int32_t atomarray_copyatoms(t_atomarray* x, int32_t* argc, t_atom** argv) noexcept
{
    return x ? atoms_copyout(argc, argv, int32_t(x->atoms.size()), x->atoms.data()) : -1;
}

void atomarray_funall(t_atomarray* x, t_atomarray_function function, void* argument) noexcept
{
    for (size_t i = 0; x && i < x->atoms.size(); ++i)      // the function may change the array
        function(&x->atoms[i], argument);
}

// ---- changing ----------------------------------------------------------------------------------------------------
int32_t atomarray_setatoms(t_atomarray* x, int32_t argc, const t_atom* argv) noexcept
{
    if (!x)
        return -1;
    x->changed();
    size_t count = argv ? size_t(std::max(argc, 0)) : 0;
    if (count == x->atoms.size())
        std::copy_n(argv, count, x->atoms.data());
    else
        x->atoms = std::vector<t_atom>(argv, argv + count);      // argv may point into the array itself
    return 0;
}

int32_t atomarray_appendatom(t_atomarray* x, const t_atom* atom) noexcept
{
    if (!x || !atom)
        return -1;
    x->changed();
    x->atoms.push_back(*atom);
    return 0;
}

int32_t atomarray_appendatoms(t_atomarray* x, int32_t argc, const t_atom* argv) noexcept
{
    if (!x || argc < 0 || (argc > 0 && !argv))
        return -1;
    x->changed();
    AtomList added(argc, argv);
    x->atoms.insert(x->atoms.end(), added.begin(), added.end());
    return 0;
}

int32_t atomarray_chuckindex(t_atomarray* x, int32_t index) noexcept
{
    if (index < 0 || index >= atomarray_getsize(x))
        return -1;
    x->changed();
    x->atoms.erase(x->atoms.begin() + index);
    return 0;
}

void atomarray_clear(t_atomarray* x) noexcept
{
    if (!x)
        return;
    x->changed();
    x->atoms = {};
}

static int32_t set_index(t_atomarray* x, int32_t index, const t_atom* atom)
{
    if (!atom || index < 0 || index >= atomarray_getsize(x))
        return -1;
    x->changed();
    x->atoms[size_t(index)] = *atom;
    return 0;
}

// ---- atoms wide enough for a double ------------------------------------------------------------------------------
static t_atom64 widened(const t_atom& a)
{
    t_atom64 wide { a.type, { .s = a.s } };
    if (a.type == ATOM_FLOAT)
        wide.f = a.f;
    return wide;
}

static t_atom narrowed(const t_atom64& a)
{
    t_atom narrow { a.type, { .s = a.s } };
    if (a.type == ATOM_FLOAT)
        narrow.f = float(a.f);
    return narrow;
}

static int32_t get_wide_atoms(t_atomarray* x, int32_t* argc, t_atom64** argv)
{
    if (!x || !argc || !argv)
        return -1;
    if (x->wide_atoms.empty())
        std::transform(x->atoms.begin(), x->atoms.end(), std::back_inserter(x->wide_atoms), widened);
    *argc = int32_t(x->wide_atoms.size());
    *argv = x->wide_atoms.empty() ? nullptr : x->wide_atoms.data();
    return 0;
}

static int32_t set_wide_atoms(t_atomarray* x, int32_t argc, const t_atom64* argv)
{
    if (!x)
        return -1;
    std::vector<t_atom64> wide(argv, argv + (argv ? std::max(argc, 0) : 0));
    x->atoms.resize(wide.size());
    std::transform(wide.begin(), wide.end(), x->atoms.begin(), narrowed);
    x->wide_atoms = std::move(wide);
    return 0;
}

// ---- deep copies, and conversion to and from text ----------------------------------------------------------------
static t_atomarray* clone_deeply(t_atomarray* x)
{
    auto* copy = atomarray_duplicate(x);
    if (!copy)
        return nullptr;
    copy->flags = x->flags;
    copy->changed();
    for (auto& a : copy->atoms) {
        if (a.type != ATOM_OBJECT)
            continue;
        auto* original = std::exchange(a.o, static_cast<t_object*>(object_clone(a.o)));
        if (!a.o)
            cpost("atomarray_clone: non-clonable entity; class is %s\n", original ? object_classname(original)->name : "<NULL>");
    }
    return copy;
}

static int32_t serialize(t_atomarray* x, t_handle* text)
{
    void* writer = x && text ? object_new(sym::nobox, sym::jsonwriter) : nullptr;
    if (!writer)
        return -1;
    auto result = to_jsonwriter::writeatomarray(writer, x);
    if (result == 0) {
        to_jsonwriter::getoutput(writer, text);
        to_jsonwriter::detachoutput(writer, 1);
    }
    object_free(writer);
    return result;
}

// Moves the parsed atoms into x, with the ownership of the objects among them.
static void take_atoms(t_atomarray* x, t_atomarray* parsed)
{
    for (auto& a : parsed->atoms)
        atom_stringtosym(a);
    x->changed();
    std::swap(x->atoms, parsed->atoms);
    std::swap(x->flags, parsed->flags);
}

static int32_t deserialize(t_atomarray* x, int32_t size, const char* text)
{
    void* reader = x && text && size >= 0 ? object_new(sym::nobox, sym::jsonreader) : nullptr;
    if (!reader)
        return -1;
    auto length = size > 0 ? strnlen(text, size_t(size)) : std::strlen(text);
    t_atom parsed {};
    auto result = to_jsonreader::parse_len(reader, text, length, &parsed);
    if (result == 0 && atomisatomarray(&parsed))
        take_atoms(x, static_cast<t_atomarray*>(parsed.o));
    if (result == 0 && parsed.type == ATOM_OBJECT)
        object_free(parsed.o);
    object_free(reader);
    return result;
}

void atomarray_initclass()
{
    kiv::Class<t_atomarray>("atomarray", sym::nobox)
        .raw<atomarray_setatoms>("setatoms")
        .raw<atomarray_getatoms>("getatoms")
        .raw<set_wide_atoms>("setatoms64")
        .raw<get_wide_atoms>("getatoms64")
        .raw<atomarray_copyatoms>("copyatoms")
        .raw<atomarray_copyatoms>("getvalueof")
        .raw<atomarray_setatoms>("setvalueof")
        .raw<atomarray_getindex>("getindex")
        .raw<set_index>("setindex")
        .raw<atomarray_duplicate>("duplicate")
        .raw<atomarray_getsize>("getsize")
        .raw<clone_deeply>("object_clone")
        .raw<atomarray_appendatom>("append")
        .raw<atomarray_appendatoms>("appendatoms")
        .raw<atomarray_chuckindex>("chuckindex")
        .raw<atomarray_clear>("clear")
        .raw<atomarray_funall>("funall")
        .on<serialize>(to_value::serializeblob)
        .on<deserialize>(to_value::deserializeblob);
}
