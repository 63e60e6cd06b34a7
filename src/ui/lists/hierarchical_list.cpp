#include "ui/lists/hierarchical_list.h"

#include <kiv/translation.h>

#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "ui/input/event_scope.h"
#include "ui/look/look_and_feel.h"

using Model = HierarchicalListBoxModel;

// ---- the model's defaults -------------------------------------------------------------------------------------------------

juce::String Model::getShowMoreText(Section section)
{
    return text_of(str_tr(showsAllItems(section) ? "Show Less" : "Show More"));
}
juce::Colour Model::getSectionHeaderBackgroundColour(Section, bool) { return grey(211); }
juce::Colour Model::getSectionHeaderTextColour(Section, bool) { return grey(85); }

void Model::drawOpenCloseTriangle(Section section, Graphics& g, int, int height, bool isOpen, bool isSelected, bool isColourSet)
{
    if (!isColourSet)
        g.setColour(getSectionHeaderTextColour(section, isSelected));
    g.fillPath(KivLookAndFeel::disclosureTriangle(height, isOpen));
}

void Model::drawShowMoreText(Section section, Graphics& g, int width, int height)
{
    auto text = getShowMoreText(section);
    KivLookAndFeel::drawTextFrom(g, text, width - g.getCurrentFont().getStringWidth(text) - 5, width, height);
}

void Model::getItemContent(Section, int, juce::Image&, juce::String&, juce::String&) { }
juce::Font Model::getItemFont(Section, int) { return make_font("Arial", false, false, 13); }
juce::Colour Model::getItemTextColour(Section, int, bool) { return juce::Colours::black; }

juce::Colour Model::getItemBackgroundColour(Section, int index, bool isSelected)
{
    return isSelected ? juce::Colour(173, 216, 230) : index % 2 != 0 ? juce::Colours::white : grey(245);
}

juce::Component* Model::refreshComponentForItem(Section, int, bool, juce::Component* existing)
{
    delete existing;
    return nullptr;
}

bool Model::paintSectionHeader(Section, Graphics&, int, int, bool) { return false; }
bool Model::paintItem(Section, int, Graphics&, int, int, bool) { return false; }
juce::String Model::getDragSourceDescription(Section, const juce::SparseSet<int>&) { return {}; }

// ---- painting -------------------------------------------------------------------------------------------------------------

static void paint_header(Model& model, Model::Section section, juce::Graphics& g, int width, int height, bool isSelected)
{
    isSelected = isSelected && model.canSelectSectionHeader(section);
    if (model.paintSectionHeader(section, g, width, height, isSelected))
        return;
    bool isOpen = model.isSectionOpen(section);
    g.fillAll(model.getSectionHeaderBackgroundColour(section, isSelected));
    model.drawOpenCloseTriangle(section, g, width, height, isOpen, isSelected, false);

    auto font = model.getSectionHeaderFont(section);
    g.setFont(font);
    g.setColour(model.getSectionHeaderTextColour(section, isSelected));
    auto title = model.getSectionTitle(section);
    if (model.showsItemCount(section))
        title << " (" << model.getNumItems(section) << ")";
    KivLookAndFeel::drawTextFrom(g, title, SectionedRows::titleStart, width, height);
    int space = width - font.getStringWidth(title) - SectionedRows::titleStart;
    if (isOpen && model.hasHiddenItems(section) && font.getStringWidth(model.getShowMoreText(section)) < space)
        model.drawShowMoreText(section, g, width, height);
}

static void paint_item(Model& model, SectionedRows::Place item, juce::Graphics& g, int width, int height, bool isSelected)
{
    constexpr int text_start = 36;
    if (model.paintItem(item.section, item.index, g, width, height, isSelected))
        return;
    g.fillAll(model.getItemBackgroundColour(item.section, item.index, isSelected));
    auto font = model.getItemFont(item.section, item.index), bold = font.boldened();
    g.setColour(model.getItemTextColour(item.section, item.index, isSelected));
    juce::Image icon;
    juce::String text, detail;
    model.getItemContent(item.section, item.index, icon, text, detail);
    g.drawImageAt(icon, 16, 4);
    g.setFont(bold);
    KivLookAndFeel::drawTextFrom(g, text, text_start, width, height);
    if (detail.isEmpty())
        return;
    g.setFont(font);
    KivLookAndFeel::drawTextFrom(g, " " + detail, text_start + bold.getStringWidth(text), width, height);
}

