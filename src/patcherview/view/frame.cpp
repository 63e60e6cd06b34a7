#include "patcherview/view/frame.h"

#include <kiv/console.h>
#include <kiv/jpatcher.h>
#include <kiv/post.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "patcherview/bars/drawer.h"
#include "patcherview/bars/status_bar.h"
#include "patcherview/bars/tabs.h"
#include "patcherview/bars/toolbar.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/components/box_component.h"
#include "patcherview/view/editing_messages.h"
#include "ui/widgets/find_bar.h"
#include "ui/windows/assume_showing.h"
#include "ui/windows/window_object.h"

using Frame = PatcherFrameComponent;

// A window that comes to the front goes on where the user was, and the view that has the keyboard is the active one.
class Frame::PatcherFrameComponentFocusContainer : public juce::Component, private juce::FocusChangeListener {
public:
    explicit PatcherFrameComponentFocusContainer(t_patcherview* view)
        : m_view(view)
    {
        setInterceptsMouseClicks(false, true);
        setWantsKeyboardFocus(true);
        juce::Desktop::getInstance().addFocusChangeListener(this);
    }
    ~PatcherFrameComponentFocusContainer() override { juce::Desktop::getInstance().removeFocusChangeListener(this); }

    void focusGained(FocusChangeType) override
    {
        bool is_still_there = isParentOf(m_last_focus) && m_last_focus->isShowing();
        if (auto* next = is_still_there ? m_last_focus.getComponent() : firstFocus(); next && next->isShowing())
            next->grabKeyboardFocus();
    }

private:
    // A new window can't take the keyboard before the window manager has shown it, so the wish of its default box may be unmet.
    Component* firstFocus() const
    {
        auto* tab = m_view->current_tab();
        auto* name = tab->patcher->defaultfocusbox;
        auto* c = name == sym::empty ? nullptr : tab->canvas->getComponentForObject(tab->patcher->box_by_name(name));
        if (!c || !c->isShowing())
            return tab->canvas.get();
        return c->containedComponent() ? c->containedComponent() : c;
    }

    void globalFocusChanged(juce::Component* focused) override
    {
        if (!isParentOf(focused))
            return;
        m_last_focus = focused;
        m_view->current_tab()->activate(1);
    }

    t_patcherview* m_view;
    SafePointer<juce::Component> m_last_focus;
};

namespace {

struct BookmarksBarComponent : juce::Component {
    BookmarksBarComponent() { setSize(0, 26); }
    void paint(juce::Graphics& g) override { paint_bar_background(g, *this); }
};

}

Frame::PatcherFrameComponent(t_patcherview* view)
    : m_view(view)
    , m_container(std::make_unique<PatcherFrameComponentFocusContainer>(view))
    , m_bookmarks_bar(std::make_unique<BookmarksBarComponent>())
    , m_status_bar(std::make_unique<StatusBarComponent>())
    , m_toolbar(std::make_unique<PatcherToolbarComponent>(view))
{
    addAndMakeVisible(*m_container);
    addBar(m_bookmarks, *m_bookmarks_bar, view->bookmarksbarvisible);
    m_container->addAndMakeVisible(*view->canvas);
    addBar(m_status, *m_status_bar, view->statusbarvisible);
    m_status_bar->setLoadShown(view->showcpuusage);
    if (m_toolbar->getNumItems() > 0) {
        addBar(m_toolbar_bar, *m_toolbar, view->toolbarvisible);
    } else {
        m_toolbar.reset();
        view->toolbarvisible = 0;
    }
    m_container->addAndMakeVisible(m_message_bar);
    m_message_bar.addListener(this);
    m_message_bar.addComponentListener(this);
    m_animation.addChangeListener(this);
}

Frame::~PatcherFrameComponent()
{
    m_is_laying_out = true;      // no more layouts
    m_animation.removeChangeListener(this);
    m_message_bar.removeComponentListener(this);
}

void Frame::addBar(Bar& bar, juce::Component& component, bool is_wanted)
{
    bar = { &component, is_wanted };
    m_container->addChildComponent(component);
    component.setVisible(is_wanted);
}

void Frame::focusGained(FocusChangeType cause) { m_container->focusGained(cause); }
juce::Component* Frame::content() const { return m_tabs ? static_cast<Component*>(m_tabs.get()) : m_view->canvas.get(); }

