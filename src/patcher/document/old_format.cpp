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
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "core/text/binbuf.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/old_format.h"
#include "patcher/model/loadbang_queue.h"

namespace {

// The patchers that have begun and not ended, each with the one around it.
struct OpenPatcher {
    t_jpatcher* patcher;
    t_object* around;
    bool is_new;
};
std::vector<OpenPatcher> open_patchers;
int32_t texts;                  // that are being read, each one within the one before
size_t first_of_text;           // of them
t_jpatcher* ended_patcher;      // which no box holds yet
t_jpatcher* made_patcher;       // the text's own

// What the numbers after a box's place mean.
enum Size { LINE, SQUARE, AREA };      // width and font size; one size; width and height

struct BoxKind {
    const char* selector;
    const char* class_name;
    Size size;
};

// Those with a name of their own in old texts. "user" is followed by the name of any other class.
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
        p->fileversion = 0;
        const double rect[] { double(left), double(top), std::max(0.0, double(right) - left),
            std::max(0.0, double(bottom) - top) };
        std::copy_n(rect, 4, p->defrect);
    }
    if (texts == 0)      // a user has typed it, and nothing will end it
        return p;
    if (open_patchers.size() == first_of_text)
        made_patcher = p;
    open_patchers.push_back({ p, sym::hash_P->thing, !is_given });
    sym::hash_P->thing = p;
    return p;
}

// Answers the patcher: the last message of a text tells what it has made.
t_object* t_jpatcher::pop()
{
    if (open_patchers.empty() || open_patchers.back().patcher != this)
        return this;
    auto [ended, around, is_new] = open_patchers.back();
    open_patchers.pop_back();
    order_iolets();
    if (is_new)
        loadbang_queueobject(this);
    sym::hash_P->thing = is_object(around) ? around : nullptr;
    if (is_new && open_patchers.size() > first_of_text)
        object_free(std::exchange(ended_patcher, this));
    return this;
}

OldPatcherText::OldPatcherText()
    : m_outer_first(std::exchange(first_of_text, open_patchers.size()))
    , m_outer_ended(std::exchange(ended_patcher, nullptr))
    , m_outer_made(std::exchange(made_patcher, nullptr))
{
    ++texts;
}

t_object* OldPatcherText::finish()
{
    while (open_patchers.size() > first_of_text)
        if (auto* p = open_patchers.back().patcher; is_object(p))
            p->pop();
        else
            open_patchers.pop_back();
    return is_object(made_patcher) ? made_patcher : nullptr;
}

// What no box took goes.
OldPatcherText::~OldPatcherText()
{
    finish();
    if (auto* left = std::exchange(ended_patcher, m_outer_ended); is_object(left))
        object_free(left);
    made_patcher = m_outer_made;
    first_of_text = m_outer_first;
    --texts;
}

t_object* take_object_from_text(t_symbol* name)
{
    if (name == sym::p || name == sym::patcher)
        return std::exchange(ended_patcher, nullptr);
    auto* x = newest_object;
    t_object* box = nullptr;
    if (open_patchers.empty() || !is_object(x) || object_classname(x) != name || object_obex_lookup(x, sym::hash_B, &box) == 0)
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

void t_jpatcher::old_box(t_symbol* selector, kiv::Atoms atoms)
{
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
    auto* c = class_findbyname(class_space, class_name);
    dictionary_appendsym(d, sym::kivclass, class_name);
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
    make_box(d);
    object_free(d);
}

// "#P hidden" stands in front of a box or a cord.
void t_jpatcher::old_hidden(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    bool outer = std::exchange(creates_hidden, true);
    auto* selector = atom_getsym(&atoms[0]);
    AtomList rest(static_cast<int32_t>(atoms.size()) - 1, atoms.data() + 1);
    if (selector == sym::connect || selector == sym::fasten || kind_of(selector))
        object_method_typed(this, selector, rest.size(), rest.data(), nullptr);
    creates_hidden = outer;
}

void t_jpatcher::name_newest(t_symbol* name)
{
    if (m_backmost)
        object_attr_setsym(m_backmost, sym::varname, name);
}

// ---- cords ----------------------------------------------------------------------------------------------------------

bool t_jpatcher::old_connect(kiv::Atoms atoms)
{
    if (atoms.size() < 4 || std::any_of(atoms.begin(), atoms.begin() + 4, [](auto& a) { return a.type != ATOM_LONG; }))
        return false;
    auto box_at = [&](int32_t index) {
        auto* b = index >= 0 ? m_backmost : nullptr;
        while (b && index-- > 0)
            b = b->place->before;
        return b;
    };
    auto *source = box_at(atoms[0].l), *destination = box_at(atoms[2].l);
    int32_t outlet = atoms[1].l, inlet = atoms[3].l;
    if (!source || !destination || !ensure_outlet(source, outlet) || !ensure_inlet(destination, inlet)
        || jpatcher_connectboxes(source, this, outlet, destination, inlet, -1, creates_hidden) != 0) {
        error("patcher: can't connect outlet %d of box %d to inlet %d of box %d", outlet, atoms[0].l, inlet, atoms[2].l);
        return true;
    }
    for (size_t i = 4; i + 1 < atoms.size(); i += 2)
        m_last_line->midpoints.push_back({ atom_getfloat(&atoms[i]), atom_getfloat(&atoms[i + 1]) });
    return true;
}

void t_jpatcher::fasten(t_symbol*, kiv::Atoms atoms) { old_connect(atoms); }

// "window setfont" is for the boxes that follow.
bool t_jpatcher::old_window(kiv::Atoms words)
{
    auto* what = words.empty() ? sym::empty : atom_getsym(&words[0]);
    if (what == gensym("linecount"))
        return true;
    if (what != gensym("setfont") || words.size() < 2)
        return false;
    default_fontname = atom_getsym(&words[1]);
    if (double size = words.size() > 2 ? atom_getfloat(&words[2]) : 0; size >= 4)
        default_fontsize = static_cast<float>(size);
    return true;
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
    binbuf_eval_unlesstable(text, 0, nullptr);
    return 0;
}

// ---- the object maker's part ----------------------------------------------------------------------------------------

// What belongs to the inlet or outlet that follows.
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
    c.on<&t_jpatcher::pop>("pop")
        .on<&t_jpatcher::old_hidden>("hidden")
        .on<&t_jpatcher::fasten>("fasten")
        .on<&t_jpatcher::name_newest>("objectname");
    for (auto& kind : box_kinds)
        c.on<&t_jpatcher::old_box>(kind.selector);
}
