#include "files/pluginproperties.h"

#include <elf.h>
#include <kiv/classic.h>
#include <kiv/dictionary.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/post.h"
#include "files/json.h"
#include "files/names.h"
#include "files/pathtable.h"

namespace {

constexpr const char* section_name = "VANDRELOBJECTPROPERTIES";

struct Properties {
    std::map<t_symbol*, t_symbol*> texts;
    int32_t version[3] {};
};

class SectionReader {
public:
    SectionReader(const char* name, t_pathid path)
    {
        if (path_opensysfile(name, path, &m_file, 1) != 0)
            m_file = nullptr;
    }
    ~SectionReader()
    {
        if (m_file)
            sysfile_close(m_file);
    }
    SectionReader(const SectionReader&) = delete;
    SectionReader& operator=(const SectionReader&) = delete;

    // The text in a section, or nothing in a file that has none or is no plug-in for this machine.
    std::optional<std::string> find(std::string_view wanted)
    {
        Elf64_Ehdr header;
        if (!m_file || !read(0, &header, sizeof header) || std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0
            || header.e_ident[EI_CLASS] != ELFCLASS64 || header.e_shentsize != sizeof(Elf64_Shdr)
            || header.e_shstrndx >= header.e_shnum)
            return { };
        std::vector<Elf64_Shdr> sections(header.e_shnum);
        if (!read(header.e_shoff, sections.data(), sections.size() * sizeof(Elf64_Shdr)))
            return { };
        auto names = content(sections[header.e_shstrndx]);
        for (auto& section : sections)
            if (section.sh_type == SHT_PROGBITS && names && section.sh_name < names->size()
                && names->c_str() + section.sh_name == wanted)
                return content(section);
        return { };
    }

private:
    std::optional<std::string> content(const Elf64_Shdr& section)
    {
        constexpr uint64_t most = 1 << 20;
        std::string bytes(std::min(section.sh_size, most), 0);
        return read(section.sh_offset, bytes.data(), bytes.size()) ? std::optional(std::move(bytes)) : std::nullopt;
    }
    bool read(uint64_t position, void* data, size_t size)
    {
        auto count = uint32_t(size);
        return position <= INT64_MAX && sysfile_setabspos64(m_file, int64_t(position)) == 0
            && sysfile_read(m_file, &count, data) == 0 && count == size;
    }

    t_sysfile* m_file = nullptr;
};

Properties read_properties(const char* name, t_pathid path)
{
    Properties result;
    auto text = SectionReader(name, path).find(section_name);
    auto* reader = jsonreader_new();
    t_atom parsed {};
    if (text && jsonreader_parsestring(reader, text->c_str(), &parsed) == 0 && atomisdictionary(&parsed)) {
        auto* d = reinterpret_cast<t_dictionary*>(parsed.o);
        t_symbol** keys = nullptr;
        int32_t count = 0;
        dictionary_getkeys_ordered(d, &count, &keys);
        for (auto* key : std::span(keys, size_t(count)))
            if (t_symbol* value = nullptr; dictionary_getsym(d, key, &value) == 0 && value)
                result.texts[key] = value;
        dictionary_freekeys(d, count, keys);
        t_atom* version = nullptr;
        if (dictionary_getatoms(d, gensym("version"), &count, &version) == 0)
            for (int32_t i = 0; i < std::min(count, 3); ++i)
                result.version[i] = atom_getlong(&version[i]);
    }
    if (parsed.type == ATOM_OBJECT)
        object_free(parsed.o);
    object_free(reader);
    return result;
}

// Each file is read once.
const Properties& properties_of(const char* file_name, t_pathid path)
{
    static auto& known = *new std::map<std::string, Properties>;
    constexpr uint32_t plugin[] = { kiv::file_type("iLaF") };
    char name[name_size];
    bool is_there = put_name(name, file_name) && (path != 0 || kiv::locate_file(name, &path, nullptr, plugin) == 0);
    auto full_name = is_there ? full_name_in(path, name) : std::string(file_name);
    auto found = known.find(full_name);
    if (found == known.end())
        found = known.emplace(full_name, is_there ? read_properties(name, path) : Properties {}).first;
    return found->second;
}

}

t_symbol* versioninfo_getvalue(t_symbol* file_name, t_pathid path, t_symbol* key)
{
    auto& texts = properties_of(file_name->name, path).texts;
    auto found = texts.find(key);
    return found == texts.end() ? nullptr : found->second;
}

int32_t external_checkversion(t_pathid path, const char* file_name, const char* shown_name, bool posts)
{
    static t_symbol* key = gensym("vandrelfactoryexternal");
    if (path == 0 || versioninfo_getvalue(gensym(file_name), path, key) != gensym("yes"))
        return 0;
    auto& [major, minor, fix] = properties_of(file_name, path).version;
    int32_t own = kivversion() & 0xfff, packed = fix + 16 * minor + 256 * major;
    if (packed == own)
        return 0;
    if (posts) {
        post_bug("You are using %s version of '%s' (%d.%d.%d) than was shipped with Kiv %d.%d.%d.",
            packed < own ? "an older" : "a newer", shown_name, major, minor, fix, own >> 8, own >> 4 & 15, own & 15);
        post_bug("Please verify your installation and your search paths.");
    }
    return packed < own ? -1 : 1;
}
