#include "app/menus/menu_dispatch.h"

#include <kiv/eventcontext.h>
#include <kiv/translation.h>

#include <algorithm>
#include <array>

#include "app/menus/to_command_target.h"
#include "app/services/clues.h"
#include "app/services/to_shown.h"
#include "app/services/to_window.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"

namespace {

t_object *current_window, *current_owner;

t_object* living(t_object* x) { return is_object(x) ? x : nullptr; }

t_object* receiver_of(const t_jcommand* command, t_object* window)
{
    if (command->target == sym::window)
        return living(window);
    if (command->target == sym::owner && window)
        return owner_of(window);
    return living(command->target->thing);
}

// Sends a message and drops its answer: messages that answer something are only delivered when there is a place for that.
template<class... Values> void send_typed(t_object* receiver, t_symbol* message, Values... values)
{
    std::array<t_atom, sizeof...(Values)> atoms = atoms_of(values...);
    t_atom unread;
    object_method_typed(receiver, message, int32_t(atoms.size()), atoms.data(), &unread);
}

void send_new_state(const t_jcommand* command, const t_jmenuitem* item, t_object* receiver)
{
    int16_t is_checked;
    jmenu_item_getchecked(item, &is_checked);
    send_typed(receiver, command->name, int32_t(!is_checked));
    if (auto* kiv = sym::kiv->thing; kiv && !(command->flags & JCOMMAND_NO_NOTIFY))
        send_typed(kiv, sym::optionsdirty);
}

}

MenuTarget::MenuTarget(t_object* window)
    : m_outer_window(current_window)
    , m_outer_owner(current_owner)
{
    eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_COMMAND, 0, window);
    current_window = window;
    current_owner = owner_of(window);
}

MenuTarget::~MenuTarget()
{
    current_window = m_outer_window;
    current_owner = m_outer_owner;
    eventcontext_end(0);
}

t_object* MenuTarget::window() { return living(current_window); }
t_object* MenuTarget::owner() { return living(current_owner); }

t_object* owner_of(t_object* window) { return living(to_window::getassoc(window)); }

// ---- choosing ------------------------------------------------------------------------------------------------------------

int32_t jcommand_dispatch(t_jcommand* command, int32_t id, t_object* window)
{
    auto* receiver = receiver_of(command, window);
    if (!receiver)
        return -1;
    MenuTarget target(window);
    auto* item = jcommand_menuitem_fromid(id);
    bool is_inverted = item && command->inverse_message != sym::empty && item->text == command->inverse_label;
    if (command->flags & JCOMMAND_CHECKABLE) {
        if (item)
            send_new_state(command, item, receiver);
    } else if (command->is_enumerated())
        send_typed(receiver, command->name, item ? item->text : sym::empty, id, item ? int32_t(item->data) : 0);
    else
        send_typed(receiver, is_inverted ? command->inverse_message : command->name, id);
    return 0;
}

int32_t jmenu_process(int32_t id, t_object* window) noexcept
{
    auto* command = jcommand_fromid(id);
    return command ? jcommand_dispatch(command, id, window) : -1;
}

void jmenu_popupandprocess(t_jmenu* menu, t_object* window, int32_t x, int32_t y)
{
    MenuTarget target(window);
    if (int32_t id = sysmenu_cmdid_popup(menu->native, y, x, 0))
        jmenu_process(id, MenuTarget::window());
}

// ---- what can be chosen --------------------------------------------------------------------------------------------------

int32_t jcommand_callupdatecommand(t_object* owner, t_jcommand* command)
{
    auto* receiver = living(command->target == sym::owner ? owner : command->target->thing);
    int32_t is_known = 0;
    return to_command_target::updatecommand.is_answered_by(receiver)
        ? to_command_target::updatecommand(receiver, command->name, &is_known)
        : -1;
}

static std::vector<t_jcommand*> commands_in(const t_jmenu* menu)
{
    std::vector<t_jcommand*> found;
    for (auto* item : menu->items)
        if (item->kind == JMENUITEM_COMMAND && item->command && std::ranges::find(found, item->command) == found.end())
            found.push_back(item->command);
    return found;
}

static void restore_texts(t_jmenu* menu)
{
    for (auto* item : menu->items)
        if (item->kind == JMENUITEM_COMMAND && item->text_changed && item->command) {
            set_entry_text(*item, item->command->label);
            item->text_changed = 0;
        }
}

