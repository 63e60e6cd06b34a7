// Patchers of the older form: a text of messages. "#N vpatcher" begins one, each line to "#P" adds a box or a cord, and
// "#P pop" ends it:
//
//     #N vpatcher 40 60 640 480;
//     #P newex 30 50 80 0 metro 500;
//     #P button 30 90 15 0;
//     #P connect 1 0 0 0;
//     #P pop;
//
// A box has its place, its width and a font size, then its words. Boxes are counted from the back, as the patcher lists them:
// the one made last is 0. A patcher that ends inside another one waits for the object box that will hold it.
#include <kiv/atomtext.h>
#include <kiv/binbuf.h>
#include <kiv/deferred.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "core/text/binbuf.h"
#include "core/text/evaluate.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/old_format.h"
#include "system/events/later.h"

namespace {

// The patchers that have begun and not ended, each with the one around it.
struct OpenPatcher {
    t_jpatcher* patcher;
    t_object* around;
    bool is_new;
};
std::vector<OpenPatcher> open_patchers;
int32_t texts;                  // how many texts are being read, each within the one before
size_t first_of_text;           // where the innermost text's patchers begin in open_patchers
t_jpatcher* ended_patcher;      // has ended, and no box holds it yet
t_jpatcher* made_patcher;       // the text's top patcher
t_pathid folder_of_text;        // beside whose file that patcher finds its files; 0 for none

// What the numbers after a box's place mean.
enum Size { LINE, SQUARE, AREA };      // width and font size; one size; width and height

struct BoxKind {
    const char* selector;
    const char* class_name;
    Size size;
};

// The classes that have a name of their own in old texts. "user" is followed by the name of any other class.
// clang-format off
constexpr BoxKind box_kinds[] {
    { "newex", "newobj", LINE }, { "newobj", "newobj", LINE }, { "vnewex", "newobj", LINE }, { "vnewobj", "newobj", LINE },
    { "message", "message", LINE }, { "vmessage", "message", LINE }, { "comment", "comment", LINE }, { "vcomment", "comment", LINE },
    { "number", "number", LINE }, { "vnumber", "number", LINE }, { "flonum", "flonum", LINE }, { "vflonum", "flonum", LINE },
    { "umenu", "umenu", LINE }, { "button", "button", SQUARE }, { "vbutton", "button", SQUARE }, { "toggle", "toggle", SQUARE },
    { "vtoggle", "toggle", SQUARE }, { "inlet", "inlet", SQUARE }, { "vinlet", "inlet", SQUARE }, { "outlet", "outlet", SQUARE },
    { "voutlet", "outlet", SQUARE }, { "slider", "slider", AREA }, { "vslider", "slider", AREA }, { "vpicture", "picture", AREA },
    { "preset", "preset", AREA }, { "vpreset", "preset", AREA }, { "user", nullptr, AREA },
};
// clang-format on

const BoxKind* kind_of(t_symbol* selector)
{
    auto* found = std::find_if(
        std::begin(box_kinds), std::end(box_kinds), [=](auto& kind) { return std::strcmp(kind.selector, selector->name) == 0; });
    return found == std::end(box_kinds) ? nullptr : found;
}

}

// ---- patchers -------------------------------------------------------------------------------------------------------

// Texts from the clipboard go into a patcher that is there.
static void* begin_patcher(int32_t left, int32_t top, int32_t right, int32_t bottom)
{
    auto* waiting = std::exchange(sym::hash_PO->thing, nullptr);
    bool is_given = is_patcher(waiting);
    if (!is_given && open_patchers.size() >= deepest_nesting) {
        error("patcher: too many patchers within each other");
        return nullptr;
    }
    auto* p = is_given ? static_cast<t_jpatcher*>(waiting) : t_jpatcher::create({});
    if (!is_given) {
        p->fileversion = texts == 0;      // 0, for the old font sizes, only until the patcher's text ends
        const double rect[] { double(left), double(top), std::max(0.0, double(right) - left),
            std::max(0.0, double(bottom) - top) };
        std::copy_n(rect, 4, p->defrect);
    }
    if (texts == 0)      // typed by a user: no "pop" will follow
        return p;
    if (open_patchers.size() == first_of_text) {
        made_patcher = p;
        if (!is_given)
            p->vol = folder_of_text;
    }
    if (!is_given) {
        object_obex_storeflags(p, sym::hash_P, sym::hash_P->thing, OBJPTR_KEEP);      // until it is made
        p->new_boxes.emplace();
    }
    open_patchers.push_back({ p, sym::hash_P->thing, !is_given });
    sym::hash_P->thing = p;
    return p;
}

