#include "ui/windows/top_level_window.h"

#include <kiv/attribute.h>
#include <kiv/scheduler.h>
#include <kiv/window.h>

#include "app/kiv/kiv_menus.h"
#include "app/menus/shortcut_watcher.h"
#include "app/services/to_shown.h"
#include "core/atoms/known_symbols.h"
#include "core/base/thread_rules.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "ui/dialogs/modality.h"
#include "ui/menus/menu_clues.h"
#include "ui/windows/stacking_order.h"
#include "ui/windows/window_object.h"

static bool keeps_focus = false;      // a window that is shown leaves the keyboard focus where it is

void jwind_suppressfocus(int32_t flag) noexcept { keeps_focus = flag != 0; }

KivTopLevelWindow* as_kiv_window(juce::Component* component) { return dynamic_cast<KivTopLevelWindow*>(component); }

static void forget_as(t_symbol* attribute, t_jwind& object)
{
    if (object_attr_getobj(sym::kiv->thing, attribute) == &object)
        object_attr_setobj(sym::kiv->thing, attribute, nullptr);
}

KivTopLevelWindow::KivTopLevelWindow(t_jwind& window)
    : DocumentWindow({}, juce::Colours::white, allButtons, false)
    , object(window)
{
    assert_main_thread();
    setWantsKeyboardFocus(false);
    setDropShadowEnabled(false);
    setTitleBarHeight(0);      // the system draws it, or there is none
    m_focus_keeper.setWantsKeyboardFocus(true);
    m_focus_keeper.setTopLeftPosition(0, INT_MAX / 2);      // JUCE offers the keyboard from the top down, and so to it last
    Component::addAndMakeVisible(m_focus_keeper);
    follow_focus_at_each_key(*this);
    juce::Component* limited = nullptr;
    to_shown::patchercomponent(object.owner, &limited);
    m_limits.track(limited);
    m_limits.setSizeLimits(50, 50, 32768, 32768);
    setConstrainer(&m_limits);
    setBounds(0, 0, 800, 600);
    updateName();
    updateBackground();
    applyFeatures();
    addToDesktop();
    updateMenuBar();
    takeCascadePlace();
}

KivTopLevelWindow::~KivTopLevelWindow()
{
    assert_main_thread();
    if (auto& desktop = juce::Desktop::getInstance(); desktop.getKioskModeComponent() == this)
        desktop.setKioskModeComponent(nullptr);
    if (active == this)
        active = nullptr;
    hide();
    forget_as(sym::activenonfloatingwindow, object);
    setMenuBar(nullptr);
    removeFromDesktop();
}

// ---- features -------------------------------------------------------------------------------------------------------------

void KivTopLevelWindow::setFeature(bool Features::*feature, bool is_on)
{
    m_features.*feature = is_on;
    recreate();
}

int KivTopLevelWindow::style() const
{
    int style = 0;
    auto add = [&](bool has, int bit) { style |= has ? bit : 0; };
    add(hasFrame() && m_features.is_resizable, RESIZABLE);
    add(hasFrame() && m_features.has_minimize, MINIMIZE_BUTTON);
    add(hasFrame() && m_features.has_zoom, ZOOM_BUTTON);
    add(hasFrame() && m_features.has_close, CLOSE_BUTTON);
    add(m_features.is_floating, FLOATING);
    add(!m_features.has_title, NO_TITLE);
    add(m_features.is_hud, HUD);
    return style;
}

void KivTopLevelWindow::endBatch()
{
    m_is_in_batch = false;
    if (std::exchange(m_needs_recreation, false))
        recreate();
}

// Applies the window's features. They take effect when the window is next put on the desktop.
void KivTopLevelWindow::applyFeatures()
{
    int buttons = style() & (MINIMIZE_BUTTON | ZOOM_BUTTON | CLOSE_BUTTON);
    setUsingNativeTitleBar(hasFrame());
    setTitleBarButtonsRequired((buttons & MINIMIZE_BUTTON ? minimiseButton : 0) | (buttons & ZOOM_BUTTON ? maximiseButton : 0)
            | (buttons & CLOSE_BUTTON ? closeButton : 0),
        false);
    setResizable(m_features.is_resizable, false);
    setAlwaysOnTop(m_features.is_floating || m_is_topmost);
}

void KivTopLevelWindow::setTopmost(bool is_on)
{
    m_is_topmost = is_on;
    getProperties().set("isTopmost", is_on);      // also while another program is in use
    if (isAlwaysOnTop() == (m_features.is_floating || is_on))
        return;
    // JUCE makes the native window anew for this. Windows embedded in the content leave it when that is hidden, and so live on.
    SafePointer<Component> content(getContentComponent());
    if (content)
        content->setVisible(false);
    setAlwaysOnTop(!isAlwaysOnTop());
    if (content)
        content->setVisible(true);
}

