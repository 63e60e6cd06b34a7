#include "core/text/binbuf.h"

#include <kiv/charset.h>

#include <algorithm>
#include <cstdarg>
#include <exception>
#include <string>

#include "core/atoms/atom.h"
#include "core/base/post.h"
#include "core/text/atom_text.h"
#include "core/text/evaluate.h"

namespace {

constexpr int32_t longest_message = 4096;

// False, and nothing appended, when there is no memory.
bool append(t_binbuf* x, std::span<const t_atom> atoms)
{
    try {
        x->atoms.insert(x->atoms.end(), atoms.begin(), atoms.end());
        return true;
    } catch (const std::exception&) {
        post_warn("couldn't grow binbuf to %zu", (x->atoms.size() + atoms.size()) * sizeof(t_atom));
        return false;
    }
}

// "#1" is an argument, "#12" an ordinary name.
t_atom with_argument(const t_atom& a)
{
    const char* name = a.type == ATOM_SYMBOL ? name_of(a.s) : "";
    if (name[0] != '#' || !is_digit(name[1]) || is_digit(name[2]))
        return a;
    if (!name[2])
        return { ATOM_DOLLAR, { .l = name[1] - '0' } };
    return { ATOM_DOLLARSYMBOL, { .s = gensym(name + 1) } };
}

// Text that is not UTF-8 comes from files of an older machine, whose quotation marks were curved.
std::string from_old_machine(std::string_view text)
{
    int32_t length = 0;
    char* converted = charset_macromantoutf8(int32_t(text.size()), text.data(), &length);
    std::string result = converted ? converted : "";
    sysmem_freeptr(converted);
    for (std::string_view mark : { "\u2018", "\u2019" })
        for (size_t at = 0; (at = result.find(mark, at)) != result.npos;)
            result.replace(at, mark.size(), "\"");
    return result;
}

}

t_binbuf* binbuf_new() noexcept { return kiv::make<t_binbuf>(); }

int32_t binbuf_set(t_binbuf* x, t_symbol*, int32_t argc, const t_atom* argv) noexcept
{
    AtomList own(argc, argv);      // copied, since argv may point into the binbuf
    x->atoms.clear();
    return binbuf_append(x, nullptr, own.size(), own.data());
}

int32_t binbuf_append(t_binbuf* x, t_symbol*, int32_t argc, const t_atom* argv) noexcept
{
    AtomList own(argc, argv);
    unescape_symbols(own);
    return append(x, own) ? 0 : -1;
}

int32_t binbuf_insert(t_binbuf* x, t_symbol*, int32_t argc, const t_atom* argv) noexcept
{
    if (argc < 1)
        return 0;
    if (argc > longest_message) {
        post_warn("message too long");
        argc = longest_message;
    }
    AtomList message(argc, argv);
    std::transform(message.begin(), message.end(), message.begin(), with_argument);
    message.append({ ATOM_SEMICOLON, { 0 } });
    return append(x, message) ? 0 : -1;
}

void append_values(AtomList& message, const char* format, va_list values)
{
    for (; *format; ++format) {
        switch (*format) {
        case 'l': message.append(as_atom(va_arg(values, int32_t))); break;
        case 'f': message.append(as_atom(va_arg(values, double))); break;
        case 's': message.append(as_atom(va_arg(values, t_symbol*))); break;
        case 'o': message.append(as_atom(va_arg(values, t_object*))); break;
        }
    }
}

int32_t binbuf_vinsert(t_binbuf* x, const char* format, ...) noexcept
{
    AtomList message;
    va_list values;
    va_start(values, format);
    append_values(message, format, values);
    va_end(values);
    return binbuf_insert(x, nullptr, message.size(), message.data());
}

// ---- atom by atom ------------------------------------------------------------------------------------------------
int32_t binbuf_getatom(t_binbuf* x, int32_t* type_index, int32_t* value_offset, t_atom* atom) noexcept
{
    if (*type_index < 0 || size_t(*type_index) >= x->atoms.size()) {
        *atom = { ATOM_NONE, { 0 } };
        return 1;
    }
    *atom = x->atoms[size_t((*type_index)++)];
    ++*value_offset;
    return 0;
}

void binbuf_delete(t_binbuf* x, int32_t first_type, int32_t end_type, int32_t, int32_t) noexcept
{
    int32_t count = int32_t(x->atoms.size());
    int32_t first = std::clamp(first_type, 0, count), end = std::clamp(end_type, first, count);
    x->atoms.erase(x->atoms.begin() + first, x->atoms.begin() + end);
}