// Returns the patcher, since the result of a text is that of its last message.
static t_object* end_patcher(t_jpatcher* p)
{
    if (!systhread_ismainthread()) {
        later<end_patcher>(p);
        return nullptr;
    }
    if (open_patchers.empty() || open_patchers.back().patcher != p)
        return p;
    auto [ended, around, is_new] = open_patchers.back();
    open_patchers.pop_back();
    p->order_iolets();
    if (is_new) {
        object_obex_storeflags(p, sym::hash_P, nullptr, OBJPTR_KEEP);
        p->fileversion = 1;
        p->new_boxes.reset();
        loadbang_queueobject(p);
    }
    sym::hash_P->thing = is_object(around) ? around : nullptr;
    if (is_new && open_patchers.size() > first_of_text)
        object_free(std::exchange(ended_patcher, p));
    return p;
}

OldPatcherText::OldPatcherText(t_pathid folder)
    : m_outer_folder(std::exchange(folder_of_text, folder))
    , m_outer_first(std::exchange(first_of_text, open_patchers.size()))
    , m_outer_ended(std::exchange(ended_patcher, nullptr))
    , m_outer_made(std::exchange(made_patcher, nullptr))
{
    ++texts;
}

bool OldPatcherText::is_being_read() { return texts > 0; }

t_object* OldPatcherText::finish()
{
    while (open_patchers.size() > first_of_text)
        if (auto* p = open_patchers.back().patcher; is_object(p))
            end_patcher(p);
        else
            open_patchers.pop_back();
    return is_object(made_patcher) ? made_patcher : nullptr;
}

// Frees the patchers that no box has taken.
OldPatcherText::~OldPatcherText()
{
    finish();
    if (auto* left = std::exchange(ended_patcher, m_outer_ended); is_object(left))
        object_free(left);
    made_patcher = m_outer_made;
    first_of_text = m_outer_first;
    folder_of_text = m_outer_folder;
    --texts;
}

t_object* take_object_from_text(t_symbol* name)
{
    if (name == sym::p || name == sym::patcher)
        return std::exchange(ended_patcher, nullptr);
    auto* x = newest_object;
    t_object* box = nullptr;
    if (open_patchers.empty() || !is_object(x) || object_classname(x) != name
        || (object_obex_lookup(x, sym::hash_B, &box) == 0 && box))
        return nullptr;
    newest_object = nullptr;
    return x;
}

// ---- boxes ----------------------------------------------------------------------------------------------------------

static t_rect place_in(const int32_t (&numbers)[4], Size size)
{
    constexpr int32_t least = 10, line_height = 20;
    int32_t width = std::max(numbers[2], least);
    return { double(numbers[0]), double(numbers[1]), double(width),
        double(size == LINE      ? line_height
                : size == SQUARE ? width
                                 : std::max(numbers[3], least)) };
}

static void add_box(t_jpatcher* p, t_symbol* selector, int32_t argc, t_atom* argv)
{
    kiv::Atoms atoms(argv, size_t(argc));
    auto* kind = kind_of(selector);
    if (!kind || (!kind->class_name && atoms.empty()))
        return;
    auto* class_name = kind->class_name ? gensym(kind->class_name) : atom_getsym(&atoms[0]);
    if (!kind->class_name)
        atoms = atoms.subspan(1);
    int32_t numbers[4] {};
    size_t count = 0;
    for (; count < std::min<size_t>(atoms.size(), 4) && atoms[count].type == ATOM_LONG; ++count)
        numbers[count] = atoms[count].l;

    auto* d = dictionary_new();
    auto* c = class_findbyname(p->class_space, class_name);
    dictionary_appendsym(d, sym::kivclass, class_name);
    if (p->creates_hidden)
        dictionary_appendlong(d, sym::hidden, 1);
    if (auto* entry = c ? class_mess(c, sym::stdargs) : nullptr) {
        AtomList all(static_cast<int32_t>(atoms.size()), atoms.data());
        kiv::call(entry->function, d, class_name, t_word(all.size()), all.data());
    } else {
        t_rect place = place_in(numbers, kind->size);
        dictionary_appendtrect(d, sym::patching_rect, &place);
        if (kind->size == LINE && numbers[3] >= 4 && numbers[3] <= 127)
            dictionary_appendfloat(d, sym::fontsize, numbers[3]);
        if (auto words = atoms.subspan(count); !words.empty())
            dictionary_appendstring(d, sym::text, message_text(words, KEEP_COMMAS | KEEP_SEMICOLONS).c_str());
    }
    p->make_box(d);
    object_free(d);
}

