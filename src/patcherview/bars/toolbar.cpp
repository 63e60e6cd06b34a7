#include "patcherview/bars/toolbar.h"

#include <limits>
#include <string_view>
#include <utility>

#include "app/menus/menu_model.h"
#include "core/object/object_range.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/view.h"
#include "ui/input/event_scope.h"
#include "ui/menus/popup_menu.h"

// ---- the factory ----------------------------------------------------------------------------------------------------

PatcherToolbarItemFactory::PatcherToolbarItemFactory(t_patcherview* view, t_symbol* toolbar_id)
    : m_view(view)
{
    if (auto* definition = jtoolbar_lookup(toolbar_id))
        m_items = definition->items;
}

void PatcherToolbarItemFactory::getDefaultItemSet(juce::Array<int>& ids)
{
    for (int id = 1; auto* item : m_items) {
        std::string_view name = item->name->name;
        int shown = name == "-" ? separatorBarId : name == " " ? spacerId : name == "--" ? flexibleSpacerId : id;
        if (shown != id || item->command || item->menu)
            ids.add(shown);
        ++id;
    }
}

void PatcherToolbarItemFactory::getAllToolbarItemIds(juce::Array<int>& ids)
{
    juce::Array<int> used;
    getDefaultItemSet(used);
    for (int id : used)
        if (id > 0)
            ids.add(id);
    for (int id : { separatorBarId, spacerId, flexibleSpacerId })
        if (used.contains(id))
            ids.add(id);
}

juce::ToolbarItemComponent* PatcherToolbarItemFactory::createItem(int id)
{
    return id >= 1 && id <= int(m_items.size()) ? new PatcherToolbarItemComponent(id, m_items[size_t(id - 1)], m_view) : nullptr;
}

// ---- items that don't fit -------------------------------------------------------------------------------------------

namespace {

// JUCE's own menu borrows the items and outlives the click, so this button never reports a click to it.
class OverflowButton : public juce::Button {
public:
    OverflowButton()
        : juce::Button({})
    {
        setWantsKeyboardFocus(false);
        setMouseClickGrabsKeyboardFocus(false);
    }

    void mouseDown(const juce::MouseEvent&) override { }
    void mouseDrag(const juce::MouseEvent&) override { }
    void mouseUp(const juce::MouseEvent& e) override
    {
        if (auto* toolbar = findParentComponentOfClass<PatcherToolbarComponent>(); toolbar && contains(e.getPosition()))
            toolbar->showHiddenItems(getScreenBounds().getBottomLeft());
    }

    void paintButton(juce::Graphics& g, bool is_over, bool) override
    {
        juce::Path arrows;
        for (float x : { 2.0f, 7.0f }) {
            arrows.startNewSubPath(x, 2);
            arrows.lineTo(x + 4, 6.5f);
            arrows.lineTo(x, 11);
        }
        g.setColour(grey(is_over ? 0 : 70));
        g.strokePath(arrows, juce::PathStrokeType(1.6f));
    }
};

struct ToolbarLook : KivLookAndFeel {
    juce::Button* createToolbarMissingItemsButton(juce::Toolbar&) override { return new OverflowButton; }
};

}

void PatcherToolbarComponent::showHiddenItems(juce::Point<int> place_on_screen)
{
    SafePointer<Component> self(this);
    t_jpopupmenu menu;
    for (auto* item : items())
        if (auto text = item->captionText(); !item->isVisible())
            menu.menu.addItem(
                item->getItemId(), text.isEmpty() ? item->getButtonText() : text, item->isEnabled(), item->getToggleState());
    int id;
    {
        juce::ScopedValueSetter style(KivLookAndFeel::instance().toolbarMenuStyle, true);
        id = jpopupmenu_popup(&menu, place_on_screen.x, place_on_screen.y, 0);
    }
    if (self)
        for (auto* item : items())
            if (item->getItemId() == id)
                return item->choose(place_on_screen);
}

// ---- the toolbar ----------------------------------------------------------------------------------------------------

