#include "patcher/document/contents.h"

#include <kiv/attrargs.h>
#include <kiv/contents.h>
#include <kiv/post.h>
#include <kiv/queue.h>

#include <algorithm>
#include <list>
#include <unordered_map>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/thread_state.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/evaluate.h"
#include "patcher/box/box.h"
#include "patcher/document/references.h"
#include "patcher/model/edit.h"
#include "patcher/model/unsaved.h"
#include "system/events/later.h"

namespace {

// Null when there is none. A method of that name for users' messages is something else.
t_method method_for_code(t_object* x, t_symbol* selector)
{
    auto* entry = is_object(x) ? class_of(x)->messages->find(selector) : nullptr;
    return entry && entry->types[0] == ATOM_CANT ? entry->function : nullptr;
}

// Contents that need memory. All that are kept, for whatever patcher, have a common limit: the oldest go first.
class LargeContents : public kiv::Object {
public:
    LargeContents(t_object* contents, const void* whose, int64_t bytes)
        : m_contents(contents)
        , m_whose(whose)
        , m_place(kept.all.insert(kept.all.end(), this))
    {
        auto& shared = kept.shared[whose];
        ++shared.holders;
        kept.bytes += bytes - std::exchange(shared.bytes, bytes);      // it may have grown since another took it
        if (kept.bytes <= most_contents)
            return;
        while (kept.bytes > most_contents)
            oldest()->let_go();
        post("Undo brings the oldest boxes back without their contents: these would fill the memory");
    }
    void closed() { let_go(); }
    t_object* contents() const { return m_contents; }      // null when it had to go

private:
    void let_go()
    {
        if (!m_contents)
            return;
        kept.all.erase(m_place);
        object_free(std::exchange(m_contents, nullptr));
        auto shared = kept.shared.find(m_whose);
        if (--shared->second.holders > 0)
            return;
        kept.bytes -= shared->second.bytes;
        kept.shared.erase(shared);
    }

    // What others hold too is given back only when they go as well.
    static LargeContents* oldest()
    {
        auto is_alone = [](LargeContents* x) { return kept.shared[x->m_whose].holders == 1; };
        auto found = std::ranges::find_if(kept.all, is_alone);
        return found == kept.all.end() ? kept.all.front() : *found;
    }

    struct Shared {
        int32_t holders;
        int64_t bytes;
    };
    struct Kept {
        std::list<LargeContents*> all;      // the oldest first
        std::unordered_map<const void*, Shared> shared;
        int64_t bytes;
    };
    static inline Kept& kept = *new Kept {};

    t_object* m_contents;
    const void* m_whose;
    std::list<LargeContents*>::iterator m_place;
};

}

int32_t box_is_copy() noexcept { return CopyingBoxes::origin() != CopyingBoxes::NONE; }

static bool had_to_go(t_object* contents)
{
    return object_class(contents) == kiv::class_of<LargeContents> && !static_cast<LargeContents*>(contents)->contents();
}

int32_t box_comes_back() noexcept { return CopyingBoxes::come_back() && !had_to_go(ContentsToCome::innermost()); }

int32_t box_was_cut_elsewhere() noexcept
{
    auto* returning = Edit::returning();
    return CopyingBoxes::were_cut() && returning && returning->are_from_elsewhere;
}

t_object* ContentsToCome::of_inner(t_dictionary* box)
{
    auto* outer = object_classname_compare(s_innermost, sym::dictionary) ? static_cast<t_dictionary*>(s_innermost) : nullptr;
    t_symbol* id = nullptr;
    t_object* contents = nullptr;
    if (outer && dictionary_getsym(box, sym::id, &id) == 0 && id)
        dictionary_getobject(dictionary_in(outer, sym::boxes), id, &contents);
    return contents;
}

int32_t return_number() noexcept { return on_main_thread() ? CopyingBoxes::number() : 0; }

// What a method without arguments answers; null when there is none.
static t_object* ask(t_object* x, t_symbol* selector)
{
    auto method = method_for_code(x, selector);
    return method ? reinterpret_cast<t_object*>(kiv::call(method, x)) : nullptr;
}

