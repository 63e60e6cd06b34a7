#include "app/menus/menubar_box.h"

#include <kiv/binbuf.h>
#include <kiv/deferred.h>
#include <kiv/dialogs.h>
#include <kiv/dictionary.h>
#include <kiv/jpatcher.h>
#include <kiv/outlet.h>
#include <kiv/post.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "app/keys/accelerators.h"
#include "app/kiv/kiv_settings.h"
#include "app/menus/menu_dispatch.h"
#include "app/menus/menubar_script.h"
#include "app/menus/to_command_target.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "objects/common/assistance.h"
#include "patcher/box/to_box.h"
#include "system/events/later.h"

namespace {

// Put to the box that is on: whether choosing a command would do anything.
struct Question {
    t_symbol* command;
    bool has_effect = true;
};

// Gets the commands of all items, under the name "menubar", and tells the box that is on.
struct MenubarReceiver : kiv::Object {
    void forward(t_symbol* command, kiv::Atoms atoms)
    {
        if (!atoms.empty())
            object_notify(this, command, nullptr);
    }
    void forward_index(t_symbol* command, kiv::Atoms atoms)
    {
        if (!atoms.empty())
            object_notify(this, command, reinterpret_cast<void*>(t_word(atom_getlong(&atoms[0]))));
    }
    void forward_item(t_symbol*, kiv::Atoms atoms) { forward_index(sym::itemchosen, atoms); }

    // Greys what would do nothing, and undoes only that: an item that a patcher greyed stays grey.
    int32_t updatecommand(t_symbol* command, int32_t*)
    {
        Question question { command };
        object_notify(this, sym::updatecommand, &question);
        if (question.has_effect)
            return greyed.erase(command) ? 1 : -1;
        greyed.insert(command);
        return 0;
    }

    std::set<t_symbol*> greyed;
};

MenubarReceiver* the_receiver;

// How a menu of the script is shown.
struct ShownMenu {
    t_symbol* name;
    std::vector<t_jcommand*> commands;      // of the items, while they stand in the menu
    t_outlet* out;
};

class Menubar : public MenubarScript {
public:
    static Menubar* create(kiv::Optional<int32_t> menus, kiv::Optional<int32_t> flags)
    {
        return kiv::make<Menubar>(menus, flags);
    }

    Menubar(int32_t menus, int32_t flags)
        : MenubarScript(menus, flags)
        , m_shown(m_menus.size())
    {
        for (size_t i = m_shown.size(); i-- > 0;) {
            m_shown[i].out = outlet_new(this, "int");
            m_shown[i].name = i == FILE_MENU ? sym::customfilemenu : i == EDIT_MENU ? sym::customeditmenu : symbol_unique();
        }
        sym::hash_X->thing = this;
    }
    void closed()
    {
        if (sym::hash_X->thing == this)
            sym::hash_X->thing = nullptr;
        if (m_is_installed)
            uninstall();
        free_menus();
        object_free(m_bar);
    }

    // Menus are the main thread's: what comes from others waits for it, in its order.
    void turn(int32_t on) { kiv::on_main_thread<&Menubar::turn_now>(this, on); }
    void stop() { turn(0); }

    // ---- the script's messages that change a menu ------------------------------------------------------------------------
    void menutitle(t_symbol* s, kiv::Atoms atoms)
    {
        auto* menu = define_menu(s, atoms);
        if (!menu)
            return;
        auto& shown = shown_as(*menu);
        free_commands(shown);
        object_free(jmenu_lookup(shown.name));
        jmenu_new(shown.name, gensym(menu->title.c_str()), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, nullptr);
    }
    void append(t_symbol* s, kiv::Atoms atoms)
    {
        auto* menu = append_item(s, atoms);
        if (!menu)
            return;
        if (auto* shown = jmenu_lookup(shown_as(*menu).name))
            show(*menu, menu->items.back(), shown);
        jcommand_buildaccelerators();
    }
    void end()
    {
        if (m_is_reading && sym::hash_X->thing == this)
            sym::hash_X->thing = nullptr;
        m_is_reading = false;
    }

    void dblclick()
    {
        t_object* box = nullptr;
        object_obex_lookup(this, sym::hash_B, &box);
        char* edited = nullptr;
        auto script = script_for_user();
        if (menubar_editscript(box, script.c_str(), &edited) == 0 && is_object(this) && script != edited) {
            read(edited);
            jpatcher_dirty_propagate(jbox_get_patcher(reinterpret_cast<t_jbox*>(box)));
        }
        sysmem_freeptr(edited);
    }
    void read(const char* script)
    {
        bool was_installed = m_is_installed;
        turn(0);
        free_menus();
        reset_script();
        auto* messages = binbuf_new();
        binbuf_parsetext(messages, script, int32_t(std::strlen(script)), 1);
        auto* outer = std::exchange(sym::hash_X->thing, this);
        binbuf_eval(messages, 0, nullptr, nullptr);
        sym::hash_X->thing = outer == this ? nullptr : outer;
        object_free(messages);
        if (was_installed)
            turn(1);
    }

