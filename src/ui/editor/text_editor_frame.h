// What a text window shows: the find bar while it is wanted, the text, and a strip below that shows the lines of the pointer
// and the caret, and the owner's last error.
#pragma once

#include "ui/editor/code_annotations.h"
#include "ui/widgets/find_bar.h"

struct t_jed;

// A text with its history and the components that show it. It keeps the attribute "dirty" of its object, which is set
// whenever the text isn't as it was saved.
class JedTextEditor : juce::CodeDocument::Listener {
public:
    JedTextEditor(t_object* object, t_symbol* syntax);
    ~JedTextEditor() override;

    juce::String text() const { return m_document.getAllContent(); }
    void reset(const juce::String& text);        // without a history
    void replace(const juce::String& text);      // as one step of the history
    void showError(t_dictionary* error);         // beside its "line"
    void markSaved();
    void markChanged();      // the text counts as changed until it is saved

    juce::CodeDocument& document() { return m_document; }
    JedCodeEditorComponent& editor() { return m_component->editor; }
    JedCodeAnnotationComponent& component() { return *m_component; }

private:
    void codeDocumentTextInserted(const juce::String&, int) override { changed(); }
    void codeDocumentTextDeleted(int, int) override { changed(); }
    void changed();
    void updateDirty();

    t_object* m_object;
    bool m_is_saved_lost = false;      // no undoing leads back to what was saved
    bool m_is_resetting = false;
    juce::CodeDocument m_document;
    std::unique_ptr<juce::CodeTokeniser> m_tokeniser;
    std::unique_ptr<JedCodeAnnotationComponent> m_component;
};

class JedLineComponent : public juce::Component, juce::ChangeListener {
public:
    static constexpr int height = 20;

    JedLineComponent(t_jed* editor, JedTextEditor& record);
    ~JedLineComponent() override;
    void paint(juce::Graphics& g) override;

private:
    void mouseMove(const juce::MouseEvent& e) override;
    void mouseExit(const juce::MouseEvent&) override { pointAt(-1, false); }
    void mouseUp(const juce::MouseEvent& e) override;
    void changeListenerCallback(juce::ChangeBroadcaster*) override { updateCaret(); }
    void updateCaret();
    void pointAt(int line, bool is_over_error);
    juce::String errorText() const;
    int errorWidth(const juce::String& text) const;

    t_jed* m_editor;
    JedTextEditor& m_record;
    int m_pointer_line = -1;      // the first is 0
    int m_caret_line;
    bool m_is_over_error = false;
};

class JedFrameComponent : public juce::Component {
public:
    JedFrameComponent(t_jed* editor, t_symbol* syntax);

    void rebuild(t_symbol* syntax);      // with an empty text
    JedTextEditor& record() { return *m_record; }
    FindComponent& findBar() { return *m_find_bar; }
    JedLineComponent& status() { return *m_status; }
    void setFindBarVisible(bool is_visible);

    void resized() override;

private:
    t_jed* m_editor;
    std::unique_ptr<JedTextEditor> m_record;
    std::unique_ptr<FindComponent> m_find_bar;
    std::unique_ptr<JedLineComponent> m_status;
};