// "#P hidden" stands in front of a box or a cord.
static void add_hidden(t_jpatcher* p, t_symbol*, int32_t argc, t_atom* argv)
{
    if (argc < 1)
        return;
    bool outer = std::exchange(p->creates_hidden, true);
    auto* selector = atom_getsym(argv);
    AtomList rest(argc - 1, argv + 1);
    if (selector == sym::connect || selector == sym::fasten || kind_of(selector))
        object_method_typed(p, selector, rest.size(), rest.data(), nullptr);
    p->creates_hidden = outer;
}

// A text names and connects its own boxes only, and a message that somebody types any.
static t_jbox* numbered_box(t_jpatcher* p, int32_t index)
{
    if (texts == 0 || !p->new_boxes) {
        auto boxes = p->boxes();
        return size_t(index) < boxes.size() ? boxes[size_t(index)] : nullptr;
    }
    auto place = p->new_boxes->size() - 1 - size_t(index);
    return place < p->new_boxes->size() ? (*p->new_boxes)[place] : nullptr;
}

static void name_newest_box(t_jpatcher* p, t_symbol* name)
{
    if (auto* b = numbered_box(p, 0))
        object_attr_setsym(b, sym::varname, name);
}

// ---- cords ----------------------------------------------------------------------------------------------------------

bool connect_in_old_form(t_jpatcher* p, kiv::Atoms atoms)
{
    if (atoms.size() < 4 || std::any_of(atoms.begin(), atoms.begin() + 4, [](auto& a) { return a.type != ATOM_LONG; }))
        return false;
    auto *source = numbered_box(p, atoms[0].l), *destination = numbered_box(p, atoms[2].l);
    int32_t outlet = atoms[1].l, inlet = atoms[3].l;
    if (!source || !destination || !ensure_outlet(source, outlet) || !ensure_inlet(destination, inlet)
        || jpatcher_connectboxes(source, p, outlet, destination, inlet, -1, p->creates_hidden) != 0) {
        error("patcher: can't connect outlet %d of box %d to inlet %d of box %d", outlet, atoms[0].l, inlet, atoms[2].l);
        return true;
    }
    for (size_t i = 4; i + 1 < atoms.size(); i += 2)
        p->last_line()->midpoints.push_back(
            { atom_getfloat(&atoms[i]) + p->paste_offset[0], atom_getfloat(&atoms[i + 1]) + p->paste_offset[1] });
    return true;
}

static void add_cord_with_corners(t_jpatcher* p, t_symbol*, int32_t argc, t_atom* argv)
{
    connect_in_old_form(p, { argv, size_t(argc) });
}

// "window setfont" is for the boxes that follow.
bool take_old_window_message(t_jpatcher* p, kiv::Atoms words)
{
    auto* what = words.empty() ? sym::empty : atom_getsym(&words[0]);
    if (what == sym::linecount)
        return true;
    if (what != sym::setfont || words.size() < 2)
        return false;
    p->default_fontname = atom_getsym(&words[1]);
    if (double size = words.size() > 2 ? atom_getfloat(&words[2]) : 0; size >= 4)
        p->default_fontsize = static_cast<float>(size);
    return true;
}

// Whether a message to the patcher says what it holds, and not how it looks or what its window does.
static bool is_about_contents(std::span<const t_atom> message)
{
    if (message.empty() || message[0].type != ATOM_SYMBOL)
        return false;
    auto* selector = message[0].s;
    auto rest = message.subspan(1);
    if (selector == sym::hidden)
        return is_about_contents(rest);
    if (selector == sym::connect)      // its newer form names boxes
        return !rest.empty() && rest[0].type == ATOM_LONG;
    if (selector == sym::window)
        return !rest.empty() && rest[0].type == ATOM_SYMBOL && rest[0].s == sym::setfont;
    return selector == sym::fasten || selector == sym::objectname || selector == sym::patcher || selector == sym::pop
        || kind_of(selector);
}

// ---- texts that are pasted ------------------------------------------------------------------------------------------

static t_symbol* selector_of(std::span<const t_atom> message)
{
    return !message.empty() && message[0].type == ATOM_SYMBOL ? message[0].s : sym::empty;
}

// Whether a message tells an object what it holds. thispatcher would pass all but a few on to its patcher, and send out the answers to
// questions about the window.
static bool is_about_object(t_object* x, std::span<const t_atom> message)
{
    auto* selector = selector_of(message);
    if (object_classname(x) != sym::thispatcher)
        return to_box::save.is_answered_by(x) || object_classname(x) == sym::vpreset;
    if (selector == sym::window)
        return !std::string_view(selector_of(message.subspan(1))->name).starts_with("get");
    return selector == sym::savewindow || selector == sym::end;
}

