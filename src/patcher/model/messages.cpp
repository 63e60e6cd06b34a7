// What a patcher answers, and the table of its attributes.
#include <kiv/convenience.h>
#include <kiv/deferred.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/hooks.h"
#include "core/messages/outlet.h"
#include "core/messages/to_patcher.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/box/drag.h"
#include "patcher/box/to_box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/contents.h"
#include "patcher/document/old_format.h"
#include "patcher/document/saved_attributes.h"
#include "patcher/model/drops_on_patcher.h"
#include "patcher/model/edit.h"
#include "patcher/model/project_link.h"
#include "patcher/model/to_document.h"
#include "patcher/settings/defaults.h"
#include "system/desktop/box_color.h"
#include "system/events/later.h"

// ---- life -----------------------------------------------------------------------------------------------------------

static bool is_last_to_start(t_object* x)
{
    auto* name = object_classname(x);
    return name == sym::loadbang || name == sym::loadmess || name == sym::patcherargs;
}

// Presets get "loadbang" first, and objects that start the program last. Subpatchers get their own.
void t_jpatcher::loadbang()
{
    EventContext context(EVENTCONTEXT_LOADING, this, EVENTVARIANT_LOADBANG);
    object_notify(this, sym::loadbang_start, nullptr);
    object_notify(this, sym::loadbang_parameter, nullptr);
    auto all = boxes();
    auto pass = [&](auto is_meant) {
        for (auto* b : all)
            if (is_object(b) && !is_patcher(object_of(b)) && is_meant(object_of(b)) && zgetfn(object_of(b), sym::loadbang))
                object_method(object_of(b), sym::loadbang);
    };
    auto is_preset = [](t_object* x) { return object_classname(x) == sym::preset; };
    pass(is_preset);
    pass([&](t_object* x) { return !is_preset(x) && !is_last_to_start(x); });
    pass(is_last_to_start);
}

void t_jpatcher::closebang()
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    for (auto* b : boxes())
        if (auto* x = is_object(b) ? object_of(b) : nullptr; x && !is_patcher(x) && zgetfn(x, sym::closebang))
            object_method(x, sym::closebang);
}

// Frees the patcher later, since one of its boxes may be sending the message.
void t_jpatcher::dispose() { later<object_free>(this); }

// ---- boxes and cords ------------------------------------------------------------------------------------------------

static t_dictionary* member_of(kiv::Atoms atoms, t_symbol* key)
{
    return dictionary_in(object_dictionaryarg(static_cast<int32_t>(atoms.size()), atoms.data()), key);
}

// A box that comes back by Undo has its contents beside its dictionary.
int32_t t_jpatcher::new_object(t_symbol*, kiv::Atoms atoms, t_atom* answer)
{
    auto* d = member_of(atoms, sym::box);
    t_object* contents = nullptr;
    if (d)
        dictionary_getobject(object_dictionaryarg(1, atoms.data()), sym::contents, &contents);
    Edit edit(this);
    ContentsToCome held(contents);
    auto* made = d ? make_box(d) : nullptr;
    if (is_object(made))
        bring_back(made, contents);
    *answer = as_atom(static_cast<t_object*>(made));
    return made ? 0 : -1;
}

int32_t t_jpatcher::new_line(t_symbol*, kiv::Atoms atoms, t_atom* answer)
{
    auto* d = member_of(atoms, sym::patchline);
    auto* made = d ? make_line(d) : nullptr;
    if (made)
        made->sort();
    *answer = as_atom(static_cast<t_object*>(made));
    return made ? 0 : -1;
}

void t_jpatcher::remove(t_symbol*, kiv::Atoms atoms)
{
    for (auto& atom : atoms)
        if (atom.type == ATOM_OBJECT && is_box(atom.o) && as_box(atom.o)->patcher == this)
            object_free(atom.o);
}

// A placeholder has whatever inlets and outlets its cords need, until the text makes an object again.
static void make_room_for(t_jpatchline* l, t_jbox* b)
{
    if (object_classname(b->object) != sym::jbogus)
        return;
    if (l->box1 == b)
        ensure_outlet(b, l->outletnum);
    if (l->box2 == b)
        ensure_inlet(b, l->inletnum);
}

