// The folders of a project's tree in which files may change.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

#include "docs/project_files/safe_files.h"
#include "docs/project_items/category.h"

// All but links, mount points, inner projects and the folders that every scan skips, and what lies below one of these.
class ChangeableFolders {
public:
    explicit ChangeableFolders(std::string project_folder)
        : m_root(std::move(project_folder))
    {
    }
    bool contains(const std::string& folder);      // by its full name

private:
    std::string m_root;
    std::unordered_map<std::string, bool> m_known;
};

// Whether a folder of the project's tree belongs to a project in that, whose patchers have their own project's files first.
bool is_inner_projects(const std::string& project_folder, const std::string& folder);

// A link in the folder, or below it, that leads nowhere, as to a disk that isn't there; empty without one. Nobody can tell what the names of
// a project mean then, so its files stay where they are.
std::string lost_link_in(const std::string& folder);

// The folders of the categories, each made when the first file goes there.
class CategoryFolders {
public:
    explicit CategoryFolders(std::string project_folder)
        : m_root(std::move(project_folder))
    {
    }
    TargetFolder& operator[](const t_projectcategory& category);      // without a name when it can't be made

private:
    std::string m_root;
    std::optional<TargetFolder> m_folders[project_category_count];
};

// The name of a category's folder in a project folder, however it is spelled there. It need not be there.
std::string category_folder_name(const std::string& project_folder, const t_projectcategory& category);
