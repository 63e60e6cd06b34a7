#include "ui/dialogs/name_and_password.h"

constexpr int longest_entry = 255;

// JUCE's own look, whatever the program's is.
static juce::LookAndFeel& plain_look()
{
    static auto& look = *new juce::LookAndFeel_V4;
    return look;
}

NameAndPasswordContentComponent::NameAndPasswordContentComponent(const juce::String& headline, const juce::String& nameCaption,
    const juce::String& passwordCaption, const juce::String& name, const juce::String& password, const juce::String& rememberText,
    const juce::String& cancelText, const juce::String& confirmText)
    : headlineLabel({}, headline)
    , nameLabel({}, nameCaption)
    , passwordLabel({}, passwordCaption)
    , passwordEditor("password", juce::juce_wchar(0x2022))
    , rememberToggle(rememberText)
    , cancelButton(cancelText)
    , confirmButton(confirmText)
{
    for (auto* editor : { &nameEditor, &passwordEditor }) {
        editor->setLookAndFeel(&plain_look());
        editor->setInputRestrictions(longest_entry);
        editor->setText(editor == &nameEditor ? name : password);
        editor->addListener(this);
    }
    rememberToggle.setToggleState(true, juce::dontSendNotification);
    for (auto* button : std::initializer_list<juce::Button*> { &rememberToggle, &cancelButton, &confirmButton })
        button->addListener(this);
    for (auto* child : std::initializer_list<juce::Component*> { &headlineLabel, &nameLabel, &passwordLabel, &nameEditor,
             &passwordEditor, &rememberToggle, &cancelButton, &confirmButton })
        addAndMakeVisible(child);
}

NameAndPasswordContentComponent::~NameAndPasswordContentComponent()
{
    nameEditor.setLookAndFeel(nullptr);
    passwordEditor.setLookAndFeel(nullptr);
}

void NameAndPasswordContentComponent::resized()
{
    headlineLabel.setBounds(50, 24, getWidth() - 100, 46);
    for (auto [label, y] : { std::pair(&nameLabel, 75), { &passwordLabel, 105 } }) {
        int width = label->getFont().getStringWidth(label->getText());
        label->setBounds(170 - width, y, width + 5, 25);
    }
    nameEditor.setBounds(180, 75, 230, 25);
    passwordEditor.setBounds(180, 105, 230, 25);
    rememberToggle.setBounds(108, 140, 300, 18);
    cancelButton.setBounds(237, 180, 79, 23);
    confirmButton.setBounds(330, 180, 79, 23);
}

void NameAndPasswordContentComponent::textEditorTextChanged(juce::TextEditor& editor)
{
    if (auto* out = editor.getName() == "password" ? passwordOut : nameOut)
        *out = editor.getText();
}

void NameAndPasswordContentComponent::buttonClicked(juce::Button* button)
{
    if (button != &rememberToggle)
        end(button == &confirmButton);
    else if (rememberOut)
        *rememberOut = rememberToggle.getToggleState();
}

void NameAndPasswordContentComponent::end(int result)
{
    auto* dialog = findParentComponentOfClass<juce::DialogWindow>();
    if (!dialog)
        return;
    for (auto* editor : { &nameEditor, &passwordEditor })      // JUCE's editors report their changes only later
        textEditorTextChanged(*editor);
    dialog->exitModalState(result);
}