void t_jpatcher::replace_object(t_jbox* b, t_object* x)
{
    auto cords = b->place->cords;
    std::erase_if(cords, [](auto* l) { return !l->is_whole(); });
    for (auto* l : cords)
        l->disconnect();
    notify_pvars(b, false);
    auto* old = b->object;
    jbox_rebind(b, x);
    if (is_object(old) && old != b)
        object_free(old);
    notify_pvars(b, true);
    for (auto* l : cords) {
        if (!is_object(l))
            continue;
        make_room_for(l, b);
        if (l->join()) {
            l->sort();
            l->changed();
        } else {
            object_free(l);
        }
    }
    jpatcher_sendboxnotify(b, sym::inletoutlet, this);
}

// The new box stands where the old one was, in the same layer, and takes over its id and the cords that it can.
t_jbox* t_jpatcher::replace_box(t_jbox* old, t_dictionary* d)
{
    Edit edit(this);
    auto* own = dictionary_clone(d);
    for (auto* key : { sym::id, sym::orderbefore, sym::orderfront })
        dictionary_deleteentry(own, key);
    dictionary_appendlong(own, sym::background, old->background);
    dictionary_appendlong(own, sym::presentation, old->presentation);
    if (!old->presentation)
        dictionary_deleteentry(own, sym::presentation_rect);
    t_symbol* name = nullptr;
    bool has_same_name = dictionary_getsym(own, sym::varname, &name) == 0 && name == old->varname;
    if (has_same_name)      // the name is available only once the old box has gone
        dictionary_deleteentry(own, sym::varname);
    ContentsToCome contents(d);
    auto* made = make_box(own);
    object_free(own);
    if (!made)
        return nullptr;
    bring_back_within(made);
    auto take_place = [&](t_symbol* which) {
        t_rect place = *jbox_rect(old, which), size = *jbox_rect(made, which);
        if (size.width <= 0 || size.height <= 0)
            size = made->patching_rect;
        jbox_setrect(made, which, { place.x, place.y, size.width, size.height });
    };
    take_place(sym::patching_rect);
    if (made->presentation)
        take_place(sym::presentation_rect);
    jbox_orderbefore(made, old);
    for (auto* l : std::vector(old->place->cords)) {
        if (!l->is_whole())
            continue;
        auto other = [&](t_object* box) { return box == old ? made : as_box(box); };
        if (jpatcher_connectboxes(other(l->box1), this, l->outletnum, other(l->box2), l->inletnum, -1, l->hidden) == 0)
            m_last_line->look_like(*l);
    }
    auto* id = old->id;
    object_free(old);
    set_id(made, id);
    if (has_same_name)
        jbox_set_varname(made, name);
    return made;
}

// The dictionary of a box: `d` itself, or the first box of a document.
static t_dictionary* box_in(t_dictionary* d)
{
    if (auto* contents = dictionary_in(d, sym::patcher); contents && !dictionary_hasentry(d, sym::kivclass))
        d = contents;
    auto boxes = entry_atoms(d, sym::boxes);
    if (!boxes.empty() && atomisdictionary(&boxes[0]))
        d = reinterpret_cast<t_dictionary*>(boxes[0].o);
    auto* box = dictionary_in(d, sym::box);
    return box ? box : d;
}

// "replace" takes a box and its new object, or a dictionary and the boxes that its contents replace.
void t_jpatcher::replace(t_symbol*, kiv::Atoms atoms)
{
    auto* first = atoms.size() > 1 ? atom_getobj(&atoms[0]) : nullptr;
    auto is_ours = [&](auto& atom) { return is_box(atom_getobj(&atom)) && as_box(atom.o)->patcher == this; };
    if (auto* d = object_dictionaryarg(1, atoms.data()); first && d) {
        for (auto& atom : atoms.subspan(1))
            if (is_ours(atom))
                replace_box(as_box(atom.o), box_in(d));
    } else if (atoms.size() == 2 && is_ours(atoms[0]) && isnewex(first) && is_object(atom_getobj(&atoms[1]))) {
        replace_object(as_box(first), atoms[1].o);
    }
}

void t_jpatcher::free_lines_connected_to(t_jbox* b, int32_t, t_object* end)
{
    if (!is_box(b) || !b->place || is_being_freed)
        return;
    for (auto* l : std::vector(b->place->cords))
        if (l->outlet == end || l->inlet == end)
            object_free(l);
}

