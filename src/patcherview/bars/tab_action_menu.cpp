#include "patcherview/bars/tab_action_menu.h"

#include <kiv/memory.h>

#include <string>
#include <vector>

#include "app/menus/menu_model.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "graphics/images/file_icons.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/view.h"
#include "ui/menus/popup_menu.h"

namespace {

// The choices of a command, from the view or its owner, by the message that the menus' definition names.
constexpr kiv::UnnamedMessage<void(int32_t* count, t_tabmenuitem** items, t_symbol** header)> choices_of;

struct Choice {
    t_symbol* message;
    std::vector<t_atom> arguments;
};

struct ActionMenu {
    void add(const std::string& text, const juce::Image& icon, Choice choice)
    {
        choices.push_back(std::move(choice));
        popup.menu.addItem(int(choices.size()), text_of(text.c_str()), true, false, icon);
    }

    void add_supplied(const t_jcommand& command, t_object* supplier)
    {
        int32_t count = 0;
        t_tabmenuitem* items = nullptr;
        t_symbol* header = nullptr;
        choices_of.named(command.enumeration_message)(supplier, &count, &items, &header);
        if (header)
            jpopupmenu_addheader(&popup, header->name);
        for (int32_t i = 0; items && i < count; ++i) {
            auto given = [](t_symbol* word) { return word ? word : sym::empty; };
            auto *name = given(items[i].name), *kind = given(items[i].kind), *label = given(items[i].label);
            std::string text = label == sym::empty ? name->name : label->name;
            if (label != sym::empty && kind == sym::object)
                text = std::string(" ") + name->name + " - " + text;
            add(text, filekind_nametoicon(kind), { command.name, { as_atom(name), as_atom(kind) } });
        }
        if (items)
            sysmem_freeptr(items);
    }

    void add_command(const t_jcommand& command, t_patcherview* view)
    {
        if (!command.is_enumerated())
            return add(command.label->name, {}, { command.name, {} });
        if (command.enumeration_target)
            return;      // its message fills a menu of the menu bar, and takes other arguments
        for (t_object* supplier : { static_cast<t_object*>(view), view->owner })
            if (choices_of.named(command.enumeration_message).is_answered_by(supplier))
                return add_supplied(command, supplier);
    }

    t_jpopupmenu popup;
    std::vector<Choice> choices;
};

}

void patcherview_showtabactionmenu(t_patcherview* view, double x, double y)
{
    ActionMenu menu;
    jpopupmenu_setdefaultlook(&menu.popup, 24, 10.5);
    std::vector<t_jcommand*> commands;      // null for a separator
    if (auto* definition = jmenu_lookup(sym::tab_actionmenu))
        for (auto* entry : definition->items)
            if (entry->kind == JMENUITEM_SEPARATOR || entry->command)
                commands.push_back(entry->kind == JMENUITEM_SEPARATOR ? nullptr : entry->command);
    for (auto* command : commands)
        if (command)
            menu.add_command(*command, view);
        else
            jpopupmenu_addseperator(&menu.popup);
    auto index = size_t(jpopupmenu_popup(&menu.popup, x, y, 0)) - 1;
    if (index >= menu.choices.size() || !is_object(view))
        return;
    if (view->canvas && view->canvas->isShowing())
        view->canvas->grabKeyboardFocus();      // or "Select All" would be for a search text
    auto& choice = menu.choices[index];
    t_atom unread;
    object_method_typed(view, choice.message, int32_t(choice.arguments.size()), choice.arguments.data(), &unread);
}
