// The window in which a project is shown, as the project itself sees it. It is made with the project and stays closed until somebody
// wants to see it.
#pragma once

#include <kiv/object.h>

#include <memory>

struct t_projectitem;
class t_project;

class ProjectWindow {
public:
    virtual ~ProjectWindow() = default;

    virtual bool is_open() const = 0;
    virtual void show() = 0;           // an open one comes to the front
    virtual void close() = 0;          // the project stays, used or not
    virtual void refresh() = 0;        // after a change of the items
    virtual void take_rect() = 0;      // into the project's settings, when the window is open
    virtual void forget(const t_projectitem* item) = 0;

    // For the project's notifications: true when the sender was the window or its view.
    virtual bool notify(t_symbol* message, t_object* sender, void* data) = 0;
};

struct ProjectHooks {
    std::unique_ptr<ProjectWindow> (*make_window)(t_project* x) = [](t_project*) { return std::unique_ptr<ProjectWindow>(); };
};

inline ProjectHooks project_hooks;
