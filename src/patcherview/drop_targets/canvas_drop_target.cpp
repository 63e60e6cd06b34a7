#include "patcherview/drop_targets/canvas_drop_target.h"

#include "patcherview/canvas/canvas_event.h"

t_object* CanvasDropTarget::getDragTarget() { return m_target_canvas.isClosed() ? nullptr : m_target_canvas.patcher; }
t_object* CanvasDropTarget::getDragView() { return m_target_canvas.view; }

t_pt CanvasDropTarget::getDropPlace(juce::Point<int> pixel)
{
    return m_target_canvas.componentToCanvasPoint(pixel.toFloat(), m_target_canvas.content);
}

// ---- files ----------------------------------------------------------------------------------------------------------

bool CanvasDropTarget::sendFiles(const to_view::AboutFiles& message, const juce::StringArray& files, juce::Point<int> pixel)
{
    auto& canvas = m_target_canvas;
    CanvasEvent event(canvas, EVENTVARIANT_MOUSE);
    auto atoms = atoms_from_files(files);
    auto place = canvas.getLocalPoint(&canvas.content, pixel).toDouble();
    return !canvas.isClosed() && message(canvas.view, place.x, place.y, int32_t(atoms.size()), atoms.data());
}

bool CanvasDropTarget::isInterestedInFileDrag(const juce::StringArray& files)
{
    return sendFiles(to_view::isinterestedinfiledrag, files, m_target_canvas.content.getMouseXYRelative());
}

void CanvasDropTarget::fileDragEnter(const juce::StringArray& files, int x, int y)
{
    sendFiles(to_view::dragenter, files, { x, y });
}
void CanvasDropTarget::fileDragMove(const juce::StringArray& files, int x, int y)
{
    sendFiles(to_view::dragmove, files, { x, y });
}

void CanvasDropTarget::fileDragExit(const juce::StringArray& files)
{
    sendFiles(to_view::dragexit, files, m_target_canvas.content.getMouseXYRelative());
}

void CanvasDropTarget::filesDropped(const juce::StringArray& files, int x, int y)
{
    CanvasEvent event(m_target_canvas, EVENTVARIANT_MOUSE);
    sendFiles(to_view::dropfiles, files, { x, y });
    fileDragExit(files);
}

// ---- the view's messages --------------------------------------------------------------------------------------------

template<const auto& Message> static bool hand_to_owner(t_patcherview* v, double x, double y, int32_t count, t_atom* files)
{
    return Message(v->owner, v, x, y, count, files);
}

static bool is_interested(t_patcherview* v, double x, double y, int32_t count, t_atom* files)
{
    return to_view_owner::isinterestedinfiledrag.is_answered_by(v->owner)
        ? to_view_owner::isinterestedinfiledrag(v->owner, v, x, y, count, files)
        : to_view_owner::dropfiles.is_answered_by(v->owner);
}

void add_file_drag_messages(kiv::Class<t_patcherview>& c)
{
    c.on<is_interested>(to_view::isinterestedinfiledrag)
        .on<hand_to_owner<to_view_owner::dragenter>>(to_view::dragenter)
        .on<hand_to_owner<to_view_owner::dragmove>>(to_view::dragmove)
        .on<hand_to_owner<to_view_owner::dragexit>>(to_view::dragexit)
        .on<hand_to_owner<to_view_owner::dropfiles>>(to_view::dropfiles);
}