// Null for a frame in a drawer or in a host's window.
KivTopLevelWindow* Frame::ownWindow() const
{
    auto* object = m_view->owns_window && is_object(m_view->window) ? as_jwind(m_view->window) : nullptr;
    return object ? object->window.get() : nullptr;
}

// ---- layout ---------------------------------------------------------------------------------------------------------

int Frame::drawerWidth() const { return m_drawer && !m_is_full_screen ? m_divider->getWidth() + m_drawer->wantedWidth() : 0; }

juce::Rectangle<int> Frame::frameRectForContent(juce::Rectangle<int> content) const
{
    int below = m_is_full_screen ? 0 : m_status.height() + m_toolbar_bar.height();
    return juce::BorderSize<int>(m_bookmarks.height(), 0, below, drawerWidth()).addedTo(content);
}

void Frame::updateVisibility()
{
    for (auto* bar : { &m_bookmarks, &m_status, &m_toolbar_bar })
        if (bar->component)
            bar->component->setVisible(!m_is_full_screen && (bar->is_wanted || bar->is_animating));
    if (m_drawer) {
        m_drawer->setVisible(!m_is_full_screen);
        m_divider->setVisible(!m_is_full_screen);
    }
}

void Frame::componentMovedOrResized(juce::Component&, bool, bool was_resized)
{
    if (was_resized)
        resized();
}

void Frame::resized()
{
    auto* shown = content();
    if (m_is_laying_out || !shown)
        return;
    SafePointer<Component> self(this);
    AssumeShowing assume_showing;
    m_is_laying_out = true;
    auto* window = ownWindow();
    if (bool is_full = window && window->fillsScreen(); std::exchange(m_is_full_screen, is_full) != is_full)
        updateVisibility();

    int bookmarks = m_bookmarks.height(), message = m_message_bar.getHeight(),
        find = isFindBarVisible() ? FindComponent::height : 0;
    int status = m_is_full_screen ? 0 : m_status.height(), toolbar = m_is_full_screen ? 0 : m_toolbar_bar.height();
    int width = std::max(getWidth() - drawerWidth(), 0);
    int height = std::max(getHeight() - bookmarks - message - find - status - toolbar, 0);
    bool has_new_width = std::exchange(m_laid_out_width, getWidth()) != getWidth();
    if (m_is_animating && !m_is_clamped) {      // the bar that comes or goes has whatever height is left
        if (auto* bar = m_status.is_animating ? &status : m_bookmarks.is_animating ? &bookmarks : nullptr)
            *bar = std::max(*bar + height - shown->getHeight(), 0);
        width = shown->getWidth();
        height = shown->getHeight();
    } else if (drawerWidth() > 0 && has_new_width && has_display()
        && juce::ModifierKeys::getCurrentModifiersRealtime().isCtrlDown()) {
        m_drawer->setWantedWidth(getWidth() - shown->getWidth() - m_divider->getWidth());
        width = std::max(getWidth() - drawerWidth(), 0);
    }

    int top = bookmarks + message + find;
    m_container->setBounds(getLocalBounds());
    m_bookmarks_bar->setSize(width, m_bookmarks_bar->getHeight());
    m_message_bar.setBounds(0, bookmarks, width, message);
    if (m_find_bar)
        m_find_bar->setBounds(0, bookmarks + message, width, find);
    m_status_bar->setBounds(0, top + height, width, m_status_bar->getHeight());
    if (m_toolbar)
        m_toolbar->setBounds(0, top + height + status, width, m_toolbar->getHeight());
    if (m_drawer) {
        m_divider->setBounds(width, 0, m_divider->getWidth(), getHeight());
        int drawer = m_is_animating ? m_drawer->wantedWidth() : std::max(getWidth() - m_divider->getRight(), 0);
        m_drawer->setBounds(m_divider->getRight(), 0, drawer, getHeight());
    }
    m_is_laying_out = false;
    if (self)
        shown->setBounds(0, top, width, height);      // last, since boxes hear of it
}

// ---- the window's size ----------------------------------------------------------------------------------------------

void Frame::setBarVisible(Bar& bar, bool is_visible)
{
    if (!bar.component || bar.is_wanted == is_visible)
        return;
    int change = is_visible ? bar.component->getHeight() : -bar.component->getHeight();
    bar.is_wanted = is_visible;
    bar.is_animating = true;
    resizeWindow(&bar == &m_bookmarks ? juce::BorderSize(change, 0, 0, 0) : juce::BorderSize(0, 0, change, 0));
}

