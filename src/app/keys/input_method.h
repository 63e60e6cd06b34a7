// Dead keys, the Compose key, and the desktop's input methods for languages that have more letters than a keyboard has keys. They get
// the keys only while text is typed: a patcher that is played, or edited by single keys, hears every key at once.
#pragma once

struct _XDisplay;
union _XEvent;

// For each event of the display, before anybody else has it. What the input method takes becomes an event that nobody heeds. What it
// writes comes as presses of the key 0, one for each letter.
void pass_input_method(_XDisplay* display, _XEvent& event);
int read_composed_letter(
    char* text, int size);      // of such a press that has just passed, in UTF-8; answers the number of bytes

// For the key that has just opened a text field, and so begins a text after all. True when the input method takes it.
bool input_method_takes_opening_key();

// A component into which text may be typed although it is none of JUCE's text fields.
class TypedComponent {
public:
    virtual bool isTypedInto() = 0;

protected:
    ~TypedComponent() = default;
};