t_jpatchline* t_jpatcher::line_from_objects(t_object* source, t_object* destination, int32_t outlet, int32_t inlet)
{
    for (auto* l = m_first_line; l; l = l->next)
        if (l->outletnum == outlet && l->inletnum == inlet && object_of(as_box(l->box1)) == source
            && object_of(as_box(l->box2)) == destination)
            return l;
    return nullptr;
}

int32_t jpatcher_connectboxes(
    t_jbox* source, t_jpatcher* p, int32_t outlet, t_jbox* destination, int32_t inlet, int32_t color, int32_t hidden) noexcept
{
    if (!p || !source || !destination || source->patcher != p || destination->patcher != p)
        return -1;
    auto* l = kiv::make<t_jpatchline>(p, source, outlet, destination, inlet);
    if (!l || !l->connect()) {
        object_free(l);
        return -1;
    }
    l->sort();
    l->hidden = hidden != 0;
    if (color >= 0) {
        auto indexed = boxcolor_at(color);
        t_jrgba value { indexed.red / 65535.0, indexed.green / 65535.0, indexed.blue / 65535.0, 1 };
        object_attr_setjrgba(l, sym::color, &value);
    }
    l->appear();
    return 0;
}

// ---- defaults -------------------------------------------------------------------------------------------------------

// Attributes that still have the old default follow a changed one. A patcher's own defaults hide the program's.
void t_jpatcher::notify(t_symbol*, t_symbol* message, void*, void* data)
{
    if (message != sym::defaultvaluechanged)
        return;
    auto& change = *static_cast<t_defaultchange*>(data);
    t_object* own = nullptr;
    object_obex_lookup(this, sym::defaults, &own);
    if (own && own != change.defaults && object_attr_get(own, change.name))
        return;
    if (change.class_name == sym::jpatcher)
        defaults_applychange(this, &change);
    for (auto* b : boxes())
        if (is_object(b) && object_classname(b) == change.class_name)
            defaults_applychange(b, &change);
}

t_dictionary* t_jpatcher::overridden_prototype(t_class* c)
{
    t_object* own = nullptr;
    object_obex_lookup(this, sym::defaults, &own);
    object_free(std::exchange(m_prototype, nullptr));
    if (own)
        m_prototype = to_defaults::createoverridenprototype(own, c);
    return m_prototype;
}

// ---- attributes -----------------------------------------------------------------------------------------------------

// The setter for attributes that the views show: it notifies them.
static int32_t set_shown(t_jpatcher* p, t_attribute* a, int32_t argc, t_atom* argv)
{
    int32_t result = a->kind->set(p, a, argc, argv);
    jpatcher_patchernotify(p, a->name);
    return result;
}

// The setter for attributes that only change how the canvas is painted.
static int32_t set_painted(t_jpatcher* p, t_attribute* a, int32_t argc, t_atom* argv)
{
    int32_t result = a->kind->set(p, a, argc, argv);
    jpatcher_patchernotify(p, sym::redraw);
    return result;
}

// The name is the window's title while "title" is empty.
static int32_t set_name(t_jpatcher* p, t_attribute* a, int32_t argc, t_atom* argv)
{
    int32_t result = a->kind->set(p, a, argc, argv);
    jpatcher_patchernotify(p, sym::title);
    p->tab_changed();
    return result;
}

// The setter of "tabbed", which concerns the patcher around this one, and of "showrootpatcherontab".
static int32_t set_tab_flag(t_jpatcher* p, t_attribute* a, int32_t argc, t_atom* argv)
{
    int32_t result = a->kind->set(p, a, argc, argv);
    if (auto* with_tabs = a->name == sym::tabbed ? p->parent() : p)
        jpatcher_patchernotify(with_tabs, sym::tabschanged);
    return result;
}

static void set_project(t_jpatcher* p, kiv::Atoms project)
{
    jpatcher_setproject(p, project.empty() ? nullptr : atom_getobj(&project[0]));
}

static const std::vector<t_atom>& get_arguments(t_jpatcher* p) { return p->arguments; }
static void set_arguments(t_jpatcher* p, kiv::Atoms arguments)
{
    p->arguments.assign(arguments.begin(), arguments.end());
    for (auto& atom : p->arguments)
        if (atom.type == ATOM_OBJECT)      // the object belongs to the document
            atom = as_atom(0);
}

