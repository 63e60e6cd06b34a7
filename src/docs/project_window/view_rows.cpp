#include "docs/project_window/view_rows.h"

#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "docs/project_window/to_project_view.h"
#include "docs/project_window/view.h"
#include "graphics/drawing/convert.h"
#include "graphics/images/file_icons.h"
#include "graphics/text/typeface.h"
#include "patcher/box/drag.h"
#include "patcherview/drop_targets/drag_recipient.h"
#include "ui/look/look_and_feel.h"

namespace {

constexpr float font_size = 13;

t_jdrag* drag_of(const juce::DragAndDropTarget::SourceDetails& source)
{
    return jdrag_fromstring(source.description.toString().toStdString());
}

using SafeComponent = juce::Component::SafePointer<ProjectViewComponent>;

// Asks the client for a menu and shows it. The words say whose menu it is. Answers the choice, or -1.
template<class Signature, class... Words>
int32_t offer_menu(SafeComponent component, const kiv::Message<Signature>& question, Words... words)
{
    int32_t count = 0;
    t_symbol** entries = nullptr;
    component->ask(question, words..., &count, &entries);
    int32_t choice = component ? component->chooseFromMenu(count, entries, juce::Desktop::getMousePosition()) : -1;
    return component ? choice : -1;
}

std::string name_at(ProjectViewComponent& component, ProjectViewPlace place)
{
    const char *name = nullptr, *kind = nullptr;
    int32_t flags = 0;
    component.ask(to_project_client::getitemincategory, place.category, place.index, &name, &kind, &flags);
    return name ? name : "";
}

// The list may change while the menu is open. The choice is then not applied to whatever item has taken the place.
void offer_item_menu(ProjectViewComponent& component, ProjectViewPlace place)
{
    auto name = name_at(component, place);
    int32_t choice = offer_menu(&component, to_project_client::getcontextualmenu, place.category, place.index);
    if (choice >= 0 && name_at(component, place) == name)
        component.ask(to_project_client::contextualmenuresult, place.category, place.index, choice);
}

void offer_header_menu(ProjectViewComponent& component, void* category)
{
    if (int32_t choice = offer_menu(&component, to_project_client::getheadercontextualmenu, category); choice >= 0)
        component.ask(to_project_client::headercontextualmenuresult, category, choice);
}

juce::Colour name_color(int32_t flags, bool is_selected)
{
    auto color = is_selected ? juce::Colours::white : juce::Colours::black;
    if (flags & PROJECTVIEW_MISSING)
        color = juce::Colours::red;
    else if (flags & PROJECTVIEW_SCOPE_MISMATCH)
        color = is_selected ? juce::Colours::yellow : juce::Colours::green;
    return color.withAlpha(flags & PROJECTVIEW_EXPLICIT ? 1.0f : 0.7f);
}

}

bool ProjectViewRow::isInterestedInFileDrag(const juce::StringArray& files)
{
    auto atoms = atomsOf(files);
    return m_component.ask(to_project_client::candropfiles, m_place.category, m_place.index, int32_t(atoms.size()), atoms.data());
}

void ProjectViewRow::filesDropped(const juce::StringArray& files, int) { m_component.dropFiles(atomsOf(files), m_place); }

bool ProjectViewRow::isInterestedInDragSource(const juce::DragAndDropTarget::SourceDetails& source)
{
    auto* drag = drag_of(source);
    return drag && m_component.ask(to_project_client::acceptsdrag, m_place.category, m_place.index, drag, 0);
}

// ---- headers ---------------------------------------------------------------------------------------------------------------

ProjectCategoryHeaderItem::ProjectCategoryHeaderItem(ProjectViewComponent& component, void* category)
    : ProjectViewRow(component, { category, category ? 0 : -1 })
{
    setLinesDrawnForSubItems(false);
}

std::vector<t_atom> ProjectCategoryHeaderItem::atomsOf(const juce::StringArray& files) const { return atoms_from_files(files); }

void ProjectCategoryHeaderItem::paintItem(juce::Graphics& g, int width, int height)
{
    const char* title = nullptr;
    m_component.ask(to_project_client::getcategoryheadername, m_place.category, &title);
    KivLookAndFeel::drawListSectionHeader(g, width, height, isSelected(), text_of(title ? title : ""), false, isOpen(), {}, true,
        make_font("Arial", true, false, font_size));
}

