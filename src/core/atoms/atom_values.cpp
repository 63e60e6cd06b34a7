// Atoms made from plain values, texts and objects, and read back: for plug-ins in C.
#include <kiv/attribute.h>
#include <kiv/convenience.h>
#include <kiv/post.h>

#include "core/atoms/atom.h"
#include "core/text/atom_text.h"

// ---- arrays --------------------------------------------------------------------------------------------------------

template<class T> static int32_t into_atoms(int32_t argc, t_atom* argv, int32_t count, const T* values)
{
    if (argv && values)
        std::transform(values, values + std::clamp(count, 0, std::max(argc, 0)), argv, as_atom<T>);
    return argc < count ? -1 : 0;
}

template<class T> static int32_t from_atoms(int32_t argc, const t_atom* argv, int32_t count, T* values)
{
    if (argv && values)
        std::transform(argv, argv + std::clamp(argc, 0, std::max(count, 0)), values, atom_as<T>);
    return count < argc ? -1 : 0;
}

#define ARRAY(name, T)                                                                                                           \
    int32_t atom_set##name##_array(int32_t argc, t_atom* argv, int32_t count, T const* values) noexcept                          \
    {                                                                                                                            \
        return into_atoms(argc, argv, count, values);                                                                            \
    }                                                                                                                            \
    int32_t atom_get##name##_array(int32_t argc, const t_atom* argv, int32_t count, T* values) noexcept                          \
    {                                                                                                                            \
        return from_atoms(argc, argv, count, values);                                                                            \
    }
ARRAY(long, int32_t)
ARRAY(char, uint8_t)
ARRAY(float, float)
ARRAY(double, double)
ARRAY(sym, t_symbol*)
ARRAY(obj, t_object*)
ARRAY(atom, t_atom)
#undef ARRAY

// ---- other sources -------------------------------------------------------------------------------------------------

// Without atoms the caller's pointer stays as it is.
static int32_t answer(int32_t* argc, t_atom** argv, std::span<const t_atom> atoms)
{
    if (!atoms.empty())
        return atoms_copyout(argc, argv, static_cast<int32_t>(atoms.size()), atoms.data());
    *argc = 0;
    return 0;
}

int32_t atom_setparse(int32_t* argc, t_atom** argv, const char* text) noexcept
{
    constexpr size_t most = 0x100000;
    if (!argc || !argv)
        return 0;
    auto atoms = atoms_parsetext(text ? text : "");
    return answer(argc, argv, std::span(atoms).first(std::min(atoms.size(), most)));
}

int32_t atom_setbinbuf(int32_t* argc, t_atom** argv, t_binbuf* source) noexcept
{
    if (!argc || !argv)
        return -1;
    AtomList atoms;
    int32_t type_index = 0, value_offset = 0;
    t_atom atom;
    while (source && !binbuf_getatom(source, &type_index, &value_offset, &atom))
        atoms.append(atom);
    return answer(argc, argv, atoms);
}

int32_t atom_setobjval(int32_t* argc, t_atom** argv, void* source) noexcept { return object_getvalueof(source, argc, argv); }

int32_t atom_setattrval(int32_t* argc, t_atom** argv, t_symbol* attribute, void* source) noexcept
{
    return object_attr_getvalueof(source, attribute, argc, argv);
}

// ---- by format -----------------------------------------------------------------------------------------------------

namespace {

constexpr int32_t most_formatted = 2048;      // where the caller brings no array

class Formatted {
public:
    explicit Formatted(int32_t capacity)
        : m_capacity(capacity)
    {
    }

    bool is_full() const { return atoms.size() >= m_capacity; }
    template<class T> void add(T value) { atoms.append(as_atom(value)); }
    template<class T> void add(int32_t count, const T* values)
    {
        atoms.append(std::min(count, m_capacity - atoms.size()), values);
    }
    void add_text(const char* text) { add(gensym(text ? text : "<NULL>")); }
    void add_texts(int32_t count, const char* const* texts)
    {
        for (int32_t i = 0; i < count && !is_full(); ++i)
            add_text(texts ? texts[i] : nullptr);
    }
    void add(const ReceivedAtoms& received) { add(received.argc, received.argv); }

    AtomList atoms;

private:
    int32_t m_capacity;
};

}

// An array's count comes before it, and a call's arguments are taken in no certain order.
#define ADD_ARRAY(T)                                                                                                             \
    {                                                                                                                            \
        int32_t count = va_arg(values, int32_t);                                                                                 \
        made.add(count, va_arg(values, T const*));                                                                               \
        break;                                                                                                                   \
    }