// The controller is made on first use: most patchers are never edited.
static t_object* get_controller(t_jpatcher* p)
{
    if (!is_object(p->controller) && class_findbyname(sym::nobox, sym::jpatchercontroller))
        p->controller = static_cast<t_object*>(object_new(sym::nobox, sym::jpatchercontroller, p));
    return p->controller;
}

// What a patcher's document keeps.
static void add_saved_attributes(kiv::Class<t_jpatcher>& c)
{
    constexpr kiv::About saved { .marks = "save" };
    using P = t_jpatcher;
    c.attribute<&P::class_space>("classnamespace").about(saved);
    c.attribute<&P::defrect>("defrect").about(saved);
    c.attribute<&P::openrect>("openrect").about(saved);
    c.attribute<&P::devicewidth>("devicewidth").about(saved);
    c.attribute<&P::deviceheight>("deviceheight").about(saved);
    c.attribute<&P::presentation>("presentation").about(saved);
    c.attribute<&P::openinpresentation>("openinpresentation").about(saved);
    c.attribute<&P::lockededit>("lockededit").about(saved);
    c.attribute<&P::noedit>("noedit").about(saved);
    c.attribute<&P::bglocked, set_shown>("bglocked").about(saved);
    c.attribute<&P::enablehscroll, set_shown>("enablehscroll").about(saved);
    c.attribute<&P::enablevscroll, set_shown>("enablevscroll").about(saved);
    c.attribute<&P::gridonopen>("gridonopen").about(saved);
    c.attribute<&P::gridsnaponopen>("gridsnaponopen").about(saved);
    c.attribute<&P::gridsize, set_painted>("gridsize").about(saved);
    c.attribute<&P::toolbarvisible, set_shown>("toolbarvisible").about(saved);
    c.attribute<&P::bookmarksbarvisible>("bookmarksbarvisible").about(saved);
    c.attribute<&P::statusbarvisible>("statusbarvisible").about(saved);
    c.attribute<&P::toolbarid, set_shown>("toolbarid").about(saved);
    c.attribute<&P::savetoolbarid>("savetoolbarid").about(saved);
    c.attribute<&P::readonlytoolbarid>("readonlytoolbarid").about(saved);
    c.attribute<&P::bgcolor, set_shown>("bgcolor").about(saved);
    c.attribute<&P::editing_bgcolor, set_painted>("editing_bgcolor").about(saved);
    c.attribute<&P::locked_iocolor>("locked_iocolor").about(saved);
    c.attribute<&P::unlocked_iocolor>("unlocked_iocolor").about(saved);
    c.attribute<&P::edit_framecolor>("edit_framecolor").about(saved);
    c.attribute<&P::title, set_name>("title").about(saved);
    c.attribute<&P::imprint>("imprint").about(saved);
    c.attribute<&P::save_frozen_text>("save_frozen_text").about(saved);
    c.attribute<&P::default_fontname>("default_fontname").about(saved);
    c.attribute<&P::default_fontsize>("default_fontsize").about(saved);
    c.attribute<&P::default_fontface>("default_fontface").about(saved);
    c.attribute<&P::inlettargetwidth>("inlettargetwidth").about(saved);
    c.attribute<&P::inletscaleratio>("inletscaleratio").about(saved);
    c.attribute<&P::inletinset>("inletinset").about(saved);
    c.attribute<&P::boxanimatetime>("boxanimatetime").about(saved);
    c.attribute<&P::defaultfocusbox>("defaultfocusbox").about(saved);
    c.attribute<&P::showrootpatcherontab, set_tab_flag>("showrootpatcherontab").about(saved);
    c.attribute<&P::tabbed, set_tab_flag>("tabbed").about(saved);
}

// What an empty patcher has is the default, which documents leave out.
static void take_defaults_of_empty_patcher()
{
    auto* empty = kiv::make<t_jpatcher>();
    for (auto* a : shared_attributes_of(empty)) {
        if (!object_attr_getlong(a, sym::save))
            continue;
        ReceivedAtoms usual;
        object_attr_getvalueof(empty, a->name, &usual.argc, &usual.argv);
        object_addattr_atoms(a, "default", a->type, 0, usual.argc, usual.argv);
    }
    object_free(empty);
}

