// The scopes of an edit, which tell the code within them what goes on. They are the main thread's. From the outside in:
//
// - Transaction (patcherview/editing/controller.h): this is one step for Undo. The editor's controller opens it, with an Edit in it.
// - ReplacedByEdit (patcher/document/contents.h): that step keeps what names held before. It is a part of Transaction.
// - Edit: these changes belong together, and new abstractions start at their end. Whoever makes or changes boxes opens it.
// - CopyingBoxes: the new boxes were there before. Undo, Redo, Paste and Duplicate open it, and whoever mends a text.
// - ContentsToCome (patcher/document/contents.h): the new box held this. Whoever makes a box again opens it.
// - Loading: a document is read, and maybe others for it. The loader opens it.
// - WritingForEditor (patcher/document/references.h): boxes are written as they were typed, for the history and the clipboard.
//
// Whoever waits for the user opens LoadsSetAside, within which none of this holds. Whom those reach that come back with an edit, while they
// start, is told in patcher/model/returning_boxes.h.
#pragma once

#include <kiv/object.h>

#include <utility>
#include <vector>

#include "core/messages/working_for.h"
#include "patcher/model/loadbang_queue.h"
#include "patcher/model/returning_boxes.h"
#include "system/scheduler/scheduler.h"

// A load that is over. All of its objects are retained.
struct FinishedLoad {
    t_object* made;
    std::vector<t_object*> others;      // that were waiting: documents it opened, and those of a suspension
};

// A scope around a change of a patcher: all of what a person, a script, Undo or the clipboard does at once. An abstraction that is
// made within it gets its loadbang when the outermost one ends, since it then has its box, its cords and its parameters' hub.
class Edit {
public:
    explicit Edit(t_jpatcher* p);
    ~Edit();
    Edit(const Edit&) = delete;
    Edit& operator=(const Edit&) = delete;

    static ReturningBoxes* returning() { return s_outermost ? &s_outermost->m_returning : nullptr; }

private:
    friend class Loading;
    friend class LoadsSetAside;
    WorkingFor m_edited;
    bool m_is_outermost;
    std::vector<FinishedLoad> m_loads;
    ReturningBoxes m_returning;
    static inline Edit* s_outermost = nullptr;
};

// A scope in which the boxes that are made were there before (box_is_copy, kiv/contents.h). Either they are copies, or they come back with
// their contents (box_comes_back): they were cut and are pasted, or Undo and Redo make them. Those from another patcher know by their ids
// only each other.
class CopyingBoxes {
public:
    enum Origin { NONE, SAME_PATCHER, ANOTHER_PATCHER, CUT_HERE, CUT_ELSEWHERE, HISTORY };

    explicit CopyingBoxes(Origin origin = s_origin == NONE ? SAME_PATCHER : s_origin)
        : m_outer(std::exchange(s_origin, origin))
    {
        if (come_back() && m_outer < CUT_HERE)
            ++s_number;
    }
    ~CopyingBoxes() { s_origin = m_outer; }
    CopyingBoxes(const CopyingBoxes&) = delete;
    CopyingBoxes& operator=(const CopyingBoxes&) = delete;

    static Origin origin() { return s_origin; }      // NONE: a document that is opened, or a new box
    static bool come_back() { return s_origin >= CUT_HERE; }
    static bool were_cut() { return s_origin == CUT_HERE || s_origin == CUT_ELSEWHERE; }
    static bool are_from_elsewhere() { return s_origin == ANOTHER_PATCHER || s_origin == CUT_ELSEWHERE; }
    static int32_t number() { return come_back() ? s_number : 0; }      // of what comes back together

private:
    friend class LoadsSetAside;
    Origin m_outer;
    static inline Origin s_origin = NONE;
    static inline int32_t s_number = 0;
};

// A scope around the loading of a document.
class Loading {
public:
    Loading();
    ~Loading();
    Loading(const Loading&) = delete;
    Loading& operator=(const Loading&) = delete;

    static bool is_in_progress() { return s_is_in_progress; }
    void has_made(t_object* x) { m_made = x; }

private:
    friend class LoadsSetAside;
    HoldUp m_opening;
    bool m_is_outermost;
    t_object* m_made = nullptr;
    static inline bool s_is_in_progress = false;
};

// A scope in which the present edit and load are set aside, with all that waits for their end: others may begin and end.
class LoadsSetAside {
public:
    LoadsSetAside();
    ~LoadsSetAside();
    LoadsSetAside(const LoadsSetAside&) = delete;
    LoadsSetAside& operator=(const LoadsSetAside&) = delete;

private:
    ReturningBoxes* m_starting;
    SpeakingTo m_everybody { nullptr };
    Edit* m_edit;
    CopyingBoxes::Origin m_copied_from;
    bool m_is_loading;
    OwnLoadbangQueue m_queue;
};
