// The search for boxes in one view. The find bar belongs to the window's frame, so tabs share it: the active view is its target.
// A locked view can't be searched; its "findmaster", if that answers "showfind", is the target in its place.
#pragma once

#include <kiv/queue.h>

#include <vector>

#include "patcherview/view/view.h"

class FindComponent;

class PatcherSearch {
public:
    explicit PatcherSearch(t_patcherview* view);
    ~PatcherSearch();
    static void add_messages(kiv::Class<t_patcherview>& c);

    bool can_show() const;
    bool show_bar(bool takes_keyboard);
    void find(const juce::String& text);      // shows the bar, too; a locked view isn't searched
    void hide_bar();
    t_object* target() const;      // of the bar; null while that is hidden
    bool can_step() const;         // there are matches to go to
    void schedule() { m_request.set(); }
    void patcher_changed();
    void activated();

    void run();
    void step(int direction);
    void select_all();
    void tinge_matches();
    void choose_subpatcher(double x, double y);

    FindComponent* bar() const;      // null without a frame

private:
    struct Subpatcher {
        t_jpatcher* patcher;
        int32_t matches;
    };

    PatcherFrameComponent* frame() const;
    void show_counts(FindComponent& bar) const;
    void select(std::vector<t_atom> boxes);

    t_patcherview* m_view;
    kiv::QueueElement m_request;
    juce::String m_text;
    std::vector<t_atom> m_matches;
    std::vector<Subpatcher> m_subpatchers;
    int m_current = -1;
};
