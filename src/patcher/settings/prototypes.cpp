#include "patcher/settings/prototypes.h"

#include <kiv/box.h>

#include <algorithm>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "files/formats/file_formats.h"
#include "files/formats/file_types.h"
#include "files/paths/folder_walk.h"
#include "files/search/search_path.h"

namespace {

constexpr const char* folder_name = "object-prototypes";

struct protorec {
    t_symbol* name;
    std::string file;
    t_pathid folder;
    bool is_binary;

    bool is_json() const { return file.find(".kivproto") != std::string::npos; }
};

struct ClassPrototypes {
    t_symbol* class_name;
    t_pathid folder;      // the first that held one
    std::vector<protorec> prototypes;
};

auto& table = *new std::vector<ClassPrototypes>;      // no class without prototypes is in it

// Swallows what old prototype texts say to "#XXX".
struct Swallower : kiv::Object {
    void ignore(t_symbol*, kiv::Atoms) { }
};

ClassPrototypes* find_class(t_symbol* class_name)
{
    auto found = std::ranges::find(table, class_name, &ClassPrototypes::class_name);
    return found == table.end() ? nullptr : &*found;
}

protorec* find_in(ClassPrototypes* c, t_symbol* name)
{
    if (!c)
        return nullptr;
    auto found = std::ranges::find(c->prototypes, name, &protorec::name);
    return found == c->prototypes.end() ? nullptr : &*found;
}

// Of two files with one name the first stays, unless only the second is JSON.
void add_prototype(t_symbol* class_name, protorec found)
{
    auto* c = find_class(class_name);
    if (!c)
        c = &table.emplace_back(ClassPrototypes { class_name, found.folder, {} });
    auto* earlier = find_in(c, found.name);
    if (!earlier)
        c->prototypes.push_back(std::move(found));
    else if (found.is_json() && !earlier->is_json())
        *earlier = std::move(found);
}

// Every folder inside is named after a class. Without a class the files are passed over.
void scan(t_pathid folder, t_symbol* class_name, const FolderStep* above)
{
    FolderStep step(folder, above);
    if (!step.may_enter())
        return;
    for (auto& entry : entries_of_folder(folder)) {
        if (t_pathid inner = entry.is_folder ? folder_on_walk(folder, entry.name) : t_pathid(0); inner != 0)
            scan(inner, gensym(entry.name.c_str()), &step);
        else if (class_name && std::ranges::count(document_types, entry.type))
            add_prototype(class_name, { prototype_nameoffile(entry.name), entry.name, folder, entry.type == old_patcher_type });
    }
}

// Where the file is now: where it was found, or else in another package.
t_pathid folder_holding(const protorec& prototype, t_symbol* class_name)
{
    if (path_fileexists(prototype.file.c_str(), prototype.folder))
        return prototype.folder;
    for (auto outer : folders_of_packages(folder_name, 0))
        if (t_pathid folder = 0;
            path_subfolderid(outer, class_name->name, &folder) == 0 && path_fileexists(prototype.file.c_str(), folder))
            return folder;
    return 0;
}

}

void prototype_addfolder(t_pathid folder) { scan(folder, nullptr, nullptr); }

void prototype_init5()
{
    auto folders = folders_of_packages(folder_name, 1);
    if (kiv::class_of<Swallower> || folders.empty())
        return;
    kiv::Class<Swallower>("protoxxx", sym::nobox).on<&Swallower::ignore>("anything");
    gensym("#XXX")->thing = kiv::make<Swallower>();
    for (auto folder : folders)
        prototype_addfolder(folder);
    path_searchlist_remove(folders[0], true);      // a prototype must not be taken for a patcher of its name
}

t_symbol* prototype_nameoffile(std::string name)
{
    constexpr int32_t also_hidden_suffixes = 1;
    name.erase(0, name.rfind('/') + 1);
    fileformat_stripsuffixfortypes(name.data(), document_types.data(), document_types.size(), also_hidden_suffixes);
    return gensym(name.c_str());
}

int32_t prototype_exists(t_symbol* class_name, t_symbol* name) { return find_in(find_class(class_name), name) != nullptr; }
bool class_has_prototypes(t_symbol* class_name) { return find_class(class_name); }

int32_t objectprototype_getclassnames(t_symbol* class_name, t_pathid* folder, int32_t* argc, t_atom** argv)
{
    auto* c = find_class(class_name);
    if (!c)
        return -1;
    AtomList names;
    for (auto& prototype : c->prototypes)
        names.append(as_atom(prototype.name));
    *folder = c->folder;
    *argc = 0;
    *argv = nullptr;
    return atoms_copyout(argc, argv, names.size(), names.data());
}

int32_t objectprototype_readdictionary(t_symbol* name, t_symbol* class_name, t_dictionary** d)
{
    *d = nullptr;
    for (auto& c : table) {
        auto* prototype = !class_name || c.class_name == class_name ? find_in(&c, name) : nullptr;
        if (!prototype)
            continue;
        t_pathid folder = prototype->is_json() ? folder_holding(*prototype, c.class_name) : 0;
        return folder ? dictionary_read(prototype->file.c_str(), folder, d) : -1;
    }
    return -1;
}

// A JSON file is never read as messages, not even a damaged one.
int32_t objectprototype_readbinbuf(t_symbol* class_name, t_symbol* name, t_binbuf** text)
{
    auto* prototype = find_in(find_class(class_name), name);
    *text = prototype && !prototype->is_json() ? binbuf_new() : nullptr;
    return *text ? binbuf_read(*text, prototype->file.c_str(), prototype->folder, prototype->is_binary) : -1;
}
