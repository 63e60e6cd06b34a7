#include "files/search/asking.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <mutex>
#include <span>
#include <utility>

#include "core/messages/working_for.h"
#include "files/formats/collective.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/planned_view.h"

Asker asker_now(uint32_t renewals)
{
    auto* x = working_for();
    auto asker = x ? file_hooks.asker_of(x, renewals) : Asker {};
    if (asker.document == 0)
        asker.document = path_getdefault();
    return asker;
}

Asker asker_in(const std::vector<Place>& around, const Place& document, t_object* project)
{
    Asker asker { .document = document.folder, .project = project };
    auto is_own = [&, outermost = document.project != 0 ? document.project : document.folder](t_pathid folder) {
        return folder == document.folder || is_collective(folder)
            || (outermost != 0 && is_in_folder(full_name_in(outermost, ""), full_name_in(folder, "")));
    };
    for (auto place : around) {
        if (place.project == document.project && place.folder != document.folder)
            place.project = 0;      // it answers in the place of the document's folder
        asker.places.insert(is_own(place.folder) ? asker.places.begin() + ptrdiff_t(asker.own++) : asker.places.end(), place);
    }
    return asker;
}

// The folder from which the name leads to a file that the place answers with; 0 without one.
static t_pathid folder_of_own(const Place& place, std::string_view name)
{
    auto has_file = [=](t_pathid folder) { return folder < 0 && !existing_name_in(folder, name).empty(); };
    if (place.project == 0 || last_component(name) != name)
        return has_file(place.folder) ? place.folder : has_file(place.project) ? place.project : t_pathid(0);
    FoundFile found;
    bool is_there = file_hooks.find_in_project(place, name, {}, found) && name_key(found.name) == name_key(name)
        && is_in_folder(full_name_in(place.project, ""), full_name_in(found.path, ""));
    return is_there ? found.path : t_pathid(0);
}

t_pathid folder_for(std::string_view name)
{
    auto asker = asker_now();
    for (auto& place : std::span(asker.places).first(name.empty() ? 0 : asker.own))
        if (t_pathid folder = folder_of_own(place, name); folder != 0)
            return folder;
    // A new file in a folder that the name says: the one beside the document, or that of its project.
    size_t slash = name.find_last_of("/\\");
    auto has_folder = [&](t_pathid folder) { return folder < 0 && !existing_name_in(folder, name.substr(0, slash)).empty(); };
    if (slash == name.npos || has_folder(asker.document))
        return asker.document;
    for (auto& place : std::span(asker.places).first(asker.own))
        for (t_pathid folder : { place.folder, place.project })
            if (has_folder(folder))
                return folder;
    return asker.document;
}

// ---- what lies beside documents ----------------------------------------------------------------------------------------

// The folders that were looked in lately, the last one first.
static std::shared_ptr<FileIndex> index_of(t_pathid folder)
{
    using Entry = std::pair<t_pathid, std::shared_ptr<FileIndex>>;
    constexpr size_t most = 256;      // a document's instruments may lie in a folder each
    static auto& lock = *new std::mutex;
    static auto& known = *new std::vector<Entry>;
    std::unique_lock hold(lock);
    if (auto entry = std::ranges::find(known, folder, &Entry::first); entry != known.end()) {
        std::rotate(known.begin(), entry, entry + 1);
        return known.front().second;
    }
    hold.unlock();      // others look on while this folder is read
    auto index = std::make_shared<FileIndex>();
    if (!index->add(folder))
        return index;
    hold.lock();
    known.emplace(known.begin(), folder, index);
    if (known.size() > most)
        known.pop_back();
    return index;
}

bool find_beside(t_pathid folder, std::string_view name, Types types, FoundFile& found, uint32_t renewals)
{
    if (is_collective(folder))
        return collective_find(folder, name, types, found);
    auto* planned = PlannedView::of(folder);
    return planned ? planned->find_beside(folder, name, types, found, renewals)
                   : index_of(folder)->find(name, types, found, renewals);
}

std::vector<std::string> base_names_beside(const Asker& asker, Types types)
{
    std::vector<std::string> names;
    auto add = [&](t_pathid folder) { std::ranges::move(index_of(folder)->base_names(types), std::back_inserter(names)); };
    for (auto& place : asker.places)
        add(place.folder);
    if (asker.own == 0)
        add(asker.document);
    return names;
}
