#include "docs/reference/entry_list.h"

#include <kiv/convenience.h>
#include <kiv/memory.h>

#include <algorithm>
#include <utility>

#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "graphics/images/file_icons.h"
#include "patcher/box/drag.h"
#include "system/events/event_context.h"
#include "ui/look/look_and_feel.h"

namespace {

struct DraggedEntry : DraggedObject { };

t_symbol* general_kind(t_symbol* kind) { return kind == sym::pfft_patcher || kind == sym::poly_patcher ? sym::patcher : kind; }

}

// ---- the contents -----------------------------------------------------------------------------------------------------------

void ListContents::filter(const std::function<bool(const ListEntry&)>& passes)
{
    for (auto& section : sections) {
        section.passed.clear();
        for (size_t i = 0; i < section.entries.size(); ++i)
            if (passes(section.entries[i]))
                section.passed.push_back(i);
    }
    update_views();
}

// The selected row's number may stand for another entry from now on.
void ListContents::update_views()
{
    views.each([](EntryListComponent& view) {
        view.list.setSelectedRows({}, juce::dontSendNotification);
        view.list.updateContent();
        view.list.repaint();
    });
}

// ---- the box ----------------------------------------------------------------------------------------------------------------

void EntryListBox::register_dragged_entry()
{
    if (!kiv::class_of<DraggedEntry>)
        DraggedObject::set_up<DraggedEntry>("objectinfo_");
}

EntryListBox::EntryListBox(ListContents& list_contents)
    : contents(list_contents)
    , m_dragged(kiv::make<DraggedEntry>())
{
    m_dragged->browser = this;
}

void EntryListBox::closed()
{
    object_free(std::exchange(m_drag, nullptr));
    object_free(m_dragged);
}

void EntryListBox::add_list(t_object* view, std::unique_ptr<EntryListModel> model)
{
    contents.views.add(this, view, std::make_unique<EntryListComponent>(std::move(model)));
    filter_beginning("");
}

void EntryListBox::filter_beginning(std::string_view text)
{
    contents.filter([=](auto& entry) { return std::string_view(entry.name->name).starts_with(text); });
}

void EntryListBox::get_categories(int32_t* count, t_symbol*** keys)
{
    *count = int32_t(contents.sections.size());
    *keys = static_cast<t_symbol**>(sysmem_newptr(contents.sections.size() * sizeof **keys));
    std::ranges::transform(contents.sections, *keys, &ListSection::key);
}

void EntryListBox::scroll_to(t_symbol* key)
{
    if (auto found = std::ranges::find(contents.sections, key, &ListSection::key); found != contents.sections.end())
        contents.views.each([&](EntryListComponent& view) { view.list.scrollToSection(&*found); });
}

t_jdrag* EntryListBox::drag_of(const ListEntry& entry)
{
    m_dragged->name = entry.name;
    m_dragged->dragrole = general_kind(entry.kind);
    object_free(std::exchange(m_drag, jdrag_new()));
    jdrag_additem(m_drag, m_dragged);
    return m_drag;
}

// ---- the list ---------------------------------------------------------------------------------------------------------------

juce::String EntryListModel::getSectionTitle(Section s) { return text_of(section(s).label->name); }

// Whoever hears of the selection may free the box, and with it this model.
void EntryListModel::itemSelected(Section s, int index)
{
    auto& box = m_box;
    auto selected = entry(s, index);
    auto* key = section(s).key;
    EventContext context(EVENTCONTEXT_UI, &box);
    object_attr_setsym(&box, sym::selectedname, selected.name);
    if (is_object(&box))
        entrySelected(key, selected);
}

void EntryListModel::itemDoubleClicked(Section s, int index, const juce::MouseEvent&)
{
    EventContext context(EVENTCONTEXT_UI, &m_box);
    entryActivated(entry(s, index));
}

juce::String EntryListModel::getDragSourceDescription(Section s, const juce::SparseSet<int>& indexes)
{
    return jdrag_tostring(m_box.drag_of(entry(s, indexes[0])));
}

void EntryListModel::getItemContent(Section s, int index, juce::Image& icon, juce::String& text, juce::String& detail)
{
    auto& item = entry(s, index);
    icon = filekind_nametoicon(general_kind(item.kind));
    text = text_of(item.name->name);
    detail = text_of(name_of(item.description));
}

bool EntryListModel::paintItem(Section s, int index, Graphics& g, int width, int height, bool isSelected)
{
    juce::Image icon;
    juce::String name, description;
    getItemContent(s, index, icon, name, description);
    KivLookAndFeel::drawListItemRow(icon, g, width, height, isSelected, index % 2 != 0, name, description, getItemFont(s, index));
    return true;
}

bool EntryListModel::paintSectionHeader(Section s, Graphics& g, int width, int height, bool isSelected)
{
    auto title = getSectionTitle(s) + " (" + juce::String(getNumItems(s)) + ")";
    KivLookAndFeel::drawListSectionHeader(g, width, height, isSelected, title, true, isSectionOpen(s),
        hasHiddenItems(s) ? getShowMoreText(s) : juce::String(), true, getSectionHeaderFont(s));
    return true;
}

EntryListComponent::EntryListComponent(std::unique_ptr<EntryListModel> listModel)
    : model(std::move(listModel))
{
    list.setColour(juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    addAndMakeVisible(list);
}
