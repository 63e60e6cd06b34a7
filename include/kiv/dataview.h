// Data views: tables and lists that know their columns and the ids of their rows, never what stands in a cell. Each cell is
// asked from a client object by message ("getcelltext", "getcellvalue" …) whenever it is drawn or edited. A data view shows
// itself in any number of patcher views at once. An id is any value but 0, as a rule the address of the client's own record.
// All of it belongs to the main thread but adding and deleting rows and the two functions that redraw.
//
//     void getcelltext(t_symbol* column, void* id, char* text, int32_t size);
//     void getcellvalue(t_symbol* column, void* id, int32_t* count, t_atom* value);      // by which a numeric column is sorted
#pragma once

#include <kiv/geometry.h>
#include <kiv/object.h>

typedef struct t_jdataview t_jdataview;
typedef struct t_jcolumn t_jcolumn;
typedef struct t_jdataview_section t_jdataview_section;
typedef struct t_jbox t_jbox;

// What notifications about cells carry: a row's place in its section, and a column's id or -1.
typedef struct t_jdataview_cell {
    int32_t row;
    int32_t column;
    t_jdataview_section* section;
    int32_t value;
} t_jdataview_cell;

// The client hears "sortdata" (column's name, this record) before its own comparison sorts a section.
typedef struct t_jdataview_sort {
    t_jcolumn* column;
    t_word direction;      // 1: ascending, 0: descending
    t_object* client;
    t_jdataview* dataview;
} t_jdataview_sort;

KIV_BEGIN

t_jdataview* jdataview_new(void) noexcept;      // freed with object_free
void jdataview_setclient(t_jdataview* dv, void* client) noexcept;

// For the client's box, when it hears "newpatcherview" and "freepatcherview". A view that is null is the first one.
void jdataview_patchervis(t_jdataview* dv, void* view, t_jbox* box) noexcept;
void jdataview_patcherinvis(t_jdataview* dv, void* view) noexcept;

// ---- columns: the data view owns them -------------------------------------------------------------------------------
t_jcolumn* jdataview_addcolumn(t_jdataview* dv, t_symbol* name, t_symbol* before) noexcept;      // null: at the end
t_jcolumn* jdataview_addcolumn_hidden(t_jdataview* dv, t_symbol* name, t_symbol* before) noexcept;
void jdataview_deletecolumn(t_jdataview* dv, t_jcolumn* column) noexcept;
t_jcolumn* jdataview_getnamedcolumn(t_jdataview* dv, t_symbol* name) noexcept;
t_jcolumn* jdataview_getnthcolumn(t_jdataview* dv, int32_t n) noexcept;      // in the order that the user sees
int32_t jdataview_getnumcolumns(t_jdataview* dv) noexcept;

t_symbol* jcolumn_getname(t_jcolumn* c) noexcept;
int32_t jcolumn_getid(t_jcolumn* c) noexcept;
int32_t jcolumn_getvisible(t_jcolumn* c) noexcept;
void* jcolumn_getreference(t_jcolumn* c) noexcept;

void jcolumn_setlabel(t_jcolumn* c, t_symbol* label) noexcept;
void jcolumn_setwidth(t_jcolumn* c, int32_t width) noexcept;
void jcolumn_setminwidth(t_jcolumn* c, int32_t width) noexcept;
void jcolumn_setmaxwidth(t_jcolumn* c, int32_t width) noexcept;
void jcolumn_setvisible(t_jcolumn* c, int32_t flag) noexcept;
void jcolumn_sethideable(t_jcolumn* c, int32_t flag) noexcept;
void jcolumn_setsortable(t_jcolumn* c, int32_t flag) noexcept;
void jcolumn_setdraggable(t_jcolumn* c, int32_t flag) noexcept;
void jcolumn_setinitiallysorted(t_jcolumn* c, int32_t flag) noexcept;
void jcolumn_setnumeric(t_jcolumn* c, int32_t flag) noexcept;
void jcolumn_setindentspacing(t_jcolumn* c, double spacing) noexcept;
void jcolumn_setreference(t_jcolumn* c, void* reference) noexcept;      // a pointer for the client's own use
void jcolumn_update(t_jcolumn* c, t_symbol* message) noexcept;

// The client's messages for the column's cells; null for none.
void jcolumn_setvaluemsg(t_jcolumn* c, t_symbol* value, t_symbol* beginchange, t_symbol* endchange) noexcept;
void jcolumn_setcheckbox(t_jcolumn* c, t_symbol* value) noexcept;
void jcolumn_setrowcomponentmsg(t_jcolumn* c, t_symbol* message) noexcept;
void jcolumn_setcustompaint(t_jcolumn* c, t_symbol* message) noexcept;
void jcolumn_setcustomsort(t_jcolumn* c, t_symbol* message) noexcept;
void jcolumn_setoverridesort(t_jcolumn* c, int32_t flag) noexcept;      // only the client's own comparison sorts
void jcolumn_setcellcluemsg(t_jcolumn* c, t_symbol* message) noexcept;
void jcolumn_setcelltextstylemsg(t_jcolumn* c, t_symbol* message) noexcept;

