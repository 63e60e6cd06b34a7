// The editor that stands over a box's text while that is typed. JUCE reports changes only later, so whatever changes the text
// here also hands it to the box before it returns. The box may end the edit then, which deletes the editor.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/jbox.h>

#include <memory>
#include <optional>

class AutoCompletionComponent;
class BoxComponent;

class TextfieldTextEditor : public juce::TextEditor, private juce::FocusChangeListener {
public:
    explicit TextfieldTextEditor(BoxComponent& box);
    ~TextfieldTextEditor() override;

    void applyOptions();      // those of the box's text field
    void applyFont();
    void completeFrom(t_object* source);
    AutoCompletionComponent* completion() const { return m_completion.get(); }
    void takeKeyboard();

    // The box hears nothing of the first two. The first leaves nothing to undo; the next letter takes the second back.
    void showText(const juce::String& text, std::optional<juce::Range<int>> selection = {});
    void offerText(const juce::String& text, juce::Range<int> completion);
    void replaceText(const juce::String& text, juce::Range<int> selection);
    void insertText(const juce::String& text);
    void select(juce::Range<int> selection);      // with the caret at its end
    void reportChange(bool completes_inline = false);

    // The commands of the Edit menu. Empty when it is none that edits a text.
    std::optional<bool> canPerform(t_symbol* command);
    void perform(t_symbol* command);

    bool keyPressed(const juce::KeyPress& key) override;
    bool keyStateChanged(bool is_down) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void focusLost(FocusChangeType cause) override;
    void insertTextAtCaret(const juce::String& text) override;

private:
    void globalFocusChanged(Component* focused) override;
    std::optional<juce::KeyPress> filtered(const juce::KeyPress& key, bool is_repeat);
    void addStep(const juce::String& text, juce::Range<int> selection);
    bool type(const juce::KeyPress& key);
    void finish(bool selects_box);

    BoxComponent& m_box;
    t_object* m_field;
    std::unique_ptr<AutoCompletionComponent> m_completion;
    juce::String m_reported;                     // the text as the box knows it
    std::optional<juce::String> m_inserted;      // since the last report
    juce::Range<int> m_offered;                  // the completion that was the last change, or empty
    int m_held_key = 0;
    bool m_has_taken_keyboard = false;      // and has not heard of losing it
};