int32_t atom_setformat_va(int32_t* argc, t_atom** argv, const char* format, va_list values) noexcept
{
    Formatted made(*argc && *argv ? *argc : most_formatted);
    for (; format && *format && !made.is_full(); ++format) {
        ReceivedAtoms received;
        switch (*format) {
        case 'c':
        case 'l':
        case 'x': made.add(va_arg(values, int32_t)); break;
        case 'd':
        case 'f': made.add(va_arg(values, double)); break;
        case 's': made.add(va_arg(values, t_symbol*)); break;
        case 'z': made.add_text(va_arg(values, const char*)); break;
        case 'o': made.add(va_arg(values, t_object*)); break;
        case 'a': {
            auto* atom = va_arg(values, const t_atom*);
            made.add(atom ? *atom : as_atom(0));
            break;
        }
        case 'A': ADD_ARRAY(t_atom)
        case 'C': ADD_ARRAY(uint8_t)
        case 'L': post("atom_setformat: warning! 'L' is ambiguous!"); [[fallthrough]];
        case 'X': ADD_ARRAY(int32_t)
        case 'F': ADD_ARRAY(float)
        case 'D': ADD_ARRAY(double)
        case 'S': ADD_ARRAY(t_symbol*)
        case 'O': ADD_ARRAY(t_object*)
        case 'Z': {
            int32_t count = va_arg(values, int32_t);
            made.add_texts(count, va_arg(values, const char**));
            break;
        }
        case 'b':
            atom_setbinbuf(&received.argc, &received.argv, va_arg(values, t_binbuf*));
            made.add(received);
            break;
        case 'p':
            atom_setparse(&received.argc, &received.argv, va_arg(values, const char*));
            made.add(received);
            break;
        case 'v':
            atom_setobjval(&received.argc, &received.argv, va_arg(values, void*));
            made.add(received);
            break;
        case '@': {
            auto* attribute = va_arg(values, t_symbol*);
            atom_setattrval(&received.argc, &received.argv, attribute, va_arg(values, void*));
            made.add(received);
            break;
        }
        }
    }
    return answer(argc, argv, made.atoms) ? -4 : 0;
}
#undef ADD_ARRAY

int32_t atom_setformat(int32_t* argc, t_atom** argv, const char* format, ...) noexcept
{
    va_list values;
    va_start(values, format);
    int32_t result = atom_setformat_va(argc, argv, format, values);
    va_end(values);
    return result;
}

namespace {

class Unread {
public:
    Unread(int32_t argc, const t_atom* argv)
        : m_argc(argv ? argc : 0)
        , m_argv(argv)
    {
    }

    bool is_empty() const { return m_argc <= 0; }
    template<class T> void read(T* value)
    {
        if (value)
            *value = atom_as<T>(*m_argv);
        pass(1);
    }
    template<class T> void read(int32_t count, T* values)
    {
        count = std::clamp(count, 0, m_argc);
        from_atoms(count, m_argv, count, values);
        pass(count);
    }
    void read_texts(int32_t count, const char** texts)
    {
        for (int32_t i = 0; i < count && !is_empty(); ++i, pass(1))
            if (texts)
                texts[i] = atom_getsym(m_argv)->name;
    }

private:
    void pass(int32_t count)
    {
        m_argc -= count;
        m_argv += count;
    }

    int32_t m_argc;
    const t_atom* m_argv;
};

}

#define READ_ARRAY(T)                                                                                                            \
    {                                                                                                                            \
        int32_t count = va_arg(values, int32_t);                                                                                 \
        unread.read(count, va_arg(values, T*));                                                                                  \
        break;                                                                                                                   \
    }

int32_t atom_getformat(int32_t argc, const t_atom* argv, const char* format, ...) noexcept
{
    Unread unread(argc, argv);
    va_list values;
    va_start(values, format);
    for (; format && *format && !unread.is_empty(); ++format) {
        switch (*format) {
        case 'c': unread.read(va_arg(values, uint8_t*)); break;
        case 'l':
        case 'x': unread.read(va_arg(values, int32_t*)); break;
        case 'f': unread.read(va_arg(values, float*)); break;
        case 'd': unread.read(va_arg(values, double*)); break;
        case 's': unread.read(va_arg(values, t_symbol**)); break;
        case 'z': unread.read_texts(1, va_arg(values, const char**)); break;
        case 'o': unread.read(va_arg(values, t_object**)); break;
        case 'a': unread.read(va_arg(values, t_atom*)); break;
        case 'C': READ_ARRAY(uint8_t)
        case 'L': post("atom_getformat: warning! 'L' is ambiguous!"); [[fallthrough]];
        case 'X': READ_ARRAY(int32_t)
        case 'F': READ_ARRAY(float)
        case 'D': READ_ARRAY(double)
        case 'S': READ_ARRAY(t_symbol*)
        case 'O': READ_ARRAY(t_object*)
        case 'A': READ_ARRAY(t_atom)
        case 'Z': {
            int32_t count = va_arg(values, int32_t);
            unread.read_texts(count, va_arg(values, const char**));
            break;
        }
        }
    }
    va_end(values);
    return 0;
}
#undef READ_ARRAY
