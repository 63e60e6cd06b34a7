// The window class "jpatcherholder": a view in a rounded window that floats, is modal while it is shown, and goes when the user
// turns elsewhere. It is made with the view, a target and a client (see click_screen.h).
#include <kiv/patcherview.h>

#include "app/services/to_window.h"
#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "patcherview/holder/click_screen.h"
#include "patcherview/patcherview.h"
#include "ui/input/event_scope.h"
#include "ui/look/look_and_feel.h"
#include "ui/windows/floating_windows.h"
#include "ui/windows/window_shape.h"

namespace {

constexpr float corner_size = 15;

// Whether a window of this program is being clicked. The window manager gives it the keyboard before the click arrives.
bool is_clicking_own_window()
{
    return has_keyboard() && juce::ModifierKeys::getCurrentModifiersRealtime().isAnyMouseButtonDown();
}

int whole_pixels(double x) { return jgraphics_round(within_reach(float(x))); }

class RoundedResizableWindow : public juce::ResizableWindow {
public:
    using ResizableWindow::ResizableWindow;

    void paint(juce::Graphics& g) override
    {
        g.setColour(getRoundedFillColour());
        g.fillRoundedRectangle(getLocalBounds().toFloat(), corner_size);
        if (!isFullScreen())
            getLookAndFeel().drawResizableWindowBorder(g, getWidth(), getHeight(), getBorderThickness(), *this);
    }

    void resized() override
    {
        ResizableWindow::resized();
        if (resizableCorner)
            resizableCorner->setBounds(getWidth() - 24, getHeight() - 24, 18, 18);
        cutCorners();
    }

protected:
    virtual juce::Colour getRoundedFillColour() const = 0;

    void cutCorners()
    {
        juce::Path outline;
        outline.addRoundedRectangle(getLocalBounds(), corner_size);
        set_window_outline(*this, outline);
    }
};

class JPatcherHolderComponent : public RoundedResizableWindow {
public:
    explicit JPatcherHolderComponent(HolderParties parties);
    ~JPatcherHolderComponent() override;

    void showWindow();
    void dismiss();
    void setContentBounds(t_rect r);

    bool keyPressed(const juce::KeyPress& key) override { return m_screen && m_screen->keyPressed(key); }
    void focusOfChildComponentChanged(FocusChangeType cause) override;
    void inputAttemptWhenModal() override { dismissByUser(false); }

private:
    int getDesktopWindowStyleFlags() const override;
    juce::Colour getRoundedFillColour() const override;
    void askClientForOptions();
    void dismissByUser(bool sends_invisaction);

