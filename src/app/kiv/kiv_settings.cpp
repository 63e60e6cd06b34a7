// Messages that change and report settings of the whole program, or register what files, fonts and names mean. Start-up
// texts are full of them.
#include <kiv/attribute.h>
#include <kiv/boxcolor.h>
#include <kiv/classic.h>
#include <kiv/post.h>

#include <atomic>
#include <cstring>

#include "app/kiv/kiv_messages.h"
#include "app/kiv/kiv_settings.h"
#include "app/lifecycle/identity.h"
#include "core/atoms/known_symbols.h"
#include "core/base/debug.h"
#include "core/base/post.h"
#include "files/database/database.h"
#include "files/formats/collective.h"
#include "files/formats/file_formats.h"
#include "files/io/file_dialogs.h"
#include "files/paths/names.h"
#include "files/paths/places.h"
#include "files/preferences/languages.h"
#include "files/preferences/shortcuts.h"
#include "files/search/object_names.h"
#include "files/search/search_path.h"
#include "system/desktop/font_info.h"
#include "system/desktop/input_state.h"

namespace {

// Takes and ignores messages from patchers of other editions, and those whose feature this one does without.
template<class... Args> void accept(Args...) { }

// ---- preferences that have a message, too -----------------------------------------------------------------------------------

template<auto& Name> void set_flag(int32_t flag) { object_attr_setlong(sym::kiv->thing, Name, flag != 0); }
template<auto& Name> void get_flag(t_symbol* receiver) { kiv_sendreply(receiver, object_attr_getlong(sym::kiv->thing, Name)); }

void set_fix_width_ratio(double ratio) { object_attr_setfloat(sym::kiv->thing, sym::fixwidthratio, float(ratio)); }
void get_fix_width_ratio(t_symbol* receiver)
{
    kiv_sendreply(receiver, double(object_attr_getfloat(sym::kiv->thing, sym::fixwidthratio)));
}

// ---- switches -----------------------------------------------------------------------------------------------------------

void debug(kiv::Optional<int32_t> flag)
{
    is_debugging = flag != 0;
    post("%s", flag ? "turning on debugging" : "turning off debugging");
}

template<auto& Switch> void set_switch(int32_t flag) { Switch = flag != 0; }

void mirror(int32_t flag) { is_console_mirrored = is_mirror_doubled = flag != 0; }
void get_mirror(t_symbol* receiver) { kiv_sendreply(receiver, int32_t(is_console_mirrored)); }

void suppress_dialogs(kiv::Optional<int32_t> value) { suppresses_dialogs = value; }
void leave_console_out(int32_t is_in) { is_console_left_out_of_menubars = is_in == 0; }

void use_context(int32_t flag) { utils_usecontext(flag != 0); }
void set_context(int32_t number) { utils_setcontext(0, number); }

void reply_one(t_symbol* receiver) { kiv_sendreply(receiver, 1); }
void reply_one_float(t_symbol* receiver) { kiv_sendreply(receiver, 1.0); }

std::atomic<int32_t> default_width = 600, default_height = 400;
template<auto& Size> void set_default_size(int32_t size)
{
    if (int16_t(size) > 100)
        Size = int16_t(size);
}
template<auto& Size> void get_default_size(t_symbol* receiver) { kiv_sendreply(receiver, Size); }

// ---- colours and the mouse pointer --------------------------------------------------------------------------------------

void set_box_color(int32_t index, int32_t red, int32_t green, int32_t blue, int32_t is_saved)
{
    auto component = [](int32_t value) { return uint16_t((value & 0xff) << 8); };
    RGBColor color { component(red), component(green), component(blue) };
    boxcolor_set(index, &color, is_saved);
}

void get_box_color(int32_t index, t_symbol* receiver)
{
    if (index < 0 || index > 15)
        return;
    RGBColor color;
    box_getcolor(nullptr, index, &color);
    auto components = atoms_of(color.red >> 8, color.green >> 8, color.blue >> 8);
    kiv_sendreply(receiver, sym::list, components);
}

void move_pointer(int32_t x, int32_t y) { input_hooks.move_pointer(x, y); }
void move_pointer_near(kiv::Optional<int32_t> x, kiv::Optional<int32_t> y) { move_pointer(int16_t(x), int16_t(y)); }

// ---- what runs here -----------------------------------------------------------------------------------------------------

void get_version(t_symbol* receiver) { kiv_sendreply(receiver, int32_t(kivversion())); }
void get_system(t_symbol* receiver) { kiv_sendreply(receiver, gensym(platform_name), {}); }
void get_architecture(t_symbol* receiver) { kiv_sendreply(receiver, gensym(architecture_name), {}); }

// "system windows setslop 5" is "setslop 5" on that system, and nothing on another.
void send_on(bool is_meant, kiv::Atoms atoms)
{
    if (is_meant && atoms.size() >= 2 && atoms[1].type == ATOM_SYMBOL)
        typedmess(sym::kiv->thing, atoms[1].s, int32_t(atoms.size()) - 2, atoms.data() + 2);
}
void on_system(t_symbol*, kiv::Atoms atoms)
{
    send_on(!atoms.empty() && atoms[0].type == ATOM_SYMBOL && std::strcmp(atoms[0].s->name, platform_name) == 0, atoms);
}
void on_runtime(t_symbol*, kiv::Atoms atoms) { send_on(!atoms.empty() && atoms[0].type == ATOM_LONG && atoms[0].l != 0, atoms); }

void send_application_path(t_symbol* receiver)
{
    auto name = full_name_in(path_application(), "");
    if (!name.ends_with('/'))
        name += '/';
    kiv_sendreply(receiver, gensym(name.c_str()), {});
}

// ---- files and names ----------------------------------------------------------------------------------------------------

void set_search_path(t_symbol*, kiv::Atoms atoms) { searchpath_setfrommessage(true, int32_t(atoms.size()), atoms.data()); }
void set_flat_search_path(t_symbol*, kiv::Atoms atoms) { searchpath_setfrommessage(false, int32_t(atoms.size()), atoms.data()); }
void set_help_path(kiv::Optional<t_symbol*> folder) { helppath_set(folder); }

void define_sniffer(t_symbol*, kiv::Atoms atoms) { sniffer_define(int32_t(atoms.size()), atoms.data()); }
void define_kind(t_symbol*, kiv::Atoms atoms) { filekind_define(int32_t(atoms.size()), atoms.data()); }

void add_file_format(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 2 || atoms[0].type != ATOM_SYMBOL || atoms[1].type != ATOM_SYMBOL)
        return;
    uint32_t type;
    fileformat_symtotype(atoms[1].s, &type);
    int32_t flags = atoms.size() > 2 ? atom_getlong(&atoms[2]) : 0;
    fileformat_addsuffix(atoms[0].s, type, flags, symbol_at(atoms, 3)->name, symbol_at(atoms, 4));
}

