// The commands that menus and keys send to a text window.
#include <optional>

#include "app/menus/command_table.h"
#include "app/menus/to_command_target.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "files/formats/compressed_text.h"
#include "graphics/drawing/convert.h"
#include "patcher/model/patcher.h"
#include "system/events/event_context.h"
#include "ui/editor/text_editor.h"
#include "ui/input/text_clipboard.h"
#include "ui/input/text_commands.h"
#include "ui/windows/window_object.h"

void jed_paste(JedCodeEditorComponent& editor)
{
    auto text = clipboard_text();
    auto bytes = text.toStdString();
    if (compression_iscompressedjson(bytes.data(), int32_t(bytes.size())))
        if (auto unpacked = decompressed(bytes))
            text = text_of(*unpacked);
    if (text.isNotEmpty())
        editor.insertAsTyped(text);
}

namespace {

void paste(t_jed& x) { jed_paste(x.editor()); }
void show_find_bar(t_jed& x) { x.frame->setFindBarVisible(true); }
void select_all(t_jed& x) { x.editor().setHighlightedRegion({ 0, x.record().document().getNumCharacters() }); }

bool has_search_text(t_jed& x) { return x.frame->findBar().getSearchText().isNotEmpty(); }
bool has_selection(t_jed& x) { return !x.editor().getHighlightedRegion().isEmpty(); }

constexpr Command<t_jed> commands[] = {
    { "cut", [](t_jed& x) { x.editor().cutToClipboard(); }, has_selection },
    { "copy", [](t_jed& x) { x.editor().copyToClipboard(); }, has_selection },
    { "paste", paste, [](t_jed&) { return clipboard_text().isNotEmpty(); } },
    { "clr", [](t_jed& x) { x.editor().insertAsTyped({}); }, has_selection },
    { "selectall", select_all },
    { "windsave", [](t_jed& x) { x.wind->save(); } },
    { "windsaveas", [](t_jed& x) { x.wind->save_as(); } },
    { "undo", [](t_jed& x) { x.editor().undo(); }, [](t_jed& x) { return x.record().document().getUndoManager().canUndo(); } },
    { "redo", [](t_jed& x) { x.editor().redo(); }, [](t_jed& x) { return x.record().document().getUndoManager().canRedo(); } },
    { "find", show_find_bar },
    { "findnext", [](t_jed& x) { x.find(false); }, has_search_text },
    { "findprev", [](t_jed& x) { x.find(true); }, has_search_text },
};

// Offers a command to the editor's owner, which does it for the patcher that it is in.
bool is_done_by_owner(t_jed* x, t_symbol* name, int32_t argc, t_atom* argv, t_atom* answer)
{
    if (!is_object(x->owner) || !zgetfn(x->owner, name))
        return false;
    return object_method_typed(x->owner, name, argc, argv, answer) == 0 && answer->type == ATOM_LONG && answer->l != 0;
}

t_word take_command(t_jed* x, t_symbol* name, int32_t argc, t_atom* argv, t_atom* answer)
{
    t_atom own_answer;
    if (!answer)
        answer = &own_answer;
    *answer = as_atom(0);
    std::optional<EventContext> context;
    if (auto* patcher = top_patcher_of(x->owner))
        context.emplace(EVENTCONTEXT_UI, patcher, EVENTVARIANT_COMMAND);
    if (auto* text = text_with_keyboard(); can_edit_text(text, name).has_value())
        edit_text(*text, name);
    else if (!is_done_by_owner(x, name, argc, argv, answer) && x->frame)
        run_command(commands, *x, name);
    return 0;
}

t_word is_command_enabled(t_jed* x, t_symbol* name) { return x->frame && can_run(commands, *x, name) == true; }

}

void jed_addcommands(t_class* c)
{
    for (auto& command : commands)
        class_addcommand(c, t_method(take_command), t_method(is_command_enabled), nullptr, command.name);
}

int32_t t_jed::update_command(t_symbol* command, int32_t* is_answered)
{
    if (auto can = can_edit_text(text_with_keyboard(), command))      // in the find bar
        return *can;
    int32_t own_flag = 0;
    auto* flag = is_answered ? is_answered : &own_flag;
    if (int32_t answer = to_command_target::updatecommand(owner, command, flag); *flag)
        return answer;
    return object_commandenabled(this, command);
}
