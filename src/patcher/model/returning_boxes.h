// The boxes that come back within one edit, by Undo, Redo or a mended text, each with what it held. When an abstraction is among them,
// its loadbang runs over all that. So it starts once all of them are there, but before they have their cords to others, and then each
// box gets again what it held and how it was set: a loadbang starts clocks and fills menus, but changes no level and no colour, neither in
// these boxes nor elsewhere. What they share by a name is then as it was just before the start.
#pragma once

#include <kiv/jbox.h>

#include <unordered_map>
#include <vector>

struct t_jpatchline;

class ReturningBoxes {
public:
    ReturningBoxes() = default;
    ~ReturningBoxes();
    ReturningBoxes(const ReturningBoxes&) = delete;
    ReturningBoxes& operator=(const ReturningBoxes&) = delete;

    void add(t_jbox* b, t_object* contents);      // which it has already; null when it holds nothing
    void before_start();
    void after_start();

private:
    void cut_cords_to_others();
    void join_cords_to_others();
    const std::vector<t_symbol*>& kept_attributes_of(t_object* x);      // by documents; the same for each object of a class
    void remember_settings(t_jbox* b);
    void remember_settings_of(t_object* x);
    void restore_settings();

    struct Returning {
        t_jbox* box;
        t_object* contents;
    };
    struct Setting {
        t_object* x;
        t_symbol* name;
        std::vector<t_atom> value;
    };
    std::vector<Returning> m_boxes;
    std::vector<Setting> m_settings;      // of all boxes and the objects in them, as they were just before the start
    std::unordered_map<const t_class*, std::vector<t_symbol*>> m_kept_attributes;
    std::vector<t_jpatchline*> m_cut;
    std::vector<t_object*> m_before;      // what the boxes held just before the start
};
