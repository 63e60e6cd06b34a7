#include "ui/windows/desktop_ui.h"

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/context.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "system/scheduler/systimer.h"
#include "ui/input/event_scope.h"
#include "ui/input/keyboard.h"
#include "ui/windows/window_shape.h"

// ---- the component --------------------------------------------------------------------------------------------------------

t_jdesktopui::t_jdesktopui(t_object* owner)
    : PointerEntry(this)
    , owner(owner)
{
    setOpaque(false);
}

DesktopUITimer* t_jdesktopui::addTimer(t_symbol* selector)
{
    return m_timers.emplace_back(std::make_unique<DesktopUITimer>(*this, selector)).get();
}

void DesktopUITimer::timerCallback()
{
    EventScope scope(EventScope::WINDOW, m_ui);
    if (is_object(m_ui.owner))
        object_method(m_ui.owner, m_selector, &m_ui, this, value);
}

void t_jdesktopui::paint(juce::Graphics& g)
{
    if (!is_object(owner) || !zgetfn(owner, sym::paint))
        return;
    EventScope scope(EventScope::PAINT, *this);
    context = jgraphics_create_forpaint(g, {}, getWidth(), getHeight());
    if (m_opacity < 1)
        g.beginTransparencyLayer(m_opacity);
    object_method(owner, sym::paint, this);
    if (m_opacity < 1)
        g.endTransparencyLayer();
    jgraphics_destroy(std::exchange(context, nullptr));
}

void t_jdesktopui::redraw(juce::Rectangle<int> area)
{
    repaint(area);
    if (!context)      // else it is being painted, perhaps only to be cut
        triggerAsyncUpdate();
}

// Without a compositor all that the owner leaves free would be black.
void t_jdesktopui::cutWindow()
{
    if (has_compositor())
        return;
    float opacity = std::exchange(m_opacity, 1.0f);
    cut_window_to_painting(*this);
    m_opacity = opacity;
}

bool t_jdesktopui::hitTest(int x, int y)
{
    if (!is_object(owner) || !zgetfn(owner, sym::hittest))
        return Component::hitTest(x, y);
    return object_method(owner, sym::hittest, this, x, y) != 0;
}

void t_jdesktopui::notifyOwner(t_symbol* message, const juce::MouseEvent& e)
{
    EventScope scope(EventScope::MOUSE, *this);
    if (is_object(owner) && zgetfn(owner, message))
        object_method(owner, message, this, double(e.x), double(e.y), modifiers_of(e.mods));
}

void t_jdesktopui::mouseMove(const juce::MouseEvent& e) { notifyOwner(sym::mousemove, e); }
void t_jdesktopui::pointerEntered(const juce::MouseEvent& e) { notifyOwner(sym::mouseenter, e); }
void t_jdesktopui::mouseExit(const juce::MouseEvent& e) { notifyOwner(sym::mouseleave, e); }
void t_jdesktopui::mouseDown(const juce::MouseEvent& e) { notifyOwner(sym::mousedown, e); }
void t_jdesktopui::mouseDrag(const juce::MouseEvent& e) { notifyOwner(sym::mousedrag, e); }
void t_jdesktopui::mouseUp(const juce::MouseEvent& e) { notifyOwner(sym::mouseup, e); }
void t_jdesktopui::mouseDoubleClick(const juce::MouseEvent& e) { notifyOwner(sym::mousedoubleclick, e); }

void t_jdesktopui::mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& wheel)
{
    EventScope scope(EventScope::MOUSE, *this);
    if (is_object(owner) && zgetfn(owner, sym::mousewheel))
        object_method(owner, sym::mousewheel, this, double(e.x), double(e.y), modifiers_of(e.mods), double(wheel.deltaX),
            double(wheel.deltaY));
}

// ---- fading ---------------------------------------------------------------------------------------------------------------

void t_jdesktopui::startFade(double milliseconds)
{
    m_fade_end = raw_time() + milliseconds;
    startTimer(33);
}

void t_jdesktopui::show()
{
    if (!isVisible())
        cutWindow();
    if (fade_in_time <= 0) {
        stopTimer();      // a fade-out may be running, or have left it transparent
        m_opacity = 1;
        repaint();
        return setVisible(true);
    }
    m_is_fading_in = true;
    if (isVisible() && m_opacity == 1)
        return stopTimer();
    if (!isVisible()) {
        m_opacity = 0;
        setVisible(true);
    }
    repaint();
    startFade(fade_in_time * (1 - m_opacity));
}

void t_jdesktopui::hide()
{
    if (fade_out_time <= 0)
        return setVisible(false);
    m_is_fading_in = false;
    startFade(fade_out_time);
    repaint();
}

void t_jdesktopui::timerCallback()
{
    double remaining = std::max(0.0, m_fade_end - raw_time());
    m_opacity = float(m_is_fading_in ? 1 - remaining / fade_in_time : remaining / fade_out_time);
    if (remaining == 0)
        stopTimer();
    if (m_opacity == 0 && !m_is_fading_in)
        setVisible(false);
    else
        repaint();
}

// ---- the interface --------------------------------------------------------------------------------------------------------

t_jdesktopui* jdesktopui_new(t_object* owner, int32_t, double x, double y, double width, double height) noexcept
{
    display_init();
    auto* ui = new (std::nothrow) t_jdesktopui(owner);
    if (!ui)
        return nullptr;
    ui->addToDesktop(juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresKeyPresses);
    ui->setBounds(rounded({ x, y, width, height }));
    return ui;
}

void jdesktopui_destroy(t_jdesktopui* ui) noexcept { delete ui; }

void jdesktopui_setvisible(t_jdesktopui* ui, int32_t visible) noexcept
{
    if (ui)
        visible ? ui->show() : ui->hide();
}

void jdesktopui_setalwaysontop(t_jdesktopui* ui, int32_t flag) noexcept
{
    if (!ui)
        return;
    ui->setAlwaysOnTop(flag != 0);
    ui->redraw(ui->getLocalBounds());      // its window may be a new one
}

void jdesktopui_setrect(t_jdesktopui* ui, double x, double y, double width, double height) noexcept
{
    if (ui)
        ui->setBounds(rounded({ x, y, width, height }));
}

void jdesktopui_setposition(t_jdesktopui* ui, double x, double y) noexcept
{
    if (ui)
        ui->setTopLeftPosition(jgraphics_round(x), jgraphics_round(y));
}

void jdesktopui_getrect(t_jdesktopui* ui, t_rect* rect) noexcept
{
    *rect = {};
    if (ui)
        *rect = { double(ui->getX()), double(ui->getY()), double(ui->getWidth()), double(ui->getHeight()) };
}

void jdesktopui_setfadetimes(t_jdesktopui* ui, int32_t fadein, int32_t fadeout) noexcept
{
    if (ui) {
        ui->fade_in_time = fadein;
        ui->fade_out_time = fadeout;
    }
}

t_jgraphics* jdesktopui_get_jgraphics(t_jdesktopui* ui) noexcept { return ui ? ui->context : nullptr; }

void jdesktopui_redraw(t_jdesktopui* ui) noexcept
{
    if (ui)
        ui->redraw(ui->getLocalBounds());
}

void jdesktopui_redrawrect(t_jdesktopui* ui, double x, double y, double width, double height) noexcept
{
    if (ui)
        ui->redraw(rounded({ x, y, width, height }));
}