// A tool has nothing that could be lost.
static void set_dirty(t_jpatcher* p, kiv::Atoms atoms) { p->dirty = is_on(atoms) && !p->is_tool; }

// Where the patcher and its file are, and how it is at present.
static void add_passing_attributes(kiv::Class<t_jpatcher>& c)
{
    constexpr int32_t code_only = ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET | ATTR_FLAG_NODICT;
    using P = t_jpatcher;
    c.attribute<&P::rect, set_shown>("rect")
        .attribute<&P::locked>("locked")
        .attribute<&P::name, set_name>("name")
        .attribute<&P::filename>("filename")
        .attribute<&P::vol>("vol")
        .attribute<&P::filepath, set_shown>("filepath")
        .attribute<&P::savefilepath>("savefilepath")
        .attribute<&P::dirty, set_dirty>("dirty")
        .attribute<&P::ishelpfile>("ishelpfile")
        .attribute<&P::collective>("collective", ATTR_FLAG_NODICT)
        .attribute<&P::project, set_project>("project", ATTR_FLAG_NODICT)
        .attribute<&P::fileversion>("fileversion")
        .attribute<&P::controller, get_controller>("controller", code_only)
        .attribute<&P::owner>("owner", code_only)
        .attribute<&P::box>("box", code_only)
        .attribute<&P::first_object>("firstobject", code_only)
        .attribute<&P::last_object>("lastobject", code_only)
        .attribute<&P::first_line>("firstline", code_only)
        .attribute<&P::first_view>("firstview", code_only)
        .attribute<&P::view_count>("numviews", code_only)
        .attribute<&P::window_view_count>("numwindowviews", code_only)
        .attribute<&P::background_count>("bgcount", code_only)
        .attribute<&P::box_count>("count", code_only)
        .attribute<&P::top_object>("toppatcher", code_only)
        .attribute<&P::parent_object>("parentpatcher", code_only)
        .attribute<get_arguments, set_arguments>("arguments");
}

// ---- the class ------------------------------------------------------------------------------------------------------

static void set_owner(t_jpatcher* p, t_object* owner) { p->owner = owner; }
static void mark_clean(t_jpatcher* p) { object_attr_setchar(p, sym::dirty, 0); }      // the title follows the attribute
static void write_nothing(t_jpatcher*, t_symbol*, int32_t, t_atom*) { }               // this version writes no documents

// The comment of the box inside that is the inlet (kind 1) or outlet says what it is for.
static void describe_iolet(t_jpatcher* p, t_object*, int32_t kind, int32_t index, char* text)
{
    auto* wanted = kind == 1 ? sym::inlet : sym::outlet;
    for (auto* b : p->boxes())
        if (object_classname(b) == wanted && object_method(b, sym::getindex) == index + 1) {
            if (object_attr_getsym(b, sym::comment) != sym::empty)
                object_method(b, sym::assist, b, kind, 0, text);
            return;
        }
}

// Opens a top-level patcher of a collective. A standalone may want its window to stay until the program ends.
static void show_from_collective(t_jpatcher* p, int32_t stays_open)
{
    if (stays_open)
        for (auto* words : { "flags noclose", "exec" })
            object_method_parse(p, sym::window, words, nullptr);
    p->vis();
}

// What changes the patcher, its window or its boxes is the main thread's, whoever sends it. A message that answers, or that brings
// objects, comes from code on that thread.
static void add_edits(kiv::Class<t_jpatcher>& c)
{
    using kiv::on_main_thread;
    using P = t_jpatcher;
    for (auto* name : { "vis", "front", "dblclick" })
        c.on<on_main_thread<&P::vis>>(name);
    c.on<on_main_thread<&P::invis>>("invis")
        .on<on_main_thread<&P::close_window>>("wclose")
        .on<on_main_thread<&P::window>>("window")
        .on<on_main_thread<&P::send_path>>("path")
        .on<on_main_thread<&P::connect>>("connect")
        .on<on_main_thread<&P::disconnect>>("disconnect")
        .on<on_main_thread<&P::script>>("script")
        .on<on_main_thread<&P::move_boxes>>("moveboxes")
        .on<on_main_thread<&P::size_boxes>>("sizeboxes");
    for (auto* layer : { "includebg", "excludebg" })
        c.on<on_main_thread<&P::set_layer>>(layer);
    for (auto* order : { "bringtofront", "sendtoback", "bringforward", "sendbackward" })
        c.on<on_main_thread<&P::order_boxes>>(order);
}

