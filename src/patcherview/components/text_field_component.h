// The text of a box. The text field object paints it; while it is edited, an editor stands in this component, and each change
// goes to the box at once. The end of an edit may replace or free the box, and this component with it.
#pragma once

#include <memory>

#include "patcherview/canvas/zoomable.h"
#include "patcherview/view/view.h"

class BoxComponent;
class TextfieldTextEditor;

class TextfieldComponent : public ZoomableComponent {
public:
    TextfieldComponent(BoxComponent& box, ViewTransform& transform, t_patcherview* view);
    ~TextfieldComponent() override;

    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void resized() override;
    void refresh();      // after the text or an attribute of the text field has changed
    void refreshClicks();

    bool isEditedWhenUnlocked() const;
    void beginEditing(const juce::KeyPress* key);      // with a first key or none
    void endEditing();
    bool hasChanged() const { return m_has_changed; }      // in the edit that goes on
    void setEditText(const char* text);
    TextfieldTextEditor* editor() const { return m_editor.get(); }      // null unless the text is being edited
    void textChanged(const juce::String& text, const juce::String& inserted);

    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;

private:
    t_object* field() const;
    void loadText(t_object* view);
    bool fixesWidth() const;
    void fitBoxToText();
    void commit();

    BoxComponent& m_box;
    t_patcherview* m_view;
    std::unique_ptr<TextfieldTextEditor> m_editor;
    bool m_has_changed = false;
    bool m_is_writing = false;      // the box is being given the editor's text
    bool m_click_started_edit = false;
};
