// The window of a project: the patcher "kivproject.kivpat" with a project view, and below that the details pane. It is made when the
// user asks for it, and keeps the project alive while it is open.
#pragma once

#include <kiv/jpatcher.h>

#include <string>

#include "docs/projects/project.h"

class ProjectViewWindow final : public ProjectWindow {
public:
    static ProjectViewWindow& of(t_project* x) { return static_cast<ProjectViewWindow&>(x->window()); }

    explicit ProjectViewWindow(t_project* project)
        : m_project(project)
    {
    }

    bool is_open() const override { return m_patcher; }
    void show() override;
    void close() override;
    void refresh() override;
    void take_rect() override;
    void forget(const t_projectitem* item) override;
    bool notify(t_symbol* message, t_object* sender, void* data) override;

    void lay_out();
    void toggle_details();
    void show_details(t_projectitem* item, const char* text = nullptr);      // an item, or without one a plain text

    t_jpatcher* patcher() const { return m_patcher; }              // null while the window is closed
    t_object* view_box() const { return m_view_box; }              // the same
    t_object* details_text() const { return m_details_text; }      // the same

    // What is selected comes back after the view has been rebuilt.
    void keep_selection(t_projectitem* item) { m_kept_selection = item; }
    bool keeps_selection() const { return m_kept_selection; }
    void restore_selection();

private:
    t_object* view() const;
    t_object* forget_patcher();
    std::string path_line(t_projectitem* item) const;
    std::string details_of(t_projectitem* item) const;

    t_project* m_project;
    t_jpatcher* m_patcher = nullptr;
    t_object* m_view_box = nullptr;
    t_object* m_details_text = nullptr;
    t_object* m_details_background = nullptr;
    t_projectitem* m_kept_selection = nullptr;      // null again when that item is freed
};

void projectwindow_initclass();      // what the view asks a project, and the commands of the menu "Project"
