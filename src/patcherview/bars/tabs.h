// What stands in the place of the canvas when a patcher has "tabbed" subpatchers. Each of those gets a view of its own, which
// shares the window; the patcher's own tab shows the window's view.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

struct t_jpatcher;
struct t_patcherview;

class PatcherTabbedComponent : public juce::TabbedComponent, private juce::FocusChangeListener {
public:
    explicit PatcherTabbedComponent(t_patcherview* view);
    ~PatcherTabbedComponent() override;

    void rebuildTabs(const std::vector<t_jpatcher*>& patchers);
    t_patcherview* getCurrentTabView() const;          // null when there is none
    int indexOf(const t_patcherview* view) const;      // -1 when no tab shows it

    void paint(juce::Graphics& g) override;
    void currentTabChanged(int, const juce::String&) override;
    void popupMenuClickOnTab(int index, const juce::String& name) override;

private:
    struct Entry {
        t_jpatcher* patcher;
        t_patcherview* view;
        SafePointer<juce::Component> last_focus;
    };

    // Offers "Show Root Patcher on Tab" on a right click.
    class TabbedButtonBarMouseListener : public juce::MouseListener {
    public:
        explicit TabbedButtonBarMouseListener(t_patcherview* view)
            : m_view(view)
        {
        }
        void mouseDown(const juce::MouseEvent& e) override;

    private:
        t_patcherview* m_view;
    };

    juce::TabBarButton* createTabButton(const juce::String& name, int) override;
    void globalFocusChanged(juce::Component* focused) override;
    Entry makeTabEntry(t_jpatcher* patcher);
    std::vector<Entry> removeTabsExcept(const std::vector<t_jpatcher*>& patchers);
    void freeViews(std::vector<Entry> entries);
    bool showsAlready(const std::vector<t_jpatcher*>& patchers) const;

    t_patcherview* m_view;
    std::vector<Entry> m_entries;      // in the order of the tabs
    TabbedButtonBarMouseListener m_bar_listener { m_view };
    bool m_is_rebuilding = false;
    bool m_is_in_tab_menu = false;
};
