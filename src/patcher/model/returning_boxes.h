// The boxes that come back within one edit, by Undo, Redo, a mended text, or Paste after Cut, each with what it held. When an abstraction is
// among them, it starts once all of them are there, so clocks run and menus are full. But everything stands as it did:
//
// - They speak to each other alone, by cords and by names. Only an abstraction that says goodbye (it has a freebang in it) is heard under
//   the names that it speaks to: they heard that it went. So is one that was cut in another document.
// - A control among them keeps the value that it brought along, and sends that (box_starts_again, kiv/contents.h). So whatever is behind a
//   switch runs when the switch says so. Audio is everybody's, and stays as it is.
// - Afterwards each box gets again what it held just before the start, and how it was set. So does what they share by a name. Whenever the
//   start waits for the user, all of this holds as if it were over.
#pragma once

#include <kiv/jbox.h>

#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/messages/audience.h"

class ReturningBoxes : public Audience {
public:
    void add(t_jbox* b);
    void has_its_contents(t_jbox* b) { m_returned.insert(b); }      // one of them, or one within them
    void around_start(const std::function<void()>& start);
    bool are_from_elsewhere = false;                             // from another document: nobody here has heard them start
    void may_use_names(bool may) { m_may_use_names = may; }      // whoever starts next, to speak to others

    static ReturningBoxes* starting() { return static_cast<ReturningBoxes*>(present()); }      // on this thread; null for none
    void remember();
    void restore();

    bool includes(t_object* receiver, t_object* sender) const override;
    bool starts_again(t_object* x) const;

private:
    bool has_returned(t_object* x) const;
    const std::vector<t_symbol*>& kept_attributes_of(t_object* x);      // by documents; the same for each object of a class
    void remember_settings(t_jbox* b);
    void remember_settings_of(t_object* x);

    struct Setting {
        t_object* x;
        t_symbol* name;
        std::vector<t_atom> value;
    };
    std::vector<t_jbox*> m_boxes;
    std::unordered_set<t_jbox*> m_returned;      // these, and those within them that held something
    std::vector<t_object*> m_contents;           // of m_boxes, as they were just before the start
    std::vector<Setting> m_settings;             // the same of all boxes and the objects in them
    std::unordered_map<const t_class*, std::vector<t_symbol*>> m_kept_attributes;
    bool m_may_use_names = false;
};
