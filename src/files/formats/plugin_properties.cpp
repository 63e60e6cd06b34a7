#include "files/formats/plugin_properties.h"

#include <elf.h>
#include <kiv/dictionary.h>

#include <array>
#include <cstring>
#include <map>
#include <span>
#include <string>
#include <unordered_map>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "files/formats/file_types.h"
#include "files/markup/json.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

using Version = std::array<int32_t, 3>;      // major, minor, bug fix

constexpr Version own_version { 6, 1, 3 };

struct Properties {
    std::unordered_map<t_symbol*, t_symbol*> values;
    Version version {};
};

template<class T> bool read(std::string_view file, uint64_t offset, T& record)
{
    if (offset > file.size() || file.size() - offset < sizeof record)
        return false;
    std::memcpy(&record, file.data() + offset, sizeof record);
    return true;
}

std::string_view part(std::string_view file, uint64_t offset, uint64_t size)
{
    return offset <= file.size() && size <= file.size() - offset ? file.substr(offset, size) : std::string_view();
}

void take(t_dictionary* d, Properties& properties)
{
    int32_t count = 0;
    t_symbol** keys = nullptr;
    dictionary_getkeys(d, &count, &keys);
    for (auto* key : std::span(keys, size_t(count)))
        if (t_symbol * value; dictionary_getsym(d, key, &value) == 0)
            properties.values[key] = value;
    dictionary_freekeys(d, count, keys);
    int32_t argc = 0;
    t_atom* numbers = nullptr;
    if (dictionary_getatoms(d, sym::version, &argc, &numbers) == 0)
        for (size_t i = 0; i < std::min(size_t(argc), properties.version.size()); ++i)
            properties.version[i] = atom_getlong(&numbers[i]);
}

Properties read_properties(const char* name, t_pathid path)
{
    Properties properties;
    std::string file;
    if (read_file(name, path, file) != 0)
        return properties;
    auto text = elf_section(file, "VANDRELOBJECTPROPERTIES");
    text = text.substr(0, text.find('\0'));
    auto* reader = jsonreader_new();
    t_atom result = as_atom(0);
    if (!text.empty() && jsonreader_parse(reader, text.data(), int32_t(text.size()), &result) == 0 && atomisdictionary(&result))
        take(reinterpret_cast<t_dictionary*>(result.o), properties);
    if (result.type == ATOM_OBJECT)
        object_free(result.o);
    object_free(reader);
    return properties;
}

const Properties& properties_of(t_symbol* file_name, t_pathid path)
{
    static auto& known = *new std::map<std::pair<t_pathid, t_symbol*>, Properties>;
    auto [entry, is_new] = known.try_emplace({ path, file_name });
    if (!is_new)
        return entry->second;
    constexpr uint32_t plugin[] = { plugin_type };
    char name[name_size];
    put_name(name, file_name->name);
    if (path != 0 || kiv::locate_file(name, &path, nullptr, plugin) == 0)
        entry->second = read_properties(name, path);
    return entry->second;
}

// A version as one number, for comparing. A part above 15 counts into the next.
int32_t packed(const Version& version) { return version[0] * 256 + version[1] * 16 + version[2]; }

}

std::string_view elf_section(std::string_view file, std::string_view name)
{
    Elf64_Ehdr head;
    Elf64_Shdr names, section;
    if (!read(file, 0, head) || std::memcmp(head.e_ident, ELFMAG, SELFMAG) != 0 || head.e_ident[EI_CLASS] != ELFCLASS64
        || head.e_shentsize != sizeof section || !read(file, head.e_shoff + uint64_t(head.e_shstrndx) * sizeof names, names))
        return {};
    auto texts = part(file, names.sh_offset, names.sh_size);
    for (uint64_t i = 0; i < head.e_shnum && read(file, head.e_shoff + i * sizeof section, section); ++i) {
        auto own_name = texts.substr(std::min<size_t>(section.sh_name, texts.size()));
        if (own_name.substr(0, own_name.find('\0')) == name && section.sh_type == SHT_PROGBITS)
            return part(file, section.sh_offset, section.sh_size);
    }
    return {};
}

t_symbol* versioninfo_getvalue(t_symbol* file_name, t_pathid path, t_symbol* key)
{
    auto& values = properties_of(file_name, path).values;
    auto found = values.find(key);
    return found == values.end() ? nullptr : found->second;
}

int32_t external_checkversion(t_pathid path, const char* file_name, const char* shown_name, bool posts)
{
    auto* file = gensym(file_name);
    auto* is_own = path != 0 ? versioninfo_getvalue(file, path, sym::vandrelfactoryexternal) : nullptr;
    if (!is_own || std::strcmp(is_own->name, "yes") != 0)
        return 0;
    auto& [major, minor, fix] = properties_of(file, path).version;
    int32_t found = packed({ major, minor, fix }), wanted = packed(own_version);
    if (found == wanted)
        return 0;
    if (posts) {
        post_bug("You are using %s version of '%s' (%d.%d.%d) than was shipped with Kiv %d.%d.%d.",
            found < wanted ? "an older" : "a newer", shown_name, major, minor, fix, own_version[0], own_version[1],
            own_version[2]);
        post_bug("Please verify your installation and your search paths.");
    }
    return found < wanted ? -1 : 1;
}