void ProjectCategoryHeaderItem::paintOpenCloseButton(juce::Graphics& g, const juce::Rectangle<float>& area, juce::Colour, bool)
{
    int height = int(area.getHeight());
    juce::Graphics::ScopedSaveState state(g);
    g.reduceClipRegion(area.toNearestInt());      // the title has been painted already
    KivLookAndFeel::drawHeaderGradient(g, int(area.getWidth()), height, isSelected(), true);
    KivLookAndFeel::drawDisclosureTriangle(
        g, isSelected() ? juce::Colours::white : juce::Colour(128, 128, 128), height, isOpen());
}

void ProjectCategoryHeaderItem::itemClicked(const juce::MouseEvent& event)
{
    if (event.mods.isRightButtonDown())
        offer_header_menu(m_component, m_place.category);
    else
        m_component.ask(to_project_client::headeritemclicked, m_place.category);
}

void ProjectCategoryHeaderItem::itemSelectionChanged(bool isNowSelected)
{
    if (isNowSelected)
        m_component.ask(to_project_client::headeritemselected, m_place.category);
}

void ProjectCategoryHeaderItem::itemDropped(const juce::DragAndDropTarget::SourceDetails& source, int insertIndex)
{
    if (auto* drag = drag_of(source))
        m_component.drop(drag, { m_place.category, m_place.category ? insertIndex : -1 });
}

// ---- items -----------------------------------------------------------------------------------------------------------------

ProjectItem::ProjectItem(ProjectViewComponent& component, ProjectViewPlace place)
    : ProjectViewRow(component, place)
{
    setDrawsInLeftMargin(true);      // only its background
}

std::vector<t_atom> ProjectItem::atomsOf(const juce::StringArray& files) const
{
    std::vector<t_atom> atoms;
    for (auto& file : files)
        atoms.push_back(as_atom(gensym(file.toRawUTF8())));
    return atoms;
}

void ProjectItem::paintItem(juce::Graphics& g, int width, int height)
{
    const char *name = nullptr, *kind = nullptr;
    int32_t flags = 0;
    m_component.ask(to_project_client::getitemincategory, m_place.category, m_place.index, &name, &kind, &flags);
    if (!name)
        return;
    g.fillAll(isSelected() ? juce::Colour(70, 136, 197) : m_place.index % 2 ? juce::Colours::white : juce::Colour(243, 246, 249));
    g.drawImageAt(filekind_nametoicon(kind ? gensym(kind) : sym::file), 12, 4);
    if (flags & PROJECTVIEW_HIGHLIGHTED) {
        g.setColour(juce::Colours::darkred);
        g.drawRect(0, 0, width, height, 2);
    }
    g.setColour(name_color(flags, isSelected()));
    g.setFont(make_font("Arial", flags & PROJECTVIEW_OPENS_AT_LOAD, !(flags & PROJECTVIEW_LOCAL), font_size));
    KivLookAndFeel::drawTextFrom(g, text_of(name) + (flags & PROJECTVIEW_EXPLICIT ? "" : " (implicit)"), 32, width, height);
}

void ProjectItem::itemClicked(const juce::MouseEvent& event)
{
    if (event.mods.isRightButtonDown())
        offer_item_menu(m_component, m_place);
    else
        m_component.ask(to_project_client::categoryitemclicked, m_place.category, m_place.index);
}

void ProjectItem::itemDoubleClicked(const juce::MouseEvent&)
{
    m_component.ask(to_project_client::categoryitemdoubleclicked, m_place.category, m_place.index);
}

void ProjectItem::itemSelectionChanged(bool isNowSelected)
{
    m_component.ask(
        to_project_client::categoryitemselected, isNowSelected ? m_place.category : nullptr, isNowSelected ? m_place.index : 0);
}

juce::String ProjectItem::getTooltip()
{
    const char* text = nullptr;
    m_component.ask(to_project_client::getitempathname, m_place.category, m_place.index, &text);
    return text_of(text ? text : "");
}

void ProjectItem::itemDropped(const juce::DragAndDropTarget::SourceDetails& source, int)
{
    if (auto* drag = drag_of(source))
        m_component.drop(drag, m_place);
}
