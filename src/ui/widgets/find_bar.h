// The line above a text or a patcher in which the user types what to look for. It searches nothing itself: its target hears
// of all that the user does, and searches.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/object.h>

#include "ui/widgets/to_find_target.h"

class FindComponent;

class FindComponentTextEditor : public juce::TextEditor {
public:
    FindComponentTextEditor();
    void paint(juce::Graphics& g) override;
};

class FindComponentLabel : public juce::Label {
public:
    FindComponentLabel(FindComponent& bar, const char* name, to_find_target::ResultsClick message, bool is_bold);
    void mouseDown(const juce::MouseEvent&) override;

private:
    FindComponent& m_bar;
    to_find_target::ResultsClick m_message;
};

class FindComponent : public juce::Component, juce::TextEditor::Listener, juce::Button::Listener {
public:
    static constexpr int height = 26;

    explicit FindComponent(bool shows_select_all);

    void setTarget(t_object* target) { m_target = target; }
    t_object* target() const { return m_target; }
    void setSelectAllShown(bool is_shown);
    void setNavigationEnabled(bool is_enabled);
    bool isNavigationEnabled() const { return m_next.isEnabled(); }

    juce::String getSearchText() const { return m_text.getText(); }
    void setSearchText(const juce::String& text) { m_text.setText(text, false); }
    void takeFocus();      // with all of the text selected

    void setTopResultsText(const juce::String& text);
    void setSubpatcherResultsText(const juce::String& text);

    int32_t flags = 0;      // kept for whoever searches

    void paint(juce::Graphics& g) override;
    void resized() override;

private:
    void notifyTarget(const to_find_target::Action& message);
    void textEditorTextChanged(juce::TextEditor&) override { notifyTarget(to_find_target::findtextchanged); }
    void textEditorReturnKeyPressed(juce::TextEditor&) override { notifyTarget(to_find_target::findreturnkeypressed); }
    void textEditorEscapeKeyPressed(juce::TextEditor&) override { notifyTarget(to_find_target::finddoneclicked); }
    void buttonClicked(juce::Button* button) override;

    t_object* m_target = nullptr;
    FindComponentTextEditor m_text;
    juce::TextButton m_select_all, m_previous, m_next, m_done;
    FindComponentLabel m_top_results, m_subpatcher_results;
};
