#include "app/kivmenus.h"

#include <kiv/menus.h>
#include <kiv/path.h>
#include <kiv/post.h>

void interface_init()
{
    t_pathid folder;
    if (path_sysnameinpath("interfaces", &folder) != 0)
        return cpost("no interfaces folder, you are in serious trouble!\n");
    jmenu_init();
    jmenu_interface_fromfile("kivinterface.json", folder);
}
