// The patcher behind t_jpatcher: it owns its boxes, from back to front, and the cords between them, and finds boxes by
// id and by name. The views are notified of every change at once. Boxes and patchers may be freed by any message
// that is sent: loops that send walk a copy, in an event context, and skip what is no longer there.
//
// Only the main thread makes, orders and frees boxes and cords. Any thread may name a box, find one, and ask for all.
#pragma once

#include <kiv/box.h>
#include <kiv/dictionary.h>
#include <kiv/hashtab.h>
#include <kiv/jpatchline.h>
#include <kiv/path.h>

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/base/critical.h"
#include "system/events/event_context.h"

struct t_boxplace {
    t_jbox* behind = nullptr;
    t_jbox* before = nullptr;                      // nearer to the front
    std::vector<t_jpatchline*> cords;              // those that leave or enter the box
    std::optional<std::string> new_text = {};      // given by another thread, for the text field
};

struct PatcherError {
    t_object* object;
    std::string text;
    t_object* owner = nullptr;      // hears "errordismissed"
    int32_t parameter = 0;
    std::string link = {};
};

struct PatcherDependency {
    t_symbol* name;
    uint32_t type;
};

using SymbolMap = std::unordered_map<t_symbol*, t_symbol*>;
using BoxMap = std::unordered_map<t_symbol*, t_jbox*>;

struct t_jpatcher : kiv::Object {
    static t_jpatcher* create(kiv::Atoms atoms);      // a dictionary, or nothing for an empty patcher
    static void set_up();
    t_jpatcher();
    void send_freebang();
    void closed();

    // ---- boxes (patcher.cpp) ----------------------------------------------------------------------------------------
    t_jbox* first_box() const { return m_backmost; }
    t_object* first_object() const { return m_backmost; }
    t_object* last_object() const { return m_frontmost; }
    t_object* first_line() const;
    t_jpatchline* last_line() const { return m_last_line; }
    int32_t box_count() const { return m_box_count; }
    int32_t background_count() const;
    t_jbox* foreground_without(const t_jbox* b);      // where the foreground begins without this box; null when there is none
    std::vector<t_jbox*> boxes() const;               // a copy, from back to front

    void enter_box(t_jbox* b);                       // at the back
    void leave_box(t_jbox* b);                       // with its cords
    void move_before(t_jbox* b, t_jbox* other);      // nearer to the back than the other; null: to the front

    // What another thread has given a box for its text field. Answers what was waiting there.
    std::optional<std::string> exchange_new_text(t_jbox* b, std::optional<std::string> text);

    t_jbox* box_by_id(t_symbol* id) const;
    t_symbol* new_id();
    void set_id(t_jbox* b, t_symbol* wanted);      // the empty symbol for any
    t_jbox* box_by_name(t_symbol* name) const;
    t_symbol* unique_name(t_symbol* wanted) const;
    bool set_name(t_jbox* b, t_symbol* wanted);      // with a number when it is taken; false when the box keeps its name

    // Each pvar follows a name. It is notified when the named object appears, and before that object goes.
    void add_pvar(t_object* pvar) { m_pvars.push_back(pvar); }
    void delete_pvar(t_object* pvar) { std::erase(m_pvars, pvar); }
    void notify_pvars(const t_jbox* b, bool is_there);
    void names_changed(t_symbol*);      // boxes that were there already have new names

    // ---- contents (patcher/document/read.cpp) -----------------------------------------------------------------------
    void load_contents(t_dictionary* d);
    t_jbox* make_box(t_dictionary* d);
    t_jpatchline* make_line(t_dictionary* d);
    bool is_building() const { return m_translation != nullptr; }
    void translate(t_symbol* old_name, t_symbol* new_name);
    void order_iolets();

    // ---- as a document (patcher/document/write.cpp) -----------------------------------------------------------------
    void write(t_dictionary* d);
    void write_boxes(t_dictionary* d, const std::vector<t_jbox*>& listed);
    void write_lines(t_dictionary* d, const std::vector<t_jpatchline*>& listed);
    void save_in_box(t_jbox* b, t_dictionary* d);

