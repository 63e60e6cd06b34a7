#include "docs/project_window/view_component.h"

#include <kiv/menus.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "docs/project_window/to_project_view.h"
#include "docs/project_window/view_rows.h"
#include "graphics/text/typeface.h"
#include "patcher/box/drag.h"

namespace {

int row_height = 22;
std::vector<ProjectViewComponent*> all_components;

}

ProjectViewComponent::ProjectViewComponent(t_jbox* box, t_object* view, t_object* client)
    : m_box(box)
    , m_view(view)
    , m_client(client)
    , m_root(std::make_unique<ProjectCategoryHeaderItem>(*this, nullptr))
{
    m_tree.setRootItemVisible(false);
    m_tree.setIndentSize(25);
    m_tree.getViewport()->setWantsKeyboardFocus(false);      // the tree takes the keys itself
    m_tree.setColour(juce::TreeView::dragAndDropIndicatorColourId, juce::Colours::steelblue);
    m_tree.setRootItem(m_root.get());
    addAndMakeVisible(m_tree);
    all_components.push_back(this);
    rebuildRows();
}

ProjectViewComponent::~ProjectViewComponent()
{
    std::erase(all_components, this);
    m_tree.setRootItem(nullptr);
    object_free(m_drag);
}

int ProjectViewComponent::getRowHeight() { return row_height; }

void ProjectViewComponent::setRowHeight(double height)
{
    row_height = juce::roundToInt(height >= 1 ? std::min(height, 1000.0) : 1.0);
    for (auto* component : all_components)
        component->m_root->treeHasChanged();
}

// The old client's categories mean nothing to the new one.
void ProjectViewComponent::setClient(t_object* client)
{
    m_client = client;
    m_closedCategories.clear();
    rebuildRows();
}

void ProjectViewComponent::forgetBox()
{
    m_box = nullptr;
    m_client = nullptr;
}

// ---- the rows --------------------------------------------------------------------------------------------------------------

void ProjectViewComponent::rebuildRows()
{
    m_root->clearSubItems();
    for (int32_t position = 0, count = ask(to_project_client::getnumcategories); position < count; ++position) {
        auto* category = const_cast<void*>(ask(to_project_client::getcategoryreference, position));
        auto item_count = ask(to_project_client::getnumitemsforcategory, category);
        if (item_count < 1)
            continue;
        auto* header = new ProjectCategoryHeaderItem(*this, category);
        for (int32_t index = 0; index < item_count; ++index)
            header->addSubItem(new ProjectItem(*this, { category, index }));
        header->setOpen(!m_closedCategories.contains(category));
        m_root->addSubItem(header);
    }
    m_root->treeHasChanged();
    repaint();
}

void ProjectViewComponent::rebuild()
{
    auto selected = getSelection();
    if (selected)
        ask(to_project_client::regenerate_cacheselection, selected->category, selected->index);
    rebuildRows();
    if (selected)
        ask(to_project_client::regenerate_restoreselection);
}

void ProjectViewComponent::noteOpenness(void* category, bool isOpen)
{
    if (isOpen)
        m_closedCategories.erase(category);
    else
        m_closedCategories.insert(category);
}

std::optional<ProjectViewPlace> ProjectViewComponent::getSelection() const
{
    auto* item = dynamic_cast<ProjectItem*>(m_tree.getSelectedItem(0));
    return item ? std::optional(item->getPlace()) : std::nullopt;
}

void ProjectViewComponent::select(ProjectViewPlace place)
{
    for (int i = 0; i < m_root->getNumSubItems(); ++i) {
        auto* header = static_cast<ProjectCategoryHeaderItem*>(m_root->getSubItem(i));
        if (auto* item = header->getSubItem(place.index); item && header->getPlace().category == place.category)
            return item->setSelected(true, true);
    }
}

// ---- what the user does ----------------------------------------------------------------------------------------------------

int32_t ProjectViewComponent::chooseFromMenu(int32_t count, t_symbol* const* entries, juce::Point<int> onScreen)
{
    if (count < 1 || !entries)
        return -1;
    std::vector<t_symbol*> own(entries, entries + count);      // the client may use its array again while the menu is open
    return jmenu_proxy_popup(count, own.data(), m_view, onScreen.x, onScreen.y);
}

// The box itself is what is dragged, under the item's name and in its role.
juce::var ProjectViewComponent::beginDrag(ProjectViewPlace place)
{
    t_symbol *name = sym::empty, *role = sym::empty;
    if (!ask(to_project_client::getdragdescription, place.category, place.index, &name, &role) || !m_box)
        return {};
    object_attr_setsym(m_box, sym::dragrole, role);
    to_project_view::setname(m_box, name);
    object_free(std::exchange(m_drag, jdrag_new()));
    jdrag_additem(m_drag, m_box);
    return juce::String(jdrag_tostring(m_drag));
}

// A drop shifts the indices, so the client notes the selected item before it.
template<class Signature, class... Args>
void ProjectViewComponent::deliverDrop(const kiv::Message<Signature>& message, Args... args)
{
    SafePointer<ProjectViewComponent> self(this);
    auto selected = getSelection();
    if (selected) {
        ask(to_project_client::regenerate_cacheselection, selected->category, selected->index);
        deselect();
    }
    if (ask(message, args...) && self)
        rebuildRows();
    if (selected && self)
        ask(to_project_client::regenerate_restoreselection);
}

void ProjectViewComponent::drop(t_jdrag* drag, ProjectViewPlace place)
{
    deliverDrop(to_project_client::dragdrop, place.category, place.index, drag, 0);
}

void ProjectViewComponent::dropFiles(std::vector<t_atom> files, ProjectViewPlace place)
{
    deliverDrop(to_project_client::dropfiles, place.category, place.index, int32_t(files.size()), files.data());
}

bool ProjectViewComponent::keyPressed(const juce::KeyPress& key)
{
    auto selected = getSelection();
    if (selected && (key == juce::KeyPress::deleteKey || key == juce::KeyPress::backspaceKey)) {
        deselect();
        ask(to_project_client::deleteitem, selected->category, selected->index);
    }
    return false;
}

// An empty view invites to drop something into it.
void ProjectViewComponent::paintOverChildren(juce::Graphics& g)
{
    if (m_root->getNumSubItems() > 0)
        return;
    g.setColour(juce::Colour(130, 130, 130));
    g.setFont(make_font("Arial", true, false, 96));
    g.drawText("+", getLocalBounds().withTrimmedLeft(4), juce::Justification::centred, false);
}
