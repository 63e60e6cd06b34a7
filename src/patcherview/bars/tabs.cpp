#include "patcherview/bars/tabs.h"

#include <kiv/jpatcher.h>
#include <kiv/translation.h>

#include <algorithm>
#include <ranges>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "patcherview/bars/tab_action_menu.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/editing/editing_in.h"
#include "ui/input/event_scope.h"
#include "ui/menus/popup_menu.h"

namespace {

const char* const menu_tab = "?";

juce::String tab_name(t_jpatcher* p)
{
    auto* title = jpatcher_get_displaytitle(nullptr, p);
    return text_of(*title->name ? title->name : str_tr("sub patch"));      // JUCE takes no tab without a name
}

// The tab "?" opens a menu and never becomes the current one.
class PatcherTabBarButton : public juce::TabBarButton {
public:
    PatcherTabBarButton(const juce::String& name, juce::TabbedButtonBar& bar)
        : TabBarButton(name, bar)
    {
        setTriggeredOnMouseDown(name == menu_tab);
        setMouseClickGrabsKeyboardFocus(false);
    }

    void clicked(const juce::ModifierKeys& keys) override
    {
        if (getButtonText() == menu_tab)
            getTabbedButtonBar().popupMenuClickOnTab(getIndex(), getButtonText());
        else
            TabBarButton::clicked(keys);
    }
};

}

PatcherTabbedComponent::PatcherTabbedComponent(t_patcherview* view)
    : TabbedComponent(juce::TabbedButtonBar::TabsAtTop)
    , m_view(view)
{
    setOutline(0);
    setTabBarDepth(26);
    getTabbedButtonBar().setInterceptsMouseClicks(true, true);      // also beside the tabs
    getTabbedButtonBar().setMouseClickGrabsKeyboardFocus(false);
    getTabbedButtonBar().addMouseListener(&m_bar_listener, true);
    juce::Desktop::getInstance().addFocusChangeListener(this);
}

PatcherTabbedComponent::~PatcherTabbedComponent()
{
    juce::Desktop::getInstance().removeFocusChangeListener(this);
    getTabbedButtonBar().removeMouseListener(&m_bar_listener);
    m_is_rebuilding = true;
    clearTabs();
    freeViews(std::exchange(m_entries, {}));
}

juce::TabBarButton* PatcherTabbedComponent::createTabButton(const juce::String& name, int)
{
    return new PatcherTabBarButton(name, getTabbedButtonBar());
}

void PatcherTabbedComponent::paint(juce::Graphics& g)
{
    KivLookAndFeel::drawBarBackground(g, getWidth(), getTabBarDepth(), false, KivLookAndFeel::isInActiveWindow(*this));
}

// ---- the list -------------------------------------------------------------------------------------------------------

PatcherTabbedComponent::Entry PatcherTabbedComponent::makeTabEntry(t_jpatcher* patcher)
{
    if (patcher == m_view->patcher)
        return { patcher, m_view, nullptr };
    auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::jwind, m_view->window);
    auto* view = static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 3, arguments.data()));
    if (view)
        view->make_visible();
    return { patcher, view, nullptr };
}

// What a closing view sends may delete this component.
void PatcherTabbedComponent::freeViews(std::vector<Entry> entries)
{
    auto* main_view = m_view;
    for (auto& entry : std::views::reverse(entries))
        if (entry.view != main_view && as_view(entry.view))
            object_free(entry.view);
}

bool PatcherTabbedComponent::showsAlready(const std::vector<t_jpatcher*>& patchers) const
{
    auto names = getTabNames();
    return std::ranges::equal(m_entries, patchers, [&, i = 0](const Entry& entry, t_jpatcher* p) mutable {
        return entry.patcher == p && as_view(entry.view) && names[i++] == tab_name(p);
    });
}

// Where tabs only go, the others stay as they are. Answers what is no longer shown.
std::vector<PatcherTabbedComponent::Entry> PatcherTabbedComponent::removeTabsExcept(const std::vector<t_jpatcher*>& patchers)
{
    std::vector<Entry> removed;
    size_t left = patchers.size();
    for (size_t i = m_entries.size(); i-- > 0;) {
        if (left > 0 && m_entries[i].patcher == patchers[left - 1]) {
            --left;
            continue;
        }
        removed.insert(removed.begin(), m_entries[i]);
        m_entries.erase(m_entries.begin() + std::ptrdiff_t(i));
        removeTab(int(i));
    }
    return removed;
}

