// The box "preset": a grid of little lamps, one for each slot. A click recalls its objects' stored state, a click with Shift
// stores it anew. A box that is bound to a named storage object passes all that on, and only shows which slots are used.
#pragma once

#include <kiv/geometry.h>
#include <kiv/held_writes.h>
#include <kiv/jgraphics.h>
#include <kiv/uibox.h>

#include <atomic>
#include <string>

#include "core/containers/dictionary.h"
#include "objects/visual/preset_slots.h"
#include "patcher/model/patcher.h"

class PresetBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_INLETSLAST | JBOX_GROWBOTH | JBOX_BACKGROUNDLAYER;
    static void set_up();

    void build(t_dictionary*);
    void closed();

private:
    // ---- messages
    void bang() { recall(m_current); }
    void take_int(int32_t number);
    void take_float(double number);
    void take_list(t_symbol*, kiv::Atoms) { bang(); }
    void store(int32_t number);
    void clear(int32_t number);
    void clear_all();
    void read(t_symbol*, kiv::Atoms atoms);
    void write(t_symbol*, kiv::Atoms atoms);
    void set_file_type(kiv::Optional<t_symbol*> name) { m_file_type = name; }
    void save(t_jbox*, t_dictionary* d);
    void find_targets();
    void loadbang();
    void take_new_ids(const SymbolMap* ids, bool are_all) { m_slots.take_new_ids(*ids, are_all); }
    void notify(t_symbol* name, t_symbol* message, void* sender, void* data);
    void assist(void*, int32_t kind, int32_t index, char* text);

    // ---- storing and recalling
    class Recall;
    bool is_recalling() const;      // on this thread: what it stores meanwhile comes from a box that was recalled
    int32_t current_or_first();
    void recall(int32_t number);
    template<class Ask> void collect(PresetSlots& answers, Ask ask);
    void ask(t_object* x, PresetSlots& answers);
    void ask_all_boxes(PresetSlots& answers);

    // ---- files and the storage object
    void read_file(t_symbol*, kiv::Atoms atoms);
    void take_from_file(kiv::Atoms data);
    void write_chosen(t_symbol*, kiv::Atoms atoms);
    int32_t write_named(t_symbol* file, const OwnedDictionary& slots);
    OwnedDictionary slots_for_file(int32_t number);      // 0: all of them
    t_object* storage() const { return m_storage.get(); }
    bool send_to_storage(t_symbol* selector, kiv::Atoms atoms);      // false when there is no storage object
    void bind(t_symbol* name);
    void unbind();
    void set_storage(kiv::Atoms atoms);
    void set_data(kiv::Atoms slots);
    std::vector<PresetSlots::Slot> slots();
    void set_slots(const std::vector<PresetSlots::Slot>& slots);

    // ---- the grid (preset_drawing.cpp)
    enum State { CLICKED, ACTIVE, STORED, EMPTY };
    struct Lamps {      // up to, and without, the end of each
        int32_t first_column, end_column, first_row, end_row;
    };
    struct Grid {
        Lamps within(const t_rect& seen) const;
        t_rect place(int32_t number) const;
        int32_t columns, rows, margin, step, size;
    };
    Grid grid(const t_rect& box) const;
    int32_t number_at(void* view, t_pt point);
    State state(int32_t number) const;
    void paint(void* view);
    void paint_label(t_jgraphics* g, const t_rect& lamp, const t_rect& box);
    t_rect label_place(const t_rect& lamp, const t_rect& box, double width, double height) const;
    std::string label(int32_t number) const;
    void get_draw_parameters(void* view, jbox_drawparams* parameters);
    void press(void* view, t_pt point, int32_t modifiers);
    void release(void* view, t_pt point, int32_t modifiers);
    void move(void* view, t_pt point, int32_t modifiers);
    void leave(void* view, t_pt point, int32_t modifiers);
    void hover(int32_t number);

    PresetSlots m_slots;
    kiv::HeldWrites<PresetBox, OwnedDictionary> m_writes { this, &PresetBox::write_named };
    int32_t m_current = 0;
    int32_t m_clicked = 0;
    int32_t m_hovered = 0;
    bool m_stores_on_release = false;
    std::atomic<bool> m_has_lost_targets = false;      // the slots came from a document
    t_symbol* m_file_type = sym::empty;
    t_symbol* pattrstorage = sym::empty;
    WeakPointer m_storage;
    t_outlet* m_asked;
    t_outlet* m_recalled;
    t_outlet* m_left_out;
    t_outlet* m_stored;

    char embed;
    char showtrack;
    int32_t bubblesize, margin, spacing;
    double bgcolor[4], bordercolor[4], textcolor[4], circlecolor[4], emptycolor[4];
    double stored1[4], stored2[4], active1[4], active2[4], clicked1[4], clicked2[4];      // from the top down
};