    // ---- cords (patcher.cpp) ----------------------------------------------------------------------------------------
    std::vector<t_jpatchline*> lines() const;
    void enter_line(t_jpatchline* l);
    void leave_line(t_jpatchline* l);
    void cords_moved(t_jbox* b);              // the cords of a moved box follow, as do the next two at the end of GatheredChanges
    void cord_joined(t_outlet* o);            // it serves its cords in their order
    void iolet_moved(t_jbox* iolet_box);      // the holding box gets its inlets or outlets in their order

    // ---- surroundings (patcher.cpp) ---------------------------------------------------------------------------------
    t_jpatcher* parent() const;
    t_jpatcher* top();
    t_object* parent_object() const { return parent(); }
    t_object* top_object() { return top(); }
    void imbed(t_jbox* holder);
    std::vector<t_jpatcher*> tabs();      // itself, if wanted, and its "tabbed" subpatchers; none without such a subpatcher
    void tab_changed();                   // this patcher's tab has another name or place, comes, or goes

    // ---- views (patcher.cpp) ----------------------------------------------------------------------------------------
    void add_view(t_object* view);
    void remove_view(t_object* view);
    t_object* first_view() const { return m_views.empty() ? nullptr : m_views.front(); }
    int32_t view_count() const { return static_cast<int32_t>(m_views.size()); }
    int32_t window_view_count() const;      // the views that have a window of their own
    t_object* nth_view(int32_t index) const;
    void notify_box_listeners(t_symbol* message, t_jbox* b);
    void notify_views(t_symbol* kind, t_symbol* message, t_object* x);
    void vis();
    void invis() { jpatcher_patchernotify(this, sym::invis); }
    void ask_redraw();      // from any thread

