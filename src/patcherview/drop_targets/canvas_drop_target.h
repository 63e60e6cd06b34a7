// What is dropped on the canvas where no box takes it: the program's own drags go to the patcher, files to the view.
#pragma once

#include <kiv/box.h>

#include "patcher/model/to_view.h"
#include "patcherview/drop_targets/drag_recipient.h"
#include "patcherview/view/to_view_owner.h"

class PatcherComponent;
struct t_patcherview;

// A base of the canvas's content component, in whose pixels JUCE gives the places.
class CanvasDropTarget : public DragRecipient, public juce::FileDragAndDropTarget {
public:
    explicit CanvasDropTarget(PatcherComponent& canvas)
        : m_target_canvas(canvas)
    {
    }

    bool isInterestedInFileDrag(const juce::StringArray& files) override;
    void fileDragEnter(const juce::StringArray& files, int x, int y) override;
    void fileDragMove(const juce::StringArray& files, int x, int y) override;
    void fileDragExit(const juce::StringArray& files) override;
    void filesDropped(const juce::StringArray& files, int x, int y) override;

private:
    t_object* getDragTarget() override;
    t_object* getDragView() override;
    t_pt getDropPlace(juce::Point<int> pixel) override;
    bool sendFiles(const to_view::AboutFiles& message, const juce::StringArray& files, juce::Point<int> pixel);

    PatcherComponent& m_target_canvas;
};

// The view hands each of its messages about files to its owner.
void add_file_drag_messages(kiv::Class<t_patcherview>& c);
