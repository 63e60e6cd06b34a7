#include "patcherview/companions/sector_menu.h"

#include <kiv/post.h>

#include "app/menus/menu_dispatch.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"

// ---- the items ------------------------------------------------------------------------------------------------------

SectorMenu::SectorMenu(t_jmenu* menu, const t_jrgba& color, t_patcherview* view, t_jbox* box)
    : m_view(view)
    , m_box(box)
{
    jpopupmenu_setdefaultlook(m_popup.get(), 0, 12);
    jpopupmenu_setlookcolour(m_popup.get(), &color);
    jpopupmenu_addheader(m_popup.get(), menu->label->name);
    object_obex_storeflags(view, sym::menu, box, OBJPTR_KEEP);
    for (auto* item : std::vector(menu->items)) {
        if (item->kind == JMENUITEM_SEPARATOR)
            jpopupmenu_addseperator(m_popup.get());
        else if (!item->command)
            cpost("item without a command index %d", item->position - 1);
        else if (item->command->is_enumerated())
            add_enumerated(*item);
        else
            add_command(*item);
    }
    object_obex_storeflags(view, sym::menu, nullptr, OBJPTR_KEEP);
}

SectorMenu::~SectorMenu()
{
    for (auto* list : m_owned_lists)
        linklist_chuck(list);
}

// While it is asked for the command's state, the view may give the item another text in its obex entry "getname".
void SectorMenu::add_command(const t_jmenuitem& item)
{
    auto* command = item.command;
    t_object* renamed = nullptr;
    object_obex_storeflags(m_view, sym::getname, nullptr, OBJPTR_DATA);
    bool is_enabled = jcommand_callupdatecommand(m_view, command) != 0;
    object_obex_lookup(m_view, sym::getname, &renamed);
    auto* text = renamed ? reinterpret_cast<t_symbol*>(renamed) : command->label;
    if (command->flags & JCOMMAND_HEADER)
        return jpopupmenu_addheader(m_popup.get(), text->name);
    int16_t is_checked = 0;
    jmenu_item_getchecked(&item, &is_checked);
    jpopupmenu_additem(m_popup.get(), item.id, text->name, nullptr, is_checked, !is_enabled, nullptr);
    m_entries[item.id] = { command, text, is_checked != 0 };
}

// The view answers with lists of symbols and of surfaces. "-" is a separator, and "!" before a name checks it.
void SectorMenu::add_enumerated(const t_jmenuitem& item)
{
    auto* message = item.command->enumeration_message;
    int32_t count = 0, keeps_lists = 0;
    t_linklist *names = nullptr, *icons = nullptr;
    t_symbol* label = nullptr;
    if (zgetfn(m_view, message))
        object_method(m_view, message, message, m_box, &count, &names, &icons, &label, &keeps_lists);
    for (auto* list : { names, icons })
        if (list && !keeps_lists)
            m_owned_lists.push_back(list);
    for (int32_t i = 0; names && i < std::min({ count, int32_t(linklist_getsize(names)), 0x4000 }); ++i) {
        std::string_view name = static_cast<t_symbol*>(linklist_getindex(names, i))->name;
        if (name == "-") {
            jpopupmenu_addseperator(m_popup.get());
            continue;
        }
        bool is_checked = name.starts_with('!');
        auto* text = gensym(name.data() + is_checked);
        int32_t id = (i | 0x4000) << 16 | (item.id & 0xffff);
        auto* icon = icons ? static_cast<t_jsurface*>(linklist_getindex(icons, i)) : nullptr;
        jpopupmenu_additem(m_popup.get(), id, text->name, nullptr, is_checked, false, icon);
        m_entries[id] = { item.command, text, is_checked, i, names };
    }
}

// ---- showing --------------------------------------------------------------------------------------------------------

// JUCE measures a menu only when it shows it; this adds up what it will.
juce::Point<int> SectorMenu::size()
{
    auto& look = m_popup->own_look();
    juce::Point<int> whole;
    for (juce::PopupMenu::MenuItemIterator each(m_popup->menu); each.next();) {
        auto& item = each.getItem();
        int width = 0, height = 0;
        look.getIdealPopupMenuItemSize(item.text, item.isSeparator, 0, width, height);
        if (item.isSectionHeader) {
            width += width / 4;
            height += height / 2;
        }
        whole = { std::max(whole.x, width), whole.y + height };
    }
    return whole.translated(2 * look.getPopupMenuBorderSize(), 2 * look.getPopupMenuBorderSize());
}

// The view hears which of the names that it has enumerated is lit, and when none is any more.
void SectorMenu::track(const char* text, int32_t id)
{
    auto* message = sym::enumitemtrack;
    auto found = m_entries.find(id);
    auto* lit = found == m_entries.end() ? nullptr : &found->second;
    if (lit && !lit->names)
        jcommand_showcluebyid(id);
    if (!is_object(m_view) || !is_object(m_box) || !zgetfn(m_view, message))
        return;
    if (auto* before = std::exchange(m_tracked, lit && lit->names ? lit->command : nullptr); before && !m_tracked)
        object_method(m_view, message, before->name, m_box, nullptr, 0, 0);
    if (m_tracked)
        object_method(m_view, message, m_tracked->name, m_box, text, id, lit->index);
}

int32_t SectorMenu::ask(juce::Point<int> corner)
{
    jpopupmenu_sethighlightcallback([](void* self, const char* text, int32_t id, char, char, char,
                                        juce::Component*) { static_cast<SectorMenu*>(self)->track(text, id); },
        this);
    int32_t id = jpopupmenu_popup(m_popup.get(), corner.x, corner.y - 1, 0);
    jpopupmenu_sethighlightcallback(nullptr, nullptr);
    track(nullptr, 0);
    return id;
}

void SectorMenu::perform(int32_t id)
{
    auto found = m_entries.find(id);
    if (found == m_entries.end())
        return post("no menu item found %d %d", id >> 16, id & 0xffff);
    auto [command, text, is_checked, index, names] = found->second;
    t_atom unread;
    if (command->target != sym::kiv) {
        auto atoms = atoms_of(index, text, static_cast<t_object*>(m_box), reinterpret_cast<t_object*>(names));
        if (is_object(m_view) && is_object(m_box))
            object_method_typed(m_view, command->name, int32_t(atoms.size()), atoms.data(), &unread);
    } else if (command->flags & JCOMMAND_CHECKABLE) {
        t_atom state = as_atom(int32_t(!is_checked));
        object_method_typed(sym::kiv->thing, command->name, 1, &state, &unread);
        if (!(command->flags & JCOMMAND_NO_NOTIFY))
            object_method_typed(sym::kiv->thing, sym::optionsdirty, 0, nullptr, &unread);
    }
}