// A window that fills the screen keeps its size, and so does one that is not the frame's own: the canvas gives or takes.
void Frame::resizeWindow(juce::BorderSize<int> growth)
{
    auto* window = ownWindow();
    bool can_resize = window && !window->fillsScreen() && !window->isZoomed() && !window->isFullScreen();
    if (can_resize && has_display() && isShowing()) {
        m_is_clamped = false;
        updateVisibility();
        animateWindow(*window, growth.addedTo(m_is_animating ? m_animation.getLastTarget() : window->getBounds()));
        return resized();
    }
    finishAnimation();
    m_bookmarks.is_animating = m_status.is_animating = m_toolbar_bar.is_animating = false;
    updateVisibility();
    if (can_resize) {
        window->setBounds(growth.addedTo(window->getBounds()));
        setSize(window->area().getWidth(), window->area().getHeight());      // a hidden window doesn't hold its frame
    }
    resized();
}

void Frame::animateWindow(KivTopLevelWindow& window, juce::Rectangle<int> target)
{
    m_is_animating = true;
    m_bounds_before = window.getBounds();
    m_animation.clear();
    m_animation.addStep(window, target, 1, 1, 1);
    m_animation.start();
}

void Frame::finishAnimation()
{
    if (!m_is_animating)
        return;
    if (auto* window = ownWindow()) {
        juce::Desktop::getInstance().getAnimator().cancelAnimation(window, true);
        m_bounds_before = window->getBounds();
    }
    m_animation.clear();
    changeListenerCallback(nullptr);
}

void Frame::changeListenerCallback(juce::ChangeBroadcaster*)
{
    if (!m_is_animating || m_animation.isRunning())
        return;
    m_is_animating = m_is_clamped = false;
    m_bookmarks.is_animating = m_status.is_animating = m_toolbar_bar.is_animating = false;
    updateVisibility();
    if (auto* window = ownWindow())
        keepOnScreen(*window);
    if (m_is_clamped)
        return;
    if (m_drawer && m_width_with_drawer.isEmpty())
        m_width_with_drawer = windowWidth();
    resized();
}

// Only an edge that the animation has pushed outwards is brought back.
void Frame::keepOnScreen(KivTopLevelWindow& window)
{
    auto now = window.getBounds(), wanted = now;
    auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint(now.getCentre());
    auto usable = window.frame().subtractedFrom(display ? display->userArea : now);
    auto inside = now.constrainedWithin(usable);
    if (now.getRight() > std::max(m_bounds_before.getRight(), usable.getRight()))
        wanted.setHorizontalRange(inside.getHorizontalRange());
    if (now.getBottom() > std::max(m_bounds_before.getBottom(), usable.getBottom())
        || now.getY() < std::min(m_bounds_before.getY(), usable.getY()))
        wanted.setVerticalRange(inside.getVerticalRange());
    m_is_clamped = wanted.getWidth() != now.getWidth() || wanted.getHeight() != now.getHeight();
    if (wanted != now)
        animateWindow(window, wanted);
}

// ---- the find bar and the drawer ------------------------------------------------------------------------------------

FindComponent& Frame::findBar()
{
    if (!m_find_bar) {
        m_find_bar = std::make_unique<FindComponent>(true);
        m_container->addChildComponent(*m_find_bar);
    }
    return *m_find_bar;
}

bool Frame::isFindBarVisible() const { return m_find_bar && m_find_bar->isVisible(); }

// The canvas is scrolled as far as it is moved, so that its boxes stay where they are on the screen.
void Frame::setFindBarVisible(bool is_visible, bool shows_select_all)
{
    SafePointer<PatcherComponent> canvas(m_view->current_tab()->canvas.get());
    t_rect seen = canvas->visibleArea();
    bool changes = isFindBarVisible() != is_visible;
    findBar().setSelectAllShown(shows_select_all);
    findBar().setVisible(is_visible);
    resized();
    if (changes && canvas) {
        double step = (is_visible ? FindComponent::height : -FindComponent::height) / canvas->transform.zoom();
        canvas->scrollToCanvasPoint({ seen.x, seen.y + step }, false);
    }
}

