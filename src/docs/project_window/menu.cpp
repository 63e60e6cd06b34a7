#include "docs/project_window/menu.h"

#include <kiv/menus.h>

#include "app/loading/loader.h"
#include "app/menus/menu_dispatch.h"
#include "app/menus/to_command_target.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "docs/project_window/window.h"
#include "docs/projects/project.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"

namespace {

t_project* front_project()
{
    auto* view = owner_of(MenuTarget::window() ? MenuTarget::window() : object_attr_getobj(sym::kiv->thing, sym::activewindow));
    auto* patcher = view && object_attr_get(view, sym::patcher) ? object_attr_getobj(view, sym::patcher) : nullptr;
    auto* project =
        is_patcher(patcher) ? jpatcher_getproject(jpatcher_get_toppatcher(static_cast<t_jpatcher*>(patcher))) : nullptr;
    return is_project(project) ? static_cast<t_project*>(project) : nullptr;
}

struct ProjectMenu : kiv::Object {
    int32_t is_enabled(t_symbol* command, int32_t* is_handled)
    {
        auto* project = front_project();
        if (!project)
            jmenu_command_setstate(command, 0);
        return project && (command == sym::showprojectwindow || to_command_target::updatecommand(project, command, is_handled));
    }

    void show_window(t_symbol*, kiv::Atoms)
    {
        if (auto* project = front_project())
            project->window().show();
    }

    // The details that the user asks for need the window.
    void toggle_details(t_symbol* command, kiv::Atoms atoms)
    {
        pass_on(command, atoms);
        if (auto* project = front_project(); project && project->detailsvisible)
            project->window().show();
    }

    void pass_on(t_symbol* command, kiv::Atoms)
    {
        AwaitedDocument awaited;
        t_atom unread;
        if (auto* project = front_project())
            object_method_typed(project, command, 0, nullptr, &unread);
    }
};

}

void projectmenu_initclass()
{
    {
        kiv::Class<ProjectMenu> c("project_menu", sym::nobox);
        c.on<&ProjectMenu::is_enabled>(to_command_target::updatecommand)
            .on<&ProjectMenu::show_window>("showprojectwindow")
            .on<&ProjectMenu::toggle_details>("showitemdetails");
        for (auto* command : { "showprojectfolder", "showprojectinspector", "addnewfile", "addexistingfile", "projectsearchpaths",
                 "showopenactions", "consolidate", "deconsolidate", "snapshot", "reloadproject" })
            c.on<&ProjectMenu::pass_on>(command);
    }
    gensym("__project_menu__")->thing = kiv::make<ProjectMenu>();
}
