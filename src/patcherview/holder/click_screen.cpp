#include "patcherview/holder/click_screen.h"

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "ui/input/event_scope.h"
#include "ui/input/keyboard.h"

namespace {

enum { PASS_TO_BOX = -1, DISMISS = 1 };      // answers of the client

juce::Font bold_font() { return make_font("Arial", true, false, 14); }
int32_t number_in(t_atom answer) { return answer.type == ATOM_LONG ? answer.l : 0; }
t_symbol* symbol_in(t_atom answer) { return answer.type == ATOM_SYMBOL ? answer.s : sym::empty; }

}

// ---- the badge ---------------------------------------------------------------------------------------------------------------

PrototypeButtonComponent::PrototypeButtonComponent(BoxComponent& owner, int32_t count, PatcherClickScreen& screen)
    : m_owner(&owner)
    , m_screen(screen)
    , m_text(count)
{
    m_shadow.setShadowProperties({ juce::Colours::black.withAlpha(0.6f), 2, {} });
    setComponentEffect(&m_shadow);
    setRepaintsOnMouseActivity(true);
    setSize(bold_font().getStringWidth(m_text) + 14, juce::roundToInt(bold_font().getHeight()) + 6);
    owner.addComponentListener(this);
    componentMovedOrResized(owner, true, true);
}

PrototypeButtonComponent::~PrototypeButtonComponent()
{
    if (m_owner)
        m_owner->removeComponentListener(this);
}

void PrototypeButtonComponent::componentMovedOrResized(juce::Component&, bool, bool)
{
    auto box = m_screen.areaOf(*m_owner);
    setCentrePosition(box.getCentreX(), box.getY());
}

void PrototypeButtonComponent::paint(juce::Graphics& g)
{
    if (isMouseButtonDown())
        g.setOrigin(1, 1);
    g.setColour(juce::Colour(102, 124, 46).darker(isMouseOver() ? 0.4f : 0.0f));
    g.fillEllipse(getLocalBounds().toFloat());
    g.setColour(juce::Colours::white);
    g.setFont(bold_font());
    g.drawText(m_text, getLocalBounds(), juce::Justification::centred, false);
}

void PrototypeButtonComponent::mouseEnter(const juce::MouseEvent&)
{
    m_clue.show([] { jclue_settextbyname("protobutton", "objectpalette"); });
}
void PrototypeButtonComponent::mouseExit(const juce::MouseEvent&) { m_clue.hide(); }

void PrototypeButtonComponent::mouseUp(const juce::MouseEvent& e)
{
    if (m_owner && getLocalBounds().contains(e.getPosition()))
        m_screen.sendSpecialClick(m_owner->box());
}

// ---- the screen --------------------------------------------------------------------------------------------------------------

PatcherClickScreen::PatcherClickScreen(PatcherComponent& canvas, juce::Component& holder, HolderParties parties)
    : m_canvas(&canvas)
    , m_holder(holder)
    , m_parties(parties)
{
    setAlwaysOnTop(true);
    setMouseClickGrabsKeyboardFocus(false);      // the holder keeps the keyboard; the canvas would take it
    setBounds(canvas.getLocalBounds());
    canvas.addAndMakeVisible(this);
    canvas.addComponentListener(this);
}

PatcherClickScreen::~PatcherClickScreen()
{
    if (m_canvas)
        m_canvas->removeComponentListener(this);
}

void PatcherClickScreen::componentMovedOrResized(juce::Component& canvas, bool, bool was_resized)
{
    setBounds(canvas.getLocalBounds());
    auto size = atoms_of(double(getWidth()), double(getHeight()));
    auto* message = sym::resizeaction;
    if (t_atom unread; was_resized && is_object(m_parties.client) && zgetfn(m_parties.client, message))
        object_method_typed(m_parties.client, message, 2, size.data(), &unread);
}

t_atom PatcherClickScreen::ask(t_symbol* question, t_object* box, std::optional<int32_t> key) const
{
    t_atom answer = as_atom(0);
    auto words = atoms_of(m_parties.target, m_parties.view, is_object(box) ? box : nullptr, key.value_or(0));
    if (is_object(m_parties.client) && zgetfn(m_parties.client, question))
        object_method_typed(m_parties.client, question, key ? 4 : 3, words.data(), &answer);
    return answer;
}

void PatcherClickScreen::dismiss(t_object* receiver_of_showtarget) const
{
    auto parties = m_parties;
    send_if_understood(parties.client, sym::invisaction);
    object_attr_setlong(parties.view, sym::visible, 0);
    send_if_understood(receiver_of_showtarget, sym::showtarget, 0);
}

BoxComponent* PatcherClickScreen::boxAt(juce::Point<int> point)
{
    if (!m_canvas)
        return nullptr;
    auto* c = m_canvas->content.getComponentAt(m_canvas->content.getLocalPoint(this, point));
    for (; c && c != m_canvas; c = c->getParentComponent())
        if (auto* box = dynamic_cast<BoxComponent*>(c); box && &box->canvas() == m_canvas)
            return box;
    return nullptr;
}

juce::Rectangle<int> PatcherClickScreen::areaOf(const BoxComponent& box) const
{
    return getLocalArea(nullptr, box.canvas().canvasToScreen(box.rect()));
}

// ---- the mark ----------------------------------------------------------------------------------------------------------------

void PatcherClickScreen::forgetMark()
{
    m_caption = nullptr;
    m_hovered = nullptr;
    mark(nullptr);
}

