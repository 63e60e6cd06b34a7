// What menus and the window ask a view: whether a command can be chosen, what shall be done with it, how the document is
// saved. A text field that has the keyboard comes first, then the view's owner, then the view.
#include "patcherview/view/view_commands.h"

#include <kiv/fileformat.h>
#include <kiv/jpatcher.h>
#include <kiv/post.h>
#include <kiv/queue.h>

#include <cstring>
#include <string_view>

#include "app/menus/to_command_target.h"
#include "app/services/to_shown.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcherview/components/box_component.h"
#include "patcherview/editing/controller.h"
#include "patcherview/editing/editing_commands.h"
#include "patcherview/view/box_commands.h"
#include "patcherview/view/frame_messages.h"
#include "patcherview/view/typing_messages.h"
#include "patcherview/view/view.h"
#include "system/events/later.h"
#include "ui/panels/font_panel.h"

namespace {

using View = t_patcherview;

// An owner may stand behind several views: while it is asked, its "activeview" says for which.
class ActiveView {
public:
    ActiveView(t_object* owner, View* v)
        : m_owner(owner)
    {
        set(v);
    }
    ~ActiveView() { set(nullptr); }

private:
    void set(View* v)
    {
        if (auto* name = sym::activeview; is_object(m_owner) && object_attr_get(m_owner, name))
            object_attr_setobj(m_owner, name, v);
    }