    // ---- while it is on --------------------------------------------------------------------------------------------------
    void checkitem(int32_t menu, int32_t position, int32_t value)
    {
        jmenu_checkitematposition(position, shown_menu(menu), value);
    }
    void enableitem(int32_t menu, int32_t position, int32_t value)
    {
        jmenu_enableitematposition(position, shown_menu(menu), value);
    }
    void markitem(int32_t menu, int32_t position, int32_t)
    {
        auto* shown = shown_menu(menu);
        if (shown && position >= 1 && size_t(position) <= shown->items.size())
            error("sysmenu_setmark: not implemented on windows yet");
    }

    void notify(t_symbol*, t_symbol* message, void* sender, void* data)
    {
        if (sender != the_receiver)
            return;
        auto number = int32_t(reinterpret_cast<t_word>(data));
        if (message == sym::itemchosen)
            choose(number);
        else if (auto* question = static_cast<Question*>(data); message == sym::updatecommand)
            question->has_effect = has_effect(question->command);
        else if (message == sym::customabout)
            outlet_int(m_shown[HELP_MENU].out, 1);
        else if (message == sym::customnew)
            choose_or_send(m_new_item, sym::kiv->thing, sym::newjpatcher);
        else if (message == sym::customopen)
            choose_or_send(m_open_item, sym::kiv->thing, sym::jopen);
        else if (message == sym::customsaveas)
            choose_or_send(m_saveas_item, MenuTarget::owner(), sym::windsaveas);
        else if (message == sym::customsave)
            choose_or_send(m_saveas_item ? m_saveas_item - 1 : 0, MenuTarget::owner(), sym::windsave);
        else if (message == sym::windowmenuindex)
            outlet_int(m_shown[WINDOW_MENU].out, number);
        else if (message == sym::backtokiv)
            later<&Menubar::turn_now>(this, 0);
    }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        if (kind == ASSIST_INLET)
            write_assistance(text, "1 Enables Menus, 0 Disables Menus");
        else if (auto& title = m_menus[size_t(std::clamp(index, 0, count() - 1))].title; !title.empty())
            write_assistance(text, "%s Menu Item Index Chosen", title.c_str());
        else
            write_assistance(text, "Menu %d Item Index Chosen", index + 1);
    }

private:
    struct Choice {
        size_t menu;
        int32_t number;
    };

    ShownMenu& shown_as(const MenubarMenu& menu) { return m_shown[size_t(&menu - m_menus.data())]; }

    void free_commands(ShownMenu& menu)
    {
        for (auto* command : std::exchange(menu.commands, {}))
            object_free(command);
    }
    void free_menus()
    {
        for (size_t i = 0; i < m_menus.size(); ++i) {
            free_commands(m_shown[i]);
            if (i >= FIRST_OWN_MENU)
                object_free(jmenu_lookup(m_shown[i].name));
            m_menus[i].items.clear();
            m_menus[i].is_defined = false;
        }
        m_choices.clear();
    }

    void show(const MenubarMenu& menu, const MenubarItem& item, t_jmenu* shown)
    {
        auto* command = jcommand_new({ .name = symbol_unique(),
            .label = gensym(item.text.c_str()),
            .target = sym::menubar,
            .shortcut_text = gensym(item.shortcut.c_str()) });
        jmenu_appendcommand(command, shown);
        auto* entry = shown->items.back();
        if (!item.is_enabled)
            enable_entry(*entry, false);
        shown_as(menu).commands.push_back(command);
        m_choices[entry->id] = { size_t(&menu - m_menus.data()), item.number };
    }
    t_jmenu* rebuild(size_t index)
    {
        auto& menu = m_menus[index];
        auto* shown = menu.is_defined ? jmenu_lookup(m_shown[index].name) : nullptr;
        if (!shown)
            return nullptr;
        free_commands(m_shown[index]);
        for (auto& item : menu.items)
            if (!item.is_appended)
                show(menu, item, shown);
        return shown;
    }
    void append_to_bar(t_symbol* name)
    {
        if (auto* menu = jmenu_lookup(name))
            menubar_append(m_bar, menu);
    }

    static void leave_console_out()
    {
        auto* menu = jmenu_lookup(sym::windowmenu);
        auto* console = jcommand_lookup(sym::kivwindow);
        if (menu && console && is_console_left_out_of_menubars)
            jmenu_removecommand(menu, console);
    }