// Contents for the history, which counts what is large.
static t_object* counted(t_object* contents)
{
    auto size = method_for_code(contents, sym::getcontentsize);
    const void* whose = contents;
    int64_t bytes = size ? kiv::call(size, contents, &whose) : 0;
    return bytes > 0 ? kiv::make<LargeContents>(contents, whose, bytes) : contents;
}
static t_object* uncounted(t_object* contents)      // null when they had to go
{
    bool is_large = object_class(contents) == kiv::class_of<LargeContents>;
    return is_large ? static_cast<LargeContents*>(contents)->contents() : contents;
}

// The place of the file with which a box has begun, or what it held where it was cut.
static t_symbol* place_of_file(t_object* x)
{
    t_symbol* place = nullptr;
    return object_obex_lookupsym(x, sym::filepath, &place) == 0 ? place : sym::empty;
}

static bool were_of_another_file(t_object* contents, t_object* x)
{
    auto *place = place_of_file(x), *former = place_of_file(contents);
    return CopyingBoxes::were_cut() && place != sym::empty && former != sym::empty && place != former;
}

bool begins_with_file(t_object* x, t_symbol* name, const std::string& place)
{
    auto* contents = ContentsToCome::innermost();
    auto* former = place_of_file(contents);
    object_obex_storesym(x, sym::filepath, place.empty() ? former : gensym(place.c_str()));
    bool is_another = were_of_another_file(contents, x);
    if (is_another)
        object_warn(x, "%s is another file here than where the box was cut", name->name);
    else if (CopyingBoxes::were_cut() && place.empty() && former != sym::empty)
        object_warn(x, "can't find %s here, so the box keeps what it held", name->name);
    return is_another || !box_comes_back();
}

t_object* contents_of(t_jbox* b)
{
    auto* x = object_of(b);
    auto* contents = ask(x, sym::getcontents);
    if (!contents || contents_around_start())
        return contents;
    contents = counted(contents);
    if (auto* place = place_of_file(x); place != sym::empty)
        object_obex_storesym(contents, sym::filepath, place);
    return contents;
}

void set_contents(t_jbox* b, t_object* contents)
{
    auto* x = object_of(b);
    bool begins_anew = were_of_another_file(contents, x);
    contents = uncounted(contents);
    auto set = method_for_code(x, sym::setcontents);
    if (!set || !is_object(contents) || begins_anew)
        return;
    kiv::call(set, x, contents);
    if (auto* returning = Edit::returning())
        returning->has_its_contents(b);
}

// A copy begins anew, and the boxes in a subpatcher that was cut come back one by one.
void bring_back(t_jbox* b, t_object* contents)
{
    set_contents(b, contents);
    auto* returning = CopyingBoxes::come_back() ? Edit::returning() : nullptr;
    auto* p = as_patcher(object_of(b));
    if (returning && p && CopyingBoxes::were_cut() && !has_its_number_back(p))
        returning->has_its_contents(b);
    else if (returning)
        returning->add(b);
}

// ---- what is shared by a name ---------------------------------------------------------------------------------------

ReplacedByEdit::~ReplacedByEdit()
{
    s_innermost = m_outer;
    for (auto* contents : m_all)
        object_free(contents);
}

// A document that is opened while the edit waits for the user is no part of it.
void ReplacedByEdit::keep(t_object* x, const void* brought, t_object* (*replaced)(t_object* x, const void* brought))
{
    if (on_main_thread() && s_innermost && Edit::returning())
        s_innermost->m_all.push_back(counted(replaced(x, brought)));
}

void keep_replaced_contents(t_object* x, const void* brought, t_object* (*replaced)(t_object* x, const void* brought)) noexcept
{
    ReplacedByEdit::keep(x, brought, replaced);
}

t_object* swap_contents(t_object* replaced) { return counted(ask(uncounted(replaced), sym::swap)); }

