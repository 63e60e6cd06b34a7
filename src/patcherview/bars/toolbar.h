// The toolbar of a patcher's window. Its items come from the definition that the view's "toolbarid" names, and follow their
// commands while the window is active or the pointer is over the toolbar.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

#include "patcherview/bars/toolbar_item.h"

// The item at position i has the id i + 1; "-", " " and "--" are JUCE's separator, spacer and flexible spacer.
class PatcherToolbarItemFactory : public juce::ToolbarItemFactory {
public:
    PatcherToolbarItemFactory(t_patcherview* view, t_symbol* toolbar_id);

    void getAllToolbarItemIds(juce::Array<int>& ids) override;
    void getDefaultItemSet(juce::Array<int>& ids) override;
    juce::ToolbarItemComponent* createItem(int id) override;

private:
    t_patcherview* m_view;
    std::vector<t_jtoolbaritem*> m_items;
};

class PatcherToolbarComponent : public juce::Toolbar, private juce::Timer {
public:
    explicit PatcherToolbarComponent(t_patcherview* view);
    ~PatcherToolbarComponent() override;

    void updateToolbarId();
    void updateItemStates();      // does nothing in the midst of an edit
    void updateTimer();           // after the window, the toolbar or an edit has changed its state
    std::vector<PatcherToolbarItemComponent*> items() const;
    PatcherToolbarItemComponent* itemNamed(t_symbol* name) const;
    void showHiddenItems(juce::Point<int> place_on_screen);

    void paint(juce::Graphics& g) override;
    void lookAndFeelChanged() override;
    void visibilityChanged() override { updateTimer(); }

private:
    class PatcherToolbarMouseListener : public juce::MouseListener {
    public:
        explicit PatcherToolbarMouseListener(PatcherToolbarComponent& toolbar)
            : m_toolbar(toolbar)
        {
        }
        void mouseEnter(const juce::MouseEvent&) override { m_toolbar.setMouseInside(true); }
        void mouseExit(const juce::MouseEvent&) override { m_toolbar.setMouseInside(false); }

    private:
        PatcherToolbarComponent& m_toolbar;
    };

    void timerCallback() override { updateTimer(); }
    void setMouseInside(bool is_inside);

    t_patcherview* m_view;
    PatcherToolbarMouseListener m_hover { *this };
    bool m_is_mouse_inside = false;
    bool m_is_window_active = false;
    bool m_has_been_painted = false;
};