    // ---- messages (messages.cpp) ------------------------------------------------------------------------------------
    void loadbang();
    void closebang();
    void clean() { dirty = 0; }
    t_word next_loadbang(t_object** next)
    {
        *next = m_next_loadbang;
        return 0;
    }
    void set_next_loadbang(t_object* next) { m_next_loadbang = next; }
    int32_t new_object(t_symbol*, kiv::Atoms atoms, t_atom* answer);
    int32_t new_line(t_symbol*, kiv::Atoms atoms, t_atom* answer);
    void remove(t_symbol*, kiv::Atoms atoms);
    void replace(t_symbol*, kiv::Atoms atoms);
    t_jbox* replace_box(t_jbox* old, t_dictionary* d);
    void replace_object(t_jbox* b, t_object* x);      // with the cords that still fit
    void snap_to_grid() { jpatcher_patchernotify(this, sym::snaptogrid); }
    t_object* get_owner(t_object** out) const { return out ? *out = owner : owner; }
    void get_holder(t_object** out) const { *out = box; }
    void get_owner_of_patcher(t_object** out) const { *out = owner; }
    void free_lines_connected_to(t_jbox* b, int32_t is_by_box, t_object* end);
    t_jpatchline* line_from_objects(t_object* source, t_object* destination, int32_t outlet, int32_t inlet);
    t_jpatcher* subpatcher(int32_t index, void*) { return index == 0 ? this : nullptr; }
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);
    t_dictionary* overridden_prototype(t_class* c);      // valid until the next call
    t_jbox* named_box(t_symbol* name) { return box_by_name(name); }
    void dispose();

    // ---- messages for the window (window.cpp) -----------------------------------------------------------------------
    void close_window();
    void window(t_symbol*, kiv::Atoms words);      // passed to the window, once there is one
    void save_window(t_binbuf* text, t_symbol* receiver) const;
    t_word grab_focus(t_symbol*, kiv::Atoms atoms);

    // ---- going through the boxes (traversal.cpp, find.cpp) ----------------------------------------------------------
    t_word iterate(t_word (*function)(void*, t_object*), void* argument, int32_t flags, t_word* result);
    t_word traverse(t_word (*function)(t_jpatcher*, void*), void* argument);
    t_word traverse_unique(t_patcher_function function, void* data, t_hashtab* visited, int32_t* stop);
    void find_boxes(
        const char* text, int32_t flags, int32_t* count, t_atom** found, int32_t* subpatcher_count, t_atom** subpatchers);

    // ---- the file (file.cpp) ----------------------------------------------------------------------------------------
    void set_class() { is_abstraction = true; }
    void set_file(const char* file, int32_t path, int32_t format);
    void send_path();

    // ---- messages for scripts (scripting.cpp) -----------------------------------------------------------------------
    void connect(t_symbol*, kiv::Atoms words);
    void disconnect(t_symbol*, kiv::Atoms words);
    void script(t_symbol*, kiv::Atoms words);
    void move_boxes(t_symbol*, kiv::Atoms atoms);
    void size_boxes(t_symbol*, kiv::Atoms atoms);
    void order_boxes(t_symbol* how, kiv::Atoms atoms);
    void set_layer(t_symbol* how, kiv::Atoms atoms);
    void enable(int32_t flag, int32_t is_deep);

    // ---- attributes, under their own names --------------------------------------------------------------------------
    double rect[4] { 0, 0, 640, 480 };
    double defrect[4] { 100, 100, 640, 480 };
    double openrect[4] {};
    float devicewidth = 0;
    float deviceheight = 0;
    char openinpresentation = 0;
    char presentation = 0;
    char locked = 1;      // its boxes are used, not edited
    char lockededit = 0;
    char noedit = 0;
    char bglocked = 0;
    char enablehscroll = 1;
    char enablevscroll = 1;
    char gridonopen = 0;
    char gridsnaponopen = 0;
    char toolbarvisible = 1;
    char bookmarksbarvisible = 0;
    char statusbarvisible = 2;
    t_symbol* toolbarid = usual_toolbar();
    t_symbol* savetoolbarid = sym::empty;
    t_symbol* readonlytoolbarid = usual_toolbar();
    double bgcolor[4] { 1, 1, 1, 1 };
    double editing_bgcolor[4] { 1, 1, 1, 1 };
    double locked_iocolor[4] { 0.572549, 0.572549, 0.572549, 1 };
    double unlocked_iocolor[4] { 0.572549, 0.572549, 0.572549, 1 };
    double edit_framecolor[4] { 0.2, 0.5, 0.9, 0.35 };
    t_symbol* title = sym::empty;
    t_symbol* name = sym::empty;
    t_symbol* filename = sym::empty;
    int32_t vol = 0;
    t_symbol* filepath = sym::empty;
    t_symbol* savefilepath = sym::empty;
    int32_t dirty = 0;
    bool was_restored = false;      // by Undo or Paste, with boxes that its file doesn't have
    bool is_tool = false;           // fills a window of the program's own, and is no document
    char ishelpfile = 0;
    t_object* collective = nullptr;
    t_object* project = nullptr;
    t_symbol* class_space = sym::box;      // "classnamespace"
    int32_t fileversion = 1;
    char imprint = 0;
    char save_frozen_text = 0;
    t_symbol* default_fontname = nullptr;
    float default_fontsize = 12;
    char default_fontface = 0;
    float inlettargetwidth = 9;
    float inletscaleratio = 0.85f;
    float inletinset = 5;
    float gridsize[2] { 15, 15 };
    int32_t boxanimatetime = 200;
    t_symbol* defaultfocusbox = sym::empty;
    int32_t showrootpatcherontab = 1;
    char tabbed = 0;      // it is shown as a tab in the window of the patcher around it
    t_object* controller = nullptr;
    t_object* owner = nullptr;      // the object that the patcher belongs to
    t_object* box = nullptr;        // the box that holds the patcher

    std::vector<t_atom> arguments;         // "#1" in its boxes is arguments[1]
    std::vector<PatcherError> errors;      // the oldest is shown
    std::vector<PatcherDependency> dependencies;
    std::vector<t_object*> box_listeners;      // hear where the mouse is: "boxmouseenter", "boxmousemove", "boxmouseleave"
    std::optional<std::vector<t_jbox*>> new_boxes;      // while set, collects each box that is made
    jbox_drawparams iolets { 3, 0, 3, 0, 0, 0, 1, { 1, 1, 1, 0 }, { 0.572549, 0.572549, 0.572549, 1 } };
    float inlet_corner_radius = 3;
    double paste_offset[2] {};
    bool is_abstraction = false;      // made from a file, for a box
    bool is_reboxable = false;        // opened for editing: closing the window frees only the view
    bool creates_hidden = false;
    bool is_being_freed = false;

    class GatheredChanges* gathered = nullptr;

