// The editor of text windows: JUCE's code editor, with tabs in whole lines, automatic indentation, and words and
// brackets that a double click selects. It pastes nothing itself, since its owner may know better what is on the clipboard.
#pragma once

#include <juce_gui_extra/juce_gui_extra.h>
#include <kiv/object.h>

#include <functional>
#include <vector>

// The editor sends a change message to its listeners when the caret has moved.
class JedCodeEditorComponent : public juce::CodeEditorComponent, public juce::ChangeBroadcaster {
public:
    JedCodeEditorComponent(juce::CodeDocument& document, juce::CodeTokeniser* tokeniser, t_object* owner);

    void insertAsTyped(const juce::String& text);
    void insertNewLine(const juce::String& text);
    void findWordAt(juce::CodeDocument::Position& start, juce::CodeDocument::Position& end) const;
    void indentSelectedLines();
    void unindentSelectedLines();

    std::function<void()> view_changed = [] {};             // called when the text has scrolled
    std::function<void()> compile_key_pressed = [] {};      // Ctrl+Return; it may delete the editor
    bool blocks_tab = false;

    // Ranges of characters that are shown as if they were selected.
    void addHighlight(juce::Range<int> range);
    void clearHighlights();

    void paint(juce::Graphics& g) override;
    bool keyPressed(const juce::KeyPress& key) override;
    void mouseDoubleClick(const juce::MouseEvent& e) override;
    bool copyToClipboard() override;
    bool pasteFromClipboard() override;
    void handleReturnKey() override;
    void editorViewportPositionChanged() override { view_changed(); }
    void caretPositionMoved() override { sendSynchronousChangeMessage(); }

private:
    void changeIndents(int tabs);
    void pressTab(bool is_shift_down);
    void paintHighlights(juce::Graphics& g);

    t_object* m_owner;
    bool m_indents;
    std::vector<juce::Range<int>> m_highlights;
};
