// The records behind data views, and what only the program's own clients use. The model knows columns, sections and ids of
// rows; every change is sent to the components that show it, which ask the client for the cells. Clients set the fields that
// have no setter themselves, before the data view is shown.
#pragma once

#include <kiv/box.h>
#include <kiv/dataview.h>
#include <kiv/queue.h>
#include <kiv/surface.h>

#include <memory>
#include <optional>
#include <string>

#include "core/atoms/known_symbols.h"
#include "dataview/model/index_map.h"
#include "dataview/model/to_client.h"

class DataViewComponent;

struct t_jcolumn : kiv::Object {
    t_jcolumn(t_jdataview* dataview, t_symbol* name, t_symbol* insertbefore, bool hidden);

    t_jdataview* dataview;
    t_symbol* name;
    int32_t id;      // unique: the id of a removed column is never used again
    t_symbol* insertbefore;
    t_symbol* label = sym::empty;
    int32_t width = 50;
    int32_t minwidth = 50;
    int32_t maxwidth = 100;
    double indentspacing = 0;
    void* reference = nullptr;

    bool hidden;
    bool hideable = false;
    bool draggable = true;
    bool sortable = true;
    bool initiallysorted = false;
    bool numeric = false;
    bool casesensitive = false;
    bool overridesort = false;
    bool checkbox = false;
    int32_t sortdirection = 1;

    // The client's messages, null for none.
    t_symbol* customsortmsg = nullptr;
    t_symbol* custompaintmsg = nullptr;
    t_symbol* valuemsg = nullptr;
    t_symbol* beginchangemsg = nullptr;
    t_symbol* endchangemsg = nullptr;
    t_symbol* rowcomponentmsg = nullptr;
    t_symbol* cellmenumsg = nullptr;
    t_symbol* cellmenuresultmsg = nullptr;
    t_symbol* cellcluemsg = nullptr;
    t_symbol* cellcolormsg = nullptr;
    t_symbol* celltextstylemsg = nullptr;
};

struct t_jdataview_section {
    t_symbol* name;
    t_jsurface* icon;      // or null
    bool hasheader;
    bool open = true;
    IndexMap rows;
};

struct t_jdataview : kiv::Object {
    t_jdataview();
    void closed();

    t_jcolumn* column(t_symbol* name) const;      // null when there is none
    t_jcolumn* column(int32_t id) const;
    t_jdataview_section* section_of(void* id, int* index = nullptr) const;
    std::optional<t_jdataview_cell> cell(t_symbol* column, void* id) const;      // column -1 if unknown; empty for no row

    void notify(t_symbol* message, const void* data = nullptr);
    void notify_rows();      // from any thread
    void redraw_soon() { m_redraw.set(); }

    t_object* client = nullptr;      // hears what stands in to_client.h
    std::vector<t_jcolumn*> columns;
    std::vector<std::unique_ptr<t_jdataview_section>> sections;
    std::vector<DataViewComponent*> components;      // one for each view that shows this; the views own them
    t_symbol* sortedcolumn = nullptr;                // by which the rows were sorted last
    t_jcolumn* pendingsortcolumn = nullptr;          // chosen before anything showed it

    double rowheight = 18;
    double headerheight = 22;
    int32_t inset = 0;
    int32_t rowinset = 0;      // left free above and below each row's background
    int32_t borderthickness = 0;
    t_symbol* fontname;
    double fontsize = 14;
    bool usesystemfont = true;
    bool usecharheightfont = false;

    t_jrgba rowcolor1 = { 1, 1, 1, 1 };
    t_jrgba rowcolor2 = { 0.95, 0.95, 0.95, 1 };
    t_jrgba selectcolor = {};
    t_jrgba bordercolor = {};
    bool hasbordercolor = false;
    bool customselectcolor = false;
    bool usegradient = false;
    bool drawgrid = true;
    bool drawrowlines = false;

    bool autosizeright = false;
    bool autosizebottom = false;
    bool autosizerightcolumn = false;
    bool showhscroll = true;
    bool showvscroll = true;
    bool scrollset = false;

    bool canselect = false;      // several rows can be selected
    bool dragenabled = false;
    bool keyfocusable = true;
    bool keepfocus = false;
    bool deletekeyenabled = false;
    bool changing = false;      // between a cell's messages that begin and end a change
    t_symbol* headercluemsg = nullptr;
    t_jcolumn* searchcolumn = nullptr;          // where typed letters look for a row
    t_jcolumn* returneditcolumn = nullptr;      // null: the first that can be edited

    struct SearchEntry {
        std::string text;
        void* id;
    };
    std::optional<std::vector<SearchEntry>> searchindex;

    t_symbol* editcolumn = nullptr;      // of the cell that jdataview_editcell waits for
    void* editrow = nullptr;

private:
    kiv::QueueElement m_redraw;
};

void jdataview_initclass();

constexpr size_t cell_text_size = 2050;      // as long as the longest line of the console

t_symbol* system_fontname();

// ---- the program's own part of the interface ------------------------------------------------------------------------------
t_jdataview_section* jdataview_addsection(t_jdataview* dv, t_symbol* name, t_jsurface* icon, bool hasheader);
void jdataview_section_addrow(t_jdataview* dv, t_jdataview_section* section, void* id);
void jdataview_section_addrows(t_jdataview* dv, t_jdataview_section* section, std::span<void* const> ids);
void jdataview_section_deleterow(t_jdataview* dv, t_jdataview_section* section, void* id);
void jdataview_section_deleterows(t_jdataview* dv, t_jdataview_section* section, std::span<void* const> ids);
void jdataview_setsectionopen(t_jdataview* dv, t_jdataview_section* section, bool open);
void jdataview_enablerow(t_jdataview* dv, void* id, bool enable);
void jdataview_enablecell(t_jdataview* dv, t_symbol* column, void* id, bool enable);
void jdataview_setcanselect(t_jdataview* dv);
void jdataview_setsortcolumn(t_jdataview* dv, t_symbol* column);

// In these functions a null view means the data view's first view.
bool jdataview_isshownin(t_jdataview* dv, void* view);
std::vector<void*> jdataview_getrowids(t_jdataview* dv);      // empty while nothing shows the data view
std::vector<void*> jdataview_getselectedrows(t_jdataview* dv, void* view = nullptr);
void jdataview_deleteselectedrows(t_jdataview* dv, void* view = nullptr);
void jdataview_selectall(t_jdataview* dv, void* view = nullptr);
void jdataview_deselectall(t_jdataview* dv, void* view = nullptr);
void jdataview_scrolltotop(t_jdataview* dv);

std::string jdataview_rowstotext(t_jdataview* dv, std::span<void* const> ids);      // visible cells, a line for each row
void jdataview_typeahead(t_jdataview* dv, const std::string& typed);