// ---- JUCE's rows as sections and items ------------------------------------------------------------------------------------

class HierarchicalListBox::Rows : public juce::ListBoxModel {
public:
    Rows(HierarchicalListBox& list, Model& model)
        : m_list(list)
        , m_model(model)
    {
    }

    int getNumRows() override { return m_list.countRows(); }

    void paintListBoxItem(int row, juce::Graphics& g, int width, int height, bool isSelected) override
    {
        EventScope scope(EventScope::PAINT, m_list);
        auto place = m_list.getSectionForRow(row);
        if (place && place->is_header())
            paint_header(m_model, place->section, g, width, height, isSelected);
        else if (place)
            paint_item(m_model, *place, g, width, height, isSelected);
    }

    juce::Component* refreshComponentForRow(int row, bool isSelected, juce::Component* existing) override
    {
        EventScope scope(EventScope::PAINT, m_list);
        if (auto item = m_list.getItemForRow(row))
            return m_model.refreshComponentForItem(item->section, item->index, isSelected, existing);
        delete existing;
        return nullptr;
    }

    void listBoxItemClicked(int row, const juce::MouseEvent& e) override
    {
        EventScope scope(EventScope::MOUSE, m_list);
        auto place = m_list.getSectionForRow(row);
        if (place && place->is_header())
            headerClicked(place->section, e);
        else if (place)
            m_model.itemClicked(place->section, place->index, e);
    }

    void listBoxItemDoubleClicked(int row, const juce::MouseEvent& e) override
    {
        EventScope scope(EventScope::MOUSE, m_list);
        auto place = m_list.getSectionForRow(row);
        if (place && place->is_header())
            m_list.toggleOpen(place->section);
        else if (place)
            m_model.itemDoubleClicked(place->section, place->index, e);
    }

    void selectedRowsChanged(int last) override
    {
        EventScope scope(EventScope::MOUSE, m_list);
        if (auto item = m_list.getItemForRow(last))
            m_model.itemSelected(item->section, item->index);
    }

    // A drag takes the items of one section: that of its first item.
    juce::var getDragSourceDescription(const juce::SparseSet<int>& rows) override
    {
        EventScope scope(EventScope::MOUSE, m_list);
        std::optional<Section> section;
        juce::SparseSet<int> indexes;
        for (int i = 0; i < rows.size(); ++i) {
            auto item = m_list.getItemForRow(rows[i]);
            if (!item || item->section != section.value_or(item->section))
                continue;
            section = item->section;
            indexes.addRange({ item->index, item->index + 1 });
        }
        return section ? juce::var(m_model.getDragSourceDescription(*section, indexes)) : juce::var();
    }

private:
    void headerClicked(Section section, const juce::MouseEvent& e)
    {
        SafePointer<Component> list(&m_list);
        if (m_model.headerClicked(section, e) || !list)
            return;
        if (e.x < triangleEnd)
            m_list.toggleOpen(section);
        else if (m_model.hasHiddenItems(section))
            m_list.toggleShowAll(section);
    }

    HierarchicalListBox& m_list;
    Model& m_model;
};

// ---- the list -------------------------------------------------------------------------------------------------------------

HierarchicalListBox::HierarchicalListBox(HierarchicalListBoxModel& model)
    : SectionedRows(*this, model)
    , m_model(model)
    , m_rows(std::make_unique<Rows>(*this, model))
{
    setRowHeight(model.getRowHeight());
    setModel(m_rows.get());
}

HierarchicalListBox::~HierarchicalListBox() { setModel(nullptr); }

bool HierarchicalListBox::keyPressed(const juce::KeyPress& key)
{
    EventScope scope(EventScope::KEYBOARD, *this);
    if (key.isKeyCode(juce::KeyPress::upKey))
        selectPreviousRow();
    else if (key.isKeyCode(juce::KeyPress::downKey))
        selectNextRow();
    else
        return m_model.keyPressed(key);
    return true;
}
