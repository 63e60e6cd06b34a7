#include "app/kiv/kiv_menus.h"

#include <kiv/attribute.h>
#include <kiv/jpatcher.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/window.h>

#include <algorithm>

#include "app/keys/key_commands.h"
#include "app/kiv/kiv_messages.h"
#include "app/menus/file_menus.h"
#include "app/menus/menu_dispatch.h"
#include "app/menus/menu_filling.h"
#include "app/services/to_window.h"
#include "app/services/wiretap.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/message_stack.h"
#include "core/object/object_range.h"
#include "files/hooks.h"
#include "files/preferences/languages.h"
#include "patcher/hooks.h"
#include "patcher/model/patcher.h"
#include "system/scheduler/scheduler.h"

namespace {

// The option Snap to Grid. Plug-ins read it through its address, which is the thing of "g_kiv_snaptogrid".
char snaps_to_grid;

t_object* active_window()
{
    auto* window = object_attr_getobj(sym::kiv->thing, sym::activewindow);
    return is_object(window) ? window : nullptr;
}

// ---- bringing menus up to date -----------------------------------------------------------------------------------------------

void enable_window_commands(t_object* window)
{
    bool is_window = window && object_classname(window) == sym::jwind;
    jmenu_command_enableall_fortarget(sym::window, is_window);
    if (!is_window)
        return jmenu_command_enableall_fortarget(sym::owner, 0);
    jmenu_command_enable(sym::close, to_window::canclose(window));
    jmenu_command_enable(sym::selectwindow, int16_t(window != jwind_gettopmost()));
}

// A preference shows in its command.
void show_preference(t_symbol* command)
{
    auto* kiv = sym::kiv->thing;
    ReceivedAtoms value([=](int32_t* argc, t_atom** argv) {
        if (object_attr_get(kiv, command))
            object_attr_getvalueof(kiv, command, argc, argv);
    });
    if (value.argc > 0 && value.argv[0].type == ATOM_LONG)
        jmenu_command_setstate(command, value.argv[0].l);
}

// The interface file may name commands that this edition has not.
bool is_understood(t_symbol* command)
{
    auto* kiv = sym::kiv->thing;
    return zgetfn(kiv, command) || object_attr_get(kiv, command);
}

int32_t update_command(t_symbol* command, int32_t*)
{
    if (command == sym::openrecent || command == sym::openrecentproject || command == sym::subwindow)
        refill_command(jcommand_lookup(command));
    else if (command == sym::tracestep || command == sym::tracecontinue || command == sym::traceabort)
        return is_message_halted();
    else if (command == sym::tracepause)
        return msg_stack_isactive();
    else if (command == sym::resume)
        return is_scheduler_stopped;
    else if (command == sym::removeallwiretaps)
        return wiretap_count();
    show_preference(command);
    return is_understood(command) ? -1 : 0;
}

void refresh_menu(t_symbol* name)
{
    auto* menu = jmenu_lookup(name);
    auto commands = all_commands();
    for (auto* command : std::vector(commands.begin(), commands.end()))
        if (is_object(command) && command->is_enumerated() && std::ranges::find(command->menus, menu) != command->menus.end())
            refill_command(command);
}

// ---- lists -------------------------------------------------------------------------------------------------------------------

void list_colors(t_jmenu* menu, t_jcommand* command)
{
    for (int i = 0; i < 17; ++i)
        append_entry(command, menu, "");
}

void open_extra(t_symbol*, kiv::Atoms atoms, t_atom*)
{
    if (atoms.size() >= 2)
        extras_open(atom_getlong(&atoms[1]));
}

void open_extra_by_name(t_symbol*, kiv::Atoms atoms)
{
    if (!atoms.empty())
        extras_openbyname(atom_getsym(&atoms[0]));
}

// ---- keys --------------------------------------------------------------------------------------------------------------------

void look_up_command(t_symbol*, kiv::Atoms atoms, t_atom* answer)
{
    *answer = as_atom(sym::empty);
    if (auto* command = atoms.size() >= 2 ? keycommand(atom_getsym(&atoms[0]), atom_getsym(&atoms[1])) : nullptr)
        *answer = as_atom(command);
}

void look_up_instructions(t_symbol*, kiv::Atoms atoms, t_atom* answer)
{
    *answer = as_atom(atoms.size() >= 2 ? keycommand_instructions(atom_getsym(&atoms[0]), atom_getsym(&atoms[1])) : sym::empty);
}

// ---- the rest ----------------------------------------------------------------------------------------------------------------

void snap_to_grid(int32_t on)
{
    if (snaps_to_grid == char(on != 0))
        return;
    snaps_to_grid = on != 0;
    jmenu_command_setstate(sym::snaptogrid, on != 0);
    auto notify = [](t_jpatcher* p, void*) -> int32_t {
        p->snap_to_grid();
        return 0;
    };
    patcher_eachdo(notify, nullptr);
}

// An inspector of the program's settings.
void show_preferences(t_symbol*, kiv::Atoms)
{
    if (class_findbyname(sym::nobox, sym::singleinspector))
        object_new(sym::nobox, sym::singleinspector, sym::kiv->thing);
}

const char* pattr_separator() { return "::"; }

// Commands of other editions, whose windows this one has not.
void ignore(t_symbol*, kiv::Atoms) { }
void ignore_flag(int32_t) { }
void ignore_request() { }
void ignore_menu(t_jmenu*, t_jcommand*) { }

constexpr KivMessage messages[] = {
    on_main_thread<ignore>("install"),
    on_main_thread<ignore>("traceenable"),
    on_main_thread<ignore>("tracedisable"),
    on_main_thread<ignore>("tracestep"),
    on_main_thread<ignore>("tracecontinue"),
    on_main_thread<ignore>("traceabort"),
    on_main_thread<ignore>("tracepause"),
    on_main_thread<ignore_flag>("traceautostep"),
    on_main_thread<open_extra>("extra"),
    on_main_thread<open_extra_by_name>("extrabyname"),
    on_main_thread<ignore>("cascade"),
    on_main_thread<ignore>("tilehorizontally"),
    on_main_thread<ignore>("tilevertically"),
    for_code<list_colors>("listcolors"),
    for_code<ignore_menu>("listfonts"),
    for_code<list_extras>("listextras"),
    for_code<list_templates>("listtemplates"),
    for_code<list_clippings>("listclippings"),
    for_code<update_command>("updatecommand"),
    for_code<kiv_updatemenu>("updatemenu"),
    for_code<refresh_menu>("refreshmenu"),
    on_main_thread<snap_to_grid>("snaptogrid"),
    on_main_thread<show_preferences>("preferences"),
    on_main_thread<ignore>("debugpanel"),
    on_main_thread<ignore>("filepreferences"),
    on_main_thread<ignore>("defaults"),
    for_code<ignore_menu>("listskinfiles"),
    on_main_thread<ignore>("newfilebrowser"),
    on_main_thread<ignore>("showdebugger"),
    on_main_thread<ignore>("showmatrixprobe"),
    on_main_thread<ignore>("showwiretaps"),
    on_main_thread<ignore>("showwatchpoints"),
    on_main_thread<define_keycommand>("definecommand"),
    on_main_thread<look_up_command>("lookupcommand"),
    on_main_thread<define_keycommand_instructions>("definecommandinstructions"),
    on_main_thread<look_up_instructions>("lookupcommandinstructions"),
    for_code<pattr_separator>("getpattr_separator"),
    on_main_thread<ignore_request>("editmenustatus"),
};

}

std::span<const KivMessage> menu_messages() { return messages; }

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
    gensym("g_kiv_snaptogrid")->thing = reinterpret_cast<t_object*>(&snaps_to_grid);
    t_pathid folder;
    if (translation_getinterfacepath("kivinterface.json", &folder) != 0)
        return cpost("no interfaces folder, you are in serious trouble!\n");
    jmenu_init();
    jmenu_interface_fromfile("kivinterface.json", folder);
    file_hooks.packages_changed = extras_refresh;
    patcher_hooks.menu_command_changed = [](const char* name) { jmenu_command_invalidate(gensym(name), nullptr, nullptr); };
}
