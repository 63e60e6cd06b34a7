// The object that ties a hub, the window's patcher and its table together ("param_hub_window").
#include "params/window/window.h"

#include <kiv/jpatcher.h>
#include <kiv/patcherview.h>

#include <cstdio>

#include "app/menus/command_table.h"
#include "core/text/translation.h"
#include "dataview/windows/tool_patcher.h"
#include "patcher/model/patcher.h"

namespace {

double window_rect[4] = { 50, 100, 1050, 300 };      // where the next one opens

class HubWindow : public kiv::Object {
public:
    static HubWindow* create(t_param_hub* hub) { return kiv::make<HubWindow>(hub); }

    static void set_up()
    {
        kiv::Class<HubWindow>("param_hub_window", sym::nobox)
            .raw<&HubWindow::notify>("notify")
            .raw<&HubWindow::get_viewer>("getviewer")
            .raw<&HubWindow::view>("getpatcherview")
            .raw<update_own_command>("updatecommand");
    }

    explicit HubWindow(t_param_hub* hub)
        : m_patcher(make_tool_patcher(window_rect, "", sym::empty))
    {
        char title[2048];
        std::snprintf(title, sizeof title, translated_format("Parameter Objects in %s"), hub->patcher->name->name);
        jpatcher_set_title(m_patcher, gensym(title));
        object_attach_byptr_register(this, m_patcher, sym::nobox);
        if (auto* table = fill_with_box(m_patcher, "@kivclass param_hub_windata @rowheight 18.", sym::Arial, 12)) {
            object_attach_byptr_register(table, hub, sym::nobox);
            add_parameter_rows(table, hub->copy_of(&t_param_set::params));
        }
        m_patcher->vis();
        object_attr_setobj(view(), sym::owner, this);
    }

    void closed()
    {
        if (!m_patcher)
            return;
        auto* patcher = m_patcher;
        leave_patcher();
        object_free(patcher);
    }

    t_object* view() { return jpatcher_get_firstview(m_patcher); }

private:
    void leave_patcher()
    {
        if (view()) {
            object_attr_getdouble_array(view(), sym::rect, 4, window_rect);
            object_attr_setobj(view(), sym::owner, nullptr);
        }
        object_detach_byptr(this, std::exchange(m_patcher, nullptr));
    }

    void notify(t_symbol*, t_symbol* message, void* sender, void*)
    {
        if (message != sym::free || sender != m_patcher)
            return;
        leave_patcher();
        object_free(this);
    }

    void get_viewer(t_object** viewer) { *viewer = view(); }

    t_jpatcher* m_patcher;
};

void show_now(void* x, t_symbol*, int32_t, t_atom*)
{
    auto* hub = static_cast<t_param_hub*>(static_cast<t_object*>(x));
    if (!kiv::class_of<HubWindow>) {      // a box class can't be made as early as the hub's
        param_hub_windata_initclass();
        HubWindow::set_up();
    }
    if (hub->window) {
        object_method(static_cast<HubWindow*>(hub->window)->view(), sym::vis);
    } else if (hub->patcher) {
        hub->window = HubWindow::create(hub);
        object_attach_byptr_register(hub, hub->window, sym::nobox);
    }
}

}

void show_parameters_window(t_param_hub* hub) { defer(hub, show_now, nullptr, 0, nullptr); }
