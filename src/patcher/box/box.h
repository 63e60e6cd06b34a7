// What boxes share beyond the interface: their inlets and outlets, their geometry, and their form in a document.
#pragma once

#include <string>

#include "core/base/collector.h"
#include "patcher/model/patcher.h"

// How far a box has got, in its field `boxstate`.
enum BoxState : char { BOX_READY = 1, BOX_NOT_LAID_OUT = 2, BOX_IN_BACKGROUND = 4 };

bool is_box(const void* x);                // has a header of kiv/jbox.h
t_object* object_of(const t_jbox* b);      // the object that the box holds, or the box itself
t_jbox* box_of(t_object* x);               // the other way round; null when no box holds it
t_object* named_object(t_jbox* b);         // whose class and help are shown for the box

// A box's hint or annotation; "" for none.
inline const char* text_at(char* const& place)
{
    auto* text = shared_at(place);
    return text ? text : "";
}

// How the text stood where the document was written. The first view that lays the box out takes it, once.
struct SavedTextLayout {
    int32_t is_width_fitted, lines, presentation_lines;
};
SavedTextLayout saved_layout(t_jbox* b);

// ---- attributes and messages (attributes.cpp, messages.cpp, drops_on_box.cpp) ---------------------------------------
void add_box_attributes(t_class* c, int32_t flags);
void set_up_box_messages(t_class* c);
void set_up_drag_messages(t_class* c);
const char* jbox_getcirclemenuquery(t_jbox* b);
t_object* jbox_autocompletion_query(t_jbox* b);
bool jbox_object_hasboxclass(t_object* x, t_symbol* class_name);

// ---- rectangles and measures (geometry.cpp): `which` is sym::patching_rect or sym::presentation_rect ----------------
void jbox_setrect(t_jbox* b, t_symbol* which, t_rect rect);
// For a rectangle that was worked out from the one that was seen: what another thread has set meanwhile stays.
void jbox_fitrect(t_jbox* b, t_symbol* which, const t_rect& seen, const t_rect& rect);
void jbox_constrainsize(t_rect& rect, t_jbox* b, t_symbol* which);
t_rect* jbox_rect(t_jbox* b, t_symbol* which);
t_symbol* rect_shown_in(void* view);      // without a view the patching rectangle
void jbox_getiometrics(t_jbox* b, void* view, jbox_drawparams* metrics);
int32_t jbox_getioletrect(t_jbox* b, void* view, int32_t index, t_rect* rect, double* corner_radius, int32_t is_outlet);
double jbox_iolet_width(t_jbox* b);      // the least width that the inlets and outlets need
enum class BoxPart { NOTHING, BODY, INLET, OUTLET };
void jbox_hittest(t_jbox* b, void* view, double x, double y, BoxPart* part, int32_t* index);
int32_t jbox_hiddeninview(void* view, t_jbox* b);

// ---- the text, its font and its size (text.cpp) ---------------------------------------------------------------------
void set_up_text_messages(t_class* c, int32_t flags);
std::string box_text(const t_jbox* b);      // the typed words
void jbox_fontchanged(t_jbox* b);
void jbox_setfont(t_jbox* b, t_symbol* name, double size, char face);
void jbox_setrect_scalefont(t_jbox* b, t_symbol* which, t_rect rect);
double size_in_points(t_jbox* b, double size);      // converts a font size read from a document

struct TextLayout {
    double width, height;
    int32_t lines = 0;
    double least_width = 0, least_height = 0;      // for one letter
};
TextLayout lay_out_text(t_jbox* b, double width, double height);         // only for a box with a text field
void jbox_bfixwidth(t_jbox* b);                                          // fits both rectangles to the text
void jbox_fittextheight(t_jbox* b, t_symbol* which, int32_t lines);      // the width at which the text takes that many lines
void jbox_firstlayout(t_jbox* b);                                        // called by the view; no size is checked before that

// ---- inlets, outlets and the order of cords (iolets.cpp) ------------------------------------------------------------
void refresh_iolets(t_jbox* b);                    // updates the header's lists and each inlet's position
void iolets_changed(t_jbox* b);                    // refreshes, renumbers the cords, notifies the patcher
void* ensure_inlet(t_jbox* b, int32_t index);      // makes missing inlets; null for an absurd index
void* ensure_outlet(t_jbox* b, int32_t index);
int32_t jbox_canconnect(t_jbox* destination, t_jbox* source, int32_t outlet, int32_t inlet);
void jbox_sortconnections(t_outlet* o);
void jbox_iosetup(t_jbox* b, t_object* x);
void jbox_rebind(t_jbox* b, t_object* x);      // gives the box another object to hold
void box_moved(t_jbox* b);                     // sorts the cords, as position decides message order
void sort_iolet(t_jbox* iolet_box);            // orders a patcher's inlet or outlet by its box's position
void set_up_iolet_messages(t_class* c);

// ---- z-order (patcher/model/z_order.cpp) ----------------------------------------------------------------------------
void jbox_sendtoback(t_jbox* b);
void jbox_bringtofront(t_jbox* b);
int32_t jbox_orderbefore(t_jbox* b, t_jbox* other);
void set_up_order_messages(t_class* c);

// ---- the form in a document (patcher/document/box_document.cpp) -----------------------------------------------------
void take_saved_attributes(t_jbox* b, t_dictionary* d);      // while the header is filled
void settle_saved_attributes(t_jbox* b);                     // once the box is ready
void jbox_appendtodictionary(t_jbox* b, t_dictionary* d);

// ---- what the user is told about a box (assistance.cpp) -------------------------------------------------------------
void jbox_gethelpname(t_jbox* b, char (&text)[2048]);
void jbox_getassist(char (&text)[2048], t_jbox* b, int32_t kind, int32_t index, char* is_cold);

// ---- classes (patcher/classes/) -------------------------------------------------------------------------------------
void jbogus_initclass();
void jnewobj_initclass();
void jinlet_initclass();
void joutlet_initclass();
void jbpatcher_initclass();
