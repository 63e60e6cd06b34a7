// Two lists of the menus that come from the user's preferences: the recent documents, and the settings of the editors.
#include <kiv/attribute.h>
#include <kiv/convenience.h>
#include <kiv/preferences.h>
#include <kiv/translation.h>

#include <cstring>
#include <utility>

#include "app/kiv/kiv_messages.h"
#include "app/menus/menu_filling.h"
#include "app/services/to_inspector.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"

namespace {

// ---- recent documents --------------------------------------------------------------------------------------------------------

// This edition adds no document to the lists, not even those that the file names, so they stay empty. The file is run all the
// same when a list is first used: it may hold any message.
void use_recent_lists()
{
    static bool is_read = false;
    if (!std::exchange(is_read, true))
        textpreferences_read("recentitems.txt", 0, 0);
}

void list_recent(t_jmenu* menu, t_jcommand* command)
{
    use_recent_lists();
    jmenu_clearenums(menu, command);
}

void find_recent(t_symbol*, kiv::Atoms) { use_recent_lists(); }
void send_recent(t_symbol*) { use_recent_lists(); }
void name_recent(t_symbol*, t_symbol*, kiv::Optional<int32_t>) { }

// ---- editors -----------------------------------------------------------------------------------------------------------------

// The editor preferences are those whose label names an editor, as "Text Editor Font" does.
void prefeditors_buildmenu(t_jmenu* menu, t_jcommand* command)
{
    jmenu_clearenums(menu, command);
    auto* kiv = sym::kiv->thing;
    int32_t count = 0;
    t_symbol** names = nullptr;
    object_attr_getnames(kiv, &count, &names);
    for (auto* name : std::span(names, size_t(count))) {
        ReceivedAtoms label(
            [&](int32_t* argc, t_atom** argv) { object_attr_attr_getvalueof(kiv, name, sym::label, argc, argv); });
        if (label.argc > 0 && std::strstr(atom_getsym(label.argv)->name, str_tr("Editor")))
            append_entry(command, menu, atom_getsym(label.argv)->name)->data = reinterpret_cast<t_word>(name);
    }
    sysmem_freeptr(names);
}

// An editor preference is changed in the window of all preferences.
void prefeditors_fromcmd(int32_t id)
{
    auto* item = jcommand_menuitem_fromid(id);
    if (!item || !item->data || !item->command || item->command->name != sym::editor
        || !class_findbyname(sym::nobox, sym::singleinspector))
        return;
    if (auto* inspector = object_new(sym::nobox, sym::singleinspector, sym::kiv->thing))
        to_inspector::showrow(inspector, reinterpret_cast<t_symbol*>(item->data));
}

void open_editor_preference(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() >= 2)
        prefeditors_fromcmd(atom_getlong(&atoms[1]));
}

constexpr KivMessage messages[] = {
    for_code<list_recent>("listrecent"),
    for_code<list_recent>("listrecentprojects"),
    on_main_thread<find_recent>("openrecent"),
    on_main_thread<find_recent>("openrecentproject"),
    on_main_thread<find_recent>("recentbyname"),
    on_main_thread<find_recent>("recentprojectbyname"),
    on_main_thread<send_recent>("sendrecentlist"),
    on_main_thread<send_recent>("sendrecentprojectlist"),
    for_everybody<name_recent>("recentfile"),
    for_everybody<name_recent>("recentproject"),
    for_code<prefeditors_buildmenu>("listeditors"),
    on_main_thread<open_editor_preference>("editor"),
};

}

std::span<const KivMessage> preference_list_messages() { return messages; }
