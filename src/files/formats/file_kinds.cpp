#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <deque>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "files/formats/file_formats.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

std::deque<FileKind> kinds;      // the kinds that were defined; others only have a name

// Sets a kind's attributes from arguments: "parent", "showextension" and "folder" with their values.
void set_attributes(FileKind& kind, int32_t argc, const t_atom* argv)
{
    for (int32_t i = 0; i + 1 < argc; i += 2) {
        std::string_view name = atom_getsym(&argv[i])->name;
        if (name.starts_with('@'))
            name.remove_prefix(1);
        if (name == "parent")
            kind.parent = atom_getsym(&argv[i + 1]);
        else if (name == "showextension")
            kind.shows_extension = atom_getlong(&argv[i + 1]) != 0;
        else if (name == "folder")
            kind.folder = atom_getsym(&argv[i + 1]);
    }
}

bool belongs_to(t_symbol* kind, t_symbol* wanted)
{
    for (int i = 0; kind && i < most_kind_generations; ++i) {
        if (kind == wanted)
            return true;
        auto* found = find_kind(kind);
        kind = found ? found->parent : nullptr;
    }
    return false;
}

bool is_reference_page(const std::string& full_name) { return full_name.ends_with(".kivref.xml"); }

}

const FileKind* find_kind(t_symbol* name)
{
    auto found = std::find_if(kinds.begin(), kinds.end(), [=](auto& kind) { return kind.name == name; });
    return found == kinds.end() ? nullptr : &*found;
}

void filekind_define(int32_t argc, const t_atom* argv)
{
    if (argc < 1)
        return;
    t_symbol* name = atom_getsym(argv);
    auto* kind = const_cast<FileKind*>(find_kind(name));
    if (!kind)
        kind = &kinds.emplace_back(FileKind { name, nullptr, false, sym::empty });
    set_attributes(*kind, argc - 1, argv + 1);
}

void filekind_dump()
{
    post("current kind mappings:");
    for (auto* f : all_formats())
        post("%s -> %s", f->suffix->name, f->kind->name);
}

// ---- the interface -----------------------------------------------------------------------------------------------
int32_t filekind_forfile(const char* name, uint32_t type, t_symbol** kind) noexcept
{
    auto rows = formats_of_suffix(suffix_of(name));
    if (rows.empty()) {
        rows = formats_of_type(type);
        if (type == kiv::file_type("JSON") && !may_be_program(name, type))      // what the contents show is data, and no patcher
            std::erase_if(rows, [](auto* f) { return may_be_program(f->suffix->name, f->type); });
    }
    *kind = rows.empty() ? sym::file : rows.front()->kind;
    return rows.empty() ? -1 : 0;
}

int32_t filekind_getname(const char* name, t_pathid path, t_symbol** kind) noexcept
{
    if (is_reference_page(name)) {
        *kind = sym::reffile;
        return 0;
    }
    auto full_name = existing_name_in(path, name);
    return filekind_forfile(name, full_name.empty() ? 0 : type_of_file(full_name, {}), kind);
}

void filekind_getkind(t_symbol* suffix, t_symbol** kind, t_symbol* type) noexcept
{
    uint32_t wanted;
    fileformat_symtotype(type, &wanted);
    auto& rows = formats_of_suffix(suffix->name);
    auto found = std::find_if(rows.begin(), rows.end(), [=](auto* f) { return f->type == wanted; });
    *kind = found == rows.end() ? sym::empty : (*found)->kind;
}

int32_t filekind_getfiletypes(t_symbol* kind, int32_t* count, uint32_t** types, char* must_free) noexcept
{
    std::vector<uint32_t> found;
    for (auto* f : all_formats())
        if (belongs_to(f->kind, kind) && std::find(found.begin(), found.end(), f->type) == found.end())
            found.push_back(f->type);
    *count = int32_t(found.size());
    *types = nullptr;
    *must_free = !found.empty();
    if (found.empty())
        return -1;
    *types = static_cast<uint32_t*>(sysmem_newptr(found.size() * sizeof(uint32_t)));
    std::copy(found.begin(), found.end(), *types);
    return 0;
}
