// The table of file types: which suffixes stand for which type, in the order in which they were registered. Reading it
// takes no lock: it grows only on the main thread, and what a reader has found stays.
#pragma once

#include <kiv/fileformat.h>

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "files/formats/file_types.h"

enum {
    FORMAT_HIDDEN = 1,      // the suffix belongs to the name: it is neither cut off nor added
    FORMAT_CHECKED = 2      // the content must agree
};

struct FileFormat {
    t_symbol* suffix;      // in lower case, with its dot
    uint32_t type;
    int32_t flags;
    std::string description;
    t_symbol* kind;
    int32_t ambiguity;      // counts the rows of the same suffix
    size_t number;          // the row's place in the table
};

using Types = std::span<const uint32_t>;
inline Types types_of(const uint32_t* types, int32_t count) { return { types, types && count > 0 ? size_t(count) : 0 }; }

using FileFormats = std::vector<const FileFormat*>;

const FileFormats& all_formats();
const FileFormats& formats_of_suffix(std::string_view suffix);      // whatever its case
FileFormats formats_of_type(uint32_t type);

void fileformat_init();
void fileformat_addsuffix(t_symbol* suffix, uint32_t type, int32_t flags, const char* description, t_symbol* kind);

// A test of a file's first bytes. They are compared with the pattern, where a byte below 0 is any.
using Sniffer = bool (*)(std::string_view beginning, std::span<const int16_t> pattern);
void fileformat_installsniffer(uint32_t type, Sniffer sniffer, std::span<const int16_t> pattern);
void sniffer_define(int32_t argc, const t_atom* argv);

// The type of a file by its name, else by what is in it; 0 when it is none of those wanted.
uint32_t type_of_file(const std::string& full_name, Types wanted, bool is_strict = false);
uint32_t type_of_suffix(std::string_view suffix, Types wanted);      // 0 also for an unknown suffix

// Whether a document of this name may be run when its contents are a program of this type. Only a name without a suffix leaves that to
// the contents: "photo.webp" and "data.json" are data whatever they hold, and "notes. Txt" holds messages or nothing that runs. In
// "Study 1.2" the dot is a part of the name.
bool may_be_program(std::string_view name, uint32_t type);

// The types that belong to a set of kinds; bit 1 stands for patchers.
std::vector<uint32_t> typelist_make(int32_t kinds);

// The types of patchers and of what stands for one, in the order in which they are looked for: plug-ins first.
constexpr uint32_t patcher_types[] = { plugin_type, kiv::file_type("JSON"), old_patcher_type, kiv::file_type("TEXT"),
    code_patcher_type, project_type, project_archive_type };
constexpr Types document_types = Types(patcher_types).subspan(1);

void post_formats();

// ---- kinds: groups of types with a label, an icon and a folder (file_kinds.cpp) -------------------------------------
struct FileKind {
    t_symbol* name;
    t_symbol* parent;
    bool shows_extension;
    t_symbol* folder;
};

constexpr int most_kind_generations = 16;      // how far parents are followed: kinds may be defined in a circle
void filekind_define(int32_t argc, const t_atom* argv);
void filekind_dump();
const FileKind* find_kind(t_symbol* name);
