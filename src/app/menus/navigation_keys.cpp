#include "app/menus/navigation_keys.h"

#include <map>

#include "app/keys/latin_keys.h"
#include "graphics/drawing/convert.h"

static std::map<juce::String, int>& marks()
{
    static auto& by_text = *new std::map<juce::String, int>;
    return by_text;
}

juce::String without_marks(const std::string& text)
{
    std::string result;
    int marked = -1;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '&' && i + 1 < text.size() && text[++i] != '&')
            marked = text_of(result.c_str()).length();
        result += text[i];
    }
    auto shown = text_of(result.c_str());
    if (marked >= 0)
        marks()[shown.upToFirstOccurrenceOf("\t", false, false)] = marked;      // the shortcut stands behind the tab
    return shown;
}

int marked_index(const juce::String& shown)
{
    auto found = marks().find(shown);
    return found == marks().end() ? -1 : found->second;
}

bool is_chosen_by(const juce::String& shown, const juce::KeyPress& key)
{
    auto lower = juce::CharacterFunctions::toLowerCase;
    int index = marked_index(shown);
    return index >= 0 && !key.getModifiers().isCtrlDown()
        && lower(shown[index]) == lower(juce::juce_wchar(latin_letter(key.getKeyCode())));
}

namespace {

// JUCE keeps the items of an open menu to itself, but lets a screen reader see and press them.
struct MenuKeys : juce::KeyListener {
    bool keyPressed(const juce::KeyPress& key, juce::Component* menu) override
    {
        for (auto* item : menu->getChildren())
            if (auto* handler = item->getAccessibilityHandler(); handler && is_chosen_by(handler->getTitle(), key))
                if (auto actions = handler->getActions(); actions.invoke(juce::AccessibilityActionType::press))
                    return true;
        return false;
    }
};

}

void heed_navigation_keys(juce::Component& menu_window)
{
    static MenuKeys keys;
    menu_window.addKeyListener(&keys);
}