    HolderParties m_parties;
    std::unique_ptr<PatcherClickScreen> m_screen;
    std::optional<juce::ComponentBoundsConstrainer> m_own_constrainer;      // keeps the proportions
    bool m_is_shown = false;
    bool m_has_had_focus = false;
};

JPatcherHolderComponent::JPatcherHolderComponent(HolderParties parties)
    : RoundedResizableWindow("PatcherHolder", juce::Colours::white.withAlpha(0.4f), false)
    , m_parties(parties)
{
    setLookAndFeel(&KivLookAndFeel::instance());
    setDropShadowEnabled(false);
    if (auto* view = as_view(parties.view)) {
        setBounds(getBorderThickness().addedTo(view->canvas->getBounds()));
        m_screen = std::make_unique<PatcherClickScreen>(*view->canvas, *this, parties);
        setContentNonOwned(view->canvas.get(), false);
    }
    setAlwaysOnTop(true);
    setWantsKeyboardFocus(true);
    getProperties().set("goesOnClickOutside", true);
    askClientForOptions();
}

JPatcherHolderComponent::~JPatcherHolderComponent()
{
    m_is_shown = false;
    m_screen.reset();
    clearContentComponent();
    setConstrainer(nullptr);
}

void JPatcherHolderComponent::askClientForOptions()
{
    enum { RESIZABLE = 1, KEEPS_PROPORTIONS = 4 };
    int32_t options = 0;
    send_if_understood(m_parties.client, sym::holderoptions, &options);
    if (options & RESIZABLE)
        setResizable(true, true);
    if (options & KEEPS_PROPORTIONS)
        setConstrainer(&m_own_constrainer.emplace());

    double limits[4] { -1, 0, 0, 0 };
    send_if_understood(m_parties.client, sym::resizelimits, limits);
    if (limits[0] == -1)
        return;
    int least_width = std::max(whole_pixels(limits[0]), 1), least_height = std::max(whole_pixels(limits[1]), 1);
    int most_width = std::max(whole_pixels(limits[2]), least_width),
        most_height = std::max(whole_pixels(limits[3]), least_height);
    if (m_own_constrainer)
        m_own_constrainer->setSizeLimits(least_width, least_height, most_width, most_height);
    else
        setResizeLimits(least_width, least_height, most_width, most_height);
}

int JPatcherHolderComponent::getDesktopWindowStyleFlags() const
{
    using juce::ComponentPeer;
    return ResizableWindow::getDesktopWindowStyleFlags()
        & ~(ComponentPeer::windowAppearsOnTaskbar | ComponentPeer::windowHasDropShadow);
}

juce::Colour JPatcherHolderComponent::getRoundedFillColour() const
{
    t_jrgba color { 0, 0, 0, 0.5 };
    if (auto* view = as_view(m_parties.view))
        object_attr_getjrgba(view->patcher, sym::bgcolor, &color);
    return color_of(color);
}

void JPatcherHolderComponent::setContentBounds(t_rect r)
{
    juce::Rectangle area(
        whole_pixels(r.x), whole_pixels(r.y), std::max(whole_pixels(r.width), 1), std::max(whole_pixels(r.height), 1));
    area = getBorderThickness().addedTo(area);
    if (m_own_constrainer)
        m_own_constrainer->setFixedAspectRatio(area.toDouble().getAspectRatio());
    setBounds(area);
}

void JPatcherHolderComponent::showWindow()
{
    if (m_screen)
        m_screen->forgetMark();
    m_is_shown = true;
    m_has_had_focus = false;
    addToDesktop();
    cutCorners();
    if (!isCurrentlyModal(false))
        enterModalState(true);
}

// The view calls this when it is hidden, and is hidden by it.
void JPatcherHolderComponent::dismiss()
{
    auto* view = m_parties.view;
    m_is_shown = false;
    exitModalState(0);
    setVisible(false);
    removeFromDesktop();
    if (object_attr_getchar(view, sym::visible))
        object_attr_setlong(view, sym::visible, 0);
}

void JPatcherHolderComponent::dismissByUser(bool sends_invisaction)
{
    if (!std::exchange(m_is_shown, false))
        return;
    EventScope scope(EventScope::WINDOW, *this);
    SafePointer<JPatcherHolderComponent> self(this);
    auto parties = m_parties;
    if (sends_invisaction)
        send_if_understood(parties.client, sym::invisaction);
    if (self)
        dismiss();
    send_if_understood(parties.target, sym::showtarget, 0);
}

// The window manager hands the keyboard over some time after the window was shown, and a native window must not be removed
// while it reports the loss.
void JPatcherHolderComponent::focusOfChildComponentChanged(FocusChangeType cause)
{
    ResizableWindow::focusOfChildComponentChanged(cause);
    m_has_had_focus |= hasKeyboardFocus(true);
    juce::MessageManager::callAsync([self = SafePointer<JPatcherHolderComponent>(this), is_click = is_clicking_own_window()] {
        if (self && self->m_has_had_focus && !self->hasKeyboardFocus(true))
            self->dismissByUser(!is_click);
    });
}

class PatcherHolder : public kiv::Object {
public:
    static PatcherHolder* create(kiv::Atoms atoms)
    {
        if (atoms.size() < 3 || !std::ranges::all_of(atoms.first(3), [](auto& a) { return a.type == ATOM_OBJECT && a.o; }))
            return nullptr;
        return kiv::make<PatcherHolder>(HolderParties { atoms[0].o, atoms[1].o, atoms[2].o });
    }
    explicit PatcherHolder(HolderParties parties)
        : m_window(std::make_unique<JPatcherHolderComponent>(parties))
    {
        if (t_rect r; patcherview_get_rect(parties.view, &r) == 0)
            set_rect(&r);
    }
    void closed() { m_window.reset(); }

    void vis(int32_t) { m_window->showWindow(); }
    void invis(int32_t) { m_window->dismiss(); }
    int32_t set_rect(const t_rect* r)
    {
        if (r)
            m_window->setContentBounds(*r);
        return r ? -1 : 0;
    }
    int32_t get_rect(t_rect* r)
    {
        auto area = m_window->getBorderThickness().subtractedFrom(m_window->getBounds()).toDouble();
        if (r)
            *r = { area.getX(), area.getY(), area.getWidth(), area.getHeight() };
        return r ? -1 : 0;
    }
    void get_component(juce::Component** c)
    {
        if (c)
            *c = m_window.get();
    }
    void get_peer(juce::ComponentPeer** peer)
    {
        if (peer)
            *peer = m_window->getPeer();
    }

private:
    std::unique_ptr<JPatcherHolderComponent> m_window;
};

}

void jpatcherholder_initclass()
{
    kiv::Class<PatcherHolder>("jpatcherholder", sym::nobox)
        .on<&PatcherHolder::vis>(to_window::vis)
        .on<&PatcherHolder::invis>(to_window::invis)
        .raw<method_false>("settitle")
        .on<&PatcherHolder::get_rect>(to_window::getrect)
        .on<&PatcherHolder::set_rect>(to_window::setrect)
        .on<&PatcherHolder::get_component>(to_window::getdefaultfocuscomponent)
        .raw<method_true>("paintsbackground")
        .on<&PatcherHolder::get_peer>(to_window::getcomponentpeer);
}
