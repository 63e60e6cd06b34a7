#include "docs/project_files/folder_plan.h"

#include <map>
#include <span>
#include <unordered_set>

#include "docs/project_files/folder_rules.h"
#include "files/paths/names.h"

static bool is_where_lookups_begin(const ListedFile& file, const std::string& project_folder)
{
    return file.folder.rfind('/') == project_folder.size() && is_category_folder_of(last_component(file.folder), file.name);
}

// All files of one name. Two in the first folder differ in case only, and either may be meant. One without a known suffix isn't
// looked for in the folder of its category.
static void plan_name(std::span<const ListedFile* const> files, const std::string& project_folder, FolderPlan& plan)
{
    auto& first = *files.front();
    bool can_move = files.size() == 1
        || (first.category && files[1]->folder != first.folder && is_category_folder_of(first.category->folder_name, first.name));
    if (first.category && can_move)
        plan.moves.push_back(&first);
    else if (!is_where_lookups_begin(first, project_folder))
        return;
    for (auto* other : files.subspan(1))
        if (other->category)
            plan.duplicates.push_back(other);
}

FolderPlan plan_folder(const FolderListing& listing, const std::string& project_folder)
{
    std::map<std::string, std::vector<const ListedFile*>> by_name;
    for (auto& file : listing)
        by_name[name_key(file.name)].push_back(&file);
    FolderPlan plan;
    for (auto& [name, files] : by_name)
        plan_name(files, project_folder, plan);
    return plan;
}

bool is_sound(const FolderPlan& plan, const FolderListing& listing)
{
    std::map<std::string, const ListedFile*> found_before, found_after;
    for (auto* file : plan.moves)
        if (!file->category || !found_after.emplace(name_key(file->name), file).second)
            return false;
    std::unordered_set<const ListedFile*> put_away(plan.duplicates.begin(), plan.duplicates.end());
    for (auto& file : listing) {
        found_before.emplace(name_key(file.name), &file);
        if (!put_away.contains(&file))
            found_after.emplace(name_key(file.name), &file);
    }
    return found_after == found_before;
}
