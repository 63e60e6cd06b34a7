// The program's menus as JUCE shows them: a bar for each window, pop-up menus, and the keys that
// choose from them.
#pragma once

#include <kiv/object.h>

#include <juce_gui_basics/juce_gui_basics.h>

struct t_sysmenu;

// The bar that all windows share, for one of them. What doesn't fit goes into a last menu ">>": the window calls fit() when
// its width has changed. It must not outlive its window.
class WindowMenuBar : public juce::MenuBarModel {
public:
    explicit WindowMenuBar(t_object* window);
    ~WindowMenuBar() override;

    void fit(juce::MenuBarComponent& bar);
    void menusChanged();
    bool openByKey(t_object* window, const juce::KeyPress& key);      // Alt and a menu's letter, if this is that window's bar

    juce::StringArray getMenuBarNames() override;
    juce::PopupMenu getMenuForIndex(int index, const juce::String& name) override;
    void menuItemSelected(int id, int index) override;

private:
    void menuBarActivated(bool is_open) override { m_is_open = is_open; }

    t_object* m_window;
    juce::Component::SafePointer<juce::MenuBarComponent> m_bar;      // that shows this
    int m_shown = INT_MAX;                                           // menus that fit
    bool m_is_open = false;
};

// A pop-up menu whose items are brought up to date for the window of the current MenuTarget.
juce::PopupMenu popup_from(const t_sysmenu& menu);

t_symbol* command_of_key(const juce::KeyPress& key);      // whether it can be chosen now or not; null for other keys

// Carries out the command that the key chooses, or opens its menu; false when it is nobody's, or can't be chosen now. Once there
// is a menu bar, whatever component has the keyboard comes after this.
bool choose_by_key(t_object* window, const juce::KeyPress& key);
