#include "docs/project_window/window.h"

#include <kiv/convenience.h>
#include <kiv/jpatcher.h>
#include <kiv/loader.h>
#include <kiv/patcherview.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string>
#include <utility>

#include "app/menus/command_table.h"
#include "app/services/tool_patcher.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "docs/project_files/lookup.h"
#include "docs/project_window/menu.h"
#include "docs/project_window/to_project_view.h"
#include "docs/project_window/view_answers.h"
#include "docs/project_window/workspace.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/preferences/languages.h"
#include "patcher/model/edit.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"
#include "ui/markup/markup.h"
#include "ui/markup/to_markup.h"

namespace {

constexpr double details_height = 120;

t_jpatcher* load_window()
{
    constexpr const char* file = "kivproject.kivpat";
    t_pathid folder = 0;
    translation_getinterfacepath(file, &folder);
    Loading loading;
    auto* made = jpatcher_load(file, folder, 0, nullptr);
    loading.has_made(made);
    return static_cast<t_jpatcher*>(made);
}

}

t_object* ProjectViewWindow::view() const { return m_patcher ? jpatcher_get_firstview(m_patcher) : nullptr; }

// ---- opening and closing ---------------------------------------------------------------------------------------------------

void ProjectViewWindow::show()
{
    if (m_patcher)
        return m_patcher->vis();
    m_patcher = load_window();
    if (!m_patcher)
        return;
    m_view_box = m_patcher->box_by_name(sym::view);
    m_details_text = m_patcher->box_by_name(sym::details);
    m_details_background = m_patcher->box_by_name(sym::background);
    jpatcher_setproject(m_patcher, m_project);
    object_attach_byptr_register(m_project, m_patcher, sym::nobox);
    object_attr_setobj(m_view_box, sym::model, m_project);
    object_method_parse(m_details_text, sym::define_element, "showparents showparents 1 0 0", nullptr);

    auto title =
        m_project->is_device() ? m_project->folder_name() : m_project->name()->name + std::string(" ") + str_tr("Project");
    auto rect = moved_onto_screen(m_project->view_rect, object_attr_getsym(m_patcher, sym::toolbarid));
    object_attr_setsym(m_patcher, sym::title, gensym(title.c_str()));
    object_attr_set_rect(m_patcher, sym::defrect, &rect);
    m_patcher->vis();
    if (view())
        object_attach_byptr_register(m_project, view(), sym::nobox);
    lay_out();
}

// Answers the window's patcher, with which the project has nothing more to do.
t_object* ProjectViewWindow::forget_patcher()
{
    take_rect();
    if (view())
        object_detach_byptr(m_project, view());
    if (m_patcher)
        object_detach_byptr(m_project, m_patcher);
    m_view_box = m_details_text = m_details_background = nullptr;
    return std::exchange(m_patcher, nullptr);
}

void ProjectViewWindow::close() { object_free(forget_patcher()); }

bool ProjectViewWindow::notify(t_symbol* message, t_object* sender, void* data)
{
    if (!m_patcher || (sender != m_patcher && sender != view()))
        return false;
    if (message == sym::free && sender == m_patcher) {
        forget_patcher();
        m_project->free_when_unused();
    } else if (sender != m_patcher && changed_attribute(message, data) == sym::rect) {
        lay_out();
    }
    return true;
}

// ---- the list of items -----------------------------------------------------------------------------------------------------

void ProjectViewWindow::refresh()
{
    if (is_object(m_view_box))
        object_method_typed(m_view_box, sym::refresh, 0, nullptr, nullptr);
}

void ProjectViewWindow::forget(const t_projectitem* item)
{
    if (m_kept_selection == item)
        m_kept_selection = nullptr;
}

void ProjectViewWindow::restore_selection()
{
    if (auto* item = m_kept_selection; item && m_view_box)
        to_project_view::restoreselection(
            m_view_box, const_cast<t_projectcategory*>(item->category), m_project->items().index_of(item));
    m_kept_selection = nullptr;
}

// ---- the layout ------------------------------------------------------------------------------------------------------------