void add_object_file(t_symbol* name, t_symbol* file, kiv::Optional<t_symbol*> help) { nametab_add(help, name, file); }

void map_font(t_symbol* font, t_symbol* mapped) { fontmap_set(font, mapped); }
template<bool IsGeneric> void map_saved_font(t_symbol* font, t_symbol* mapped) { fontmap_addsave(font, mapped, IsGeneric); }
void name_font(int32_t number, t_symbol* name) { fontinfo_add(int16_t(number), name); }

void add_shortcut(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() >= 2)
        shortcut_add(atoms[0], atoms.subspan(1));
}

void choose_translation(kiv::Optional<t_symbol*> name) { translation_choose(name); }

constexpr KivMessage messages[] = {
    for_everybody<debug>("debug", DOCUMENTED),
    on_main_thread<move_pointer>("pupdate", DOCUMENTED),
    for_everybody<get_version>("getversion", DOCUMENTED),
    for_everybody<accept<>>("hidemenubar", DOCUMENTED),
    for_everybody<accept<>>("showmenubar", DOCUMENTED),
    for_everybody<leave_console_out>("kivinwmenu", DOCUMENTED),
    for_everybody<accept<int32_t>>("modifiers"),
    for_everybody<accept<>>("enabledspstatus"),
    on_main_thread<set_box_color>("boxcolor"),
    on_main_thread<get_box_color>("getboxcolor"),
    for_everybody<set_context>("setcontext"),
    for_everybody<use_context>("usecontext"),
    for_everybody<send_application_path>("sendapppath", DOCUMENTED),
    on_main_thread<add_object_file>("objectfile", DOCUMENTED),
    on_main_thread<add_file_format>("fileformat", DOCUMENTED),
    for_everybody<on_system>("system", DOCUMENTED),
    for_everybody<get_system>("getsystem", DOCUMENTED),
    for_everybody<get_architecture>("getarch", DOCUMENTED),
    for_everybody<on_runtime>("runtime", DOCUMENTED),
    for_everybody<reply_one>("getruntime", DOCUMENTED),
    for_everybody<accept<int32_t, int32_t, int32_t, int32_t>>("setkivwindowsize"),
    for_everybody<accept<int32_t, int32_t, int32_t, int32_t>>("setfinderwindowsize"),
    for_everybody<accept<int32_t, int32_t, int32_t, int32_t>>("setcollwindowsize"),
    on_main_thread<set_search_path>("setsearchpath"),
    on_main_thread<set_flat_search_path>("setsearchpath_nonrecursive"),
    on_main_thread<set_help_path>("sethelppath"),
    for_everybody<accept<kiv::Optional<t_symbol*>>>("setactionpath"),
    on_main_thread<define_sniffer>("definesniffer"),
    on_main_thread<map_font>("fontmap"),
    on_main_thread<map_font>("genericfontmap"),
    on_main_thread<map_saved_font<false>>("savefontmap"),
    on_main_thread<map_saved_font<true>>("genericsavefontmap"),
    on_main_thread<name_font>("fontinfo"),
    for_everybody<accept<t_symbol*>>("fontinfomake"),
    for_everybody<accept<t_symbol*>>("fontinfomakecode"),
    for_everybody<accept<int32_t>>("notypeinfo", DOCUMENTED),
    for_everybody<set_default_size<default_width>>("setdefaultpatcherwidth", DOCUMENTED),
    for_everybody<get_default_size<default_width>>("getdefaultpatcherwidth", DOCUMENTED),
    for_everybody<set_default_size<default_height>>("setdefaultpatcherheight", DOCUMENTED),
    for_everybody<get_default_size<default_height>>("getdefaultpatcherheight", DOCUMENTED),
    for_everybody<accept<t_symbol*, kiv::Optional<t_symbol*>>>("setencrypt"),
    on_main_thread<move_pointer_near>("movecursor"),
    for_everybody<accept<int32_t>>("portenforce"),
    for_everybody<accept<int32_t>>("lowprioritycollectives"),
    on_main_thread<add_shortcut>("shortcut"),
    for_everybody<accept<int32_t>>("setfloatkivwindow"),
    for_everybody<accept<t_symbol*>>("getfloatkivwindow"),
    for_everybody<mirror>("setmirrortoconsole"),
    for_everybody<get_mirror>("getmirrortoconsole"),
    for_everybody<set_flag<sym::autoboxedit_patching>>("autoboxedit"),
    for_everybody<set_flag<sym::autoboxedit_patching>>("autoboxedit_patching"),
    for_everybody<set_flag<sym::autoboxedit_presentation>>("autoboxedit_presentation"),
    for_everybody<set_flag<sym::selecttextonclick_patching>>("selecttextonclick_patching"),
    for_everybody<set_flag<sym::selecttextonclick_presentation>>("selecttextonclick_presentation"),
    for_everybody<get_flag<sym::autoboxedit_patching>>("getautoboxedit"),
    for_everybody<get_flag<sym::autoboxedit_patching>>("getautoboxedit_patching"),
    for_everybody<get_flag<sym::autoboxedit_presentation>>("getautoboxedit_presentation"),
    for_everybody<get_flag<sym::selecttextonclick_patching>>("getselecttextonclick_patching"),
    for_everybody<get_flag<sym::selecttextonclick_presentation>>("getselecttextonclick_presentation"),
    for_everybody<set_fix_width_ratio>("fixwidthratio", DOCUMENTED),
    for_everybody<get_fix_width_ratio>("getfixwidthratio", DOCUMENTED),
    for_everybody<accept<double>>("importfontscale"),
    for_everybody<reply_one_float>("getimportfontscale"),
    for_everybody<set_switch<searches_thoroughly>>("useslowbutcompletesearching"),
    for_everybody<accept<int32_t>>("sortpatcherdictonsave"),
    for_everybody<set_flag<sym::savedialogshowsfilelocation>>("setdlgtofilepath"),
    for_everybody<get_flag<sym::savedialogshowsfilelocation>>("getsetdlgtofilepath"),
    on_main_thread<fileutils_setdialogpath>("setdialogpath"),
    on_main_thread<choose_translation>("settranslation"),
    for_everybody<accept<int32_t>>("enablepathcache", DOCUMENTED),
    for_everybody<reply_one>("getenablepathcache", DOCUMENTED),
    for_everybody<accept<t_symbol*>>("updatepath"),
    for_everybody<set_switch<traces_collectives>>("dumpxpcolls"),
    for_everybody<accept<int32_t>>("setdefaultscrollbarwidth"),
    on_main_thread<set_switch<is_database_enabled>>("db.enable"),
    on_main_thread<define_kind>("definekind"),
    on_main_thread<filekind_dump>("dumpkinds"),
    for_everybody<accept<double>>("setscrollmultiplier"),
    for_everybody<suppress_dialogs>("testing_dialogsuppress", DOCUMENTED),
};

}

std::span<const KivMessage> settings_messages() { return messages; }
