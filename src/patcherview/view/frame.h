// What a patcher's window holds. From top to bottom: the bookmarks bar, the message bar, the find bar, the canvas or the tabs,
// the status bar and the toolbar; at the right, once it is opened, the drawer. When the view shows or hides a bar the window
// grows or shrinks, so that the canvas keeps its size and its place on the screen.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

#include "patcherview/bars/animation_sequence.h"
#include "patcherview/bars/message_bar.h"
#include "ui/windows/child_constrainer.h"

class DividerComponent;
class DrawerComponent;
class FindComponent;
class KivTopLevelWindow;
class PatcherTabbedComponent;
class PatcherToolbarComponent;
class StatusBarComponent;
struct t_patcherview;

class PatcherFrameComponent : public juce::Component,
                              public BarsAroundContent,
                              private juce::ComponentListener,
                              private MessageBarComponentListener,
                              private juce::ChangeListener {
public:
    explicit PatcherFrameComponent(t_patcherview* view);
    ~PatcherFrameComponent() override;

    // The window that shows the canvas in this rectangle.
    juce::Rectangle<int> frameRectForContent(juce::Rectangle<int> content) const override;
    void finishAnimation();      // before somebody else places the window

    void setToolbarVisible(bool is_visible) { setBarVisible(m_toolbar_bar, is_visible); }
    void setStatusBarVisible(bool is_visible) { setBarVisible(m_status, is_visible); }
    void setBookmarksBarVisible(bool is_visible) { setBarVisible(m_bookmarks, is_visible); }
    void setFindBarVisible(bool is_visible, bool shows_select_all);      // takes its height from the canvas
    void showDrawer(juce::Component* content);
    void closeDrawer();      // the window is again as wide as if the drawer had never been opened
    void updateTabs();
    void removeTabs();
    void updateMessageBar();

    juce::Component* content() const;      // the tabs, else the canvas
    PatcherTabbedComponent* tabs() const { return m_tabs.get(); }
    PatcherToolbarComponent* toolbar() const { return m_toolbar.get(); }      // null when the definition has no items
    DrawerComponent* drawer() const { return m_drawer.get(); }                // null while it is closed
    bool showsDrawer() const { return m_drawer && !m_is_full_screen; }
    StatusBarComponent& statusBar() const { return *m_status_bar; }
    FindComponent& findBar();      // made when it is first asked for
    bool isFindBarVisible() const;

    void resized() override;
    void focusGained(FocusChangeType) override;

private:
    class PatcherFrameComponentFocusContainer;

    // A bar that the view may want. An unwanted one stays visible until the window has shrunk.
    struct Bar {
        juce::Component* component = nullptr;
        bool is_wanted = false;
        bool is_animating = false;
        int height() const { return is_wanted ? component->getHeight() : 0; }
    };

    KivTopLevelWindow* ownWindow() const;
    void addBar(Bar& bar, juce::Component& component, bool is_wanted);
    void setBarVisible(Bar& bar, bool is_visible);
    void updateVisibility();
    void resizeWindow(juce::BorderSize<int> growth);
    void animateWindow(KivTopLevelWindow& window, juce::Rectangle<int> target);
    void keepOnScreen(KivTopLevelWindow& window);
    int drawerWidth() const;
    juce::Range<int> windowWidth() const;

    void changeListenerCallback(juce::ChangeBroadcaster*) override;
    void componentMovedOrResized(juce::Component&, bool, bool was_resized) override;
    void messageBarClicked(MessageBarComponent&) override;
    void messageBarCloseClicked(MessageBarComponent&) override;

    t_patcherview* m_view;
    std::unique_ptr<PatcherFrameComponentFocusContainer> m_container;      // of everything but the drawer
    std::unique_ptr<juce::Component> m_bookmarks_bar;
    MessageBarComponent m_message_bar;
    std::unique_ptr<FindComponent> m_find_bar;
    std::unique_ptr<PatcherTabbedComponent> m_tabs;
    std::unique_ptr<StatusBarComponent> m_status_bar;
    std::unique_ptr<PatcherToolbarComponent> m_toolbar;
    std::unique_ptr<DrawerComponent> m_drawer;
    std::unique_ptr<DividerComponent> m_divider;
    Bar m_bookmarks, m_status, m_toolbar_bar;

    ComponentAnimationSequence m_animation;
    juce::Rectangle<int> m_bounds_before;                              // of the window, when the animation began
    juce::Range<int> m_width_without_drawer, m_width_with_drawer;      // of the window, from its left edge to its right one
    int m_laid_out_width = 0;
    bool m_is_animating = false;
    bool m_is_clamped = false;      // the window has to shrink to stay on the screen
    bool m_is_full_screen = false;
    bool m_is_laying_out = false;
};
