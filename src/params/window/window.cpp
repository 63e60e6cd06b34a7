// The object that ties a hub, the window's patcher and its table together ("param_hub_window").
#include "params/window/window.h"

#include <kiv/jpatcher.h>

#include <cstdio>

#include "app/menus/command_table.h"
#include "app/menus/to_command_target.h"
#include "app/services/tool_patcher.h"
#include "core/text/translation.h"
#include "dataview/windows/window_boxes.h"
#include "patcher/model/patcher.h"
#include "system/events/later.h"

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
            .on<update_own_command>(to_command_target::updatecommand);
    }

    explicit HubWindow(t_param_hub* hub)
    {
        char title[2048];
        std::snprintf(title, sizeof title, translated_format("Parameter Objects in %s"), hub->patcher->name->name);
        m_window.open(make_tool_patcher(window_rect, title, sym::empty));
        if (auto* table = fill_with_box(m_window, "@kivclass param_hub_windata @rowheight 18.", sym::Arial, 12)) {
            object_attach_byptr_register(table, hub, sym::nobox);
            add_parameter_rows(table, hub->copy_of(&t_param_set::params));
        }
        show();
    }

    void closed()
    {
        m_window.keep_rect(window_rect);
        m_window.close();
    }

    void show() { m_window.show(); }
    t_object* view() { return m_window.view(); }

private:
    void notify(t_symbol*, t_symbol* message, void* sender, void*)
    {
        if (m_window.was_freed(message, sender))
            object_free(this);
    }

    void get_viewer(t_object** viewer) { *viewer = view(); }

    ToolPatcher m_window { this };
};

void show_now(t_param_hub* hub)
{
    if (!kiv::class_of<HubWindow>) {      // a box class can't be made as early as the hub's
        param_hub_windata_initclass();
        HubWindow::set_up();
    }
    if (hub->window) {
        static_cast<HubWindow*>(hub->window)->show();
    } else if (hub->patcher) {
        hub->window = HubWindow::create(hub);
        object_attach_byptr_register(hub, hub->window, sym::nobox);
    }
}

}

void show_parameters_window(t_param_hub* hub) { systhread_ismainthread() ? show_now(hub) : later<show_now>(hub); }
