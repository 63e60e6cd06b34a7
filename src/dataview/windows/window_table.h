// The table of a tool window is a data view that fills the window through a box. The class of that box derives from
// TableBox<itself, the id of a row>, is described with TableClass, and says what the table holds:
//
//     void fill(t_jdataview* table);                             adds the columns and the first rows
//     std::string text(t_symbol* column, Row row);
//     std::vector<t_atom> value(t_symbol* column, Row row);      only for cells that are set and columns that hold numbers
//     CellMenu menu(t_symbol* column, Row row);                  only where cells are menus
#pragma once

#include <kiv/translation.h>
#include <kiv/uibox.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/base/post.h"
#include "dataview/model/dataview.h"
#include "patcher/box/to_box.h"

// The client frees it.
t_jdataview* make_window_table(t_object* client, double row_height, t_symbol* fontname, double fontsize);

// Each colour is red, green, blue and alpha, as a colour attribute keeps it.
void set_row_colors(t_jdataview* table, const t_jrgba& first, const t_jrgba& second, const t_jrgba& selected);

// The label is translated. The user can drag the column to any width from `least` to `most`.
t_jcolumn* add_sized_column(t_jdataview* table, t_symbol* name, const char* label, int32_t width, int32_t least, int32_t most);

struct CellMenu {
    struct Item {
        Item(const char* label, bool is_enabled = true)      // translated; "-" is a line
            : Item(as_atom(gensym_tr(label)), is_enabled)
        {
        }
        Item(t_atom text, bool is_enabled = true)
            : text(text)
            , is_enabled(is_enabled)
        {
        }
        t_atom text;
        bool is_enabled;
    };

    // Answers "getcellmenu".
    void copy_to(int32_t* count, t_atom* texts, char** enabled, int32_t* ticked_item) const;

    std::vector<Item> items;
    int32_t ticked = -1;
};

template<class Self, class RowId> class TableBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_INLETSLAST | JBOX_GROWBOTH;

    void ready()
    {
        if (dv)
            return;
        auto* table = make_window_table(this, rowheight, fontname, fontsize);
        dv = table;
        self().fill(table);
    }
    void closed() { object_free(std::exchange(dv, nullptr)); }
    t_jdataview* dataview() const { return static_cast<t_jdataview*>(dv); }

    t_object* dv = nullptr;
    double rowheight = 18;

private:
    template<class T> friend class TableClass;

    Self& self() { return static_cast<Self&>(*this); }
    void show_in(t_object* view)
    {
        ready();      // a view that is open already hears of the box first
        jdataview_patchervis(dataview(), view, this);
    }
    void hide_in(t_object* view) { jdataview_patcherinvis(dataview(), view); }

    void get_text(t_symbol* column, RowId row, char* text, int32_t size)
    {
        text[cut_text(self().text(column, row), size_t(size) - 1).copy(text, size_t(size) - 1)] = 0;
    }
    void get_value(t_symbol* column, RowId row, int32_t* count, t_atom* atoms)
    {
        auto value = self().value(column, row);
        *count = std::min(*count, int32_t(value.size()));
        std::copy_n(value.begin(), *count, atoms);
    }
    void get_menu(t_symbol* column, RowId row, int32_t* count, t_atom* texts, char** enabled, int32_t* ticked)
    {
        self().menu(column, row).copy_to(count, texts, enabled, ticked);
    }
};

// Describes the class of such a box, as kiv::BoxClass does, with what all of them have.
template<class T> class TableClass : public kiv::BoxClass<T> {
public:
    explicit TableClass(const char* name, int32_t class_flags = JBOXCLASS_FONT)
        : kiv::BoxClass<T>(name, class_flags)
    {
        this->template attribute<&T::dv>("dv", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET);
        this->template attribute<&T::rowheight>("rowheight").about({ .default_value = "18" });
        this->about("patching_rect", { .default_value = "0. 0. 200. 200." });
        this->template on<&T::show_in>(to_box::newpatcherview);
        this->template on<&T::hide_in>(to_box::freepatcherview);
        this->template on<jdataview_containersizechange>(to_box::containersizechange);
        this->template on<&T::get_text>(to_client::getcelltext);
        if constexpr (requires { &T::value; })
            this->template on<&T::get_value>(to_client::getcellvalue);
        if constexpr (requires { &T::menu; })
            this->template on<&T::get_menu>(to_client::getcellmenu);
    }
};
