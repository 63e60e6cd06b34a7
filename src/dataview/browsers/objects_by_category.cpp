// The box "obc": the objects as a list of names with their digests, in a section for each category.
#include <kiv/translation.h>

#include "dataview/browsers/browsers.h"
#include "dataview/browsers/category_browser.h"
#include "graphics/drawing/convert.h"
#include "graphics/images/file_icons.h"
#include "ui/lists/hierarchical_list.h"
#include "ui/look/look_and_feel.h"

namespace {

constexpr int most_while_shortened = 10;

struct ObjectInfo : DraggedObject { };

class ObjectList : public CategoryBrowser {
public:
    ObjectList()
        : CategoryBrowser(open_states, kiv::make<ObjectInfo>())
    {
    }
    static void set_up();
    void add_view(t_object* view);
    int32_t count() const { return count_items(most_while_shortened); }

private:
    static inline OpenStates& open_states = *new OpenStates;
};

class ObjectsByCategory : public HierarchicalListBoxModel {
public:
    explicit ObjectsByCategory(ObjectList& box)
        : m_box(box)
    {
    }

    int getNumSections() override { return int(m_box.categories.size()); }
    Section getSection(int index) override { return &m_box.categories[size_t(index)]; }
    juce::String getSectionTitle(Section s) override { return text_of(symbol_tr(category(s).name)->name); }
    bool sectionHasHeader(Section s) override { return !category(s).entries.empty(); }
    bool isSectionOpen(Section s) override { return category(s).is_open; }
    void setSectionOpen(Section s, bool isOpen) override { m_box.set_open(category(s), isOpen); }
    void sectionOpenChanged(Section) override { m_box.change_layout(); }
    int getNumItems(Section s) override { return int(category(s).entries.size()); }
    int getMaxShownItems(Section) override { return most_while_shortened; }
    bool showsAllItems(Section s) override { return category(s).shows_all; }
    void setShowAll(Section s, bool showsAll) override { category(s).shows_all = showsAll; }
    void showAllChanged(Section) override { m_box.change_layout(); }
    int getRowHeight() override { return 22; }
    bool wrapsSelection() override { return false; }

    void itemSelected(Section s, int index) override { m_box.select(entry(s, index).name); }
    void itemDoubleClicked(Section, int, const juce::MouseEvent&) override { m_box.notify_double_click(); }
    void itemClicked(Section s, int index, const juce::MouseEvent& e) override
    {
        auto* name = entry(s, index).name;
        m_box.select(name);
        if (e.mods.isAltDown())
            m_box.notify_alt_click(name);
    }
    juce::String getDragSourceDescription(Section s, const juce::SparseSet<int>& indexes) override
    {
        return m_box.describe_drag_of(entry(s, indexes[0]).name);
    }

    void getItemContent(Section s, int index, juce::Image& icon, juce::String& text, juce::String& detail) override
    {
        auto& item = entry(s, index);
        icon = filekind_nametoicon(sym::object);
        text = text_of(item.name->name);
        detail = text_of(item.digest ? item.digest->name : "");
    }
    bool paintItem(Section s, int index, Graphics& g, int width, int height, bool isSelected) override
    {
        juce::Image icon;
        juce::String name, digest;
        getItemContent(s, index, icon, name, digest);
        KivLookAndFeel::drawListItemRow(icon, g, width, height, isSelected, index % 2 != 0, name, digest, getItemFont(s, index));
        return true;
    }
    bool paintSectionHeader(Section s, Graphics& g, int width, int height, bool isSelected) override
    {
        auto title = getSectionTitle(s) + " (";
        if (hasHiddenItems(s) && !showsAllItems(s))
            title << most_while_shortened << " of ";
        title << getNumItems(s) << ")";
        KivLookAndFeel::drawListSectionHeader(g, width, height, isSelected, title, true, isSectionOpen(s),
            hasHiddenItems(s) ? getShowMoreText(s) : juce::String(), true, getSectionHeaderFont(s));
        return true;
    }

private:
    static ShownCategory& category(Section s) { return *static_cast<ShownCategory*>(s); }
    static ObjectEntry& entry(Section s, int index) { return category(s).entries[size_t(index)]; }

    ObjectList& m_box;
};

class ObjectsByCategoryComponent : public CategoryView {
public:
    explicit ObjectsByCategoryComponent(ObjectList& box)
        : m_box(box)
        , m_model(box)
    {
        m_list.setColour(juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
        addAndMakeVisible(m_list);
    }

    void resized() override { m_list.setBounds(getLocalBounds()); }
    void categoriesReplaced() override { layoutChanged(); }
    // The selected row's number may stand for another object from now on.
    void layoutChanged() override
    {
        m_list.setSelectedRows({}, juce::dontSendNotification);
        m_box.select(sym::empty);
        m_list.updateContent();
        m_list.repaint();
    }
    void scrollToCategory(ShownCategory& category) override { m_list.scrollToSection(&category); }

private:
    ObjectList& m_box;
    ObjectsByCategory m_model;
    HierarchicalListBox m_list { m_model };
};

void ObjectList::add_view(t_object* view) { views.add(this, view, std::make_unique<ObjectsByCategoryComponent>(*this)); }

void ObjectList::set_up()
{
    DraggedObject::set_up<ObjectInfo>("obc_objectinfo");
    kiv::BoxClass<ObjectList> c("obc");
    add_browser_messages(c);
}

}

void obc_initclass() { ObjectList::set_up(); }
