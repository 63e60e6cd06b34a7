// What a patcher view shows of a "projectview" box: a tree view whose rows hold only a category and an index, and ask the client for
// the rest. Any message to the client may rebuild the tree or close the window, so a row is not touched after it has sent one.
// Main thread only.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/jbox.h>
#include <kiv/jdrag.h>
#include <kiv/message.h>

#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "ui/input/event_scope.h"
#include "ui/widgets/scroll_bars.h"

// An item, as the client knows it. The category is whatever the client handed out.
struct ProjectViewPlace {
    void* category;
    int32_t index;
};

class ProjectViewComponent : public juce::Component {
public:
    ProjectViewComponent(t_jbox* box, t_object* view, t_object* client);
    ~ProjectViewComponent() override;

    static int getRowHeight();
    static void setRowHeight(double height);      // of all project views

    void setClient(t_object* client);
    void forgetBox();
    void rebuild();

    std::optional<ProjectViewPlace> getSelection() const;      // nothing for a header
    void select(ProjectViewPlace place);
    void deselect() { m_tree.clearSelectedItems(); }

    // ---- for the rows
    template<class Signature, class... Args> auto ask(const kiv::Message<Signature>& message, Args... args)
    {
        EventScope scope(EventScope::COMMAND, *this);
        return message(m_client, args...);
    }
    int32_t chooseFromMenu(int32_t count, t_symbol* const* entries, juce::Point<int> onScreen);      // -1: none
    juce::var beginDrag(ProjectViewPlace place);
    void drop(t_jdrag* drag, ProjectViewPlace place);
    void dropFiles(std::vector<t_atom> files, ProjectViewPlace place);
    void noteOpenness(void* category, bool isOpen);

    void paintOverChildren(juce::Graphics& g) override;
    bool keyPressed(const juce::KeyPress& key) override;
    void resized() override { m_tree.setBounds(getLocalBounds()); }

private:
    void rebuildRows();
    template<class Signature, class... Args> void deliverDrop(const kiv::Message<Signature>& message, Args... args);

    t_jbox* m_box;
    t_object* m_view;
    t_object* m_client;
    t_jdrag* m_drag = nullptr;               // the last one that began here
    std::set<void*> m_closedCategories;      // they stay closed when the tree is rebuilt
    std::unique_ptr<juce::TreeViewItem> m_root;
    juce::TreeView m_tree;
    DynamicScrollBarManager m_scrollBars { *m_tree.getViewport() };
};
