// What one view shows of a code box: an editor with a text of its own, in a frame with a button that compiles.
#pragma once

#include "ui/editor/text_editor_frame.h"

void compile_code_of(t_object* box);      // of a "codebox"

class CodeBoxComponent : public juce::Component {
public:
    CodeBoxComponent(t_object* box, t_symbol* syntax);

    JedTextEditor record;

    void setMargin(int margin);
    void setZoom(double zoom);
    void setInsideBar(bool is_inside);      // there it has neither frame nor button

    void paint(juce::Graphics& g) override;
    void resized() override;
    void mouseMove(const juce::MouseEvent& e) override { setButtonState(isOnButton(e), m_is_pressed); }
    void mouseExit(const juce::MouseEvent&) override { setButtonState(false, m_is_pressed); }
    void mouseDown(const juce::MouseEvent& e) override { setButtonState(isOnButton(e), isOnButton(e)); }
    void mouseUp(const juce::MouseEvent& e) override;

private:
    float bandHeight() const { return 16 * m_zoom + 1; }
    bool isOnButton(const juce::MouseEvent& e) const;
    void setButtonState(bool is_hovered, bool is_pressed);
    void compile();
    void paintFrame(juce::Graphics& g);
    void paintButton(juce::Graphics& g);

    t_object* m_box;
    juce::Font m_unzoomed_font;
    int m_margin = 0;
    float m_zoom = 1;
    bool m_is_hovered = false;
    bool m_is_pressed = false;
    bool m_is_inside_bar = false;
};
