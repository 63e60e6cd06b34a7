#include "app/kivmenus.h"

#include <kiv/attribute.h>
#include <kiv/path.h>
#include <kiv/post.h>

#include "app/menudispatch.h"
#include "app/menufilling.h"
#include "core/objectrange.h"
#include "core/symbols.h"

static t_object* active_window()
{
    auto* window = object_attr_getobj(sym::kiv->thing, sym::activewindow);
    return is_object(window) ? window : nullptr;
}

static void enable_window_commands(t_object* window)
{
    bool is_window = window && object_classname(window) == sym::jwind;
    jmenu_command_enableall_fortarget(sym::window, is_window);
    if (!is_window)
        return jmenu_command_enableall_fortarget(sym::owner, 0);
    if (zgetfn(window, sym::canclose))
        jmenu_command_enable(sym::close, int16_t(object_method(window, sym::canclose) != 0));
}

void kiv_updatemenu(t_sysmenu* native)
{
    auto* menu = menu_fromnative(native);
    if (!menu || MenusOnHold::count > 0)
        return;
    auto* window = MenuTarget::window() ? MenuTarget::window() : active_window();
    enable_window_commands(window);
    jmenu_update(menu, owner_of(window));
    if (is_object(menu) && (menu->name == sym::windowmenu || menu->name == sym::windowsubmenu))
        refill_command(jcommand_lookup(sym::window));
}

void interface_init()
{
    t_pathid folder;
    if (path_sysnameinpath("interfaces", &folder) != 0)
        return cpost("no interfaces folder, you are in serious trouble!\n");
    jmenu_init();
    jmenu_interface_fromfile("kivinterface.json", folder);
}
