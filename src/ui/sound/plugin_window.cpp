// The window of a hosted plug-in's editor.
#include "ui/sound/plugin_window.h"

#include <kiv/attribute.h>

#include <clocale>
#include <string>

#include "app/menus/menubar.h"
#include "core/atoms/known_symbols.h"
#include "ui/input/event_scope.h"

// Behind JUCE's headers, since its macros clash with their names.
#include <X11/Xlib.h>
#undef KeyPress

// An editor may start a toolkit that sets up the whole process its own way: GTK ends the program at any error of the X server,
// and makes numbers follow the user's locale.
juce::Component* make_editor(juce::AudioProcessor& plugin, bool is_generic)
{
    auto error_handler = XSetErrorHandler(nullptr);
    XSetErrorHandler(error_handler);
    std::string locale = std::setlocale(LC_ALL, nullptr);
    auto* own = is_generic ? nullptr : plugin.createEditorIfNeeded();
    XSetErrorHandler(error_handler);
    std::setlocale(LC_ALL, locale.c_str());
    return own ? own : new juce::GenericAudioProcessorEditor(plugin);
}

PluginWindow::PluginWindow(const juce::String& title, juce::Component* editor, t_object* wrapper)
    : DocumentWindow(title, juce::Colour(0xffadd8e6), minimiseButton | closeButton)
    , m_wrapper(wrapper)
{
    setUsingNativeTitleBar(true);
    setSize(400, 300);
    setContentOwned(editor, true);
    setTopLeftPosition(100, 100);
    setVisible(true);
    toFront(true);
}

PluginWindow::~PluginWindow()
{
    clearContentComponent();
    for (auto* attribute : { sym::activewindow, sym::activenonfloatingwindow })
        if (object_attr_getobj(sym::kiv->thing, attribute) == m_wrapper)
            object_attr_setobj(sym::kiv->thing, attribute, nullptr);
}

void PluginWindow::activeWindowStatusChanged()
{
    DocumentWindow::activeWindowStatusChanged();
    if (!isActiveWindow())
        return;
    EventScope scope(EventScope::WINDOW, *this);
    SafePointer<PluginWindow> self(this);
    object_attr_setobj(sym::kiv->thing, sym::activewindow, m_wrapper);
    if (self)
        object_attr_setobj(sym::kiv->thing, sym::activenonfloatingwindow, m_wrapper);
}

bool PluginWindow::keyPressed(const juce::KeyPress& key)
{
    if (command_of_key(key) != sym::close)
        return DocumentWindow::keyPressed(key);
    closeButtonPressed();
    return true;
}

void PluginWindow::closeButtonPressed()
{
    EventScope scope(EventScope::WINDOW, *this);
    close_plugin_editor(m_wrapper);
}