void ProjectViewWindow::take_rect()
{
    if (view())
        object_attr_get_rect(view(), sym::rect, &m_project->view_rect);
}

void ProjectViewWindow::lay_out()
{
    if (!view())
        return;
    take_rect();
    bool shows_details = m_project->detailsvisible;
    double width = m_project->view_rect.width, height = m_project->view_rect.height, top = height - details_height;
    auto* attribute = object_attr_getlong(m_patcher, sym::presentation) ? sym::presentation_rect : sym::patching_rect;
    auto place = [=](t_object* box, t_rect rect) { object_attr_set_rect(box, attribute, &rect); };
    place(m_view_box, { 0, 0, width, shows_details ? std::max(top, 0.0) : height });
    for (auto* box : { m_details_text, m_details_background })
        object_attr_setlong(box, sym::hidden, !shows_details);
    if (!shows_details)
        return;
    place(m_details_background, { 0, top + 2, width + 1, details_height });
    place(m_details_text, { 0, top + 3, width + 1, details_height - 1 });
}

void ProjectViewWindow::toggle_details()
{
    m_project->detailsvisible = !m_project->detailsvisible;
    lay_out();
}

// ---- the details pane ------------------------------------------------------------------------------------------------------

std::string ProjectViewWindow::path_line(t_projectitem* item) const
{
    auto file = item->is_missing ? std::nullopt : m_project->locate(item);
    if (!file)
        return "Path: <i><b>missing</b></i><br />";
    auto name = item->embedded_patcher ? item->name->name : full_name_in(file->path, item->name->name);
    const char* expected = file->is_local ? " [expected global]" : " [expected project-local]";
    return "Path: <i>" + markup_escape(name) + "</i> (" + (file->is_local ? "project-local" : "global") + ")"
        + (item->has_scope_mismatch ? expected : "") + "<br />";
}

std::string ProjectViewWindow::details_of(t_projectitem* item) const
{
    auto markup = "<b>" + markup_escape(item->name->name) + "</b><br />";
    markup += "Kind: <i>" + markup_escape(item->kind->name) + "</i><br />";
    markup += path_line(item);
    if (!item->parents.empty())
        markup += std::string("<i>") + (item->is_explicit ? "Explicit" : "Implicit")
            + "</i> dependency [<showparents>show parent(s)</showparents>]<br />";
    if (item->is_patcher_like())
        markup += std::string("Is") + (item->is_toplevel ? "" : " <i>not</i>") + " opened on project load"
            + (item->open_patcher ? " (currently open)" : "") + "<br />";
    return markup;
}

void ProjectViewWindow::show_details(t_projectitem* item, const char* text)
{
    if (!m_details_text)
        return;
    object_attr_setobj(m_details_text, sym::listener, m_project);
    object_attr_setsym(m_details_text, sym::listenermessage, sym::linkaction);
    object_attr_setsym(m_details_text, sym::text, sym::empty);
    if (item || text)
        to_markup::prepend2(m_details_text, (item ? details_of(item) : markup_escape(text)).c_str());
}

// ---- the class "project" ---------------------------------------------------------------------------------------------------

namespace {

void close_window(t_project* x) { x->window().close(); }

void show_folder(t_project& x)
{
    char name[name_size];
    t_pathid parent = 0;
    if (path_getname(x.path(), name, &parent) == 0)
        reveal_file(parent, name);
}

constexpr Command<t_project> commands[] {
    { "showprojectfolder", show_folder, [](t_project& x) { return x.has_path(); } },
    { "showitemdetails", [](t_project& x) { ProjectViewWindow::of(&x).toggle_details(); }, always,
        [](t_project& x) { return x.detailsvisible != 0; } },
};

}

void projectwindow_initclass()
{
    kiv::Members<t_project> c(kiv::class_of<t_project>);
    c.raw<close_window>("unvis");
    add_more_commands<commands>(c);
    project_addviewanswers(c);
    projectmenu_initclass();
    project_hooks.make_window = [](t_project* x) -> std::unique_ptr<ProjectWindow> {
        return std::make_unique<ProjectViewWindow>(x);
    };
}
