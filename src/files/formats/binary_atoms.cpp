#include "files/formats/binary_atoms.h"

#include <kiv/object.h>
#include <kiv/post.h>

#include <bit>

#include "core/atoms/atom.h"
#include "files/io/bytes.h"

namespace {

void put_little(std::string& bytes, uint64_t value, int size)
{
    for (; size > 0; --size, value >>= 8)
        bytes += char(value);
}

void put_atom(std::string& bytes, const t_atom& a)
{
    bytes += char(a.type);
    switch (a.type) {
    case ATOM_LONG:
    case ATOM_DOLLAR: put_little(bytes, uint32_t(a.l), 4); break;
    case ATOM_FLOAT:
        bytes += char(4);
        put_little(bytes, std::bit_cast<uint32_t>(a.f), 4);
        break;
    case ATOM_SYMBOL:
    case ATOM_DOLLARSYMBOL: bytes.append(name_of(a.s)).append(1, 0); break;
    }
}

bool has_form(const t_atom& a)
{
    return (a.type >= ATOM_LONG && a.type <= ATOM_SYMBOL) || (a.type >= ATOM_SEMICOLON && a.type <= ATOM_DOLLARSYMBOL);
}

t_symbol* read_symbol(ByteReader& reader, std::string_view bytes)
{
    size_t length = bytes.substr(reader.position()).find('\0');
    std::string text(reader.text(length == bytes.npos ? SIZE_MAX : length));
    reader.pass(1);
    return gensym(text.c_str());
}

// Reads one atom. False, with the reason posted, for a byte that no atom begins with.
bool read_atom(ByteReader& reader, std::string_view bytes, t_atom& a)
{
    a = { reader.byte(), { 0 } };
    switch (a.type) {
    case ATOM_NONE:
    case ATOM_SEMICOLON:
    case ATOM_COMMA: return true;
    case ATOM_LONG:
    case ATOM_DOLLAR: a.l = int32_t(reader.little32()); return true;
    case ATOM_SYMBOL:
    case ATOM_DOLLARSYMBOL: a.s = read_symbol(reader, bytes); return true;
    case ATOM_FLOAT:
        switch (reader.byte()) {
        case 4: a.f = std::bit_cast<float>(reader.little32()); return true;
        case 8: a.f = float(std::bit_cast<double>(reader.little64())); return true;
        }
        error("unknown floating-point size");
        return false;
    }
    error("bad file byte %d", a.type);
    return false;
}

}

std::string binary_of(std::span<const t_atom> atoms)
{
    std::string bytes;
    put_little(bytes, 2, 4);
    for (auto& a : atoms)
        if (has_form(a))
            put_atom(bytes, a);
    return bytes += '\0';
}

bool read_binary_atoms(std::string_view bytes, std::vector<t_atom>& atoms)
{
    ByteReader reader(bytes);
    if (uint32_t format = reader.little32(); format != 2 && format != 3)
        return false;
    for (t_atom a; reader.left() > 0 && read_atom(reader, bytes, a) && reader.is_good() && a.type != ATOM_NONE;)
        atoms.push_back(a);
    return true;
}

int32_t bf_checkfile(t_pathid path, const char* name, int32_t* is_newer)
{
    t_sysfile* f;
    char beginning[4] {};
    uint32_t count = sizeof beginning;
    int32_t result = path_opensysfile(name, path, &f, 1);
    if (result == 0) {
        result = sysfile_read(f, &count, beginning);
        sysfile_close(f);
    }
    *is_newer = result == 0 && beginning[3] != 1;
    if (result != 0)
        error("%s: error %d opening file", name, result);
    return result;
}

t_word bf_readfile(t_pathid path, const char* name, int32_t argc, const t_atom* argv)
{
    auto* text = binbuf_new();
    t_word result = 0;
    if (int32_t failure = binbuf_read(text, name, path, 1); failure == 0)
        result = binbuf_make(text, argc, argv, nullptr);
    else
        error("%s: can't open, error %d", name, failure);
    object_free(text);
    return result;
}
