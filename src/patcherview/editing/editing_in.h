// The editing controller of a view's patcher, for one edit that is made in this view: the controller shows there what it makes.
#pragma once

#include <utility>
#include <vector>

#include "core/object/object_range.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/view.h"

class EditingIn {
public:
    explicit EditingIn(t_patcherview* v)
        : controller(is_object(v->patcher) && !v->patcher->is_being_freed ? controller_of(v->patcher) : nullptr)
    {
        if (controller) {
            object_retain(controller);
            m_outer = std::exchange(controller->view, v);
        }
    }
    ~EditingIn()
    {
        if (controller) {
            controller->view = m_outer;
            object_release(controller);
        }
    }
    EditingIn(const EditingIn&) = delete;
    EditingIn& operator=(const EditingIn&) = delete;

    using Message = t_word (t_jpatchercontroller::*)(t_symbol*, kiv::Atoms);
    void send(Message message, t_symbol* selector, const std::vector<t_object*>& objects)
    {
        AtomList atoms(int32_t(objects.size()), objects.data());
        if (controller && !objects.empty())
            (controller->*message)(selector, atoms);
    }

    t_jpatchercontroller* const controller;      // null when the patcher has gone

private:
    t_object* m_outer = nullptr;
};

// The transaction of a gesture, which stays open from one event to the next.
class GestureTransaction {
public:
    explicit GestureTransaction(t_patcherview* view)
        : m_view(view)
    {
    }

    // Does nothing while it is open.
    void open(const std::string& name)
    {
        if (EditingIn editing(m_view); editing.controller && !std::exchange(m_is_open, true))
            editing.controller->begin(name.c_str());
    }
    void close() { end(&t_jpatchercontroller::end); }
    void cancel() { end(&t_jpatchercontroller::cancel); }      // takes back what was done in it

private:
    void end(int32_t (t_jpatchercontroller::*how)())
    {
        if (!std::exchange(m_is_open, false))
            return;
        if (EditingIn editing(m_view); editing.controller)
            (editing.controller->*how)();
    }

    t_patcherview* m_view;
    bool m_is_open = false;
};
