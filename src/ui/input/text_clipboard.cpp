#include "ui/input/text_clipboard.h"

#include "graphics/drawing/display.h"

static juce::String own_text;

void copy_to_clipboard(const juce::String& text)
{
    if (has_display())
        juce::SystemClipboard::copyTextToClipboard(text);
    else
        own_text = text;
}

juce::String clipboard_text() { return has_display() ? juce::SystemClipboard::getTextFromClipboard() : own_text; }