// ---- patchers -------------------------------------------------------------------------------------------------------

static t_dictionary* document_of(t_jpatcher* p)
{
    WritingForEditor writing;
    auto* d = dictionary_new();
    p->write(d);
    return d;
}

// The dictionary that such contents are, or null.
static t_dictionary* as_contents(t_object* contents)
{
    return object_classname_compare(contents, sym::dictionary) ? static_cast<t_dictionary*>(contents) : nullptr;
}

static t_symbol* symbol_in(t_dictionary* d, t_symbol* key)
{
    t_symbol* value = sym::empty;
    dictionary_getsym(d, key, &value);
    return value;
}

static bool was_edited(t_dictionary* contents)
{
    int32_t is_edited = 0;
    dictionary_getlong(contents, sym::is_edited, &is_edited);
    return is_edited != 0;
}

t_dictionary* contents_by_id(const std::vector<t_jbox*>& boxes)
{
    auto* d = dictionary_new();
    for (auto* b : boxes)
        if (auto* contents = contents_of(b))
            dictionary_appendobject(d, b->id, contents);
    return d;
}

static t_object* contents_of_patcher(t_jpatcher* p)
{
    auto* d = dictionary_new();
    if (has_own_arguments(p) && !p->arguments.empty())
        dictionary_appendlong(d, sym::number, atom_getlong(&p->arguments[0]));
    if (p->is_abstraction && !contents_around_start()) {
        dictionary_appenddictionary(d, sym::patcher, document_of(p));
        dictionary_appendlong(d, sym::is_edited, p->dirty || p->was_restored);
        dictionary_appendsym(d, sym::filepath, p->filepath);
        dictionary_appendsym(d, sym::savefilepath, p->savefilepath);
        dictionary_appenddictionary(d, sym::modificationdate, dictionary_clone(known_dates(p)));
    }
    dictionary_appenddictionary(d, sym::boxes, contents_by_id(p->boxes()));
    return d;
}

// ---- "#0" -----------------------------------------------------------------------------------------------------------

static int32_t number_in(t_object* contents)
{
    int32_t number = 0;
    dictionary_getlong(as_contents(contents), sym::number, &number);
    return number;
}

// The patchers that came back, by their numbers. What was cut may be pasted twice, or be pasted and come back by Undo: only the first of
// them has the number that it had.
static auto& returned = *new std::unordered_map<int32_t, t_jpatcher*>;

static int32_t number_of(const t_jpatcher* p)
{
    return is_patcher(p) && !p->arguments.empty() && p->arguments[0].type == ATOM_LONG ? p->arguments[0].l : 0;
}

static bool is_taken(int32_t number)
{
    auto known = returned.find(number);
    return known != returned.end() && number_of(known->second) == number;
}

bool has_its_number_back(const t_jpatcher* p)
{
    auto known = returned.find(number_of(p));
    return known != returned.end() && known->second == p;
}

std::array<t_atom, 10> ContentsToCome::arguments(std::span<const t_atom> given)
{
    auto padded = argpad(given);
    int32_t number = CopyingBoxes::come_back() ? number_in(s_innermost) : 0;
    if (number != 0 && !is_taken(number))
        padded[0] = as_atom(number);
    return padded;
}

// ---- what comes back ------------------------------------------------------------------------------------------------

bool has_its_boxes_back(t_jpatcher* p)
{
    t_object* contents = nullptr;
    return object_obex_lookup(p, sym::contents, &contents) == 0;
}

