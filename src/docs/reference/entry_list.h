// What the boxes "refbar" and "querylist" have in common: named entries in sections, two filters, and a list that shows them in
// every view. Main thread only; the filter messages go there by themselves.
#pragma once

#include <kiv/deferred.h>

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/atoms/atom.h"
#include "dataview/browsers/category_browser.h"
#include "dataview/windows/box_components.h"
#include "ui/lists/hierarchical_list.h"

struct ListEntry {
    t_symbol* name;
    t_symbol* kind;      // chooses the icon, and the role in a drag
    t_symbol* description = nullptr;
};

struct ListSection {
    t_symbol* key;
    t_symbol* label;
    bool is_open;
    bool shows_all = false;
    std::vector<ListEntry> entries {};
    std::vector<size_t> passed {};      // the entries that the last filter has left
};

class EntryListComponent;

// The sections, and all components that show them. Several boxes may share one.
struct ListContents {
    void filter(const std::function<bool(const ListEntry&)>& passes);
    void update_views();

    std::vector<ListSection> sections;
    BoxComponents<EntryListComponent> views;
};

class EntryListBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;

    explicit EntryListBox(ListContents& contents);
    void closed();

    t_jdrag* drag_of(const ListEntry& entry);      // lives until the next

    ListContents& contents;

protected:
    // The class T has add_view, and filter_contains, which knows where the text is looked for.
    template<class T> static void add_list_messages(kiv::BoxClass<T>& c)
    {
        using B = EntryListBox;
        register_dragged_entry();
        add_component_messages(c);
        c.template on<kiv::on_main_thread<&B::filter<T, &T::filter_contains>>>("perform_filter_contains")
            .template on<kiv::on_main_thread<&B::filter<B, &B::filter_beginning>>>("perform_filter_startswith")
            .template raw<&B::get_categories>("getcategories")
            .template raw<&B::scroll_to>("scrolltocategory")
            .template attribute<&B::m_selected_name>("selectedname")
            .template attribute<&B::m_font_name>("fontname")
            .template attribute<&B::m_scroll_position>("scrollpos");
    }

    void add_list(t_object* view, std::unique_ptr<class EntryListModel> model);

private:
    template<class T, void (T::*Filter)(std::string_view)> void filter(kiv::Optional<t_symbol*> text)
    {
        (static_cast<T*>(this)->*Filter)(name_of(text));
    }

    static void register_dragged_entry();
    void filter_beginning(std::string_view text);
    void get_categories(int32_t* count, t_symbol*** keys);
    void scroll_to(t_symbol* key);

    DraggedObject* m_dragged;
    t_jdrag* m_drag = nullptr;
    t_symbol* m_selected_name = sym::empty;
    t_symbol* m_font_name = sym::empty;
    double m_scroll_position = 0;
};

// A row stands for an entry that has passed the filter. Each box class says what choosing one does.
class EntryListModel : public HierarchicalListBoxModel {
public:
    explicit EntryListModel(EntryListBox& box)
        : m_box(box)
    {
    }

    int getNumSections() override { return int(m_box.contents.sections.size()); }
    Section getSection(int index) override { return &m_box.contents.sections[size_t(index)]; }
    juce::String getSectionTitle(Section s) override;
    bool sectionHasHeader(Section s) override { return !section(s).passed.empty(); }
    bool isSectionOpen(Section s) override { return section(s).is_open; }
    void setSectionOpen(Section s, bool isOpen) override { section(s).is_open = isOpen; }
    void sectionOpenChanged(Section) override { m_box.contents.update_views(); }
    int getNumItems(Section s) override { return int(section(s).passed.size()); }
    int getMaxShownItems(Section) override { return 10; }
    bool showsAllItems(Section s) override { return section(s).shows_all; }
    void setShowAll(Section s, bool showsAll) override { section(s).shows_all = showsAll; }
    void showAllChanged(Section) override { m_box.contents.update_views(); }

    void itemSelected(Section s, int index) override;
    void itemDoubleClicked(Section s, int index, const juce::MouseEvent&) override;
    juce::String getDragSourceDescription(Section s, const juce::SparseSet<int>& indexes) override;

    void getItemContent(Section s, int index, juce::Image& icon, juce::String& text, juce::String& detail) override;
    bool paintItem(Section s, int index, Graphics& g, int width, int height, bool isSelected) override;
    bool paintSectionHeader(Section s, Graphics& g, int width, int height, bool isSelected) override;

protected:
    virtual void entrySelected(t_symbol* /* section */, ListEntry) { }      // after "selectedname" was set
    virtual void entryActivated(ListEntry entry) = 0;

    EntryListBox& m_box;

private:
    static ListSection& section(Section s) { return *static_cast<ListSection*>(s); }
    static ListEntry& entry(Section s, int index) { return section(s).entries[section(s).passed[size_t(index)]]; }
};

class EntryListComponent : public juce::Component {
public:
    explicit EntryListComponent(std::unique_ptr<EntryListModel> listModel);
    void resized() override { list.setBounds(getLocalBounds()); }

    const std::unique_ptr<EntryListModel> model;
    HierarchicalListBox list { *model };
};
