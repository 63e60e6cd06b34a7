// What scripts, loaders and the editor ask of a patcher: cords between named boxes, boxes moved in groups, its file's
// name.
#include <kiv/post.h>

#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/old_format.h"

// ---- the patcher's file ---------------------------------------------------------------------------------------------

void t_jpatcher::set_file(const char* file, int32_t path, int32_t)
{
    std::string plain = file ? file : "";
    filename = gensym(plain.c_str());
    if (auto dot = plain.rfind('.'); dot != plain.npos && dot > 0)
        plain.resize(dot);
    name = gensym(plain.c_str());
    vol = path;
    char full_name[2048] = "";
    if (path_topathname(static_cast<t_pathid>(path), filename->name, full_name) == 0)
        filepath = gensym(full_name);
    jpatcher_patchernotify(this, sym::filepath);
    jpatcher_patchernotify(this, sym::title);
}

// This build saves no documents. It can create a new, empty one; an existing file is left alone, and is not reported as
// saved.
int32_t jpatcher_saveto(t_jpatcher* p, const char* name, t_pathid path)
{
    int32_t size = 0;
    if (!p || !name || (path_getfilesize(name, path, &size) == 0 && size != 0))
        return -1;
    t_sysfile* file = nullptr;
    int32_t result = path_createsysfile(name, path, kiv::file_type("JSON"), &file);
    if (result == 0)
        result = sysfile_close(file);
    if (result != 0) {
        error("jpatcher_saveto: error %d writing %s", result, name);
        return result;
    }
    p->set_file(name, path, 0);
    p->clean();
    return 0;
}

// ---- cords by name --------------------------------------------------------------------------------------------------

namespace {

struct NamedCord {
    t_jbox* source;
    int32_t outlet;
    t_jbox* destination;
    int32_t inlet;
};

}

// Reads a cord from words such as "oscillator 0 output 1".
static NamedCord read_cord(t_jpatcher* p, kiv::Atoms words)
{
    if (words.size() != 4)
        return {};
    auto box = [&](int i) { return p->box_by_name(atom_getsym(&words[i])); };
    return { box(0), atom_getlong(&words[1]), box(2), atom_getlong(&words[3]) };
}

static void connect_named(t_jpatcher* p, kiv::Atoms words, bool is_hidden)
{
    auto cord = read_cord(p, words);
    if (jpatcher_connectboxes(cord.source, p, cord.outlet, cord.destination, cord.inlet, -1, is_hidden) != 0)
        object_error(p, "can't connect these boxes");
}

void t_jpatcher::connect(t_symbol*, kiv::Atoms words)
{
    if (!connect_in_old_form(this, words))
        connect_named(this, words, false);
}

void t_jpatcher::disconnect(t_symbol*, kiv::Atoms words)
{
    auto cord = read_cord(this, words);
    if (!cord.source || !cord.destination)
        return;
    for (auto* l : std::vector(cord.source->place->cords))
        if (l->box1 == cord.source && l->outletnum == cord.outlet && l->box2 == cord.destination && l->inletnum == cord.inlet)
            object_free(l);
}

void t_jpatcher::script(t_symbol*, kiv::Atoms words)
{
    bool is_hidden = !words.empty() && atom_getsym(&words[0]) == sym::hidden;
    if (is_hidden)
        words = words.subspan(1);
    auto* action = words.empty() ? sym::empty : atom_getsym(&words[0]);
    if (action == sym::connect)
        connect_named(this, words.subspan(1), is_hidden);
    else if (action == sym::disconnect)
        disconnect(action, words.subspan(1));
    else
        object_error(this, "script: doesn't understand \"%s\"", action->name);
}

// ---- boxes in groups ------------------------------------------------------------------------------------------------

template<class Change> static void each_box(t_jpatcher* p, kiv::Atoms atoms, Change change)
{
    for (auto& atom : atoms)
        if (atom.type == ATOM_OBJECT && is_box(atom.o) && as_box(atom.o)->patcher == p)
            change(as_box(atom.o));
}

