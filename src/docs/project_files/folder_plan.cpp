#include "docs/project_files/folder_plan.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <unordered_set>

#include "files/paths/names.h"

namespace {

using Files = std::vector<const ListedFile*>;

// Files that one name may mean: "take" is "take.wav" as well as "take.aif".
std::string meaning_of(const std::string& name)
{
    auto key = name_key(name);
    auto* category = project_categoryforname(name);
    return category ? key.substr(0, key.size() - suffix_of(key).size()) + '/' + category->folder_name : key;
}

bool lie_apart(const Files& files)
{
    return std::ranges::any_of(files, [&](auto* file) { return file->folder != files.front()->folder; });
}

// All or none of them, and no two whose names differ in case only: either may be meant.
bool can_go_together(const Files& files)
{
    std::unordered_set<std::string> keys;
    return std::ranges::all_of(files, [&](auto* file) {
        return file->category && file->category == files.front()->category && keys.insert(name_key(file->name)).second;
    });
}

}

FolderPlan plan_folder(const FolderListing& listing, const std::string& patchers_folder)
{
    std::map<std::string, Files> by_meaning;
    for (auto& file : listing)
        by_meaning[meaning_of(file.name)].push_back(&file);
    std::unordered_set<std::string_view> held_folders;      // that no patcher leaves or enters
    for (auto& [meaning, files] : by_meaning)
        if (lie_apart(files))
            for (auto* file : files)
                held_folders.insert(file->folder);

    FolderPlan plan;
    for (auto& [meaning, files] : by_meaning) {
        bool is_held = files.front()->category == &project_patchercategory()
            && (held_folders.contains(files.front()->folder) || held_folders.contains(patchers_folder));
        if (lie_apart(files)) {
            std::unordered_set<std::string> found;
            for (auto* file : files)
                if (!found.insert(name_key(file->name)).second && file->category)
                    plan.namesakes.push_back(file);
        } else if (!is_held && can_go_together(files)) {
            plan.moves.insert(plan.moves.end(), files.begin(), files.end());
        }
    }
    return plan;
}