bool binbuf_firstsym_issystem(const t_binbuf* x)
{
    if (x->atoms.empty() || x->atoms[0].type != ATOM_SYMBOL)
        return false;
    auto* first = x->atoms[0].s;
    if (!first->thing)      // "new songs to learn" is a note
        return false;
    return first == sym::kiv || first == sym::hash_N || first == sym::new_ || first == sym::table;
}

// ---- text --------------------------------------------------------------------------------------------------------
bool binbuf_read_text(t_binbuf* x, std::string_view text, bool keep_separators)
{
    int32_t is_ascii;
    std::string converted;
    if (!charset_isvalidutf8(text.data(), int32_t(text.size()), &is_ascii))
        text = converted = from_old_machine(text);

    auto atoms = atoms_parsetext(text);
    if (!keep_separators)
        for (auto& a : atoms) {
            if (a.type == ATOM_SEMICOLON)
                a = as_atom(sym::semicolon);
            else if (a.type == ATOM_COMMA)
                a = as_atom(sym::comma);
        }
    if (append(x, atoms))
        return true;
    x->atoms.clear();
    return false;
}

int32_t binbuf_text(t_binbuf* x, char** text, int32_t length) noexcept
{
    x->atoms.clear();
    return binbuf_parsetext(x, *text, length, true);
}

int32_t binbuf_addtext(t_binbuf* x, char** text, int32_t length) noexcept { return binbuf_parsetext(x, *text, length, false); }

int32_t binbuf_parsetext(t_binbuf* x, const char* text, int32_t length, int32_t keep_separators) noexcept
{
    return binbuf_read_text(x, { text, size_t(std::max(length, 0)) }, keep_separators) ? 0 : 1;
}

int32_t binbuf_totext(t_binbuf* x, t_handle text, int32_t* size) noexcept { return message_text_into(text, size, x->atoms); }

// ---- the numbers of tables ---------------------------------------------------------------------------------------
int32_t atoms_gethandle(std::span<const t_atom> atoms, t_symbol* name, t_handle* integers, int32_t* count)
{
    if (atoms.empty() || atoms[0].type != ATOM_SYMBOL || atoms[0].s != name)
        return 1;
    auto first = atoms.begin() + 1;
    auto end = std::find_if(first, atoms.end(), [](const t_atom& a) { return a.type != ATOM_LONG; });
    if (end != atoms.end())
        post_warn("extra baggage after %s", name->name);

    auto handle = sysmem_newhandle(size_t(end - first) * sizeof(int32_t));
    if (!handle)
        return -1;
    std::transform(first, end, reinterpret_cast<int32_t*>(handle->data), [](const t_atom& a) { return a.l; });
    *integers = handle;
    *count = int32_t(end - first);
    return 0;
}

int32_t binbuf_gethandle(t_binbuf* x, t_handle* integers, int32_t* count, t_symbol* name) noexcept
{
    return atoms_gethandle(x->atoms, name, integers, count);
}

int32_t binbuf_inshandle(t_binbuf* x, t_handle integers, int32_t count) noexcept
{
    auto* values = reinterpret_cast<const int32_t*>(integers->data);
    AtomList atoms(std::min(count, int32_t(integers->length / sizeof(int32_t))), values);
    return append(x, atoms) ? 0 : -1;
}

// ---- running it --------------------------------------------------------------------------------------------------
t_word binbuf_eval(t_binbuf* x, int32_t argc, const t_atom* argv, void* receiver) noexcept
{
    return binbuf_eval_atoms(x->atoms, argpad(atoms_given(argc, argv)), receiver);
}

t_word binbuf_make(t_binbuf* x, int32_t argc, const t_atom* argv, void* receiver) noexcept
{
    return binbuf_eval_atoms(x->atoms, atoms_given(argc, argv), receiver);
}

bool binbuf_is_table(const t_binbuf* x)
{
    return !x->atoms.empty() && x->atoms[0].type == ATOM_SYMBOL && x->atoms[0].s == sym::table;
}

t_word binbuf_eval_unlesstable(t_binbuf* x, int32_t argc, const t_atom* argv)
{
    return binbuf_is_table(x) ? 0 : binbuf_make(x, argc, argv, nullptr);
}

void binbuf_initclass() { kiv::Class<t_binbuf>("binbuf", sym::nobox).on<binbuf_set>("set").on<binbuf_append>("append"); }
