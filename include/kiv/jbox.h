// Boxes: what stands in a patcher with an appearance of its own. Each begins with the header below, which the functions
// here fill and keep. The order in which a box is made matters, so authors in C++ derive from kiv::Box (uibox.h), which
// has it right: jbox_new, `object`, inlets and outlets, the dictionary's attributes, jbox_ready.
#pragma once

#include <kiv/atombuf.h>
#include <kiv/geometry.h>
#include <kiv/object.h>
#include <kiv/thread.h>

typedef struct t_jpatcher t_jpatcher;
typedef struct t_jbox t_jbox;
typedef struct t_boxplace t_boxplace;      // what the patcher knows of a box

#ifdef __cplusplus
struct t_jbox : t_object {
#else
struct t_jbox {
    t_object ob;
#endif
    void* obex;
    t_jpatcher* patcher;
    t_rect patching_rect;
    t_rect presentation_rect;      // all 0 while the box is not in the presentation
    t_symbol* varname;             // the name for scripting, unique in the patcher; the empty symbol for none
    t_symbol* id;                  // unique in the patcher, too
    t_object* object;              // whose inlets and outlets the box shows; a box of its own kind sets it to itself
    t_object* textfield;
    t_symbol* fontname;
    double fontsize;
    char* hint;
    t_jrgba color;
    t_atombuf* textatoms;      // the typed words, with JBOX_TEXTATOMS

    char redrawstate;      // 1: the contents, 2: all of it must be drawn again
    char hidden;           // while the patcher is locked
    char canhilite;
    char background;
    char ignoreclick;
    char bogus;            // stands for something that could not be made
    char drawfirstin;      // the first inlet is the object itself
    char outline;
    char growy;
    char growboth;
    char nogrow;
    char drawinlast;
    char paintoverchildren;
    char mousedragdelta;
    char presentation;
    char lockediolets;
    char dragactive;
    char bglayerflag;
    char hinttrack;
    char fontface;      // 1: bold, 2: italic, 3: both

    char* annotation;
    char opaque;
    char useimagebuffer;
    char selfhelp;
    char editactive;
    t_symbol* prototypename;
    char objecttext;
    char boxstate;               // 1: ready, 2: not laid out yet, 4: stands in the background
    char textjustification;      // 0: left, 1: centre, 2: right
    t_object* dropview;
    t_boxplace* place;
};

// How a view draws what all boxes have. A box that answers "getdrawparams" (view, jbox_drawparams*) changes it to its taste.
// The corner's radius is that of an oval: twice as wide as the corner. The box is filled with JBOX_BACKGROUNDLAYER only.
typedef struct jbox_drawparams {
    float inlet_height;
    float inlet_top;
    float outlet_height;
    float outlet_bottom;
    float unused;
    float corner_radius;
    float outline_width;
    t_jrgba outline_color;
    t_jrgba fill_color;
} jbox_drawparams;

// For jbox_new: what the header's fields begin with.
enum {
    JBOX_FIRSTIN = 0x1,
    JBOX_NOOUTLINE = 0x2,
    JBOX_INLETSLAST = 0x4,
    JBOX_NOGROW = 0x10,
    JBOX_GROWY = 0x20,         // its height follows its width
    JBOX_GROWBOTH = 0x40,      // its size is not bound to its text
    JBOX_IGNORECLICK = 0x80,
    JBOX_HILITE = 0x100,
    JBOX_BACKGROUND = 0x200,
    JBOX_TEXTFIELD = 0x800,
    JBOX_DRAGDELTA = 0x1000,
    JBOX_TEXTATOMS = 0x4000,
    JBOX_LOCKEDIOLETS = 0x8000,
    JBOX_BACKGROUNDLAYER = 0x10000,
    JBOX_SELFHELP = 0x20000      // help is about the box, not about its object
};

// For jbox_initclass: what the class's boxes have beside what all have.
enum {
    JBOXCLASS_IGNORECLICK = 0x80,
    JBOXCLASS_TEXT = 0x800,      // the font's attributes, and the messages for text
    JBOXCLASS_COLOR = 0x2000,
    JBOXCLASS_FONT = 0x40000,      // the font's attributes alone
    JBOXCLASS_FIXWIDTH = 0x80000,
    JBOXCLASS_JUSTIFICATION = 0x200000
};

KIV_BEGIN

void jbox_initclass(t_class* c, int32_t flags) noexcept;      // before the class is registered

// The atoms are those of the constructor: a dictionary with the patcher under "#P", or the patcher and a dictionary. -1
// without a patcher; the box can't be used then.
int32_t jbox_new(t_jbox* b, int32_t flags, int32_t argc, t_atom* argv) noexcept;
int32_t jbox_ready(t_jbox* b) noexcept;
void jbox_free(t_jbox* b) noexcept;
int32_t jbox_notify(t_jbox* b, t_symbol* name, t_symbol* message, void* sender, void* data) noexcept;

// Nothing is drawn at once: the patcher gathers what has changed.
void jbox_redraw(t_jbox* b) noexcept;
void jbox_redrawcontents(t_jbox* b) noexcept;
void jbox_validaterects(t_jbox* b) noexcept;

void* jbox_getinlet(t_jbox* b, int32_t index) noexcept;
void* jbox_getoutlet(t_jbox* b, int32_t index) noexcept;

// These functions show the typed words in the text field, under a lock where other threads may be changing them. On another thread
// than the main one they only ask for it, without a lock: replace the words as a whole there, as the functions of atombuf.h do.
void jbox_updatetextfield(t_jbox* b) noexcept;
void jbox_updatetextfield_safe(t_jbox* b, int32_t lock) noexcept;
void jbox_updatetextfield_lockmutex(t_jbox* b, t_systhread_mutex mutex) noexcept;

t_word jbox_grabfocus(t_jbox* b) noexcept;
t_symbol* jbox_get_boxpath(t_jbox* b) noexcept;      // the ids from the outermost patcher down, as in obj-7::obj-3
int32_t jbox_show_caption(t_jbox* b) noexcept;
int32_t jbox_hide_caption(t_jbox* b) noexcept;

// ---- the header's values: setting them notifies the patcher; -1 for no box ------------------------------------------
t_jpatcher* jbox_get_patcher(t_jbox* b) noexcept;
t_object* jbox_get_object(t_jbox* b) noexcept;      // the box itself when it holds none
t_object* jbox_get_textfield(t_jbox* b) noexcept;
t_symbol* jbox_get_varname(t_jbox* b) noexcept;
double jbox_get_fontsize(t_jbox* b) noexcept;
int32_t jbox_get_patching_rect(t_jbox* b, t_rect* rect) noexcept;
// The presentation's rectangle when the view shows the presentation. The view may be null.
int32_t jbox_get_rect_for_view(t_jbox* b, void* view, t_rect* rect) noexcept;

int32_t jbox_set_varname(t_jbox* b, t_symbol* name) noexcept;
int32_t jbox_set_hidden(t_jbox* b, int32_t flag) noexcept;
int32_t jbox_set_ignoreclick(t_jbox* b, int32_t flag) noexcept;
int32_t jbox_set_fontsize(t_jbox* b, double size) noexcept;
int32_t jbox_set_rect_for_view(t_jbox* b, void* view, const t_rect* rect) noexcept;
int32_t jbox_set_hintstring(t_jbox* b, const char* text) noexcept;

int32_t jbox_countinlets(t_jbox* b) noexcept;
int32_t jbox_countoutlets(t_jbox* b) noexcept;

KIV_END
