#include "docs/project_files/own_folders.h"

#include <algorithm>
#include <filesystem>
#include <system_error>

#include "docs/project_files/folder_rules.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

bool ChangeableFolders::contains(const std::string& folder)
{
    if (folder == m_root || !folder.starts_with(m_root + '/'))
        return folder == m_root;
    if (auto known = m_known.find(folder); known != m_known.end())
        return known->second;
    bool is_own = contains(folder_of(folder)) && is_plain_folder(folder) && !is_skipped_project_folder(last_component(folder))
        && std::ranges::none_of(FolderContents(folder).files, is_project_document);
    return m_known[folder] = is_own;
}

bool is_inner_projects(const std::string& project_folder, const std::string& folder)
{
    return folder != project_folder && folder.starts_with(project_folder + '/')
        && (std::ranges::any_of(FolderContents(folder).files, is_project_document)
            || is_inner_projects(project_folder, folder_of(folder)));
}

std::string lost_link_in(const std::string& folder)
{
    FolderContents contents(folder);
    std::error_code failure;
    for (auto& name : contents.files)
        if (auto file = folder + '/' + name; is_link(file) && !std::filesystem::exists(file, failure))
            return file;
    for (auto& name : contents.folders)
        if (auto link = is_skipped_project_folder(name) ? std::string() : lost_link_in(folder + '/' + name); !link.empty())
            return link;
    return {};
}

TargetFolder& CategoryFolders::operator[](const t_projectcategory& category)
{
    auto& target = m_folders[category.index()];
    if (!target || target->name().empty())
        target.emplace(make_subfolder(m_root, category_folder_name(m_root, category)));
    return *target;
}

std::string category_folder_name(const std::string& project_folder, const t_projectcategory& category)
{
    auto name = project_folder + '/' + category.folder_name;
    return correct_case(name) ? name.substr(name.rfind('/') + 1) : category.folder_name;
}
