#include "patcherview/bars/status_bar.h"

#include <kiv/box.h>
#include <kiv/clue.h>
#include <kiv/translation.h>

#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "ui/look/look_and_feel.h"

namespace {

// Hands the text of each clue to a status bar.
struct ClueListener : kiv::Object {
    explicit ClueListener(StatusBarComponent* bar)
        : bar(bar)
    {
    }

    void notify(t_symbol*, t_symbol* message, t_object* clue, t_object* attribute)
    {
        if (changed_attribute(message, attribute) != sym::text)
            return;
        auto* text = object_attr_getsym(clue, sym::text);
        bar->setStatusText(text_of(text ? text->name : nullptr));
    }

    StatusBarComponent* bar;
};

t_object* new_listener(StatusBarComponent* bar)
{
    if (!kiv::class_of<ClueListener>)
        kiv::Class<ClueListener>("jcluelistener", sym::nobox).raw<&ClueListener::notify>("notify");
    auto* listener = kiv::make<ClueListener>(bar);
    object_attach_byptr_register(listener, jclue_get(), sym::nobox);
    return listener;
}

}

StatusBarComponent::StatusBarComponent()
    : m_listener(new_listener(this))
{
    setMouseClickGrabsKeyboardFocus(false);
    setSize(1000, 20);
}

StatusBarComponent::~StatusBarComponent() { object_free(m_listener); }

void StatusBarComponent::setStatusText(const juce::String& text)
{
    auto shown = KivLookAndFeel::isInActiveWindow(*this) ? text : juce::String();
    if (std::exchange(m_text, shown) != shown)
        repaint();
}

void StatusBarComponent::setLoadShown(bool is_shown)
{
    if (is_shown)
        startTimer(500);
    else
        stopTimer();
    timerCallback();
}

void StatusBarComponent::timerCallback()
{
    juce::String text;
    if (isTimerRunning()) {
        double percent = 0;
        if (auto* engine = sym::dsp->thing; is_object(engine))
            object_method(engine, sym::getcpuload, &percent);
        text = text_of(str_tr("CPU")) + " " + juce::String(juce::roundToInt(percent)) + "%";
    }
    if (std::exchange(m_load, text) != text)
        repaint();
}

void StatusBarComponent::paint(juce::Graphics& g)
{
    constexpr int margin = 6;
    KivLookAndFeel::drawStatusBarBackground(g, getWidth(), getHeight(), KivLookAndFeel::isInActiveWindow(*this));
    if (m_text.isEmpty() && m_load.isEmpty())
        return;
    auto font = KivLookAndFeel::systemFont(float(getHeight() - margin), false);
    auto area = getLocalBounds().reduced(margin, 0);
    g.setColour(juce::Colours::black);
    g.setFont(font);
    if (m_load.isNotEmpty())
        g.drawText(m_load, area.removeFromRight(font.getStringWidth(m_load) + margin), juce::Justification::centredRight);
    g.drawText(m_text, area, juce::Justification::centredLeft, true);
}