int KivTopLevelWindow::getDesktopWindowStyleFlags() const
{
    int flags = DocumentWindow::getDesktopWindowStyleFlags();
    return m_features.is_floating ? flags & ~juce::ComponentPeer::windowAppearsOnTaskbar : flags;
}

void KivTopLevelWindow::recreate()
{
    assert_main_thread();
    if (!isOnDesktop())
        return;
    if (m_is_in_batch) {
        m_needs_recreation = true;
        return;
    }
    SafePointer<KivTopLevelWindow> self(this);
    to_shown::recreate_invis(object.owner);
    if (!self)
        return;
    bool was_visible = isVisible(), was_zoomed = m_is_zoomed;
    if (has_display() && was_visible)
        setFullScreen(false);      // a new native window knows nothing of it
    auto kept_area = area();
    setVisible(false);
    m_is_zoomed = was_zoomed;
    auto& desktop = juce::Desktop::getInstance();
    bool fills_screen = desktop.getKioskModeComponent() == this;
    if (fills_screen)
        desktop.setKioskModeComponent(nullptr);      // JUCE requires this before the window leaves the desktop
    removeFromDesktop();
    updateBackground();
    applyFeatures();
    addToDesktop();
    updateMenuBar();
    setArea(kept_area);
    if (fills_screen)
        desktop.setKioskModeComponent(this, false);
    setVisible(was_visible);
    if (self)
        applyZoom();
    if (self)
        to_shown::recreate_vis(object.owner);
    if (self)
        resized();
}

void KivTopLevelWindow::setFillsScreen(bool is_on)
{
    if (is_on == m_is_fullscreen)
        return;
    SafePointer<KivTopLevelWindow> self(this);
    auto& desktop = juce::Desktop::getInstance();
    if (auto* other = as_kiv_window(desktop.getKioskModeComponent()); other && other != this)
        other->setFillsScreen(false);      // one window at a time can fill the screen
    if (!self)
        return;
    if (!is_on)
        desktop.setKioskModeComponent(nullptr);
    m_is_fullscreen = is_on;
    if (m_features.has_title)
        recreate();
    if (self && is_on)
        desktop.setKioskModeComponent(this, false);
}

void KivTopLevelWindow::parentSizeChanged()      // the screens have changed
{
    DocumentWindow::parentSizeChanged();
    auto& desktop = juce::Desktop::getInstance();
    if (desktop.getKioskModeComponent() == this)
        setBounds(desktop.getDisplays().getDisplayForRect(getBounds())->totalArea);
}

// ---- showing, order and activation ------------------------------------------------------------------------------------------

void KivTopLevelWindow::updateContent()
{
    juce::Component* content = nullptr;
    to_shown::getcomponent(object.owner, &content);
    if (content)
        setContentNonOwned(content, false);
}

void KivTopLevelWindow::show()
{
    assert_main_thread();
    SafePointer<KivTopLevelWindow> self(this);
    updateContent();
    if (self && has_display() && hasFrame() && !isVisible())
        returnToDisplay();
    if (self)
        setVisible(true);
    if (self)
        applyZoom();
    if (self)
        bringToFront();
    if (self)
        updateClickOrder();
}

void KivTopLevelWindow::hide()
{
    assert_main_thread();
    SafePointer<KivTopLevelWindow> self(this);
    setVisible(false);
    if (active == this)
        announceDeactivation();
    if (!self)
        return;
    forget_as(sym::activewindow, object);
    clearContentComponent();
    leaveCascadePlace();
}

void KivTopLevelWindow::visibilityChanged()
{
    m_was_maximized = false;      // a window manager forgets the state of a hidden window
    if (!keeps_focus)
        DocumentWindow::visibilityChanged();      // this takes the keyboard focus
    else if (isVisible())
        toFront(false);
}

// A hidden window is not brought to the front, since JUCE would show it. JUCE's own broughtToFront is no sign that a window is in use: it
// also comes when the display has put up a new one, and by then another may be in front.
void KivTopLevelWindow::bringToFront()
{
    if (!isVisible())
        return;
    m_is_minimized = false;
    SafePointer<KivTopLevelWindow> self(this);
    toFront(!keeps_focus);
    if (self && isVisible() && !keeps_focus
        && (active != this || object_attr_getobj(sym::kiv->thing, sym::activewindow) != &object))
        announceActivation();
}