// Sends the messages that pass the test, given whom they name. What follows a comma is left out.
template<class Test> static void send_passing(std::span<const t_atom> text, Test may_hear)
{
    auto up_to = [](std::span<const t_atom> atoms, int32_t separator) {
        return atoms.first(
            std::find_if(atoms.begin(), atoms.end(), [=](auto& a) { return a.type == separator; }) - atoms.begin());
    };
    while (!text.empty()) {
        auto message = up_to(text, ATOM_SEMICOLON);
        text = text.subspan(std::min(message.size() + 1, text.size()));
        message = up_to(message, ATOM_COMMA);
        if (auto* name = selector_of(message); name != sym::empty && may_hear(name, message.subspan(1)))
            binbuf_eval_atoms(message, {}, nullptr);
    }
}

void send_pasted_text(std::span<const t_atom> text, const t_jpatcher* filled)
{
    for (auto* name : { sym::hash_Q, sym::hash_X })      // the text has made nothing yet
        name->thing = nullptr;
    send_passing(text, [=](t_symbol* name, std::span<const t_atom> message) {
        auto* x = name->thing;
        if (name == sym::hash_P)
            return is_patcher(x) && (is_about_contents(message) || (x != filled && selector_of(message) == sym::window));
        return name == sym::hash_N
            || ((name == sym::hash_Q || name == sym::hash_X) && is_object(x) && is_about_object(x, message));
    });
}

void send_copied_messages(std::span<const t_atom> text, t_object* x)
{
    send_passing(text, [=](t_symbol* name, std::span<const t_atom> message) {
        return name->thing == x && is_object(x) && is_about_object(x, message);
    });
}

int32_t jpatcher_evalbinbuf(t_jpatcher* p, t_binbuf* text, int32_t is_whole) noexcept
{
    if (!p || !text)
        return -1;
    EventContext context(EVENTCONTEXT_PATCHERFILE, p);
    Binding patcher(sym::hash_P, p), waiting(sym::hash_PO, is_whole ? p : nullptr);
    OldPatcherText reading;
    if (!is_whole)
        open_patchers.push_back({ p, p, false });
    auto* font = p->default_fontname;
    float font_size = p->default_fontsize;
    auto outer = std::exchange(p->new_boxes, std::vector<t_jbox*>());
    if (!binbuf_is_table(text))
        send_pasted_text(text->atoms, p);
    if (is_object(p)) {
        p->default_fontname = font;
        p->default_fontsize = font_size;
        if (outer)
            outer->insert(outer->end(), p->new_boxes->begin(), p->new_boxes->end());
        p->new_boxes = std::move(outer);
    }
    return 0;
}

// "patcher" is short for "newobj" with "p" before the words.
static void add_subpatcher(t_jpatcher* p, t_symbol*, int32_t argc, t_atom* argv)
{
    std::vector<t_atom> atoms(argv, argv + argc);
    auto is_word = [](auto& atom) { return atom.type != ATOM_LONG; };
    atoms.insert(std::find_if(atoms.begin(), atoms.begin() + std::min(argc, 4), is_word), as_atom(sym::p));
    add_box(p, sym::newobj, int32_t(atoms.size()), atoms.data());
}

// ---- the object maker's part ----------------------------------------------------------------------------------------

// Keeps a comment for the inlet or outlet box that follows.
static void* keep_comment(t_symbol*, int32_t argc, t_atom* argv)
{
    auto* comment = binbuf_new();
    binbuf_append(comment, nullptr, argc, argv);
    object_free(std::exchange(sym::g_inout_binlet->thing, reinterpret_cast<t_object*>(comment)));
    return nullptr;
}

void oldpatcher_init()
{
    auto* maker = object_class(sym::hash_N->thing);
    class_addmethod(maker, reinterpret_cast<t_method>(begin_patcher), "vpatcher", ATOM_LONG, ATOM_LONG, ATOM_LONG, ATOM_LONG, 0);
    class_addmethod(maker, reinterpret_cast<t_method>(keep_comment), "comlet", ATOM_GIMME, 0);
}

void add_old_messages(kiv::Class<t_jpatcher>& c)
{
    using kiv::on_main_thread;
    c.on<end_patcher>("pop")
        .on<on_main_thread<add_hidden>>("hidden")
        .on<on_main_thread<add_cord_with_corners>>("fasten")
        .on<on_main_thread<name_newest_box>>("objectname")
        .on<on_main_thread<add_subpatcher>>("patcher");
    for (auto& kind : box_kinds)
        c.on<on_main_thread<add_box>>(kind.selector);
}
