// Making a patcher from a document. The document may be damaged: what can be made is made, and what can't is posted.
#include <kiv/attrargs.h>
#include <kiv/post.h>

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/messages/outlet.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "patcher/box/typed_text.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/contents.h"
#include "patcher/document/references.h"
#include "patcher/document/to_kiv.h"
#include "patcher/hooks.h"
#include "patcher/model/edit.h"
#include "patcher/model/project_link.h"
#include "patcher/settings/defaults.h"

namespace {

// How many patchers are being made within each other.
struct Depth {
    Depth() { ++s_depth; }
    ~Depth() { --s_depth; }
    static inline int32_t s_depth = 0;
};

}

kiv::Atoms entry_atoms(t_dictionary* d, t_symbol* key)
{
    int32_t argc = 0;
    t_atom* argv = nullptr;
    if (!d || dictionary_getatoms(d, key, &argc, &argv) != 0 || !argv)
        return {};
    return { argv, static_cast<size_t>(std::max(argc, 0)) };
}

void put_atoms(t_dictionary* d, t_symbol* key, kiv::Atoms atoms)
{
    if (atoms.size() == 1)
        dictionary_appendatom(d, key, atoms.data());
    else
        dictionary_appendatoms(d, key, static_cast<int32_t>(atoms.size()), atoms.data());
}

// As long as a patcher is being made, the one around it is that in which a box asked for it.
struct MadeFor {
    MadeFor(t_jpatcher* p, t_object* around)
        : patcher(p)
    {
        object_obex_storeflags(p, sym::hash_P, around, OBJPTR_KEEP);
    }
    ~MadeFor() { object_obex_storeflags(patcher, sym::hash_P, nullptr, OBJPTR_KEEP); }
    t_jpatcher* patcher;
};

t_jpatcher* t_jpatcher::create(kiv::Atoms atoms)
{
    auto* d = object_dictionaryarg(static_cast<int32_t>(atoms.size()), atoms.data());
    auto* p = kiv::make<t_jpatcher>();
    if (!p)
        return nullptr;
    object_attach_byptr(p, defaults_getobject());
    jpatcher_setproject(p, patcher_hooks.context_project());
    MadeFor around(p, sym::hash_P->thing);
    if (d)
        p->build(d);
    return p;
}

// Warns of a document that a newer version of the program has written.
static void check_version(t_dictionary* d)
{
    t_dictionary* version = nullptr;
    int32_t major = 0;
    if (dictionary_getdictionary(d, sym::appversion, &version) != 0 || dictionary_getlong(version, sym::major, &major) != 0)
        return;
    to_kiv::checkpatcherversion(sym::kiv->thing, major);
}

void t_jpatcher::build(t_dictionary* d)
{
    EventContext construction(EVENTCONTEXT_LOADING, this, EVENTVARIANT_CONSTRUCTION);
    auto* around = sym::hash_P->thing;
    if (!dictionary_hasentry(d, sym::arguments) && is_patcher(around))
        arguments = static_cast<t_jpatcher*>(around)->arguments;
    attr_dictionary_process(this, d);
    if (openinpresentation)
        presentation = 1;
    if (dictionary_hasentry(d, sym::rect) && !dictionary_hasentry(d, sym::defrect))
        std::copy_n(rect, 4, defrect);
    if (!class_space || class_space == sym::nobox)      // "nobox" objects can't be boxes
        class_space = sym::box;
    if (!dictionary_hasentry(d, sym::boxes)) {
        fileversion = std::max(fileversion, 1);
        return;
    }
    if (!dictionary_hasentry(d, sym::fileversion))
        fileversion = 0;
    if (!is_patcher(around))
        check_version(d);
    // The hub takes these names when it is made. Only then is it known whether this patcher is a top-level one.
    if (auto* names = dictionary_in(d, sym::parameters))
        object_obex_store(this, sym::_parameter_names, dictionary_clone(names));
    load_contents(d);
    fileversion = std::max(fileversion, 1);      // the old font sizes have been converted; all later ones are in points
    jpatcher_readdependencies(this, d);
    loadbang_queueobject(this);
}

