// Every change that a user makes to a patcher is a message to its editing controller; patcher/box/edit_message.h tells what each
// carries, and how it names boxes and cords; what names nothing is passed over. The controller records, as other such messages, how to
// restore what is there, and then makes the change; a gesture that opens a transaction around its messages is one step to undo. Whoever
// changes boxes or cords another way can't be undone.
#pragma once

#include <kiv/editing.h>

#include <string>
#include <unordered_set>
#include <vector>

#include "core/atoms/atom.h"
#include "core/containers/dictionary.h"
#include "core/object/object.h"
#include "patcher/box/insertion.h"
#include "patcher/box/sets.h"
#include "patcher/document/contents.h"
#include "patcher/model/edit.h"
#include "patcherview/editing/undo.h"

using Objects = std::span<t_object* const>;

struct t_jpatchercontroller : kiv::Object {
    static t_jpatchercontroller* create(t_jpatcher* p) { return kiv::make<t_jpatchercontroller>(p); }
    static void set_up();
    explicit t_jpatchercontroller(t_jpatcher* p);
    void closed();

    // ---- transactions: only the outermost reaches the history and the views -----------------------------------------
    int32_t begin(const char* name);
    int32_t end();
    int32_t cancel();      // takes back what was done in the innermost one
    bool is_editing() const { return !m_transactions.empty(); }
    std::string transaction_name() const { return is_editing() ? m_transactions.front()->name : ""; }      // the outermost
    bool is_replaying() const { return history->is_replaying() || m_is_cancelling; }

    int32_t can_undo() const { return history->top_undo() != nullptr; }
    int32_t can_redo() const { return history->top_redo() != nullptr; }
    const char* undo_name() const { return can_undo() ? history->top_undo()->name.c_str() : nullptr; }
    const char* redo_name() const { return can_redo() ? history->top_redo()->name.c_str() : nullptr; }
    int32_t serial_number() const { return can_undo() ? history->top_undo()->serialnumber : 0; }
    int32_t undo() { return replay(&t_jundo::undo); }
    int32_t redo() { return replay(&t_jundo::redo); }
    void copy_history();

    // ---- what atoms name --------------------------------------------------------------------------------------------
    t_object* object_in(const t_atom& atom);      // a box or cord of this patcher, or null
    t_jbox* box_in(const t_atom& atom);
    std::vector<t_jbox*> boxes_in(kiv::Atoms atoms);
    std::vector<t_jpatchline*> cords_in(kiv::Atoms atoms);
    std::vector<t_object*> objects_in(kiv::Atoms atoms);

    // ---- recording what is there now (controller_records.cpp), in the innermost transaction --------------------------
    t_jundo_commandgroup& open_group() { return *m_transactions.back(); }
    void record_rects(t_symbol* which, Boxes boxes);      // the first in a transaction counts, and later ones do nothing
    void record_attribute(t_symbol* name, Objects objects);
    void shorten_move(t_jundo_commandgroup& group);
    void record_order(Boxes boxes);
    void record_cords(t_jundo_commandgroup& group, const std::vector<t_jpatchline*>& cords);
    // How to make them again with their cords, and with what they hold unless that is added later.
    void record_removal(t_jundo_commandgroup& group, Boxes boxes, bool with_contents = true);
    void record_insertion(Boxes boxes);      // how to remove them
    void record_text(t_jundo_commandgroup& group, t_jbox* b);
    void record_dependencies();

    // ---- boxes, attributes and the order of boxes (controller_boxes.cpp) ---------------------------------------------
    t_word change_rects(t_symbol* how, kiv::Atoms atoms);
    t_word set_rect(t_symbol*, kiv::Atoms atoms);
    t_word remove_boxes(t_symbol*, kiv::Atoms atoms);
    t_word swap_contents(t_symbol*, kiv::Atoms atoms);
    t_word set_attribute(t_symbol*, kiv::Atoms atoms);
    t_word set_patcher_attribute(t_symbol*, kiv::Atoms atoms);
    t_word set_flag(t_symbol* command, kiv::Atoms atoms);
    t_word fix_width(t_symbol*, kiv::Atoms atoms);
    t_word set_order(t_symbol*, kiv::Atoms atoms);
    t_word change_order(t_symbol* how, kiv::Atoms atoms);
    t_word change_layer(t_symbol* how, kiv::Atoms atoms);
    void change_attribute(const std::string& title, t_symbol* name, kiv::Atoms values, kiv::Atoms objects);

    // ---- cords (controller_cords.cpp) --------------------------------------------------------------------------------
    t_word make_cords(t_symbol*, kiv::Atoms atoms);
    t_word remove_cords(t_symbol*, kiv::Atoms atoms);
    t_word complete_connection(t_symbol*, kiv::Atoms atoms);
    t_word straighten(t_symbol* how, kiv::Atoms atoms);

    // ---- for gestures: the first two only record, before somebody moves things himself ------------------------------
    void save_rects(t_symbol* which, Boxes boxes);
    void save_midpoints(Objects cords);
    int32_t remove_segment(t_jpatchline* l, int32_t index);
    int32_t move_segment(t_jpatchline* l, bool is_recorded, int32_t index, double dx, double dy);

