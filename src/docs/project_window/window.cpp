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

#include "app/services/tool_patcher.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "docs/projects/items.h"
#include "files/paths/path_table.h"
#include "files/preferences/languages.h"
#include "patcher/model/loadbang_queue.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"

namespace {

constexpr double details_height = 120;

t_jpatcher* patcher_of(t_project* x) { return static_cast<t_jpatcher*>(x->window); }
t_object* view_of(t_project* x) { return x->window ? jpatcher_get_firstview(patcher_of(x)) : nullptr; }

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

// Answers the window's patcher, with which the project has nothing more to do.
t_object* forget_window(t_project* x)
{
    project_takewindowrect(x);
    if (auto* view = view_of(x))
        object_detach_byptr(x, view);
    if (x->window)
        object_detach_byptr(x, x->window);
    x->view_box = x->details_text = x->details_background = nullptr;
    return std::exchange(x->window, nullptr);
}

std::string escaped(t_project* x, const std::string& text)
{
    auto* result = reinterpret_cast<const char*>(object_method(x->details_text, sym::escapedtext, text.c_str()));
    return result ? result : "";
}

std::string path_line(t_project* x, t_projectitem* item)
{
    auto file = item->is_missing ? std::nullopt : project_locateitem(x, item);
    if (!file)
        return "Path: <i><b>missing</b></i><br />";
    auto name = item->embedded_patcher ? item->name->name : full_name_in(file->path, item->name->name);
    const char* expected = file->is_local ? " [expected global]" : " [expected project-local]";
    return "Path: <i>" + escaped(x, name) + "</i> (" + (file->is_local ? "project-local" : "global") + ")"
        + (item->has_scope_mismatch ? expected : "") + "<br />";
}

std::string details_of(t_project* x, t_projectitem* item)
{
    auto markup = "<b>" + escaped(x, item->name->name) + "</b><br />";
    markup += "Kind: <i>" + escaped(x, item->kind->name) + "</i><br />";
    markup += path_line(x, item);
    if (!item->parents.empty())
        markup += std::string("<i>") + (item->is_explicit ? "Explicit" : "Implicit")
            + "</i> dependency [<showparents>show parent(s)</showparents>]<br />";
    if (item->is_patcher_like())
        markup += std::string("Is") + (item->is_toplevel ? "" : " <i>not</i>") + " opened on project load"
            + (item->open_patcher ? " (currently open)" : "") + "<br />";
    return markup;
}

}

void project_showwindow(t_project* x)
{
    if (x->window) {
        static_cast<t_jpatcher*>(x->window)->vis();
        return;
    }
    auto* patcher = load_window();
    if (!patcher)
        return;
    x->window = patcher;
    x->view_box = patcher->box_by_name(sym::view);
    x->details_text = patcher->box_by_name(sym::details);
    x->details_background = patcher->box_by_name(sym::background);
    jpatcher_setproject(patcher, x);
    object_attach_byptr_register(x, patcher, sym::nobox);
    object_attr_setobj(x->view_box, sym::model, x);
    object_method_parse(x->details_text, sym::define_element, "showparents showparents 1 0 0", nullptr);

    auto title = project_isdevice(x) ? project_foldername(x) : x->name->name + std::string(" ") + str_tr("Project");
    auto rect = moved_onto_screen(x->view_rect, object_attr_getsym(patcher, sym::toolbarid));
    object_attr_setsym(patcher, sym::title, gensym(title.c_str()));
    object_attr_set_rect(patcher, sym::defrect, &rect);
    patcher->vis();
    if (auto* view = view_of(x))
        object_attach_byptr_register(x, view, sym::nobox);
    project_layoutwindow(x);
}

void project_closewindow(t_project* x) { object_free(forget_window(x)); }

bool project_notifywindow(t_project* x, t_symbol* message, t_object* sender, void* data)
{
    if (!x->window || (sender != x->window && sender != view_of(x)))
        return false;
    if (message == sym::free && sender == x->window) {
        forget_window(x);
        project_freewhenunused(x);
    } else if (sender != x->window && changed_attribute(message, data) == sym::rect) {
        project_layoutwindow(x);
    }
    return true;
}

void project_takewindowrect(t_project* x)
{
    if (auto* view = view_of(x))
        object_attr_get_rect(view, sym::rect, &x->view_rect);
}

void project_layoutwindow(t_project* x)
{
    if (!view_of(x))
        return;
    project_takewindowrect(x);
    double width = x->view_rect.width, height = x->view_rect.height, top = height - details_height;
    auto* attribute = object_attr_getlong(x->window, sym::presentation) ? sym::presentation_rect : sym::patching_rect;
    auto place = [=](t_object* box, t_rect rect) { object_attr_set_rect(box, attribute, &rect); };
    place(x->view_box, { 0, 0, width, x->detailsvisible ? std::max(top, 0.0) : height });
    for (auto* box : { x->details_text, x->details_background })
        object_attr_setlong(box, sym::hidden, !x->detailsvisible);
    if (!x->detailsvisible)
        return;
    place(x->details_background, { 0, top + 2, width + 1, details_height });
    place(x->details_text, { 0, top + 3, width + 1, details_height - 1 });
}

void project_toggledetails(t_project* x)
{
    x->detailsvisible = !x->detailsvisible;
    project_layoutwindow(x);
}

void project_showdetails(t_project* x, t_projectitem* item, const char* text)
{
    if (!x->details_text)
        return;
    object_attr_setobj(x->details_text, sym::listener, x);
    object_attr_setsym(x->details_text, sym::listenermessage, sym::linkaction);
    object_attr_setsym(x->details_text, sym::text, sym::empty);
    if (item || text)
        object_method(x->details_text, sym::prepend2, (item ? details_of(x, item) : escaped(x, text)).c_str());
}
