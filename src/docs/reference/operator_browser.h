// The boxes with which the reference bar shows the operators of a namespace: a title, a filter field, the list, and an area for
// details. They belong to the bar's patcher; all are null until the browser is built.
#pragma once

#include <kiv/jpatcher.h>

struct OperatorBrowser {
    // Makes the list anew, and the other boxes once. The owner hears the filter field and the links.
    void build(t_jpatcher* p, t_object* owner, t_symbol* class_namespace, t_dictionary* operators);
    void lay_out(t_object* view, bool shows_details) const;

    t_jbox* title = nullptr;
    t_jbox* caption = nullptr;
    t_jbox* list = nullptr;
    t_jbox* filter = nullptr;
    t_jbox* details = nullptr;
    t_jbox* panel = nullptr;

private:
    void make_frame(t_jpatcher* p, t_object* owner);
};
