// The content of the dialog that asks for a name and a password. Its maker says where the user's entries go; they are written
// there at each change, not only when the user confirms.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class NameAndPasswordContentComponent : public juce::Component, juce::Button::Listener, juce::TextEditor::Listener {
public:
    NameAndPasswordContentComponent(const juce::String& headline, const juce::String& nameCaption,
        const juce::String& passwordCaption, const juce::String& name, const juce::String& password,
        const juce::String& rememberText, const juce::String& cancelText, const juce::String& confirmText);
    ~NameAndPasswordContentComponent() override;

    juce::String* nameOut = nullptr;
    juce::String* passwordOut = nullptr;
    bool* rememberOut = nullptr;

    void resized() override;

private:
    void buttonClicked(juce::Button* button) override;
    void textEditorTextChanged(juce::TextEditor& editor) override;
    void textEditorReturnKeyPressed(juce::TextEditor&) override { end(1); }
    void textEditorEscapeKeyPressed(juce::TextEditor&) override { end(0); }
    void end(int result);

    juce::Label headlineLabel, nameLabel, passwordLabel;
    juce::TextEditor nameEditor, passwordEditor;
    juce::ToggleButton rememberToggle;
    juce::TextButton cancelButton, confirmButton;
};
