// One box on the canvas of one view: it paints the box's background and frame, and calls the methods by which the box's class
// draws the rest and hears of the mouse and the keyboard. Any of them may free the box, and this component with it: after a
// call out nothing here is touched without asking a safe pointer.
#pragma once

#include <vector>

#include "app/keys/input_method.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "patcherview/components/selectable.h"
#include "patcherview/drop_targets/drag_recipient.h"
#include "patcherview/view/view.h"
#include "ui/input/pointer_entry.h"

class PatcherComponent;
class TextfieldComponent;

class BoxComponent : public SelectableComponent,
                     public PointerEntry,
                     public juce::TooltipClient,
                     public DragRecipient,
                     public TypedComponent,
                     public juce::FileDragAndDropTarget {
public:
    BoxComponent(PatcherComponent& canvas, t_jbox* box);
    ~BoxComponent() override;

    t_object* getObject() const override { return m_box; }
    t_symbol* getObjectType() const override { return sym::box; }
    t_jbox* box() const { return m_box; }
    t_patcherview* view() const { return m_view; }
    PatcherComponent& canvas() const { return m_canvas; }
    t_rect rect() const;      // the box's own in this view, without the margin
    bool canBeSelected() const override;
    void selectionChanged(bool flag) override;
    static BoxComponent* findEnclosingBoxComponent(juce::Component* c);

    // ---- what the canvas hands on -----------------------------------------------------------------------------------
    void lockChanged();
    void presentationChanged();
    void refreshClicks();      // which parts of the box take clicks
    void refreshFocus();       // whether the box takes the keyboard
    void refreshBuffering();
    void redraw(double margin);      // the box itself, with so much around it, in canvas units
    // Asked once for each paint. A box that was redrawn before each of the last few is painted past its image, which would
    // be out of date before it is used again.
    bool keepsChanging();
    void invalidateFrame();
    void grabFocus();
    void setContainedComponent(juce::Component* c);      // takes it over
    juce::Component* containedComponent() const { return m_contained; }
    TextfieldComponent* textField() const { return m_text_field; }

    // ---- typing -----------------------------------------------------------------------------------------------------
    bool beginEditing(const juce::KeyPress* key);      // with a first key or none; false for a box that takes no text
    void endEditing();                                 // may free the box, and this component

    // ---- layers -----------------------------------------------------------------------------------------------------
    t_boxlayer* layer(t_symbol* name, bool creates);
    void invalidateLayers();
    bool removeLayer(t_symbol* name);

    // ---- geometry and painting (box_painting.cpp) --------------------------------------------------------------------
    t_rect getUnzoomedBounds() const override;
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void paintOverChildrenZoomed(juce::Graphics& g, const juce::AffineTransform& transform) override;
    void resized() override;
    void moved() override { layOutContained(); }
    int inset() const;      // the margin around the box, in whole pixels
    static constexpr double margin = 3;

    // ---- input (box_input.cpp) ---------------------------------------------------------------------------------------
    bool hitTest(int x, int y) override;
    juce::MouseCursor getMouseCursor() override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;
    void mouseMove(const juce::MouseEvent& e) override;
    void pointerEntered(const juce::MouseEvent& e) override;
    void mouseExit(const juce::MouseEvent& e) override;
    void mouseDoubleClick(const juce::MouseEvent& e) override;
    void mouseWheelMove(const juce::MouseEvent& e, const juce::MouseWheelDetails& wheel) override;
    bool keyPressed(const juce::KeyPress& key) override;
    bool isTypedInto() override;
    bool keyStateChanged(bool is_down) override;
    void focusOfChildComponentChanged(FocusChangeType cause) override;
    juce::String getTooltip() override;
    bool isInterestedInFileDrag(const juce::StringArray& files) override;
    void fileDragEnter(const juce::StringArray& files, int x, int y) override;
    void fileDragMove(const juce::StringArray& files, int x, int y) override;
    void fileDragExit(const juce::StringArray& files) override;
    void filesDropped(const juce::StringArray& files, int x, int y) override;
    BoxComponent* hintedBox();

private:
    struct Frame;

    t_object* getDragTarget() override { return m_box; }
    t_object* getDragView() override { return m_view; }
    void layOutContained();
    void callPaint(t_symbol* selector, juce::Graphics& g, t_jgraphics* context);
    void paintFrame(t_jgraphics* g, const Frame& f);
    void paintEditingMarks(t_jgraphics* g, const Frame& f);
    void noteFrame(const Frame& f);

    t_pt placeInBox(juce::Point<float> pixel) const;
    template<class Answer>
    Answer sendMouse(const to_box::Pointer<Answer>& message, juce::Point<float> place, const juce::ModifierKeys& modifiers);
    bool askForInteraction(const juce::MouseEvent& e);
    juce::Component* findContained(const juce::MouseEvent& e);
    bool forwardPress(const juce::MouseEvent& e, bool takes_focus);
    void releaseMouseTarget();
    void dragByDeltas(const juce::MouseEvent& e);
    void showFileDrag(bool is_over, t_symbol* message);
    bool sendKey(const to_box::Key& message, const juce::KeyPress& key, bool is_repeat = false);
    void releaseKeys();
    void reportFocus(bool has_focus);
    void enterTyped();

    PatcherComponent& m_canvas;
    t_patcherview* m_view;
    t_jbox* m_box;
    TextfieldComponent* m_text_field = nullptr;      // a child component, as is m_contained
    juce::Component* m_contained = nullptr;
    bool m_contained_takes_clicks = false;      // in a locked view
    bool m_contained_children_take_clicks = false;
    SafePointer<juce::Component> m_mouse_target;      // in the contained component: it gets the mouse in an unlocked view
    std::unique_ptr<juce::ComponentMovementWatcher> m_movement_watcher;
    std::vector<t_boxlayer*> m_layers;
    jbox_drawparams m_painted_background {}, m_painted_frame {};
    bool m_has_focus = false;      // as last reported to the box
    bool m_has_files_over = false;
    bool m_mouse_is_down = false;                             // the object got "mousedown" and waits for "mouseup"
    juce::Point<float> m_press_place, m_last_drag_place;      // on the screen, while the box hears of distances
    unsigned m_redraws = 0;                                   // a bit for each paint; the lowest is for the next one
};
