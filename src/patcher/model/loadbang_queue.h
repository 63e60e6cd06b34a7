// Patchers that wait for their "loadbang": they get it when everything that belongs to a load is there. A load may begin
// others; only the outermost one ends the waiting.
#pragma once

#include <kiv/loader.h>

#include <utility>
#include <vector>

#include "core/messages/working_for.h"
#include "patcher/model/returning_boxes.h"

inline char is_loadbang_always_sent = 0;      // whatever keys are down

void loadbang_unqueueobject(t_object* x);
void loadbang_clearqueue();
int32_t loadbang_sendtopatcher(t_jpatcher* p);      // subpatchers first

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

// A scope in which the boxes that are made were there before (box_is_copy, kiv/contents.h). Either they are copies: those from another
// patcher know by their ids only each other. Or they come back with their contents, by Undo and Redo (box_comes_back).
class CopyingBoxes {
public:
    enum Origin { NONE, SAME_PATCHER, ANOTHER_PATCHER, HISTORY };

    explicit CopyingBoxes(Origin origin = s_origin == NONE ? SAME_PATCHER : s_origin)
        : m_outer(std::exchange(s_origin, origin))
    {
        if (origin == HISTORY && m_outer != HISTORY)
            ++s_number;
    }
    ~CopyingBoxes() { s_origin = m_outer; }
    CopyingBoxes(const CopyingBoxes&) = delete;
    CopyingBoxes& operator=(const CopyingBoxes&) = delete;

    static Origin origin() { return s_origin; }                                 // NONE: a document that is opened, or a new box
    static int32_t number() { return s_origin == HISTORY ? s_number : 0; }      // of what comes back together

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
    friend void loadbang_unqueueobject(t_object* x);
    LoadsSetAside* m_outer;
    ReturningBoxes* m_starting;
    SpeakingTo m_everybody { nullptr };
    Edit* m_edit;
    CopyingBoxes::Origin m_copied_from;
    bool m_is_loading;
    t_object* m_newest;
    int32_t m_suspensions;
    bool m_is_dequeuing;
    static inline LoadsSetAside* s_innermost = nullptr;
};
