// The box "dict.view": a dictionary as a tree that can only be read. It is drawn as a list of the rows whose branches are open, so
// that scrolling costs the same however many there are. Messages may come on any thread; rows are made on the main one.
#pragma once

#include <kiv/queue.h>

#include <atomic>
#include <set>

#include "dataview/tree/dictionary_rows.h"
#include "dataview/windows/box_components.h"
#include "ui/widgets/scroll_bars.h"

class DictionaryViewComponent;

class DictionaryView : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;

    struct ShownRow {
        const DictionaryRow* row;
        bool is_open;
    };

    static void set_up();
    void closed();
    void add_view(t_object* view);
    void show_given(void* d);      // nothing, when it is no dictionary

    const std::vector<ShownRow>& shown_rows() const { return m_shown; }
    void set_open(size_t shown_row, bool is_open);

private:
    using Path = std::vector<std::string>;      // the names of a branch and of those around it

    static void take_name(DictionaryView* x, t_symbol* name);
    static void take_bang(DictionaryView* x);
    void show_named(t_symbol*, kiv::Atoms name);      // without one, the same again
    void replace_dictionary(t_dictionary* d, bool is_held);
    int32_t notify(t_symbol* name, t_symbol* message, void* sender, void* data);
    void follow_change();
    void refill();
    void list_shown_rows();

    std::atomic<t_dictionary*> m_dictionary = nullptr;
    std::atomic<bool> m_is_held = false;      // it was found by its name
    t_symbol* m_name = sym::empty;
    std::vector<DictionaryRow> m_rows;
    std::vector<ShownRow> m_shown;
    std::set<Path> m_open;      // branches stay open while the dictionary changes
    BoxComponents<DictionaryViewComponent> m_components;
    kiv::QueueElement m_change { this, kiv::method<&DictionaryView::follow_change> };
};

class DictionaryViewComponent : public juce::Component, private juce::ListBoxModel {
public:
    explicit DictionaryViewComponent(DictionaryView& box);

    void rowsChanged(bool areNew);
    void resized() override { m_list.setBounds(getLocalBounds()); }
    bool keyPressed(const juce::KeyPress& key) override;

private:
    int getNumRows() override { return int(m_box.shown_rows().size()); }
    void paintListBoxItem(int row, juce::Graphics& g, int width, int height, bool isSelected) override;
    void listBoxItemClicked(int row, const juce::MouseEvent& e) override;
    void listBoxItemDoubleClicked(int row, const juce::MouseEvent& e) override;
    bool isOnTriangle(int row, const juce::MouseEvent& e) const;
    void toggle(int row);

    DictionaryView& m_box;
    juce::ListBox m_list;
    DynamicScrollBarManager m_scrollBars { *m_list.getViewport() };
};

void dvwindow_initclass();
