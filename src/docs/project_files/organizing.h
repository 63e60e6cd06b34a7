// Keeping a project's folder in order: files go to the folder of their category, duplicates are set apart, and the folders are
// watched for what arrives. Hidden folders, links and mount points are left alone.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "docs/project_files/safe_files.h"
#include "docs/projects/project.h"

enum class Organizing { ITEMS, ANY_FILE };

// Answers whether anything was moved. Among the user's music, pictures and videos only the items' files are.
bool project_organize(t_project* x, Organizing files);
void project_autoorganize(Organizing files, t_project* x);      // a pass, or no more watching, as "autoorganize" says

void project_watchfolders(t_project* x);
void project_unwatchfolders(t_project* x);

// While one lives, the project's own changes don't come back to it from its watchers.
class OwnChanges {
public:
    explicit OwnChanges(t_project* x);
    ~OwnChanges();
    OwnChanges(const OwnChanges&) = delete;
    OwnChanges& operator=(const OwnChanges&) = delete;

private:
    t_project* m_project;
};

// From the watchers: the file of the item with this name has changed, or, with an empty name, a folder.
void project_filechanged(t_project* x, const char* name);
void project_updatepathids(t_project* x);      // in its device patcher

// Whether the project folder is the project's own. In one that holds other things, such as the user's downloads, no file is moved,
// and a line says so: once, or whenever the user has asked for it.
bool project_maymovefiles(t_project* x, bool is_asked_for);

bool is_projects_own_file(std::string_view name);      // the document, or the open actions

// Whether a project may change what is in this folder below its own. Folders that every scan skips are left alone, and so is one that
// has a project document of its own.
bool may_change_subfolder(const std::string& folder);

// The folders of a project's categories, each made when the first file goes there.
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