// An abstraction comes back as it was: edited, or with what messages had set in it. When nobody has edited it, and its file has changed
// since, the file has the last word.
void bring_back_boxes(t_jpatcher* p, t_object* contents)
{
    auto* d = as_contents(contents);
    auto* document = dictionary_in(d, sym::patcher);
    auto* dates = dictionary_in(d, sym::modificationdate);
    bool is_edited = was_edited(d);
    bool is_same_file = symbol_in(dates, sym::filepath) == symbol_in(known_dates(p), sym::filepath);
    if (!document || has_its_boxes_back(p) || (!is_edited && !is_same_file))
        return;
    auto* saved = symbol_in(d, sym::savefilepath);
    p->savefilepath =
        saved == symbol_in(d, sym::filepath) ? p->filepath : saved;      // a project may have moved its own file since
    set_known_dates(p, dates);                                           // it knows its files as they were then
    object_obex_storeflags(p, sym::contents, contents, OBJPTR_DATA);
    if (OwnedDictionary present(document_of(p)); !say_the_same(present.get(), document)) {
        ContentsToCome held(contents);
        for (auto* b : p->boxes())
            object_free(b);
        OwnedDictionary own(dictionary_clone(document));      // making boxes adds to it
        attr_dictionary_process(p, own.get());
        p->load_contents(own.get());
    }
    if (is_edited) {
        p->was_restored = true;
        later<jpatcher_set_dirty>(p, true);      // since the loadbang that follows calls it clean
    }
}

// Calls the function with each box that had contents, and with these.
template<class Function> static void each_box_with_contents(t_jpatcher* p, t_object* contents, Function function)
{
    auto* boxes = dictionary_in(as_contents(contents), sym::boxes);
    if (!boxes)
        return;
    DictionaryWalk walk(boxes);
    while (auto* entry = walk.next())
        if (auto* b = p->box_by_id(entry->key); b && entry->value.type == ATOM_OBJECT)
            function(b, entry->value.o);
}

void bring_back_edits(t_jpatcher* p, t_object* contents)
{
    auto* d = as_contents(contents);
    if (symbol_in(d, sym::filepath) != p->filepath)
        return;
    if (was_edited(d))
        bring_back_boxes(p, contents);
    each_box_with_contents(p, contents, [](t_jbox* b, t_object* held) {
        if (auto* x = object_of(b); is_patcher(x))
            bring_back_edits(static_cast<t_jpatcher*>(x), held);
    });
}

static void set_contents_of_patcher(t_jpatcher* p, t_object* contents)
{
    if (int32_t number = number_in(contents); number != 0) {
        if (number != number_of(p) && CopyingBoxes::origin() != CopyingBoxes::HISTORY) {
            CopyingBoxes copying(CopyingBoxes::ANOTHER_PATCHER);
            return bring_back_edits(p, contents);
        }
        returned[number_of(p)] = p;
    }
    bring_back_boxes(p, contents);
    each_box_with_contents(p, contents, set_contents);
}

void bring_back_within(t_jbox* b)
{
    if (!is_object(b))
        return;
    auto* contents = ContentsToCome::innermost();
    auto* p = as_patcher(object_of(b));
    if (CopyingBoxes::were_cut())
        bring_back(b, contents);
    else if (p && contents)
        (CopyingBoxes::come_back() ? bring_back_boxes : bring_back_edits)(p, contents);
    auto* d = as_contents(contents);
    auto* former = symbol_in(d, sym::filepath);
    if (p && CopyingBoxes::were_cut() && former != sym::empty && former != p->filepath)
        object_warn(b,
            was_edited(d) ? "%s is another file here, so the edits of the one that was cut stayed behind"
                          : "%s is another file here than where the box was cut",
            p->filename->name);
}

static bool comes_back_itself(const char* file, t_pathid path)
{
    auto* contents = ContentsToCome::innermost();
    char full[2048] = "";
    if (*file)
        path_topathname(path, file, full);
    return !is_taken(number_in(contents)) && std::strcmp(symbol_in(as_contents(contents), sym::filepath)->name, full) == 0;
}

PatcherToCome::PatcherToCome(const char* file, t_pathid path)
    : PatcherToCome(CopyingBoxes::were_cut() && !comes_back_itself(file, path))
{
}

void add_contents_messages(t_class* c)
{
    kiv::Class<LargeContents>("large_contents", sym::nobox);
    kiv::Members<t_jpatcher>(c).raw<contents_of_patcher>("getcontents").raw<set_contents_of_patcher>("setcontents");
}
