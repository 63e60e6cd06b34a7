// The box "inspector": the attributes of some objects as the rows of a data view. What it inspects is settled when it is made;
// its owner makes another box for other objects. Objects may notify it from any thread: it notes what has changed and shows that
// later, once, on the main thread, to which all the rest belongs.
#pragma once

#include <kiv/uibox.h>

#include <mutex>
#include <unordered_map>

#include "dataview/inspector/row.h"
#include "dataview/model/dataview.h"
#include "patcher/settings/to_inspected.h"

struct t_jpatchercontroller;

// Which rows are shown. The first four are the tabs, in their order.
enum InspectorView : int32_t { VIEW_BASIC, VIEW_COMMON, VIEW_RECENT, VIEW_ALL, VIEW_CATEGORY };

struct t_inspector : kiv::Box {
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_INLETSLAST | JBOX_GROWBOTH | JBOX_HILITE;

    // ---- rows, and what the objects say (inspector.cpp) -------------------------------------------------------------
    static void set_up();
    bool build(t_dictionary* d);
    void ready();
    void closed();

    t_attreditor* row_named(t_symbol* name) const;      // null when there is none
    t_attreditor* selected_row() const;
    void append_row(t_symbol* name, bool fromwrapped = false);
    void remove_row(t_symbol* name);
    void rename_row(t_attreditor* row, t_symbol* name);

    // ---- which rows are shown (views.cpp) ---------------------------------------------------------------------------
    void select_view(int32_t index);
    void select_category(t_symbol* name);
    void refill();                                  // shows the same view again, where it is scrolled to
    std::vector<t_symbol*> categories() const;      // sorted
    void open_only(t_symbol* category);

    // ---- changing values (editing.cpp): a whole change is one step to undo ------------------------------------------
    void begin_change(t_attreditor* row);
    void set_value(t_attreditor* row, kiv::Atoms value);
    void end_change();
    void change(t_attreditor* row, std::vector<t_atom> value);
    bool is_editing() const { return m_is_editing; }

    t_jdataview* dataview() const { return static_cast<t_jdataview*>(dv); }

    std::vector<t_object*> inspected;
    std::vector<t_object*> wrapped;      // the objects in the inspected boxes, when there are rows of theirs
    std::unordered_map<t_symbol*, t_attreditor*> rows;
    t_symbol* searchtext = sym::empty;
    t_object* owner = nullptr;      // is notified of each change that is not made through a patcher's controller
    int32_t untitledcount = 1;      // the number of the next instance attribute
    bool sorts_ascending = true;
    std::vector<t_atom> units;      // lent to the cell that asked last

    // ---- attributes, under their own names --------------------------------------------------------------------------
    t_object* dv = nullptr;
    t_object* controller = nullptr;      // the object whose window holds the box
    t_jrgba brgba { 1, 1, 1, 1 };
    t_jrgba frgba { 0.95, 0.95, 0.95, 1 };
    t_jrgba frgba2 { 0.65, 0.67, 0.75, 1 };
    double name_width = 160, name_minwidth = 100, name_maxwidth = 550;
    double attrname_width = 120, attrname_minwidth = 60, attrname_maxwidth = 450;
    double value_width = 180, value_minwidth = 100, value_maxwidth = 450;
    double rowheight = 18;
    int32_t top_inset = 0, bottom_inset = 0;
    t_symbol* clueclass = sym::inspector;
    char autosize = 0;
    char boxtarget = 0;      // changes go through the patcher's controller, and can be undone
    char attrvisible = 0;
    char cluelookupattr = 0;
    char showsaveable = 0;
    char objtype = 0;
    char savelasttab = 0;
    char modal = 0;      // a cell's editor has a window of its own open

private:
    struct Notice {
        t_symbol *message, *name;
        bool operator==(const Notice&) const = default;
    };

    void make_table();
    void make_rows();
    t_attreditor* make_row(t_symbol* name, bool fromwrapped);
    void fill_in_basic();
    void drop_rows();
    bool set_inspectees(kiv::Atoms atoms);
    void show_in(t_object* view);

    void notify(t_symbol* name, t_symbol* message, void* sender, void* data);
    void follow_own_attribute(t_symbol* name);
    void forget_object(t_object* x);
    void take_notices();
    void show_change(t_symbol* name);
    void reconsider_row(t_symbol* name);

    bool is_in_view(const t_attreditor& row, AttributeFilter common) const;
    void remember_view(t_symbol* name);

    int32_t m_view = -1;      // none until the owner selects one
    t_symbol* m_category = sym::empty;
    bool m_is_editing = false;
    t_jpatchercontroller* m_transaction = nullptr;      // retained while a change holds a transaction open in it

    std::mutex m_notices_lock;
    std::vector<Notice> m_notices;      // each once, the latest last
    kiv::QueueElement m_take_notices { this, kiv::method<&t_inspector::take_notices> };
};

// ---- views.cpp --------------------------------------------------------------------------------------------------------------
t_symbol* inspector_view_name(InspectorView view);      // translated; the common tab's is up to the owner
t_symbol* remembered_view(Inspectees objects);          // of the one object, else of their class; null for none
t_word name_sort(t_attreditor* a, t_attreditor* b);

// A category that is named after a drawing ("filter.svg") shows that beside the rest of its name.
struct CategoryLook {
    t_symbol* title;
    t_jsurface* icon;      // or null
};
CategoryLook category_look(t_symbol* category);

// ---- cells.cpp --------------------------------------------------------------------------------------------------------------
void add_cell_messages(kiv::Class<t_inspector>& c);
void update_font_panel(t_inspector* x);

// The text in an open cell.
bool is_cell_text_selected(t_inspector* x, int32_t is_open_enough);
void cut_cell_text(t_inspector* x);
void copy_cell_text(t_inspector* x);
void paste_cell_text(t_inspector* x);
