#include "ui/panels/color_panel.h"

#include <kiv/convenience.h>
#include <kiv/deferred.h>
#include <kiv/linklist.h>
#include <kiv/thread.h>
#include <kiv/uibox.h>

#include "app/services/tool_patcher.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "files/io/file_dialogs.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "patcher/box/to_box.h"
#include "patcher/model/to_view.h"
#include "ui/input/event_scope.h"
#include "ui/panels/color_popup.h"
#include "ui/panels/swatches.h"

namespace {

// ---- the box -----------------------------------------------------------------------------------------------------------------

// The selector of one view, which owns it. What the user chooses becomes the box's "color".
class HostedSelector : public ColourSelectorWithSwatches, private juce::ChangeListener {
public:
    explicit HostedSelector(t_object* box)
        : m_box(box)
    {
        is_embedded = true;
        addChangeListener(this);
    }
    ~HostedSelector() override { removeChangeListener(this); }

private:
    void changeListenerCallback(juce::ChangeBroadcaster*) override
    {
        EventScope scope(EventScope::MOUSE, *this);
        auto color = jrgba_from_argb(getCurrentColour().getARGB());
        object_attr_setjrgba(m_box, sym::color, &color);
    }

    t_object* m_box;
};

class ColorPanel;

class ColorSelectorBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH;
    static void set_up();
    void closed() { m_selectors.clear(); }

    void show_color(const t_jrgba& color);      // nobody hears of it
    void report_pending_changes();
    void set_panel(ColorPanel* panel) { m_panel = panel; }

private:
    bool set_color(kiv::Atoms atoms);
    void list(t_symbol*, kiv::Atoms atoms) { set_color(atoms); }
    void add_view(t_object* view);
    int32_t notify(t_symbol* name, t_symbol* message, void* sender, void* data);
    t_jrgba color() const { return { m_color[0], m_color[1], m_color[2], m_color[3] }; }

    double m_color[4] {};
    ColorPanel* m_panel = nullptr;
    std::vector<juce::Component::SafePointer<HostedSelector>> m_selectors;
};

void ColorSelectorBox::set_up()
{
    kiv::BoxClass<ColorSelectorBox> c("colorselector");
    c.attribute<&ColorSelectorBox::m_color, &ColorSelectorBox::set_color>("color")
        .about({ .marks = "paint" })
        .on<&ColorSelectorBox::list>("list")
        .raw<&ColorSelectorBox::set_panel>("setpanel")
        .on<&ColorSelectorBox::add_view>(to_box::newpatcherview)
        .raw<&ColorSelectorBox::notify>("notify")
        .on<method_false>(to_box::freepatcherview)
        .on<method_false>(to_box::patcherview_vis)
        .on<method_false>(to_box::patcherview_invis);
}

bool ColorSelectorBox::set_color(kiv::Atoms atoms)
{
    if (atoms.size() < 4)
        return false;
    if (!systhread_ismainthread()) {
        defer_low(this, kiv::gimme_method<&ColorSelectorBox::list>, sym::list, 4, atoms.data());
        return true;
    }
    t_jrgba color;
    atomstojrgba(4, atoms.data(), &color);
    show_color(color);
    return true;
}

void ColorSelectorBox::show_color(const t_jrgba& color)
{
    std::ranges::copy(std::array { color.red, color.green, color.blue, color.alpha }, m_color);
    std::erase(m_selectors, nullptr);
    for (auto& selector : m_selectors)
        selector->setCurrentColour(color_of(color), true);
}

void ColorSelectorBox::report_pending_changes()
{
    for (auto& selector : std::vector(m_selectors))
        if (selector)
            selector->dispatchPendingMessages();
}

void ColorSelectorBox::add_view(t_object* view)
{
    auto* selector = new HostedSelector(this);
    if (to_view::setcontainedcomponent(view, this, selector))
        return delete selector;
    m_selectors.emplace_back(selector);
    show_color(color());
}

