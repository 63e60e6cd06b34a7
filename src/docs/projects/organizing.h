// A project's own changes to its folder.
#pragma once

#include "docs/projects/project.h"

// While one lives, they don't come back to the project from its watchers.
class OwnChanges {
public:
    explicit OwnChanges(t_project* x);
    ~OwnChanges();
    OwnChanges(const OwnChanges&) = delete;
    OwnChanges& operator=(const OwnChanges&) = delete;

private:
    t_project* m_project;
};