void Frame::showDrawer(juce::Component* content)
{
    if (m_drawer)
        return m_drawer->setContent(content);
    m_drawer = std::make_unique<DrawerComponent>(m_view->drawercontroller);
    m_divider = std::make_unique<DividerComponent>(*m_drawer);
    m_drawer->setContent(content);
    addChildComponent(*m_drawer);
    addChildComponent(*m_divider);
    m_width_without_drawer = windowWidth();
    m_width_with_drawer = {};
    resizeWindow({ 0, 0, 0, drawerWidth() });
    if (!m_is_animating)
        m_width_with_drawer = windowWidth();
}

juce::Range<int> Frame::windowWidth() const
{
    auto* window = ownWindow();
    return window ? window->getBounds().getHorizontalRange() : juce::Range<int>();
}

// The canvas keeps its width, unless the window has that which the drawer gave it: then all is as it was before.
void Frame::closeDrawer()
{
    if (!m_drawer)
        return;
    finishAnimation();
    constexpr int least_canvas = 100;
    auto now = windowWidth(), wanted = now;
    if (now == m_width_with_drawer)
        wanted = m_width_without_drawer;
    else if (!m_is_full_screen)
        wanted.setLength(std::min(now.getLength(), std::max(content()->getWidth(), least_canvas)));
    bool had_keyboard = m_drawer->hasKeyboardFocus(true);
    m_divider.reset();
    m_drawer.reset();
    resizeWindow({ 0, now.getStart() - wanted.getStart(), 0, wanted.getEnd() - now.getEnd() });
    if (had_keyboard)
        m_container->grabKeyboardFocus();
}

// ---- tabs -----------------------------------------------------------------------------------------------------------

void Frame::updateTabs()
{
    auto patchers = m_view->patcher->tabs();
    if (patchers.empty() || !m_view->window)
        return removeTabs();
    if (!m_tabs) {
        m_tabs = std::make_unique<PatcherTabbedComponent>(m_view);
        m_tabs->setBounds(m_view->canvas->getBounds());
        m_container->removeChildComponent(m_view->canvas.get());
        m_container->addAndMakeVisible(*m_tabs, 1);
    }
    m_tabs->rebuildTabs(patchers);
}

void Frame::removeTabs()
{
    if (!m_tabs)
        return;
    SafePointer<Component> self(this);
    bool had_keyboard = m_tabs->hasKeyboardFocus(true);
    m_view->canvas->setBounds(m_tabs->getBounds());
    m_tabs.reset();
    if (!self || !m_view->canvas)
        return;
    m_container->addAndMakeVisible(*m_view->canvas, 1);
    resized();
    if (self && had_keyboard && m_view->canvas && m_view->canvas->isShowing())
        m_view->canvas->grabKeyboardFocus();
}

// ---- errors ---------------------------------------------------------------------------------------------------------

// Without a display nobody could read or dismiss the error.
void Frame::updateMessageBar()
{
    t_object* culprit = nullptr;
    const char *text = nullptr, *link = nullptr;
    jpatcher_geterror(m_view->patcher, &culprit, &text, nullptr, nullptr, &link);
    if (!has_display() && !m_view->patcher->errors.empty()) {
        object_error(culprit, "%s", text);
        return jpatcher_dismisserror(m_view->patcher);
    }
    m_message_bar.setMessage(text_of(culprit ? object_classname(culprit)->name : nullptr), text_of(text), text_of(link));
}

void Frame::messageBarClicked(MessageBarComponent&)
{
    t_object* culprit = nullptr;
    jpatcher_geterror(m_view->patcher, &culprit, nullptr, nullptr, nullptr, nullptr);
    auto* patcher = patcher_around(culprit);
    if (!patcher)
        return;
    if (void* shown = culprit; patcher != m_view->patcher)
        return object_show(1, &shown, nullptr);
    t_object* box = culprit;
    if (!is_box(box))
        object_obex_lookup(culprit, sym::hash_B, &box);
    t_atom named = as_atom(box);
    auto* view = m_view;
    if (m_tabs && m_tabs->indexOf(view) >= 0)
        m_tabs->setCurrentTabIndex(m_tabs->indexOf(view));
    tinge_boxes(view, 1, &named, nullptr, 1, 1, 0);
}

void Frame::messageBarCloseClicked(MessageBarComponent&) { jpatcher_dismisserror(m_view->patcher); }
