// The box "projectview", which holds the client and hands it to a component in each patcher view.
#include <kiv/deferred.h>
#include <kiv/uibox.h>

#include <memory>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "dataview/windows/box_components.h"
#include "docs/project_window/to_project_view.h"
#include "docs/project_window/view.h"
#include "docs/project_window/view_component.h"
#include "patcher/box/to_box.h"

namespace {

struct t_projectview : kiv::Box {
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;

    static void set_up();
    void ready();
    void closed();

private:
    static t_projectview* from(void* x) { return static_cast<t_projectview*>(static_cast<t_object*>(x)); }
    void set_model(kiv::Atoms atoms);
    void use_client(t_object* client);

    void add_view(t_object* view) { m_components.add(this, view, std::make_unique<ProjectViewComponent>(this, view, m_model)); }
    void watch_view(t_object* view) { watch(this, m_watched_view, view); }
    void forget_view(t_object* view);
    int32_t notify(t_symbol* name, t_symbol* message, void* sender, void* data);

    void set_row_height(double height);
    void refresh();
    t_symbol* get_name(t_symbol** name);
    void set_name(t_symbol* name) { m_name = name; }
    void get_selection(void** category, int32_t* index);
    void select(void* category, int32_t index);
    void deselect();

    BoxComponents<ProjectViewComponent> m_components;
    t_object* m_model = nullptr;
    t_object* m_sample = nullptr;      // the client that the box made for itself
    t_object* m_watched_view = nullptr;
    t_symbol* m_drag_role = sym::empty;
    t_symbol* m_name = sym::empty;
};

void t_projectview::ready()
{
    if (m_model)
        return;
    m_sample = static_cast<t_object*>(object_new(sym::nobox, sym::pv_fakedata, static_cast<t_jbox*>(this)));
    use_client(m_sample);
}

void t_projectview::closed()
{
    m_components.each([](auto& component) { component.forgetBox(); });
    m_components.clear();
    watch(this, m_watched_view, nullptr);
    use_client(nullptr);
}

// ---- the client ------------------------------------------------------------------------------------------------------------

// A value that is no client, such as a number from a document, changes nothing.
void t_projectview::set_model(kiv::Atoms atoms)
{
    if (!atoms.empty() && atoms[0].type == ATOM_OBJECT && to_project_client::getnumcategories.is_answered_by(atoms[0].o))
        use_client(atoms[0].o);
}

void t_projectview::use_client(t_object* client)
{
    watch(this, m_model, client);
    m_components.each([=](auto& component) { component.setClient(client); });
    if (client != m_sample)
        object_free(std::exchange(m_sample, nullptr));
}

// ---- the views -------------------------------------------------------------------------------------------------------------

void t_projectview::forget_view(t_object* view)
{
    if (view == m_watched_view)
        watch(this, m_watched_view, nullptr);
}

int32_t t_projectview::notify(t_symbol* name, t_symbol* message, void* sender, void* data)
{
    if (forget_freed(message, sender, m_model))
        use_client(nullptr);
    forget_freed(message, sender, m_watched_view);
    if (sender == m_watched_view && changed_attribute(message, data) == sym::visiblecanvasrect) {
        t_rect seen {};
        object_attr_get_rect(m_watched_view, sym::visiblecanvasrect, &seen);
        seen.x = seen.y = 0;
        object_attr_set_rect(this, sym::patching_rect, &seen);
    }
    return jbox_notify(this, name, message, sender, data);
}

// ---- messages --------------------------------------------------------------------------------------------------------------

void t_projectview::set_row_height(double height)
{
    ProjectViewComponent::setRowHeight(height);
    jbox_redraw(this);
}

void t_projectview::refresh()
{
    m_components.each([](auto& component) { component.rebuild(); });
    jbox_redraw(this);
}

// A drag reads the name of its item from the result.
t_symbol* t_projectview::get_name(t_symbol** name)
{
    if (name)
        *name = m_name;
    return m_name;
}

void t_projectview::get_selection(void** category, int32_t* index)
{
    m_components.each([=](auto& component) {
        if (auto place = component.getSelection()) {
            *category = place->category;
            *index = place->index;
        }
    });
}

void t_projectview::select(void* category, int32_t index)
{
    m_components.each([=](auto& component) { component.select({ category, index }); });
}

void t_projectview::deselect()
{
    m_components.each([](auto& component) { component.deselect(); });
}

void t_projectview::set_up()
{
    using View = t_projectview;
    kiv::BoxClass<View> c("projectview");
    c.on<&View::add_view>(to_box::newpatcherview)
        .on<method_false>(to_box::freepatcherview)
        .on<&View::watch_view>(to_box::patcherview_vis)
        .on<&View::forget_view>(to_box::patcherview_invis)
        .raw<&View::notify>("notify")
        .on<kiv::on_main_thread<&View::set_row_height>>("size")
        .on<kiv::on_main_thread<&View::refresh>>("refresh")
        .raw<&View::get_name>("getname")
        .on<&View::set_name>(to_project_view::setname)
        .on<&View::get_selection>(to_project_view::getselection)
        .on<&View::select>(to_project_view::restoreselection)
        .on<&View::deselect>(to_project_view::deselect);
    c.attribute<&View::m_model, &View::set_model>("model", ATTR_FLAG_USER_NOSET).about({ .marks = "invisible" });
    c.attribute<&View::m_drag_role>("dragrole").about({ .marks = "invisible" });
    c.about("patching_rect", { .default_value = "0. 0. 200. 200." });
}

}

void projectview_initclass()
{
    t_projectview::set_up();
    pv_fakedata_initclass();
}