void t_jpatcher::set_up()
{
    kiv::Class<t_jpatcher> c("jpatcher", sym::nobox);
    add_patcher_drag_messages(c.get());
    add_contents_messages(c.get());
    add_saved_attributes(c);
    add_passing_attributes(c);
    c.raw<&t_jpatcher::loadbang>("loadbang")
        .raw<&t_jpatcher::closebang>("closebang")
        .on<mark_clean>("clean")
        .on<write_nothing>("write")
        .on<write_nothing>("writeas")
        .raw<&t_jpatcher::next_loadbang>("getnextloadbang")
        .raw<&t_jpatcher::set_next_loadbang>("setnextloadbang")
        .on<&t_jpatcher::new_object>("newobject")
        .on<&t_jpatcher::new_line>("newpatchline")
        .on<&t_jpatcher::remove>("remove")
        .on<&t_jpatcher::replace>("replace")
        .on<show_from_collective>(to_patcher::frontcoll)
        .raw<&t_jpatcher::save_window>("savewindow")
        .on<&t_jpatcher::grab_focus>("grabfocus")
        .raw<&t_jpatcher::snap_to_grid>("snaptogrid_notify")
        .raw<&t_jpatcher::get_owner>("getassoc")
        .raw<set_owner>("setassoc")
        .raw<drop_message>("drag_message")
        .raw<drop_attribute>("drag_attr_attrui")
        .raw<&t_jpatcher::get_holder>("getvnewobj")
        .raw<&t_jpatcher::get_owner_of_patcher>("getparent")
        .raw<&t_jpatcher::find_boxes>("find")
        .on<&t_jpatcher::free_lines_connected_to>(to_patcher::freelinesconnectedto)
        .on<&t_jpatcher::line_from_objects>(to_patcher::linefromobjects)
        .raw<&t_jpatcher::subpatcher>("subpatcher")
        .raw<&t_jpatcher::iterate>("iterate")
        .raw<&t_jpatcher::traverse>("traverse")
        .raw<&t_jpatcher::traverse_unique>("traverseunique")
        .raw<&t_jpatcher::named_box>("getnamedbox")
        .raw<&t_jpatcher::add_pvar>("addpvar")
        .raw<&t_jpatcher::delete_pvar>("deletepvar")
        .raw<&t_jpatcher::notify>("notify")
        .on<&t_jpatcher::overridden_prototype>(to_patcher::getoverriddenprototype)
        .raw<&t_jpatcher::nth_view>("getnthview")
        .on<&t_jpatcher::imbed>(to_box::imbed)
        .raw<&t_jpatcher::write>("appendtodictionary")
        .on<&t_jpatcher::save_in_box>(to_box::jsave)
        .on<&t_jpatcher::dispose>("dispose")
        .on<&t_jpatcher::set_file>(to_document::filename)
        .raw<jpatcher_embedproject>("embedproject")
        .raw<jpatcher_updatepathids>("updatepathids")
        .on<&t_jpatcher::enable>("setrock")
        .raw<&t_jpatcher::set_class>("setclass")
        .raw<describe_iolet>("assist");
    add_edits(c);
    add_old_messages(c);
    auto* made = real(c.get());
    made->has_no_first_inlet = true;
    made->is_kept_for_senders = true;
}

void jpatcher_initclass()
{
    defaults_sethooks();
    t_jpatcher::set_up();
    take_defaults_of_empty_patcher();
    hooks.top_patcher = [](t_object* patcher) -> t_object* {
        return is_patcher(patcher) ? static_cast<t_jpatcher*>(patcher)->top() : patcher;
    };
    hooks.show_error = [](t_object* x, const char* text) {
        auto* patcher = as_patcher(patcher_around(x));
        return patcher && show_patcher_error(patcher, { x, text });
    };
    hooks.show_overflow = [](t_object* patcher, t_object* culprit, const char* text, t_object* listener) {
        return is_patcher(patcher) && show_patcher_error(static_cast<t_jpatcher*>(patcher), { culprit, text, listener });
    };
}