private:
    static t_symbol* usual_toolbar();
    void build(t_dictionary* d);
    static void redraw(void* x, void* task);

    template<class Accept> t_symbol* first_accepted(t_symbol* wanted, const t_symbol* present, Accept accepts) const;
    void unlink(t_jbox* b);
    bool take_name(t_jbox* b, t_symbol* name);
    void forget_name(const t_jbox* b);

    mutable CriticalRegion m_boxes_lock;      // guards the next seven; a leaf
    t_jbox* m_backmost = nullptr;
    t_jbox* m_frontmost = nullptr;
    int32_t m_box_count = 0;
    int32_t m_last_id = 0;
    BoxMap m_ids;
    BoxMap m_names;
    mutable std::unordered_map<std::string, int32_t>
        m_free_numbers;                  // of a name's stem: all numbers below this one are taken
    t_jbox* m_foreground = nullptr;      // a box near where the foreground begins, if any
    t_jpatchline* m_first_line = nullptr;
    t_jpatchline* m_last_line = nullptr;
    std::vector<t_object*> m_views;
    std::vector<t_object*> m_pvars;
    std::unique_ptr<SymbolMap> m_translation;      // ids and names as they stand in the document -> as they are here
    t_object* m_next_loadbang = nullptr;
    t_dictionary* m_prototype = nullptr;
    bool m_has_sent_freebang = false;
    std::vector<std::vector<t_atom>> m_window_messages;
    std::atomic<t_object*> m_redraw_task = nullptr;      // made when the patcher first gets a view
};

// The patcher around this one, or itself, that stands for the whole file from which both come: the document, or an abstraction within it.
t_jpatcher* whole_file_of(t_jpatcher* p);

// While it lives, boxes may move and cords may come as often as they like. At the end each cord that touches a moved box follows once, and
// each outlet is sorted once.
class GatheredChanges {
public:
    explicit GatheredChanges(t_jpatcher* p);
    ~GatheredChanges();
    void sort_iolets();      // now, if one of their boxes has moved
    GatheredChanges(const GatheredChanges&) = delete;
    GatheredChanges& operator=(const GatheredChanges&) = delete;

private:
    friend struct t_jpatcher;
    void hand_over(GatheredChanges& outer);

    t_jpatcher* m_patcher;
    GatheredChanges* m_outer;
    std::vector<t_jbox*> m_boxes;
    std::vector<t_outlet*> m_outlets;                    // with cords that are new or have moved
    t_jbox* m_moved_iolets[2] { nullptr, nullptr };      // one for the inlets, one for the outlets
};

// Binds a symbol's thing for the length of a scope.
class Binding {
public:
    Binding(t_symbol* s, t_object* thing)
        : m_symbol(s)
        , m_before(std::exchange(s->thing, thing))
    {
    }
    ~Binding() { m_symbol->thing = m_before; }
    Binding(const Binding&) = delete;
    Binding& operator=(const Binding&) = delete;

private:
    t_symbol* m_symbol;
    t_object* m_before;
};

// Patchers that were shown by themselves, not in a box.
inline std::vector<t_jpatcher*> shown_patchers;

inline t_jbox* as_box(t_object* x) { return static_cast<t_jbox*>(x); }
inline bool is_patcher(const void* x) { return x && object_class(x) == kiv::class_of<t_jpatcher>; }

inline t_jpatcher* as_patcher(t_object* x) { return is_patcher(x) ? static_cast<t_jpatcher*>(x) : nullptr; }
t_jpatcher* innermost_patcher(t_object* x);      // x itself when it is one, else the one around it
t_jpatcher* top_patcher_of(const void* x);       // the outermost one around it, or null

int32_t jpatcher_saveto(t_jpatcher* p, const char* name, t_pathid path);      // only where no document is yet (file.cpp)

bool show_patcher_error(t_jpatcher* p, PatcherError error);      // false when there is no window for it (errors.cpp)

// ---- entries of documents (patcher/document/read.cpp, write.cpp) ----------------------------------------------------
kiv::Atoms entry_atoms(t_dictionary* d, t_symbol* key);      // in their place, strings made symbols; none for a missing one
void put_atoms(t_dictionary* d, t_symbol* key, kiv::Atoms atoms);      // one as itself, several as a list
void jpatcher_appendappversion(t_dictionary* d);

void jpatcher_initclass();      // messages.cpp
