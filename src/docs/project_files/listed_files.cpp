#include "docs/project_files/listed_files.h"

#include <memory>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "docs/project_files/document_values.h"
#include "docs/project_files/relative_path.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

// A folder by its full name under the key, or else by its way from the project folder; 0 when neither is there.
static t_pathid read_folder(t_dictionary* d, t_symbol* key, t_pathid project_folder)
{
    if (t_pathid folder = folder_named(composed_text_in(d, key)->name); folder != 0)
        return folder;
    auto* relative = composed_text_in(d, sym::projectrelativepath);
    char file[name_size];
    t_pathid folder = 0;
    bool is_found = relative != sym::empty && project_resolverelativepath(relative->name, project_folder, file, &folder) == 0;
    return is_found && !*file ? folder : t_pathid(0);
}

SearchEntries search_entries_in(t_dictionary* document, t_pathid project_folder)
{
    SearchEntries found;
    auto* entries = dictionary_in(document, sym::searchpath);
    for (auto* key : keys_of(entries)) {
        auto* entry = dictionary_in(entries, key);
        auto* folder_key = composed_text_in(entry, sym::path) != sym::empty ? sym::path : sym::bootpath;
        if (t_pathid folder = read_folder(entry, folder_key, project_folder); folder != 0)
            found.add(gensym(full_name_in(folder, "").c_str()), is_set(entry, sym::recursive), -1, is_set(entry, sym::enabled),
                composed_text_in(entry, sym::label));
    }
    found.set_project_folder(project_folder);
    return found;
}

std::vector<ItemSettings> items_in(t_dictionary* document, t_pathid project_folder)
{
    std::vector<ItemSettings> items;
    auto* contents = dictionary_in(document, sym::contents);
    for (auto* category : keys_of(contents)) {
        auto* listed = dictionary_in(contents, category);
        for (auto* name : keys_of(listed)) {
            auto* d = dictionary_in(listed, name);
            items.push_back({ .name = composed(name),
                .kind = composed_text_in(d, sym::kind),
                .path = read_folder(dictionary_in(d, sym::singleton), sym::bootpath, project_folder),
                .is_local = is_set(d, sym::local),
                .is_toplevel = is_set(d, sym::toplevel) });
        }
    }
    return items;
}

ClosedProject::ClosedProject(t_pathid folder, const std::string& document)
{
    t_dictionary* read = nullptr;
    dictionary_read(document.c_str(), folder, &read);
    OwnedDictionary owned(read);
    search_cache.rebuild(search_entries_in(read, folder).all());
    for (auto& settings : items_in(read, folder))
        if (auto item = std::make_unique<t_projectitem>(settings); !items.find(item->name->name))
            if (auto* category = project_categoryforkind(item->kind))
                items.insert(std::move(item), *category, -1);
}