// ---- the panel ---------------------------------------------------------------------------------------------------------------

class ColorPanel : public kiv::Object {
public:
    static void set_up();

    void closed() { m_window.close(); }
    void attach(t_object* client, const t_jrgba& color);
    void detach();
    void show_color(const t_jrgba& color);
    void wait_for_release();
    void color_changed(t_jrgba* color) { object_notify(this, sym::colorchanged, color); }
    t_object* view() const { return m_window.view(); }

    t_object* target = nullptr;

private:
    class ColorPanelMouseTrackTimer : public juce::Timer {
        void timerCallback() override;
    };

    void make_window();
    void window_closes(void* patcher);
    void notify(t_symbol*, t_symbol* message, t_object* sender, void* data);

    ToolPatcher m_window { this };
    ColorSelectorBox* m_box = nullptr;
    ColorPanelMouseTrackTimer* m_timer = nullptr;      // made on first use; lives as long as the program
};

ColorPanel* panel;

int32_t ColorSelectorBox::notify(t_symbol* name, t_symbol* message, void* sender, void* data)
{
    if (changed_attribute(message, data) != sym::color)
        return jbox_notify(this, name, message, sender, data);
    auto now = color();
    if (is_object(m_panel))
        m_panel->color_changed(&now);
    return 0;
}

void ColorPanel::set_up()
{
    kiv::Class<ColorPanel>("colorpanel", sym::nobox)
        .raw<&ColorPanel::color_changed>("colorchanged")
        .raw<&ColorPanel::window_closes>("panelclosing")
        .raw<&ColorPanel::notify>("notify");
}

void ColorPanel::attach(t_object* client, const t_jrgba& color)
{
    if (client != target) {
        detach();
        if (!is_object(client))
            return;
        target = client;
        object_attach_byptr(client, this);
        object_notify(this, sym::panelattaching, nullptr);
    }
    if (!m_window)
        make_window();
    show_color(color);
    if (!view())
        object_attr_setlong(m_window.make_view(), sym::listwindow, 0);
    m_window.show();
}

// The target is forgotten first: it may be freed when it hears of this.
void ColorPanel::detach()
{
    auto* old = std::exchange(target, nullptr);
    if (!old)
        return;
    if (m_timer)
        m_timer->stopTimer();
    object_notify(this, sym::paneldetaching, nullptr);
    if (is_object(old) && old != target)
        object_detach_byptr(old, this);
}

void ColorPanel::show_color(const t_jrgba& color)
{
    if (m_box)
        m_box->show_color(color);
}

void ColorPanel::make_window()
{
    m_window.open(make_tool_patcher({ 100, 100, 300, 400 }, "Colors", sym::empty));
    for (auto* words : { "flags float", "flags nozoom", "exec" })
        object_method_parse(m_window, sym::window, words, nullptr);
    object_attr_setlong(m_window, sym::noedit, 1);
    m_box = static_cast<ColorSelectorBox*>(
        static_cast<t_jbox*>(newobject_sprintf(m_window, "@kivclass colorselector @patching_rect 0 0 300 400")));
    m_box->set_panel(this);
    object_attach_byptr_register(this, m_box, sym::box);
    object_obex_storeflags(m_window, sym::colorpanel, this, OBJPTR_KEEP);
}

void ColorPanel::window_closes(void* patcher)
{
    if (!m_window.was_freed(sym::free, patcher))
        return;
    m_box = nullptr;
    detach();
}

void ColorPanel::notify(t_symbol*, t_symbol* message, t_object* sender, void* data)
{
    t_rect r;
    if (forget_freed(message, sender, m_box)) {
        return;
    } else if (message == sym::free) {
        window_closes(sender);
    } else if (changed_attribute(message, data) == sym::rect && sender == view()
        && !object_attr_get_rect(sender, sym::rect, &r)) {
        r.x = r.y = 0;
        object_attr_set_rect(m_box, sym::patching_rect, &r);      // the selector fills the window
    }
}

