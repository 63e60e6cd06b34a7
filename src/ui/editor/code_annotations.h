// What stands around the text in an editor: the numbers of its lines on the left, and errors, each a mark beside its line and a
// text over it that a click on the mark shows and hides.
#pragma once

#include <memory>
#include <vector>

#include "ui/editor/code_editor.h"

class JedCodeAnnotationComponent;

class JedLineNumberComponent : public juce::Component {
public:
    explicit JedLineNumberComponent(const JedCodeEditorComponent& editor)
        : m_editor(editor)
    {
    }
    int wantedWidth() const;
    void paint(juce::Graphics& g) override;

private:
    int digits() const;

    const JedCodeEditorComponent& m_editor;
};

class JedCodeAnnotation {
public:
    JedCodeAnnotation(JedCodeAnnotationComponent& holder, int line, const juce::String& text);
    void place();      // hides the mark when its line is scrolled away

private:
    struct JedCodeAnnotationButtonComponent : juce::Component {
        explicit JedCodeAnnotationButtonComponent(JedCodeAnnotation& annotation)
            : annotation(annotation)
        {
        }
        void paint(juce::Graphics& g) override;
        void mouseUp(const juce::MouseEvent& e) override;

        JedCodeAnnotation& annotation;
    };
    struct JedCodeAnnotationLineComponent : juce::Component {
        explicit JedCodeAnnotationLineComponent(JedCodeAnnotation& annotation)
            : annotation(annotation)
        {
        }
        void paint(juce::Graphics& g) override;
        bool hitTest(int, int) override { return false; }

        JedCodeAnnotation& annotation;
    };

    JedCodeAnnotationComponent& m_holder;
    int m_line;      // the first is 1
    juce::String m_text;
    bool m_is_expanded = true;
    JedCodeAnnotationButtonComponent m_mark { *this };
    JedCodeAnnotationLineComponent m_overlay { *this };
};

class JedCodeAnnotationComponent : public juce::Component {
public:
    JedCodeAnnotationComponent(juce::CodeDocument& document, juce::CodeTokeniser* tokeniser, t_object* owner);

    void setFont(const juce::Font& font);
    void addAnnotation(int line, const juce::String& text);
    void removeAnnotations() { m_annotations.clear(); }
    size_t annotationCount() const { return m_annotations.size(); }
    void update();      // the text changed or scrolled
    void resized() override;

    JedCodeEditorComponent editor;
    JedLineNumberComponent line_numbers { editor };

private:
    std::vector<std::unique_ptr<JedCodeAnnotation>> m_annotations;
};
