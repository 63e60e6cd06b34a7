// Keeping a project's folder in order: files go to the folder of their category, duplicates are set apart, and the folders are
// watched for what arrives. Hidden folders, links and mount points are left alone.
#pragma once

#include "docs/project_files/tidying.h"
#include "docs/projects/project.h"

// Answers whether anything was moved.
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

// A document may come from anybody, and lie anywhere. It has files moved only in the projects folder, where the program itself makes
// the folders of projects. Elsewhere the user switches that on.
bool project_isinprojectsfolder(t_project* x);