void PatcherClickScreen::mark(t_object* box)
{
    m_badge.reset();
    m_marked = box;
    repaint();
    Self self(this);
    SafePointer<BoxComponent> c(m_canvas ? m_canvas->getComponentForObject(box) : nullptr);
    if (int32_t count = c ? number_in(ask(sym::specialcount, box)) : 0; count != 0 && self && c) {
        m_badge = std::make_unique<PrototypeButtonComponent>(*c, count, *this);
        addAndMakeVisible(*m_badge);
    }
}

void PatcherClickScreen::sendSpecialClick(t_object* box)
{
    EventScope scope(EventScope::MOUSE, *this);
    forgetMark();
    ask(sym::specialclick, box);
}

void PatcherClickScreen::paint(juce::Graphics& g)
{
    auto* c = m_canvas ? m_canvas->getComponentForObject(m_marked) : nullptr;
    if (!c)
        return;
    auto outline = areaOf(*c).toFloat().expanded(4);
    g.setColour(juce::Colours::white);
    g.drawRoundedRectangle(outline, 4, 2);
    if (!m_caption)
        return;
    auto font = bold_font();
    auto text = text_of(m_caption->name);
    float width = font.getStringWidthFloat(text), left = outline.getCentreX() - width / 2;
    g.setColour(juce::Colours::black.withAlpha(0.75f));
    g.fillRoundedRectangle(left - 3, outline.getBottom() + 2, width + 10, font.getHeight() + 3, 4);
    g.setColour(juce::Colours::white);
    g.setFont(font);
    juce::Rectangle line(left + 2, outline.getBottom() + 4, width + 4, font.getHeight());
    g.drawText(text, line.toNearestInt(), juce::Justification::centredLeft, false);
}

// ---- mouse and keys ----------------------------------------------------------------------------------------------------------

void PatcherClickScreen::mouseMove(const juce::MouseEvent& e)
{
    constexpr juce::uint32 rest_after_key = 100;
    if (std::exchange(m_last_place, e.getPosition()) == e.getPosition()
        || juce::Time::getMillisecondCounter() - m_last_key_time < rest_after_key)
        return;
    EventScope scope(EventScope::MOUSE, *this);
    Self self(this);
    SafePointer<BoxComponent> box(boxAt(e.getPosition()));
    auto* caption = box ? symbol_in(ask(sym::trackaction, box->box())) : nullptr;
    if (self && m_hovered && m_hovered != box.getComponent()) {
        auto left = std::exchange(m_hovered, nullptr);
        left->mouseExit(e.getEventRelativeTo(left));
        jclue_settext("", 0, "");
    }
    bool is_tracked = caption == sym::track;
    if (self && box && is_tracked) {
        m_hovered = box;
        box->mouseMove(e.getEventRelativeTo(box));
    }
    if (!self)
        return;
    setMouseCursor(box ? box->getMouseCursor() : juce::MouseCursor::NormalCursor);
    if (auto* shown = is_tracked ? nullptr : caption; std::exchange(m_caption, shown) != shown)
        repaint();
    if (t_object* meant = box && m_caption ? box->box() : nullptr; meant != m_marked)
        mark(meant);
}

void PatcherClickScreen::press(const juce::MouseEvent& e, bool is_double)
{
    EventScope scope(EventScope::MOUSE, *this);
    Self self(this);
    m_is_dragging_holder = false;
    if (SafePointer<BoxComponent> box = boxAt(e.getPosition())) {
        int32_t answer = number_in(ask(is_double ? sym::doubleclickaction : sym::clickaction, box->box()));
        if (self && answer == DISMISS)
            return dismiss(is_double ? m_parties.target : m_parties.view);
        if (!self || !box || answer != PASS_TO_BOX)
            return;
        m_pressed = box;
        is_double ? box->mouseDoubleClick(e.getEventRelativeTo(box)) : box->mouseDown(e.getEventRelativeTo(box));
    } else if (!is_double) {
        m_pressed = nullptr;
        m_is_dragging_holder = true;
        m_dragger.startDraggingComponent(&m_holder, e);
    }
    if (self && m_holder.isShowing() && !m_holder.hasKeyboardFocus(true))
        m_holder.grabKeyboardFocus();
}

void PatcherClickScreen::mouseDrag(const juce::MouseEvent& e)
{
    if (m_pressed) {
        setMouseCursor(m_pressed->getMouseCursor());
        m_pressed->mouseDrag(e.getEventRelativeTo(m_pressed));
    } else if (m_is_dragging_holder) {
        m_dragger.dragComponent(&m_holder, e, nullptr);
    }
}

void PatcherClickScreen::mouseUp(const juce::MouseEvent& e)
{
    m_is_dragging_holder = false;
    if (auto box = std::exchange(m_pressed, nullptr))
        box->mouseUp(e.getEventRelativeTo(box));
}

bool PatcherClickScreen::keyPressed(const juce::KeyPress& key)
{
    EventScope scope(EventScope::KEYBOARD, *this);
    Self self(this);
    m_last_key_time = juce::Time::getMillisecondCounter();
    bool is_tab = key.isKeyCode(juce::KeyPress::tabKey);
    if (is_tab)
        m_badge.reset();
    t_atom answer = ask(sym::keyaction, m_marked, jkeyboard_keycode_fromjuce(key.getKeyCode()));
    if (!self)
        return true;
    if (number_in(answer) == DISMISS) {
        dismiss(m_parties.target);
        return true;
    }
    if (answer.type == ATOM_LONG && is_tab)
        forgetMark();
    if (answer.type != ATOM_OBJECT || answer.o == m_marked)
        return false;
    m_hovered = nullptr;
    mark(answer.o);
    if (auto* caption = self ? symbol_in(ask(sym::caption, answer.o)) : nullptr; self)
        m_caption = caption;
    return true;
}