void PatcherTabbedComponent::rebuildTabs(const std::vector<t_jpatcher*>& patchers)
{
    if (m_is_rebuilding || showsAlready(patchers))
        return;
    SafePointer<Component> self(this);
    auto* current = getCurrentTabView();
    m_is_rebuilding = true;
    auto stale = removeTabsExcept(patchers);
    if (!showsAlready(patchers)) {
        clearTabs();
        stale.insert(stale.end(), m_entries.begin(), m_entries.end());
        m_entries.clear();
        for (auto* patcher : patchers) {
            auto old = std::ranges::find_if(stale, [&](auto& entry) { return entry.patcher == patcher && as_view(entry.view); });
            auto entry = old != stale.end() ? std::exchange(*old, {}) : makeTabEntry(patcher);
            if (!self)
                return;
            if (!as_view(entry.view))
                continue;
            m_entries.push_back(entry);
            addTab(tab_name(patcher), juce::Colours::white, entry.view->canvas.get(), false);
        }
    }
    int index = indexOf(current);
    setCurrentTabIndex(index >= 0 ? index : getNumTabs() > 1 && getTabNames()[0] == menu_tab ? 1 : 0);
    m_is_rebuilding = false;
    currentTabChanged(getCurrentTabIndex(), {});
    if (self)
        freeViews(std::move(stale));
}

t_patcherview* PatcherTabbedComponent::getCurrentTabView() const
{
    auto index = size_t(getCurrentTabIndex());
    return index < m_entries.size() ? as_view(m_entries[index].view) : nullptr;
}

int PatcherTabbedComponent::indexOf(const t_patcherview* view) const
{
    auto found = std::ranges::find(m_entries, view, &Entry::view);
    return found == m_entries.end() ? -1 : int(found - m_entries.begin());
}

// ---- the current tab ------------------------------------------------------------------------------------------------

// A window that is not in use only learns whom it will activate.
void PatcherTabbedComponent::currentTabChanged(int, const juce::String&)
{
    auto* view = getCurrentTabView();
    auto* window = m_view->window;
    if (m_is_rebuilding || !view || !is_object(window))
        return;
    EventScope scope(EventScope::WINDOW, *this);
    SafePointer<Component> self(this);
    if (!object_attr_getchar(window, sym::active)) {
        object_attr_setobj(window, sym::commandtarget, view);
        return;
    }
    auto focus = m_entries[size_t(getCurrentTabIndex())].last_focus;
    view->activate(1);
    if (!self || !is_object(view))
        return;
    object_attr_setobj(sym::kiv->thing, sym::activewindow, window);
    if (Component* next = focus && focus->isShowing() ? focus.getComponent() : view->canvas.get(); next->isShowing())
        next->grabKeyboardFocus();
}

void PatcherTabbedComponent::globalFocusChanged(juce::Component* focused)
{
    if (auto* view = getCurrentTabView(); view && view->canvas->isParentOf(focused))
        m_entries[size_t(getCurrentTabIndex())].last_focus = focused;
}

// ---- menus ----------------------------------------------------------------------------------------------------------

void PatcherTabbedComponent::popupMenuClickOnTab(int index, const juce::String& name)
{
    if (name != menu_tab || std::exchange(m_is_in_tab_menu, true))
        return;
    EventScope scope(EventScope::MOUSE, *this);
    SafePointer<Component> self(this);
    auto corner = getTabbedButtonBar().getTabButton(index)->getScreenBounds().getBottomLeft().toDouble();
    patcherview_showtabactionmenu(m_view->current_tab(), corner.x, corner.y);
    if (self)
        m_is_in_tab_menu = false;
}

void PatcherTabbedComponent::TabbedButtonBarMouseListener::mouseDown(const juce::MouseEvent& e)
{
    if (!e.mods.isRightButtonDown() || e.eventComponent->getName() == menu_tab)
        return;
    EventScope scope(EventScope::MOUSE, *e.eventComponent);
    auto* view = m_view;      // the listener may go while the menu is open
    bool is_shown = view->patcher->showrootpatcherontab != 0;
    t_jpopupmenu menu;
    jpopupmenu_additem(&menu, 1, str_tr("Show Root Patcher on Tab"), nullptr, is_shown, 0, nullptr);
    if (jpopupmenu_popup(&menu, e.getScreenX(), e.getScreenY(), 0) != 1 || !is_object(view))
        return;
    auto change = edits::setpatcherattr(sym::showrootpatcherontab, atoms_of(int32_t(!is_shown)));
    if (EditingIn editing(view); editing.controller)
        editing.controller->set_patcher_attribute(change.name, change.atoms);
}
