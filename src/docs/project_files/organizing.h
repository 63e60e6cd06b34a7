// Keeping a project's folder in order: files go to the folder of their category, duplicates are set apart, and the folders are
// watched for what arrives. Hidden folders, links and mount points are left alone.
#pragma once

#include <string>
#include <string_view>

#include "docs/projects/project.h"

enum class Organizing { ITEMS, ANY_FILE };

bool project_organize(t_project* x, Organizing files);          // whether anything was moved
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

// The name of a category's folder in a project folder, however it is spelled there. It need not be there.
std::string category_folder_name(const std::string& project_folder, const t_projectcategory& category);
