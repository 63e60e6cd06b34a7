#include "app/menus/shortcut_watcher.h"

#include <kiv/window.h>

#include "app/menus/menubar.h"

namespace {

class KeyWatcher;
KeyWatcher* watcher;

// A component's listeners are asked before the component itself, so this one goes wherever the keyboard goes.
class KeyWatcher : juce::FocusChangeListener, juce::KeyListener, juce::DeletedAtShutdown {
public:
    KeyWatcher() { juce::Desktop::getInstance().addFocusChangeListener(this); }
    ~KeyWatcher() override
    {
        globalFocusChanged(nullptr);
        juce::Desktop::getInstance().removeFocusChangeListener(this);
        watcher = nullptr;
    }

    void globalFocusChanged(juce::Component* focused) override
    {
        if (m_focused)
            m_focused->removeKeyListener(this);
        m_focused = focused;
        if (m_focused)
            m_focused->addKeyListener(this);
    }

private:
    bool keyPressed(const juce::KeyPress& key, juce::Component*) override
    {
        auto* window = jwind_getactive();
        return window && !isDialogOpen() && choose_by_key(window, key);
    }

    // A label counts as modal while its text is edited.
    static bool isDialogOpen()
    {
        auto* modal = juce::Component::getCurrentlyModalComponent();
        return modal && !dynamic_cast<juce::Label*>(modal);
    }

    juce::Component::SafePointer<juce::Component> m_focused;
};

// A window hears that a key has gone down before anybody is offered that key.
class FocusFollower : public juce::KeyListener {
    bool keyPressed(const juce::KeyPress&, juce::Component*) override { return false; }
    bool keyStateChanged(bool, juce::Component*) override
    {
        if (watcher)
            watcher->globalFocusChanged(juce::Component::getCurrentlyFocusedComponent());
        return false;
    }
};

}

void watch_shortcuts()
{
    if (!watcher)
        watcher = new KeyWatcher;
}

void follow_focus_at_each_key(juce::Component& window)
{
    static FocusFollower follower;
    window.addKeyListener(&follower);
}
