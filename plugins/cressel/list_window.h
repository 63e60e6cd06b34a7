// The class "cressel_win": a collection's window, a locked patcher with the table of its items, a search field and two lines of
// status. It frees itself when the user closes it. For the main thread.
#pragma once

#include "collection.h"

class ListBox;

class ListWindow : public kiv::Object {
public:
    static void set_up();
    static ListWindow* create(Collection* collection) { return kiv::make<ListWindow>(collection); }
    explicit ListWindow(Collection* collection);
    void closed();

    t_object* view() const { return m_view; }
    void bring_to_front();

    void clear_rows();
    void show_rows_from(size_t first);      // of the items that the search does not hide
    void show_all_rows();
    void show_counts(int32_t shown, int32_t total);
    void show_size(int64_t bytes);      // below 0: nothing

private:
    void make_boxes();
    void place_boxes();
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);
    void take_counts(t_symbol*, kiv::Atoms atoms);
    void take_files(t_object*, double, double, int32_t count, t_atom* files);
    void get_list_box(t_object** box);
    int32_t update_command(t_symbol* command, int32_t* is_handled);

    Collection* m_collection;
    t_jpatcher* m_patcher;
    t_object* m_view = nullptr;
    ListBox* m_list = nullptr;
    t_jbox *m_drop_area = nullptr, *m_search_field = nullptr, *m_bar = nullptr, *m_memory_text = nullptr, *m_count_text = nullptr;
};
