// A component on which the program's own drags (kiv/jdrag.h) can be dropped. JUCE's calls become messages to an object. A
// description that names no live drag is ignored.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/geometry.h>
#include <kiv/object.h>

#include <vector>

#include "patcher/box/to_drag_target.h"

class DragRecipient : public juce::DragAndDropTarget {
public:
    bool isInterestedInDragSource(const SourceDetails& source) override;
    void itemDragEnter(const SourceDetails& source) override;
    void itemDragMove(const SourceDetails& source) override;
    void itemDragExit(const SourceDetails& source) override;
    void itemDropped(const SourceDetails& source) override;

protected:
    virtual t_object* getDragTarget() = 0;
    virtual t_object* getDragView() = 0;
    virtual t_pt getDropPlace(juce::Point<int> pixel) { return { double(pixel.x), double(pixel.y) }; }

private:
    t_jdrag* dragOf(const SourceDetails& source);
    void send(const to_drag_target::Movement& message, const SourceDetails& source);
};

std::vector<t_atom> atoms_from_files(const juce::StringArray& files);      // one symbol for each, in composed form
