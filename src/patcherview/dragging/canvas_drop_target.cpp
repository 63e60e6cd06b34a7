#include "patcherview/dragging/canvas_drop_target.h"

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcherview/canvas/canvas_event.h"

t_object* CanvasDropTarget::getDragTarget() { return m_target_canvas.isClosed() ? nullptr : m_target_canvas.patcher; }
t_object* CanvasDropTarget::getDragView() { return m_target_canvas.view; }

t_pt CanvasDropTarget::getDropPlace(juce::Point<int> pixel)
{
    return m_target_canvas.componentToCanvasPoint(pixel.toFloat(), m_target_canvas.content);
}

// ---- files ----------------------------------------------------------------------------------------------------------

bool CanvasDropTarget::sendFiles(t_symbol* selector, const juce::StringArray& files, juce::Point<int> pixel)
{
    auto& canvas = m_target_canvas;
    CanvasEvent event(canvas, EVENTVARIANT_MOUSE);
    auto atoms = atoms_from_files(files);
    auto place = canvas.getLocalPoint(&canvas.content, pixel).toDouble();
    return !canvas.isClosed() && object_method(canvas.view, selector, place.x, place.y, int32_t(atoms.size()), atoms.data()) != 0;
}

bool CanvasDropTarget::isInterestedInFileDrag(const juce::StringArray& files)
{
    return sendFiles(sym::isinterestedinfiledrag, files, m_target_canvas.content.getMouseXYRelative());
}

void CanvasDropTarget::fileDragEnter(const juce::StringArray& files, int x, int y) { sendFiles(sym::dragenter, files, { x, y }); }
void CanvasDropTarget::fileDragMove(const juce::StringArray& files, int x, int y) { sendFiles(sym::dragmove, files, { x, y }); }

void CanvasDropTarget::fileDragExit(const juce::StringArray& files)
{
    sendFiles(sym::dragexit, files, m_target_canvas.content.getMouseXYRelative());
}

void CanvasDropTarget::filesDropped(const juce::StringArray& files, int x, int y)
{
    CanvasEvent event(m_target_canvas, EVENTVARIANT_MOUSE);
    sendFiles(sym::dropfiles, files, { x, y });
    fileDragExit(files);
}

// ---- the view's messages --------------------------------------------------------------------------------------------

static constexpr char interest[] = "isinterestedinfiledrag", entry[] = "dragenter", move[] = "dragmove", leaving[] = "dragexit",
                      drop[] = "dropfiles";

template<const char* Message> static t_word hand_to_owner(t_patcherview* v, double x, double y, int32_t count, t_atom* files)
{
    static auto* selector = gensym(Message);
    if (!is_object(v->owner))
        return 0;
    if (zgetfn(v->owner, selector))
        return object_method(v->owner, selector, v, x, y, count, files);
    return selector == sym::isinterestedinfiledrag && zgetfn(v->owner, sym::dropfiles);
}

void add_file_drag_messages(kiv::Class<t_patcherview>& c)
{
    c.raw<hand_to_owner<interest>>(interest)
        .raw<hand_to_owner<entry>>(entry)
        .raw<hand_to_owner<move>>(move)
        .raw<hand_to_owner<leaving>>(leaving)
        .raw<hand_to_owner<drop>>(drop);
}