namespace {

// The last pixels of a toolbar stay free of items: a window is resized at that corner.
struct EndGap : juce::ToolbarItemComponent {
    explicit EndGap(int id)
        : ToolbarItemComponent(id, {}, false)
    {
        setWantsKeyboardFocus(false);
        setInterceptsMouseClicks(false, false);
    }
    bool getToolbarItemSizes(int, bool, int& preferred, int& least, int& most) override
    {
        preferred = most = 16;
        least = 8;      // before an item has to be hidden
        return true;
    }
    void paintButtonArea(juce::Graphics&, int, int, bool, bool) override { }
    void contentAreaChanged(const juce::Rectangle<int>&) override { }
};

struct FactoryWithEndGap : PatcherToolbarItemFactory {
    static constexpr int gap_id = std::numeric_limits<int>::max();
    using PatcherToolbarItemFactory::PatcherToolbarItemFactory;

    void getDefaultItemSet(juce::Array<int>& ids) override
    {
        PatcherToolbarItemFactory::getDefaultItemSet(ids);
        if (!ids.isEmpty())
            ids.add(gap_id);
    }
    juce::ToolbarItemComponent* createItem(int id) override
    {
        return id == gap_id ? new EndGap(id) : PatcherToolbarItemFactory::createItem(id);
    }
};

}

PatcherToolbarComponent::PatcherToolbarComponent(t_patcherview* view)
    : m_view(view)
{
    static auto& look = *new ToolbarLook;
    setLookAndFeel(&look);
    setWantsKeyboardFocus(false);
    setMouseClickGrabsKeyboardFocus(false);
    setSize(1000, 26);
    updateToolbarId();
    addMouseListener(&m_hover, true);
}

PatcherToolbarComponent::~PatcherToolbarComponent() { removeMouseListener(&m_hover); }

void PatcherToolbarComponent::updateToolbarId()
{
    FactoryWithEndGap factory(m_view, m_view->toolbarid);
    addDefaultItems(factory);      // in the place of the old ones
    updateItemStates();
}

std::vector<PatcherToolbarItemComponent*> PatcherToolbarComponent::items() const
{
    std::vector<PatcherToolbarItemComponent*> found;
    for (int i = 0; i < getNumItems(); ++i)
        if (auto* item = dynamic_cast<PatcherToolbarItemComponent*>(getItemComponent(i)))
            found.push_back(item);
    return found;
}

PatcherToolbarItemComponent* PatcherToolbarComponent::itemNamed(t_symbol* name) const
{
    for (auto* item : items())
        if (item->name() == name)
            return item;
    return nullptr;
}

// The view is asked nothing until it has its frame.
void PatcherToolbarComponent::updateItemStates()
{
    if (!m_view->frame || !m_view->canvas)
        return;
    if (auto* controller = as_controller(m_view->current_tab()->patcher->controller); controller && controller->is_editing())
        return;
    EventScope scope(EventScope::COMMAND, *this);
    SafePointer<Component> self(this);
    for (int i = 0; self && i < getNumItems(); ++i)
        if (auto* item = dynamic_cast<PatcherToolbarItemComponent*>(getItemComponent(i)))
            item->updateState(m_is_window_active || m_is_mouse_inside);
}

// The timer goes on through an edit: one that changes nothing ends without notice.
void PatcherToolbarComponent::updateTimer()
{
    constexpr int interval = 333;
    m_is_window_active = KivLookAndFeel::isInActiveWindow(*this);
    if (!isVisible() || !m_is_window_active)
        stopTimer();
    else if (!isTimerRunning())
        startTimer(interval);
    updateItemStates();
}

void PatcherToolbarComponent::setMouseInside(bool is_inside)
{
    if (std::exchange(m_is_mouse_inside, is_inside) != is_inside)
        updateTimer();
}

// JUCE makes the button for the hidden items anew, and leaves it hidden.
void PatcherToolbarComponent::lookAndFeelChanged()
{
    Toolbar::lookAndFeelChanged();
    resized();
}

// Nothing but a repaint reaches the toolbar when its window appears or becomes active.
void PatcherToolbarComponent::paint(juce::Graphics& g)
{
    Toolbar::paint(g);
    if (!std::exchange(m_has_been_painted, true) || m_is_window_active != KivLookAndFeel::isInActiveWindow(*this))
        updateTimer();
}
