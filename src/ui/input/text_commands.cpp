#include "ui/input/text_commands.h"

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "ui/input/text_clipboard.h"

juce::TextEditor* text_with_keyboard()
{
    return dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
}

// JUCE tells this only to its own menu.
static bool has_step(juce::TextEditor& text, int id)
{
    juce::PopupMenu menu;
    text.addPopupMenuItems(menu, nullptr);
    for (juce::PopupMenu::MenuItemIterator each(menu); each.next();)
        if (each.getItem().itemID == id)
            return each.getItem().isEnabled;
    return false;
}

bool is_editing_command(t_symbol* command)
{
    t_symbol* const all[] { sym::undo, sym::redo, sym::cut, sym::copy, sym::copycompressed, sym::paste, sym::clr, sym::dup,
        sym::selectall };
    return std::ranges::count(all, command) > 0;
}

std::optional<bool> can_edit_text(juce::TextEditor* text, t_symbol* command)
{
    if (!text || !is_editing_command(command))
        return {};
    if (command == sym::selectall)
        return true;
    if (command == sym::copy || command == sym::copycompressed || command == sym::cut)
        return !text->getHighlightedRegion().isEmpty() && (command != sym::cut || !text->isReadOnly());
    if (text->isReadOnly() || command == sym::dup)
        return false;
    if (command == sym::undo)
        return has_step(*text, juce::StandardApplicationCommandIDs::undo);
    if (command == sym::redo)
        return has_step(*text, juce::StandardApplicationCommandIDs::redo);
    return command == sym::clr || clipboard_text().isNotEmpty();
}

// JUCE has this for its own keys. Without it Undo takes back several commands that come within a moment.
static void begin_step(juce::TextEditor& text)
{
    struct Opened : juce::TextEditor {
        using TextEditor::newTransaction;
    };
    (text.*&Opened::newTransaction)();
}

void edit_text(juce::TextEditor& text, t_symbol* command)
{
    if (can_edit_text(&text, command) != true)
        return;
    begin_step(text);
    if (command == sym::selectall)
        text.setHighlightedRegion({ 0, text.getTotalNumChars() });
    else if (command == sym::undo)
        text.undo();
    else if (command == sym::redo)
        text.redo();
    else if (command == sym::clr)
        text.deleteForwards(false);
    else if (command == sym::paste)
        text.insertTextAtCaret(clipboard_text());
    else if (copy_to_clipboard(text.getHighlightedText()) && command == sym::cut)
        text.insertTextAtCaret({});
}