static void update_submenu(t_jmenu* menu, t_jmenu* submenu, t_jcommand* command, t_object* owner)
{
    if (!command)
        command = jcommand_lookup(submenu->enabler);
    if (!command || command->target != sym::owner || !owner) {
        if (submenu->enabler == sym::empty)
            jmenu_update(submenu, owner);
        return;
    }
    int32_t answer = jcommand_callupdatecommand(owner, command);
    for (auto* item : menu->items)
        if (answer != -1 && item->submenu == submenu)
            enable_entry(*item, answer);
}

// An object that is asked may fill the menu anew, so the entries are looked up again after each answer.
void jmenu_update(t_jmenu* menu, t_object* owner) noexcept
{
    if (auto* current = MenuTarget::owner())
        owner = current;
    if (!(menu->flags & JMENU_ENUMERATED)) {
        restore_texts(menu);
        for (auto* command : commands_in(menu)) {
            int32_t answer = is_object(command) ? jcommand_callupdatecommand(owner, command) : -1;
            if (!is_object(menu))
                return;
            for (auto* item : menu->items)
                if (answer != -1 && item->kind == JMENUITEM_COMMAND && item->command == command)
                    enable_entry(*item, answer);
        }
    }
    std::vector<std::pair<t_jmenu*, t_jcommand*>> submenus;
    for (auto* item : menu->items)
        if (item->kind == JMENUITEM_SUBMENU && item->submenu)
            submenus.emplace_back(item->submenu, item->command);
    for (auto& [submenu, command] : submenus)
        if (is_object(menu) && is_object(submenu))
            update_submenu(menu, submenu, command, owner);
}

// ---- clues ---------------------------------------------------------------------------------------------------------------

void jcommand_showclue(const t_jcommand* command, const char* title)
{
    auto* name = command->clue_name != sym::empty ? command->clue_name : command->name;
    const char *headline = "", *text = "";
    if (jclue_lookup("commands", name->name, &headline, &text) && !*headline)
        headline = title ? title : symbol_tr(command->label)->name;
    jclue_settext(headline, 0, text);
}

void jcommand_showcluebyid(int32_t id)
{
    if (auto* command = jcommand_fromid(id))
        jcommand_showclue(command, nullptr);
}

// ---- a menu for the length of a question ---------------------------------------------------------------------------------

namespace {

struct MenuProxy : kiv::Object {
    MenuProxy(std::span<t_symbol* const> words)
        : words(words)
    {
    }

    void enumerate(t_jmenu* menu, t_jcommand* command)
    {
        for (size_t i = 0; i < words.size(); ++i) {
            const char* text = words[i]->name;
            bool is_grey = *text == '(';
            if (words[i] == sym::minus_sign)
                jmenu_addseparator(menu);
            else
                append_entry(command, menu, text + is_grey, !is_grey)->data = t_word(i);
        }
    }

    // Equal words are told apart by their place.
    void invoke(t_symbol*, kiv::Atoms atoms)
    {
        if (atoms.size() == 3)
            chosen = atoms[2].l;
    }

    std::span<t_symbol* const> words;
    int32_t chosen = -1;
};

}

void menu_proxy_initclass()
{
    kiv::Class<MenuProxy>("menu_proxy", sym::nobox).raw<&MenuProxy::enumerate>("enumerate").on<&MenuProxy::invoke>("invoke");
}

int32_t jmenu_proxy_popup(int32_t count, t_symbol* const* words, t_object* view, int32_t x, int32_t y) noexcept
{
    static t_jcommand* invoke;      // stays until the next question
    auto* window = to_shown::getwind(view);
    if (!window || !is_object(window))
        return -1;
    auto* proxy = kiv::make<MenuProxy>(std::span(words, size_t(std::max(count, 0))));
    auto* outer = sym::jmenu_proxy->thing;
    sym::jmenu_proxy->thing = proxy;

    if (!outer)
        object_free(invoke);
    auto* menu = jmenu_new(sym::proxypop, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, nullptr);
    auto* command = jcommand_new({ .name = sym::invoke,
        .label = sym::Inv,
        .target = sym::jmenu_proxy,
        .enumeration_target = sym::jmenu_proxy,
        .enumeration_message = sym::enumerate });
    invoke = command;
    jmenu_appendcommand(command, menu);
    jmenu_popupandprocess(menu, window, x, y);

    int32_t chosen = proxy->chosen;
    object_free(menu);
    sym::jmenu_proxy->thing = outer;
    object_free(proxy);
    return chosen;
}
