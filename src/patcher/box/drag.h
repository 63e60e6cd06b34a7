// The drag behind t_jdrag. Its actions are gathered anew each time that a target is asked.
#pragma once

#include <kiv/box.h>
#include <kiv/jdrag.h>

#include <string>
#include <vector>

struct DropAction {
    std::string description;
    t_symbol* message;
    t_jbox* box;
    void* data;
};

struct t_jdrag : kiv::Object {
    static void set_up();
    t_jdrag();
    void closed();

    bool is_accepted_by(t_object* target, t_object* view);
    std::string described(const DropAction& action) const;      // with the first item's name
    void set_screen_place(int32_t x, int32_t y)
    {
        screen_x = x;
        screen_y = y;
    }

    std::vector<t_object*> items;
    std::vector<DropAction> actions;
    int32_t screen_x = 0, screen_y = 0;      // where a menu opens
    int32_t x = 0, y = 0;                    // the drop, in the target's coordinates
    int32_t selects = 1;                     // whether a box that is made becomes the selection
    t_jbox* box_place = nullptr;
    // What a target would do with one role, found by asking the target with an empty drag.
    struct Answer {
        t_symbol* role;
        t_symbol* action;
    };
    std::vector<Answer>* answers = nullptr;
    size_t answered = 0;
};

t_jdrag* jdrag_new();
void jdrag_additem(t_jdrag* drag, t_object* x);
std::vector<t_symbol*> jdrag_getitemnames(t_jdrag* drag);
t_symbol* jdrag_getitemfilename(int32_t index, t_jdrag* drag);      // without its folder, and a document's suffix

// A drag as the text that the window system carries. Only a live drag can be found again from its text.
std::string jdrag_tostring(t_jdrag* drag);
t_jdrag* jdrag_fromstring(const std::string& text);
std::string jdrag_newfromcolor(const t_jrgba& color);      // one drag for each colour, as long as the program runs

std::vector<t_jdrag::Answer> jdrag_queryacceptsdrag(t_object* x);

// Performs the action that the user chooses: from a menu when there are more than two; Alt picks the second of two.
void jdrag_performdrop(t_object* view, double x, double y, t_jdrag* drag, t_object* target);

// What a patcher does with a message or an attribute that is dropped on it; they answer the box that was made.
t_jbox* drop_message(t_object* patcher, t_jdrag* drag, int32_t index, void* view);
t_jbox* drop_attribute(t_object* patcher, t_jdrag* drag, int32_t index, void* view);

void jdrag_initclass();