    t_object* m_owner;
};

// Warns once in a pass of the event pump, since a menu asks for many commands.
bool is_in_transaction(View* v)
{
    static bool has_warned = false;
    auto* controller = as_controller(v->patcher->controller);
    if (!controller || !controller->is_editing())
        return false;
    if (!std::exchange(has_warned, true)) {
        post("patcherview_updatecommand: called while inside a transaction\n");
        later<[] { has_warned = false; }>();
    }
    return true;
}

// The command "help" shows the reference page of the one selected box.
t_object* only_selected_box(View* v)
{
    ReceivedAtoms selected;
    object_attr_getvalueof(v, sym::selectedboxes, &selected.argc, &selected.argv);
    return selected.argc == 1 ? selected.argv->o : nullptr;
}

std::optional<bool> can_show_reference(View* v, t_symbol* name)
{
    return name == sym::help ? std::optional(only_selected_box(v) != nullptr) : std::nullopt;
}

void show_reference(View* v, t_symbol*, kiv::Atoms)
{
    char name[2048] = "";
    jbox_gethelpname(as_box(only_selected_box(v)), name);
    auto page = atoms_of(gensym((std::string(name) + ".kivref.xml").c_str()), sym::reference);
    object_method_typed(sym::kiv->thing, sym::showdoc, int32_t(page.size()), page.data(), nullptr);
}

// ---- who takes a command --------------------------------------------------------------------------------------------

// The first that knows the command has it, whether it can be done now or not. So what is enabled is what runs.
struct Taker {
    std::optional<bool> (*can)(View* v, t_symbol* command);      // empty when it doesn't know the command
    void (*run)(View* v, t_symbol* command, kiv::Atoms arguments);
};

constexpr Taker takers[] = {
    { can_edit_field, edit_field },
    { can_edit_page, edit_page },
    { can_edit_code, edit_code },
    { can_run_frame_command, run_frame_command },
    { can_open_parent, open_parent },
    { can_show_reference, show_reference },
    { can_edit_box_text, edit_box_text },
    { can_edit_locked_box, edit_locked_box },
    { can_edit_selection, edit_selection },
};

// Null when nobody can do the command now.
const Taker* taker_of(View* v, t_symbol* command)
{
    for (auto& taker : takers)
        if (auto can = taker.can(v, command))
            return *can ? &taker : nullptr;
    return nullptr;
}

t_word is_enabled(View* v, t_symbol* name) { return taker_of(v, name) != nullptr; }

// The owner comes before all takers but a text field that has the keyboard.
t_object* owner_to_ask(View* v, t_symbol* command) { return can_edit_field(v, command) ? nullptr : v->owner; }

t_word take_command(View* v, t_symbol* name, int32_t argc, t_atom* argv, t_atom* result)
{
    if (auto* owner = owner_to_ask(v, name); is_object(owner) && zgetfn(owner, name)) {
        ActiveView active(owner, v);
        t_atom answer = as_atom(0);
        object_method_typed(owner, name, argc, argv, &answer);
        if (atom_getlong(&answer) != 0) {
            if (result)
                *result = answer;
            return 0;
        }
    }
    if (auto* taker = is_object(v) ? taker_of(v, name) : nullptr)
        taker->run(v, name, { argv, size_t(argc) });
    return 0;
}

// The answer is the owner's, when that has taken the command.
t_word run_named_command(View* v, t_symbol* name, int32_t argc, t_atom* argv)
{
    t_atom answer = as_atom(0);
    if (name)
        take_command(v, name, argc, argv, &answer);
    return atom_getlong(&answer);
}

int32_t update_command(View* v, t_symbol* name, int32_t*)
{
    bool is_for_fonts = name == sym::showfontpanel || name == sym::hidefontpanel;
    if (!is_for_fonts && is_in_transaction(v))
        return 0;
    int32_t is_handled = 0;
    if (auto* owner = owner_to_ask(v, name); to_command_target::updatecommand.is_answered_by(owner)) {
        ActiveView active(owner, v);
        int32_t answer = to_command_target::updatecommand(owner, name, &is_handled);
        if (is_handled)
            return answer;
    }
    return is_for_fonts ? object_commandenabled(v, name) : is_enabled(v, name);
}

// The menu bar hears F1 before the canvas does, and asks the window's view first.
bool take_help_key(View* v)
{
    auto* shown = v->current_tab();
    bool takes_it = !shown->is_locked() && only_selected_box(shown);
    if (takes_it)
        show_reference(shown, sym::help, {});
    return takes_it;
}

// ---- saving ---------------------------------------------------------------------------------------------------------

int32_t get_type_list(View* v, int32_t* count, uint32_t** types)
{
    *count = 0;
    int32_t answer = to_shown::gettypelist(v->owner, count, types);
    if (*count > 0)
        return answer;
    *types = static_cast<uint32_t*>(sysmem_newptr(sizeof **types));
    **types = jpatcher_get_filetypecode(v->patcher);
    *count = 1;
    return 0;
}

int32_t get_default_type(View* v, uint32_t* type)
{
    *type = 0;
    int32_t answer = to_shown::getdeftype(v->owner, type);
    if (*type != 0)
        return answer;
    *type = jpatcher_get_filetypecode(v->patcher);
    return 0;
}

int32_t get_default_extension(View* v, char* extension)
{
    *extension = 0;
    int32_t answer = to_shown::getdefext(v->owner, extension);
    if (*extension)
        return answer;
    t_symbol* suffix = nullptr;
    int32_t count = 1;
    if (std::string_view(v->patcher->filename->name).ends_with(".help"))
        std::strcpy(extension, ".kivhelp");
    else if (fileformat_suffixesfortype(jpatcher_get_filetypecode(v->patcher), &suffix, &count) == 0)
        std::strcpy(extension, suffix->name);
    else
        std::strcpy(extension, ".kivpat");
    return 0;
}

int32_t save_in_own_form(View* v, int32_t* is_saved)
{
    return to_shown::rawsave.is_answered_by(v->owner) ? to_shown::rawsave(v->owner, is_saved) : -1;
}

// Documents are not written: the window stays open and the patcher has something to save.
int32_t save_to(View* v, const char* name, t_pathid path, int32_t is_save_path)
{
    if (to_shown::saveto.is_answered_by(v->owner))
        return to_shown::saveto(v->owner, name, path, is_save_path);
    error("patcher: this version writes no documents");
    return -1;
}

}

void add_view_commands(kiv::Class<View>& c)
{
    for (auto& command : editing_commands())
        class_addcommand(c.get(), t_method(take_command), t_method(is_enabled), nullptr, command.name);
    add_selection(c);
    fontpanel_addcommands(c.get());
    c.on<take_command>("anything")
        .raw<run_named_command>("command")
        .on<take_help_key>(to_shown::helpkey)
        .on<update_command>(to_command_target::updatecommand)
        .on<get_type_list>(to_shown::gettypelist)
        .on<get_default_type>(to_shown::getdeftype)
        .on<get_default_extension>(to_shown::getdefext)
        .on<save_in_own_form>(to_shown::rawsave)
        .on<save_to>(to_shown::saveto);
}