// ---- rows -------------------------------------------------------------------------------------------------------------
void jdataview_addrow(t_jdataview* dv, void* id) noexcept;
void jdataview_addrows(t_jdataview* dv, int32_t count, void** ids) noexcept;
void jdataview_deleterow(t_jdataview* dv, void* id) noexcept;
void jdataview_deleterows(t_jdataview* dv, int32_t count, void** ids) noexcept;
void jdataview_clear(t_jdataview* dv) noexcept;
int32_t jdataview_getnumrows(t_jdataview* dv) noexcept;
int32_t jdataview_row2id(t_jdataview* dv, void* id, t_jdataview_section** section) noexcept;      // 0 for an unknown id, too

void jdataview_redrawrow(t_jdataview* dv, void* id) noexcept;      // null: all of them, soon
void jdataview_redrawcell(t_jdataview* dv, t_symbol* column, void* id) noexcept;
void jdataview_showrow(t_jdataview* dv, void* id) noexcept;
t_word jdataview_selectcell(t_jdataview* dv, t_symbol* column, void* id) noexcept;
t_word jdataview_selectcellinview(t_jdataview* dv, void* view, t_symbol* column, void* id) noexcept;
void jdataview_forcecellvisible(t_jdataview* dv, t_symbol* column, void* id) noexcept;
void jdataview_editcell(t_jdataview* dv, t_symbol* column, void* id) noexcept;      // after 300 ms

void jdataview_sort(t_jdataview* dv, t_symbol* column, int32_t direction) noexcept;
void jdataview_resort(t_jdataview* dv) noexcept;

// ---- scrolling: -1 when nothing shows the data view -------------------------------------------------------------------
void jdataview_setscrollvisible(t_jdataview* dv, int32_t vertical, int32_t horizontal) noexcept;
int32_t jdataview_getvertscrollvalues(t_jdataview* dv, double* from, double* to, double* start, double* size) noexcept;
int32_t jdataview_gethorizscrollvalues(t_jdataview* dv, double* from, double* to, double* start, double* size) noexcept;
void jdataview_setvertscrollvalues(t_jdataview* dv, double start, double size) noexcept;
void jdataview_sethorizscrollvalues(t_jdataview* dv, double start, double size) noexcept;

// ---- appearance -------------------------------------------------------------------------------------------------------
void jdataview_setheight(t_jdataview* dv, int32_t height) noexcept;                 // of a row
void jdataview_setcolumnheaderheight(t_jdataview* dv, double height) noexcept;      // call before the data view is shown
void jdataview_setfontname(t_jdataview* dv, t_symbol* name) noexcept;
void jdataview_setfontsize(t_jdataview* dv, double size) noexcept;
t_symbol* jdataview_getfontname(t_jdataview* dv) noexcept;
double jdataview_getfontsize(t_jdataview* dv) noexcept;
void jdataview_setusesystemfont(t_jdataview* dv, int32_t flag) noexcept;
void jdataview_setusecharheightfont(t_jdataview* dv, int32_t flag) noexcept;      // call before the data view is shown
void jdataview_setrowcolor1(t_jdataview* dv, t_jrgba color) noexcept;
void jdataview_setrowcolor2(t_jdataview* dv, t_jrgba color) noexcept;
void jdataview_setselectcolor(t_jdataview* dv, t_jrgba color) noexcept;
void jdataview_setcustomselectcolor(t_jdataview* dv, int32_t flag) noexcept;      // selected rows look like all others
void jdataview_setusegradient(t_jdataview* dv, int32_t flag) noexcept;
void jdataview_setbordercolor(t_jdataview* dv, t_jrgba color) noexcept;
void jdataview_setborderthickness(t_jdataview* dv, int32_t thickness) noexcept;
void jdataview_setdrawgrid(t_jdataview* dv, int32_t flag) noexcept;
void jdataview_setkeyfocusable(t_jdataview* dv, int32_t flag) noexcept;
void jdataview_setdragenabled(t_jdataview* dv, int32_t flag) noexcept;
void jdataview_setautosizeright(t_jdataview* dv, int32_t flag) noexcept;      // as wide as the patcher's view
void jdataview_setautosizebottom(t_jdataview* dv, int32_t flag) noexcept;
void jdataview_setautosizerightcolumn(t_jdataview* dv, int32_t flag) noexcept;      // the last column fills the width
void jdataview_setcolumnheadercluemsg(t_jdataview* dv, t_symbol* message) noexcept;

// The size that fills the patcher's view, for the box's own "containersizechange"; answers 1.
int32_t jdataview_containersizechange(
    t_jbox* box, double width, double height, double* outwidth, double* outheight, int32_t right, int32_t bottom) noexcept;

// Names of columns with their widths, 0 for a hidden one. The caller frees the dictionary, and keeps it between two runs.
void jdataview_savecolumnwidths(t_jdataview* dv, t_dictionary** widths) noexcept;
void jdataview_restorecolumnwidths(t_jdataview* dv, t_dictionary* widths) noexcept;

KIV_END
