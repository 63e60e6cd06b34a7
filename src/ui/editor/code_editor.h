// The editor of text windows: JUCE's code editor, with tabs in whole lines, automatic indentation, and words and
// brackets that a double click selects. It pastes nothing itself, since its owner may know better what is on the clipboard.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>
#include <kiv/object.h>

#include <functional>

// The editor sends a change message to its listeners when the caret has moved.
class JedCodeEditorComponent : public juce::CodeEditorComponent, public juce::ChangeBroadcaster {
public:
    JedCodeEditorComponent(juce::CodeDocument& document, juce::CodeTokeniser* tokeniser, t_object* owner);

    void insert_as_typed(const juce::String& text);
    void insertNewLine(const juce::String& text);
    void findWordAt(juce::CodeDocument::Position& start, juce::CodeDocument::Position& end) const;
    void indentSelectedLines();
    void unindentSelectedLines();

    std::function<void()> view_changed = [] {};      // called when the text has scrolled

    void paint(juce::Graphics& g) override;
    bool keyPressed(const juce::KeyPress& key) override;
    void mouseDoubleClick(const juce::MouseEvent& e) override;
    bool copyToClipboard() override;
    bool pasteFromClipboard() override;
    void handleReturnKey() override;
    void editorViewportPositionChanged() override { view_changed(); }
    void caretPositionMoved() override { sendSynchronousChangeMessage(); }

private:
    template<class Change> void change_selected_lines(Change change);
    void press_tab(bool is_shift_down);

    t_object* m_owner;
    bool m_indents;
};
