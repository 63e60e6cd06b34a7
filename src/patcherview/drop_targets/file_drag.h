// Files that another program drags, as a drag of our own: each is an item whose role is the kind of its file, such as
// "audiofile". So a box that takes such a file from one of our lists takes it from a file manager, too.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

struct t_jdrag;

class FileDrag {
public:
    explicit FileDrag(const juce::StringArray& files);
    ~FileDrag();
    FileDrag(const FileDrag&) = delete;
    FileDrag& operator=(const FileDrag&) = delete;

    // What a DragRecipient is given, with the pointer at this pixel of its component.
    juce::DragAndDropTarget::SourceDetails at(juce::Point<int> pixel) const;

private:
    t_jdrag* m_drag;
};
