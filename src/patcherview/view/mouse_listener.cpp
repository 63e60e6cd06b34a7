#include "patcherview/view/mouse_listener.h"

#include <memory>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcherview/canvas/canvas_event.h"
#include "ui/input/keyboard.h"

namespace {

class PatcherviewMouseListener : public juce::MouseListener {
public:
    PatcherviewMouseListener(PatcherComponent& canvas, t_object* target)
        : canvas(canvas)
        , target(target)
    {
        canvas.addMouseListener(this, true);
    }
    ~PatcherviewMouseListener() override { canvas.removeMouseListener(this); }

    void mouseMove(const juce::MouseEvent& e) override { send(to_mouse_listener::mousemove, e); }
    void mouseEnter(const juce::MouseEvent& e) override { send(to_mouse_listener::mouseenter, e); }
    void mouseExit(const juce::MouseEvent& e) override { send(to_mouse_listener::mouseleave, e); }
    void mouseDown(const juce::MouseEvent& e) override { send(to_mouse_listener::mousedown, e); }
    void mouseDrag(const juce::MouseEvent& e) override { send(to_mouse_listener::mousedrag, e); }
    void mouseUp(const juce::MouseEvent& e) override { send(to_mouse_listener::mouseup, e); }
    void mouseDoubleClick(const juce::MouseEvent& e) override { send(to_mouse_listener::mousedoubleclick, e); }
    void mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& wheel) override
    {
        send(to_mouse_listener::mousewheel, e, double(wheel.deltaX), double(wheel.deltaY));
    }

    PatcherComponent& canvas;
    t_object* const target;

private:
    template<class Message, class... More> void send(const Message& message, const juce::MouseEvent& e, More... more)
    {
        CanvasEvent event(canvas, EVENTVARIANT_MOUSE);
        t_pt place = canvas.canvasPointOf(e);
        message(target, canvas.view, place.x, place.y, modifiers_of(e.mods), more...);
    }
};

std::vector<std::unique_ptr<PatcherviewMouseListener>> listeners;      // of all views

}

// The view is attached to the target, and removes its listeners when it hears "free".
int32_t add_mouse_listener(t_patcherview* v, t_object* target)
{
    if (!v->canvas || !is_object(target))
        return -1;
    object_attach_byptr_register(v, target, sym::nobox);
    listeners.push_back(std::make_unique<PatcherviewMouseListener>(*v->canvas, target));
    return 0;
}

int32_t remove_mouse_listener(t_patcherview* v, t_object* target)
{
    return std::erase_if(listeners, [&](auto& each) { return each->canvas.view == v && each->target == target; }) > 0 ? 0 : -1;
}

void remove_mouse_listeners(t_patcherview* v)
{
    std::erase_if(listeners, [&](auto& each) { return each->canvas.view == v; });
}
