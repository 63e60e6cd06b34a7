// Probes the cord under the pointer, and shows the value of a signal in a bubble. Every probe that is started is ended.
#include <kiv/preferences.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/text/atom_text.h"
#include "graphics/drawing/convert.h"
#include "patcher/cords/patchline.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/gestures/mouse.h"
#include "patcherview/listeners/listeners.h"
#include "patcherview/listeners/owned_bubble.h"
#include "ui/widgets/signal_bubble.h"

namespace {

struct Reading {
    juce::String text;      // empty when the source has no value
    double level = 0;
};

Reading read_probe(t_jpatchline* l, int32_t index)
{
    t_atom buffer[16] {}, *atoms = buffer;
    int32_t count = 0;
    l->read_probe(index, &count, &atoms);
    if (count <= 0 || !atoms)
        return {};
    count = std::min<int32_t>(count, std::size(buffer));
    bool is_number = atoms[0].type == ATOM_LONG || atoms[0].type == ATOM_FLOAT;
    return { is_number ? juce::String(double(atom_getfloat(atoms)), 4) : text_of(atoms_text({ atoms, size_t(count) }).c_str()),
        count >= 2 && atoms[1].type == ATOM_FLOAT ? atom_getfloat(&atoms[1]) : 0 };
}

class SignalProbePatcherComponentListener : public PatcherComponentListener, private juce::Timer {
    void patchlineEntered(PatcherComponent& canvas) override { start(canvas); }
    void lockedPatchlineEntered(PatcherComponent& canvas) override { start(canvas); }
    void patchlineExited(PatcherComponent&) override { stop(); }
    void lockedPatchlineExited(PatcherComponent&) override { stop(); }

    void start(PatcherComponent& canvas)
    {
        stop();
        if (!preferences_getlong("probeenable") || !(m_cord = canvas.hover().cord()))
            return;
        auto* l = m_cord->cord();
        m_index = -1;
        l->start_probe(&m_index);
        auto reading = m_cord && m_index != -1 ? read_probe(l, m_index) : Reading();
        if (!m_cord || reading.text.isEmpty() || !jpatchline_carriestype(l, sym::signal) || !canvas.getPeer())
            return;
        t_pt place = canvas.mouse->lastPlace();
        auto pointer = canvas.canvasToScreen({ place.x, place.y, 0, 0 });
        m_bubble.reset(new SignalBubbleMessageComponent);
        m_bubble->setLevel(reading.level);
        m_bubble->showAtPoint(reading.text, pointer.getPosition(), pointer.expanded(16));
        startTimer(100);
    }

    // The meter follows every tick, the text every third, so that it can be read.
    void timerCallback() override
    {
        CanvasEvent event(m_cord->canvas());
        auto reading = read_probe(m_cord->cord(), m_index);
        if (!m_bubble)
            return;
        if (++m_ticks % 3 == 0)
            m_bubble->setBubbleText(reading.text);
        m_bubble->setLevel(reading.level);
    }

    void stop()
    {
        stopTimer();
        m_bubble.reset();
        if (auto* cord = std::exchange(m_cord, nullptr))
            cord->cord()->end_probe();
    }

    PatchlineComponent* m_cord = nullptr;      // the canvas leaves a cord before it removes it
    int32_t m_index = -1;
    unsigned m_ticks = 0;
    OwnedBubble<SignalBubbleMessageComponent> m_bubble;
};

}

std::unique_ptr<PatcherComponentListener> make_signal_probe_listener()
{
    return std::make_unique<SignalProbePatcherComponentListener>();
}