void KivTopLevelWindow::putBehind(KivTopLevelWindow& other)
{
    if (&other != this && isOnDesktop() && other.isOnDesktop())
        put_behind(*this, other);
}

// Notes whether one of the program's windows is active.
static void follow_application()
{
    static bool was_in_front = false;
    bool is_in_front = juce::Process::isForegroundProcess();
    if (std::exchange(was_in_front, is_in_front) != is_in_front)
        is_in_front ? sched_resume() : sched_suspend();
}

// JUCE also calls this when nothing changed but the look.
void KivTopLevelWindow::activeWindowStatusChanged()
{
    DocumentWindow::activeWindowStatusChanged();
    if (auto* bar = getMenuBarComponent())
        bar->setEnabled(true);
    if (std::exchange(m_was_active, isActiveWindow()) == isActiveWindow())
        return;
    repaint();      // bars and tabs show whether the window is active
    follow_application();
    if (isActiveWindow() && active != this)
        announceActivation();
    else if (!isActiveWindow() && active == this)
        announceDeactivation();
}

void KivTopLevelWindow::announceActivation()
{
    SafePointer<KivTopLevelWindow> self(this);
    if (active && active != this)
        active->announceDeactivation();
    if (!self)
        return;
    active = this;
    object.active = 1;
    object_attr_setobj(sym::kiv->thing, sym::activewindow, &object);
    if (self)
        to_shown::activate(object.commandtarget, -1);
    if (self && !m_features.is_floating)
        object_attr_setobj(sym::kiv->thing, sym::activenonfloatingwindow, &object);
    if (self)
        repaint();
}

void KivTopLevelWindow::announceDeactivation()
{
    active = nullptr;
    object.active = 0;
    repaint();
    to_shown::activate(object.commandtarget, 0);
}

t_jwind* KivTopLevelWindow::activeObject() { return active ? &active->object : nullptr; }

void KivTopLevelWindow::updateClickOrder()
{
    setBroughtToFrontOnMouseClick(!object_attr_getchar(sym::kiv->thing, sym::allwindowsactive));
}

void KivTopLevelWindow::closeButtonPressed()
{
    if (is_dialog_open())
        juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();
    else if (m_features.has_close)
        object.close();
}

// ---- title, menu bar and background -----------------------------------------------------------------------------------------

void KivTopLevelWindow::updateName()
{
    assert_main_thread();
    auto* title = object_attr_getsym(object.owner, sym::title);
    bool is_dirty = object_attr_getchar(object.owner, sym::dirty);
    MenusOnHold hold;
    setName(text_of(title ? title->name : "") + (is_dirty ? "*" : ""));
}

void KivTopLevelWindow::updateMenuBar()
{
    auto kept_area = area();
    setMenuBar(nullptr);
    m_menu_bar.reset();
    if (object.hasmenu && hasFrame() && !m_features.is_floating) {
        m_menu_bar = std::make_unique<WindowMenuBar>(&object);
        m_menu_bar->addListener(&MenuClues::instance());
    }
    setMenuBar(m_menu_bar.get());
    setArea(kept_area);
}

void KivTopLevelWindow::resized()
{
    DocumentWindow::resized();
    followZoom();
    if (auto* bar = dynamic_cast<juce::MenuBarComponent*>(getMenuBarComponent()))
        m_menu_bar->fit(*bar);
}

// Handles shortcuts. The component that has the keyboard was offered the key before.
bool KivTopLevelWindow::keyPressed(const juce::KeyPress& key)
{
    return !getCurrentlyFocusedComponent() && choose_by_key(&object, key);
}

juce::Colour KivTopLevelWindow::background() const
{
    t_jrgba color { 1, 1, 1, 1 };
    auto* target = object.commandtarget;
    if (is_object(target) && object_attr_get(target, sym::bgcolor))
        object_attr_getjrgba(target, sym::bgcolor, &color);
    auto found = color_of(color);
    return hasFrame() || !juce::Desktop::canUseSemiTransparentWindows() ? found.withAlpha(1.0f) : found;
}

void KivTopLevelWindow::updateBackground()
{
    auto color = background();
    auto& desktop = juce::Desktop::getInstance();
    bool leaves_fullscreen = m_is_fullscreen && isOnDesktop() && color.isOpaque() != isOpaque();
    if (leaves_fullscreen)
        desktop.setKioskModeComponent(nullptr);
    setBackgroundColour(color);
    if (leaves_fullscreen)
        desktop.setKioskModeComponent(this, false);
}

void KivTopLevelWindow::paint(juce::Graphics& g)
{
    auto color = background();
    g.fillAll(color);
    if (color.isOpaque() != isOpaque())
        triggerAsyncUpdate();      // not now: it may need another native window
}