    // ---- typed text, and what the document needs (controller_text.cpp) -----------------------------------------------
    void begin_text(t_jbox* b);
    t_word enter_text(t_symbol*, kiv::Atoms atoms);
    t_word add_dependency(t_symbol*, kiv::Atoms atoms);
    t_word set_dependency(t_symbol*, kiv::Atoms atoms);
    t_word remove_dependency(t_symbol*, kiv::Atoms atoms);
    t_word restore_dependencies(t_symbol*, kiv::Atoms atoms);

    // ---- new boxes (insertion.cpp) ----------------------------------------------------------------------------------
    void arrange_new(int32_t flags, const std::vector<t_jbox*>& boxes);      // which are there, and can't be undone yet
    void avoid_overlap(Boxes boxes);
    void move_by(Boxes boxes, t_symbol* which, double dx, double dy);
    t_word insert(t_symbol*, kiv::Atoms atoms);
    t_word replace(t_symbol*, kiv::Atoms atoms);
    t_word duplicate(t_symbol*, kiv::Atoms atoms);
    int32_t paste_dictionary(t_dictionary* d, int32_t flags);
    int32_t paste_old_text(t_binbuf* text, bool is_whole, int32_t flags);

    // ---- in line (arrangement.cpp) ----------------------------------------------------------------------------------
    t_word align(t_symbol*, kiv::Atoms atoms);
    t_word distribute(t_symbol*, kiv::Atoms atoms);
    t_word line_up(t_symbol*, kiv::Atoms atoms);

    // ---- the clipboard and files (pasting.cpp) ----------------------------------------------------------------------
    t_word copy(t_symbol* how, kiv::Atoms atoms);
    t_word cut(t_symbol*, kiv::Atoms atoms);
    t_word paste(t_symbol*, kiv::Atoms atoms);
    t_word paste_replace(t_symbol*, kiv::Atoms atoms);
    t_word disable_offset(t_symbol*, kiv::Atoms atoms);
    int32_t paste_at(t_pt point);      // with the corner of what is pasted there
    void paste_file_at(t_symbol* name, t_pt point);

    // A scope in which the boxes on the clipboard are made. What was cut comes back with what it held.
    class Pasting {
    public:
        explicit Pasting(const t_jpatchercontroller* c);      // null for a new patcher

    private:
        KeptObject m_cut;      // another copy may be made while the new boxes ask the user something
        CopyingBoxes m_copying;
        ContentsToCome m_held;
    };

    t_jpatcher* patcher;
    t_jundo* history;
    t_object* view = nullptr;      // that hears of the transactions, and shows what is new; without one all of the patcher's hear
    bool edits_after_insert = false;      // the next new box, if one can type into it
    t_pt place_point {};                  // where boxes go that are inserted with AT_PLACE

private:
    template<class Load> int32_t paste_with(const char* title, int32_t flags, Load load);

    void place(t_jbox* b, t_symbol* which, double x, double y);

    t_pt m_paste_offset {};
    bool m_is_offset_given = false;      // the patcher's paste offset is somebody else's

    static CopyingBoxes::Origin origin_of_copy(const t_jpatchercontroller* c);      // of what the clipboard holds
    static inline t_jpatchercontroller* s_copied_from = nullptr;                    // the last copy; null once this has gone
    static inline std::string s_copied_text;
    static inline t_dictionary* s_cut = nullptr;      // what the boxes held, by their ids, when the last copy was a cut

    int32_t replay(int32_t (t_jundo::*step)());
    void forget_text();

    std::vector<t_jundo_commandgroup*> m_transactions;      // the innermost is the last
    std::unordered_set<t_symbol*> m_recorded_rects[2];      // of boxes with these ids, in this transaction
    bool m_is_cancelling = false;
    t_jundo_commandgroup* m_box_before = nullptr;      // while its text is edited
    t_jundo_commandgroup* m_text_before = nullptr;
    t_symbol* m_edited_box = nullptr;
    double m_height_elsewhere = 0;      // in the other view, before it was typed into
};

// The controller stays until the edit is over, even when the edit frees its patcher.
class Transaction {
public:
    Transaction(t_jpatchercontroller* c, const std::string& name);
    ~Transaction();
    int32_t end();
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;

private:
    t_jpatchercontroller* m_controller;
    Edit m_edit;
    ReplacedByEdit m_replaced;
    bool m_is_open = true;
};

// The boxes that a patcher makes while this lives. A capture around it gets them, too.
class NewBoxes {
public:
    explicit NewBoxes(t_jpatcher* p);
    ~NewBoxes();
    std::vector<t_jbox*> boxes() const;
    NewBoxes(const NewBoxes&) = delete;
    NewBoxes& operator=(const NewBoxes&) = delete;

private:
    t_jpatcher* m_patcher;
    std::optional<std::vector<t_jbox*>> m_outer;
};

// What the user reads in the menu: the label of a step, of a command, or of a menu and its command.
std::string transaction_label(t_symbol* key);
std::string command_label(t_symbol* command);
std::string menu_label(t_symbol* menu, t_symbol* command);

t_symbol* name_in(const t_atom& atom);      // a symbol's or string's; else the empty symbol
std::vector<t_jbox*> from_back_to_front(t_jpatcher* p, Boxes boxes);
std::vector<t_jbox*> from_front_to_back(t_jpatcher* p, Boxes boxes);
t_dictionary* dictionary_of(t_jpatcher* p, Boxes boxes);      // as it is copied: with the cords among them
AtomList& operator<<(AtomList& list, Boxes boxes);

t_jpatchercontroller* as_controller(void* x);      // null when it is none
t_jpatchercontroller* controller_of(t_jpatcher* p);
