#include "dataview/table/cell_editor.h"

#include "dataview/table/component.h"

static juce::TextEditor* editor_within(juce::Component& parent)
{
    if (auto* label = dynamic_cast<juce::Label*>(&parent))
        return label->getCurrentTextEditor();
    for (auto* child : parent.getChildren())
        if (auto* editor = editor_within(*child))
            return editor;
    return nullptr;
}

juce::TextEditor* open_cell_editor(t_jdataview* dv)
{
    return dv->components.empty() ? nullptr : editor_within(*dv->components[0]);
}