// The inner dictionaries of an array of {"box": {...}} or {"patchline": {...}}.
static std::vector<t_dictionary*> members(t_dictionary* d, t_symbol* array, t_symbol* key)
{
    std::vector<t_dictionary*> found;
    for (auto& atom : entry_atoms(d, array)) {
        t_dictionary* member = nullptr;
        if (atomisdictionary(&atom))
            dictionary_getdictionary(reinterpret_cast<t_dictionary*>(atom.o), key, &member);
        if (member)
            found.push_back(member);
        else
            error("patcher: an entry of \"%s\" holds no %s", array->name, key->name);
    }
    return found;
}

// Copies can't keep the ids of what they were copied from. Boxes that know others by their ids hear the new ones, and so do the cords. When
// they come from another patcher these are all that they know: the same id stands for something else here.
static void tell_new_ids(const std::vector<t_jbox*>& made, SymbolMap& ids)
{
    bool are_all = CopyingBoxes::are_from_elsewhere();
    if (ids.empty() && !are_all)
        return;
    std::unordered_set<t_symbol*> new_ones;
    for (auto& [old_id, id] : ids)
        new_ones.insert(id);
    for (auto* b : made)
        if (is_object(b) && !new_ones.contains(b->id))
            ids.try_emplace(b->id, b->id);
    for (auto* b : made)
        to_box::newids(b, &ids, are_all);
}

static bool is_iolet(t_jbox* b)
{
    auto* name = object_classname(b);
    return name == sym::inlet || name == sym::outlet;
}

void t_jpatcher::load_contents(t_dictionary* d)
{
    Depth depth;
    if (Depth::s_depth > deepest_nesting) {
        error("patcher: too many patchers within each other");
        return;
    }
    EventContext file(EVENTCONTEXT_PATCHERFILE, this);
    Binding patcher(sym::hash_P, this);
    Binding no_box(sym::hash_B, nullptr);
    object_box_is_waiting = false;
    auto outer = std::exchange(m_translation, std::make_unique<SymbolMap>());

    jpatcher_readproject(this, d);      // first, since the boxes find their files through it
    std::vector<t_jbox*> made;
    for (auto* box : members(d, sym::boxes, sym::box)) {
        ContentsToCome contents(box);
        made.push_back(make_box(box));
        bring_back_within(made.back());
    }
    tell_new_ids(made, *m_translation);
    if (std::ranges::any_of(made, is_iolet))
        order_iolets();
    std::vector<t_outlet*> joined;
    {
        GatheredChanges changes(this);      // a placeholder's cords move as it gets more of them
        for (auto* line : members(d, sym::lines, sym::patchline))
            if (auto* l = make_line(line))
                joined.push_back(l->outlet);
    }
    std::sort(joined.begin(), joined.end());
    joined.erase(std::unique(joined.begin(), joined.end()), joined.end());
    for (auto* o : joined)
        jbox_sortconnections(o);
    m_translation = std::move(outer);
}

void t_jpatcher::translate(t_symbol* old_name, t_symbol* new_name)
{
    if (m_translation)
        (*m_translation)[old_name] = new_name;
}

int32_t jpatcher_loadcontents(t_jpatcher* p, t_dictionary* d) noexcept
{
    if (!p || !d)
        return -1;
    p->load_contents(d);
    return 0;
}

// ---- boxes ----------------------------------------------------------------------------------------------------------

static void* construct(t_symbol* name, t_symbol* name_space, t_jpatcher* p, t_dictionary* d)
{
    auto* c = class_findbyname(name_space, name);
    if (!c || !class_is_ui(c))
        return nullptr;
    auto atoms = atoms_of(p, d);
    int32_t first = c->flags & CLASS_FLAG_DICTIONARY ? 1 : 0;      // such classes take only the dictionary
    return object_new_typed(name_space, name, 2 - first, &atoms[first]);
}

// The words of an object box may name a class with an appearance of its own. It is made in the place of the object box,
// from the same dictionary.
static void* construct_typed(t_jpatcher* p, t_dictionary* d)
{
    const char* text = nullptr;
    if (dictionary_getstring(d, sym::text, &text) != 0 || !text)
        return nullptr;
    t_atom first;
    AtomReader reader(text);
    // Only the exact name counts: in other letters it may be that of a file that isn't there now.
    auto* c = reader.next(first) && first.type == ATOM_SYMBOL ? class_findbyname(p->class_space, first.s) : nullptr;
    if (!c || !class_is_ui(c) || c->name == sym::newobj || !(c->flags & CLASS_FLAG_DICTIONARY))
        return nullptr;
    auto* own = dictionary_clone(d);
    dictionary_appendsym(own, sym::kivclass, c->name);
    dictionary_deleteentry(own, sym::text);
    AtomList words;
    words.append(as_atom(static_cast<t_object*>(own)));
    for (t_atom word; reader.next(word);)
        words.append(word);
    add_typed_words(own, { words.data() + 1, size_t(words.size() - 1) });
    void* made = object_new_typed(p->class_space, c->name, words.size(), words.data());
    object_free(own);
    return made;
}