static void change_rects(t_jpatcher* p, kiv::Atoms atoms, void (*change)(t_rect& rect, double dx, double dy))
{
    if (atoms.size() < 4 || atoms[0].type != ATOM_SYMBOL)
        return;
    auto* which = atoms[0].s;
    double dx = atom_getfloat(&atoms[1]), dy = atom_getfloat(&atoms[2]);
    GatheredMoves moves(p);
    each_box(p, atoms.subspan(3), [&](t_jbox* b) {
        if (auto* present = jbox_rect(b, which)) {
            t_rect rect = *present;
            change(rect, dx, dy);
            jbox_setrect(b, which, rect);
        }
    });
}

void t_jpatcher::move_boxes(t_symbol*, kiv::Atoms atoms)
{
    change_rects(this, atoms, [](t_rect& rect, double dx, double dy) {
        rect.x += dx;
        rect.y += dy;
    });
}

void t_jpatcher::size_boxes(t_symbol*, kiv::Atoms atoms)
{
    change_rects(this, atoms, [](t_rect& rect, double dx, double dy) {
        rect.width += dx;
        rect.height += dy;
    });
}

// "bringtofront" and its like are the boxes' own messages.
void t_jpatcher::order_boxes(t_symbol* how, kiv::Atoms atoms)
{
    each_box(this, atoms, [&](t_jbox* b) { object_method(b, how); });
}

void t_jpatcher::set_layer(t_symbol* how, kiv::Atoms atoms)
{
    each_box(this, atoms, [&](t_jbox* b) { object_attr_setlong(b, sym::background, how == sym::includebg); });
}

// Switches objects that can be disabled, such as those for MIDI, on or off; with `is_deep` also in subpatchers.
void t_jpatcher::enable(int32_t flag, int32_t is_deep)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    for (auto* b : boxes()) {
        auto* x = is_object(b) ? object_of(b) : nullptr;
        if (is_patcher(x) && is_deep)
            static_cast<t_jpatcher*>(x)->enable(flag, is_deep);
        else if (x && !is_patcher(x) && zgetfn(x, sym::enable))
            object_method(x, sym::enable, flag);
    }
}

// ---- the patcher's window -------------------------------------------------------------------------------------------

// The view closes the window, so that it can ask the user first.
void t_jpatcher::close_window()
{
    for (auto* view : std::vector(m_views))
        if (is_object(view) && zgetfn(view, sym::wclose))
            object_method_typed(view, sym::wclose, 0, nullptr, nullptr);
}

// Sends a message, which may be one symbol with blanks, to the window. Without a window the message waits for one.
void t_jpatcher::window(t_symbol*, kiv::Atoms words)
{
    if (take_old_window_message(this, words))
        return;
    std::vector<t_atom> atoms(words.begin(), words.end());
    if (atoms.size() == 1 && atoms[0].type == ATOM_SYMBOL)
        atoms = atoms_parsetext(atoms[0].s->name);
    if (m_views.empty()) {
        m_window_messages.push_back(std::move(atoms));
        return;
    }
    for (auto* view : std::vector(m_views))
        if (is_object(view) && zgetfn(view, sym::window))
            object_method_typed(view, sym::window, static_cast<int32_t>(atoms.size()), atoms.data(), nullptr);
}

void t_jpatcher::save_window(t_object* text, t_object* receiver)
{
    if (auto* view = first_view(); view && zgetfn(view, sym::savewindow))
        object_method(view, sym::savewindow, text, receiver);
}

t_word t_jpatcher::grab_focus(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty() || !is_box(atom_getobj(&atoms[0])) || m_views.empty())
        return 0;
    notify_views(sym::boxnotify, sym::grabfocus, atoms[0].o);
    return 1;
}

// Sends the file's path from the outlet of the object that passed "path" on.
void t_jpatcher::send_path()
{
    auto* slot = reinterpret_cast<t_outlet**>(sym::g_thispatcher_out2->thing);
    if (slot && *slot && filepath != sym::empty)
        outlet_anything(*slot, filepath, 0, nullptr);
}
