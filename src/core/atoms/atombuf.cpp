#include "core/atoms/atombuf.h"

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/base/collector.h"
#include "core/text/evaluate.h"

namespace {

// Replaces the buffer by one that holds `first` and then `second`, either of which may point into the old buffer. When
// memory runs out, the old buffer stays. Another thread may just be sending the old words.
int32_t replace(t_atombuf** x, std::span<const t_atom> first, std::span<const t_atom> second = {})
{
    auto* fresh = atombuf_new(int32_t(first.size() + second.size()), nullptr);
    if (!fresh)
        return -1;
    std::copy(second.begin(), second.end(), std::copy(first.begin(), first.end(), fresh->atoms));
    replace_shared(*x, fresh);
    return 0;
}

}

t_atombuf* atombuf_new(int32_t argc, const t_atom* argv) noexcept
{
    size_t count = size_t(std::max(argc, 0));
    auto* x = static_cast<t_atombuf*>(sysmem_newptrclear(sizeof(t_atombuf) + count * sizeof(t_atom)));
    if (!x)
        return nullptr;
    x->count = int32_t(count);
    if (argv)
        std::copy_n(argv, count, x->atoms);
    return x;
}

void atombuf_free(t_atombuf* x) noexcept { sysmem_freeptr(x); }

int32_t atombuf_count(const t_atombuf* x) noexcept { return x->count; }

int32_t atombuf_firstatom(const t_atombuf* x, t_atom* atom) noexcept
{
    int32_t index = 0;
    return atombuf_next(x, &index, atom);
}

int32_t atombuf_next(const t_atombuf* x, int32_t* index, t_atom* atom) noexcept
{
    if (*index < 0 || *index >= x->count)
        return 1;
    *atom = x->atoms[(*index)++];
    return 0;
}

int32_t atombuf_misc(const t_atombuf* x) noexcept
{
    auto atoms = atoms_in(x);
    if (atoms.empty())
        return 0;
    auto ends_message = [](const t_atom& a) { return a.type == ATOM_SEMICOLON || a.type == ATOM_COMMA; };
    bool is_patcher = atoms[0].type == ATOM_SYMBOL && (atoms[0].s == sym::patcher || atoms[0].s == sym::p);
    bool has_several = std::any_of(atoms.begin(), atoms.end() - 1, ends_message);
    return is_patcher + 2 * has_several;
}

// ---- text --------------------------------------------------------------------------------------------------------
t_atombuf* atombuf_parsetext(t_atombuf** x, std::string_view text, int flags)
{
    replace(x, atoms_parsetext(text, flags));
    return *x;
}

t_atombuf* atombuf_text(t_atombuf** x, char** text, int32_t length) noexcept
{
    return atombuf_parsetext(x, { *text, size_t(std::max(length, 0)) }, 0);
}

int32_t atombuf_totext_flags(const t_atombuf* x, t_handle text, int32_t* size, int flags)
{
    return message_text_into(text, size, atoms_in(x), flags);
}

int32_t atombuf_totext(const t_atombuf* x, t_handle text, int32_t* size) noexcept
{
    return atombuf_totext_flags(x, text, size, 0);
}

// ---- changing it -------------------------------------------------------------------------------------------------
int32_t atombuf_append(t_atombuf** x, t_symbol*, int32_t argc, const t_atom* argv) noexcept
{
    AtomList added(argc, argv);
    unescape_symbols(added);
    return replace(x, atoms_in(*x), added);
}

int32_t atombuf_prepend(t_atombuf** x, t_symbol*, int32_t argc, const t_atom* argv) noexcept
{
    AtomList added(argc, argv);
    unescape_symbols(added);
    return replace(x, added, atoms_in(*x));
}

int32_t atombuf_replace(t_atombuf** x, t_symbol*, int32_t argc, const t_atom* argv) noexcept
{
    AtomList added(argc, argv);
    unescape_symbols(added);
    return replace(x, added);
}

void atombuf_subst(t_atombuf* x, const t_atom* atom, int32_t index) noexcept
{
    if (index >= 0 && index < x->count)
        x->atoms[index] = *atom;
}

void atombuf_set(t_atombuf* x, int32_t first, int32_t count) noexcept
{
    if (first == 0 && count == 0)
        count = x->count;
    if (first < 0 || first >= x->count || count <= 0)
        return;
    unescape_symbols(atoms_in(x).subspan(size_t(first), size_t(std::min(count, x->count - first))));
}

void atombuf_save(const t_atombuf* x, t_atom* atoms, int32_t count) noexcept
{
    for (const auto& a : atoms_in(x).first(size_t(std::clamp(count, 0, x->count)))) {
        switch (a.type) {
        case ATOM_LONG:
        case ATOM_FLOAT: *atoms = a; break;
        case ATOM_SYMBOL: atom_setsym(atoms, gensym(escaped_symbol(a.s).c_str())); break;
        case ATOM_DOLLARSYMBOL: atom_setsym(atoms, gensym(escaped_dollar_symbol(a.s).c_str())); break;
        case ATOM_SEMICOLON:
        case ATOM_COMMA:
        case ATOM_DOLLAR: atom_setsym(atoms, gensym(atom_string(&a))); break;
        }
        ++atoms;
    }
}

// ---- arguments ---------------------------------------------------------------------------------------------------
bool atombuf_substargs(t_atombuf* x, std::span<const t_atom> arguments, char marker, bool keep_unmatched)
{
    bool has_changed = false;
    for (auto& a : atoms_in(x))
        has_changed |= atom_substpoundarg(a, arguments, marker, keep_unmatched, false);
    return has_changed;
}

int32_t atombuf_replacepoundargs(t_atombuf* x, int32_t argc, const t_atom* argv) noexcept
{
    return atombuf_substargs(x, { argv, size_t(std::max(argc, 0)) }, '#', false);
}

t_word atombuf_eval(t_atombuf* x, int32_t argc, const t_atom* argv, void* receiver) noexcept
{
    if (argc <= 0)
        return atoms_eval(atoms_in(x), {}, receiver);
    AtomList arguments(1 + std::min(argc, 19));
    atom_setlong(arguments.begin(), 0);
    std::copy_n(argv, arguments.size() - 1, arguments.begin() + 1);
    return atoms_eval(atoms_in(x), arguments, receiver);
}