// The dictionary stays the caller's, and may make a box in another patcher later.
t_jbox* t_jpatcher::make_box(t_dictionary* d)
{
    t_symbol* name = nullptr;
    if (dictionary_getsym(d, sym::kivclass, &name) != 0 || !name || name == sym::empty) {
        error("patcher: a box without a class");
        return nullptr;
    }
    restore_replaced_arguments(d);
    Edit edit(this);
    Binding patcher(sym::hash_P, this);
    dictionary_appendobject_flags(d, sym::hash_P, this, OBJPTR_KEEP);
    void* made = name == sym::newobj ? construct_typed(this, d) : nullptr;
    if (!made)
        made = construct(name, class_space, this, d);
    if (!is_box(made)) {
        error("%s: no such object", name->name);
        made = construct(sym::juibogus, sym::box, this, d);
    }
    dictionary_deleteentry(d, sym::hash_P);
    return is_box(made) ? static_cast<t_jbox*>(made) : nullptr;
}

// ---- cords ----------------------------------------------------------------------------------------------------------

t_jpatchline* t_jpatcher::make_line(t_dictionary* d)
{
    struct End {
        t_symbol* id = sym::empty;
        t_jbox* box = nullptr;
        int32_t number = -1;
    };
    auto read_end = [&](t_symbol* key) {
        End end;
        auto atoms = entry_atoms(d, key);
        if (atoms.size() != 2 || atoms[0].type != ATOM_SYMBOL)
            return end;
        end.id = atoms[0].s;
        auto* id = end.id;
        if (m_translation) {
            auto found = m_translation->find(id);
            id = found != m_translation->end() ? found->second : CopyingBoxes::are_from_elsewhere() ? sym::empty : id;
        }
        end.box = box_by_id(id);
        end.number = atom_getlong(&atoms[1]);
        return end;
    };
    auto source = read_end(sym::source), destination = read_end(sym::destination);
    t_jpatchline* l = nullptr;
    if (source.box && destination.box && ensure_outlet(source.box, source.number)
        && ensure_inlet(destination.box, destination.number))
        l = kiv::make<t_jpatchline>(this, source.box, source.number, destination.box, destination.number);
    if (l && !l->connect()) {
        object_free(l);
        l = nullptr;
    }
    if (!l) {
        error("patcher: can't connect outlet %d of \"%s\" to inlet %d of \"%s\"", source.number, source.id->name,
            destination.number, destination.id->name);
        return nullptr;
    }
    attr_dictionary_process(l, d);
    if (!l->midpoints.empty())
        l->offset_midpoints(paste_offset[0], paste_offset[1]);
    l->appear();
    return l;
}

// ---- the patcher's own inlets and outlets ---------------------------------------------------------------------------

using Places = std::unordered_map<t_object*, double>;

template<class End> static void order(End*& first, const Places& places)
{
    std::vector<std::pair<double, End*>> ends;
    for (auto* end = first; end; end = end->next) {
        auto place = places.find(end);
        ends.emplace_back(place == places.end() ? HUGE_VAL : place->second, end);      // one without a box is the last
    }
    std::stable_sort(ends.begin(), ends.end(), [](auto& a, auto& b) { return a.first < b.first; });
    auto** link = &first;
    for (auto& [x, end] : ends) {
        *link = end;
        link = &end->next;
    }
    *link = nullptr;
}

// Orders the patcher's inlets and outlets as their boxes stand, from left to right. The cords outside follow.
void t_jpatcher::order_iolets()
{
    Places places;
    for (auto* b = m_backmost; b; b = b->place->before)
        if (is_iolet(b))
            places[object_attr_getobj(b, object_classname(b))] = b->patching_rect.x;
    order(inlets, places);
    order(outlets, places);
    if (box)
        iolets_changed(as_box(box));
}