    void turn_now(int32_t on)
    {
        if (on && !m_is_installed)
            install();
        else if (!on && m_is_installed)
            uninstall();
    }
    void install()
    {
        if (!saved_sysmenu_bar) {
            saved_sysmenu_bar = sysmenu_new(0, "");
            sysmenu_copyhmenuitems(sysmenu_bar(), saved_sysmenu_bar);
        }
        sysmenu_menubar_clear();
        name_about_item();
        object_free(m_bar);
        m_bar = nullptr;
        if (auto* d = dictionary_in(interface_definition(), sym::menubar))
            m_bar = jmenubar_newfromdictionary(symbol_unique(), sym::menus_menubar, d);
        m_choices.clear();
        if (rebuild(FILE_MENU))
            jmenu_command_enable(sym::close, m_can_close);
        rebuild(EDIT_MENU);
        for (size_t i = FIRST_OWN_MENU; i < m_menus.size(); ++i)
            if (auto* shown = rebuild(i); shown && m_bar)
                menubar_append(m_bar, shown);
        if (m_bar) {
            append_to_bar(sym::windowmenu);
            leave_console_out();
            append_to_bar(sym::customhelpmenu);
        }
        jcommand_buildaccelerators();
        m_is_installed = true;
        object_attach_byptr(this, the_receiver);
    }
    void name_about_item()
    {
        auto *custom = jcommand_lookup(sym::customabout), *about = jcommand_lookup(sym::about);
        if (custom && !m_about.empty())
            custom->label = gensym(m_about.c_str());
        else if (custom && about)
            custom->label = about->label;
        if (custom)
            jmenu_command_settext(sym::customabout, custom->label->name);
    }
    void uninstall()
    {
        object_detach_byptr(this, the_receiver);
        m_is_installed = false;
        if (!saved_sysmenu_bar)
            return;
        sysmenu_menubar_rebuild();
        sysmenu_dispose(std::exchange(saved_sysmenu_bar, nullptr));
        jcommand_buildaccelerators();
    }

    t_jmenu* shown_menu(int32_t n)
    {
        if (n == 1 || n == 2) {
            auto* other = jmenu_lookup(n == 1 ? sym::customfile : sym::customedit);
            return other ? other : jmenu_lookup(m_shown[size_t(n)].name);
        }
        return is_own(n) ? jmenu_lookup(m_shown[size_t(n) - 1].name) : nullptr;
    }
    void choose(int32_t id)
    {
        if (auto choice = m_choices.find(id); choice != m_choices.end() && m_menus[choice->second.menu].is_defined)
            outlet_int(m_shown[choice->second.menu].out, choice->second.number);
    }
    // This edition makes no new patchers, and saves only some kinds of windows.
    bool has_effect(t_symbol* command) const
    {
        if (command == sym::customnew)
            return m_new_item != 0;
        if (m_saveas_item || (command != sym::customsave && command != sym::customsaveas))
            return true;
        auto* usual = jcommand_lookup(command == sym::customsave ? sym::windsave : sym::windsaveas);
        return usual && jcommand_callupdatecommand(MenuTarget::owner(), usual) > 0;
    }

    void choose_or_send(int32_t item, t_object* other, t_symbol* message)
    {
        t_atom unread;
        if (item)
            outlet_int(m_shown[FILE_MENU].out, item);
        else if (is_object(other))
            object_method_typed(other, message, 0, nullptr, &unread);
    }

    std::vector<ShownMenu> m_shown;           // by their places in the script
    std::map<int32_t, Choice> m_choices;      // by the ids of the entries
    bool m_is_installed = false;
    t_jmenubar* m_bar = nullptr;
};

}

static void make_receiver()
{
    {
        kiv::Class<MenubarReceiver> c("mbreceiver", sym::nobox);
        for (auto* command :
            { "customabout", "customnew", "customopen", "customclose", "customsaveas", "customsave", "backtokiv" })
            c.on<&MenubarReceiver::forward>(command);
        c.on<&MenubarReceiver::updatecommand>(to_command_target::updatecommand);
        c.on<&MenubarReceiver::forward_index>("windowmenuindex").on<&MenubarReceiver::forward_item>("anything");
    }
    the_receiver = kiv::make<MenubarReceiver>();
    object_register(sym::nobox, symbol_unique(), the_receiver);
    sym::menubar->thing = the_receiver;
}

void menubar_initclass()
{
    make_receiver();
    kiv::Class<Menubar>("menubar")
        .on<&Menubar::turn>("int")
        .on<intmethod_fromfloat>("float")
        .on<&Menubar::stop>("stop")
        .on<&Menubar::save>(to_box::save)
        .raw<&Menubar::dblclick>("dblclick")
        .on<kiv::on_main_thread<&Menubar::about>>("about")
        .on<kiv::on_main_thread<&Menubar::about>>("apple")
        .on<&Menubar::open>("open")
        .on<&Menubar::newitem>("newitem")
        .on<&Menubar::saveas>("saveas")
        .on<&Menubar::closeitem>("closeitem")
        .on<kiv::on_main_thread<&Menubar::add_to_fixed_menu>>("file")
        .on<kiv::on_main_thread<&Menubar::add_to_fixed_menu>>("edit")
        .on<kiv::on_main_thread<&Menubar::menutitle>>("menutitle")
        .on<kiv::on_main_thread<&Menubar::item>>("item")
        .on<kiv::on_main_thread<&Menubar::append>>("append")
        .on<kiv::on_main_thread<&Menubar::end>>("end")
        .on<kiv::on_main_thread<&Menubar::checkitem>>("checkitem")
        .on<kiv::on_main_thread<&Menubar::enableitem>>("enableitem")
        .on<kiv::on_main_thread<&Menubar::markitem>>("markitem")
        .raw<&Menubar::notify>("notify")
        .raw<&Menubar::assist>("assist");
}