void ColorPanel::wait_for_release()
{
    constexpr int period = 100;
    if (!m_timer)
        m_timer = new ColorPanelMouseTrackTimer;
    m_timer->startTimer(period);
}

// The button may be up while the end of the drag is still on its way here, and all of the drag belongs to the gesture.
void ColorPanel::ColorPanelMouseTrackTimer::timerCallback()
{
    if (juce::Desktop::getInstance().getNumDraggingMouseSources() > 0
        || (has_display() && juce::ModifierKeys::getCurrentModifiersRealtime().isLeftButtonDown()))
        return;
    EventContext context(EVENTCONTEXT_UI, panel, EVENTVARIANT_MOUSE);
    if (panel->m_box)
        panel->m_box->report_pending_changes();
    stopTimer();
    object_notify(panel, sym::colormouseup, nullptr);
}

// ---- the proxy ---------------------------------------------------------------------------------------------------------------

class ColorProxy : public kiv::Object {
public:
    static ColorProxy* create(ColorCallback callback, void* owner)
    {
        return callback ? kiv::make<ColorProxy>(callback, owner) : nullptr;
    }
    static void set_up()
    {
        kiv::Class<ColorProxy>("colorproxy", sym::nobox).raw<&ColorProxy::enable>("enable").raw<&ColorProxy::notify>("notify");
    }
    ColorProxy(ColorCallback callback, void* owner)
        : m_callback(callback)
        , m_owner(owner)
    {
    }
    void closed()
    {
        colorpanel_settarget(this, nullptr);
        leave();      // an object that is being freed hears no notifications
    }

    void enable(const t_jrgba* color)
    {
        if (!suppresses_dialogs)
            colorpanel_settarget(this, color);
    }

private:
    void notify(t_symbol*, t_symbol* message, void*, const t_jrgba* color);
    void end_gesture();
    void leave();

    ColorCallback m_callback;
    void* m_owner;
    bool m_is_attached = false;
    bool m_is_in_gesture = false;
};

void ColorProxy::notify(t_symbol*, t_symbol* message, void*, const t_jrgba* color)
{
    if (message == sym::panelattaching) {
        m_is_attached = true;
    } else if (message == sym::colorchanged && color) {
        bool begins = !std::exchange(m_is_in_gesture, true);
        if (begins)
            panel->wait_for_release();
        m_callback(m_owner, begins ? COLOR_BEGAN : COLOR_CHANGED, color);
    } else if (message == sym::colormouseup) {
        end_gesture();
    } else if (message == sym::paneldetaching) {
        leave();
    }
}

void ColorProxy::end_gesture()
{
    if (std::exchange(m_is_in_gesture, false))
        m_callback(m_owner, COLOR_ENDED, nullptr);
}

void ColorProxy::leave()
{
    end_gesture();
    if (std::exchange(m_is_attached, false))
        m_callback(m_owner, COLOR_DETACHED, nullptr);
}

}

t_object* colorproxy_new(ColorCallback callback, void* owner) { return ColorProxy::create(callback, owner); }
void colorproxy_enable(t_object* proxy, const t_jrgba* color) { static_cast<ColorProxy*>(proxy)->enable(color); }

void colorpanel_settarget(t_object* client, const t_jrgba* color)
{
    EventContext context(EVENTCONTEXT_UI, panel, EVENTVARIANT_WINDOW);
    if (color)
        panel->attach(client, t_jrgba(*color));
    else if (client == panel->target)
        panel->detach();
}

void colorpanel_updateclientcolor(const t_jrgba* color, t_object* client)
{
    if (color && client && client == panel->target)
        panel->show_color(*color);
}

t_object* colorpanel_getview() { return panel->view(); }

void colorpanel_initclass()
{
    ColorPanel::set_up();
    ColorProxy::set_up();
    ColorSelectorBox::set_up();
    colorpopup_initclass();
    panel = kiv::make<ColorPanel>();
    object_register(sym::nobox, symbol_unique(), panel);
}
