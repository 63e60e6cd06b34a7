// What the controller notes before it changes anything: the message that restores it. Boxes and cords are named by
// references, since they may be removed and made again before it is sent.
#include <kiv/convenience.h>
#include <kiv/string.h>

#include <algorithm>
#include <optional>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "patcher/box/to_text_field.h"
#include "patcher/box/typed_text.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/contents.h"
#include "patcher/document/references.h"
#include "patcherview/editing/controller.h"

static t_atom reference_to(t_object* x) { return as_atom(static_cast<t_object*>(jpatcher_make_objectref(x))); }

static EditMessage to_present_rect(t_symbol* which, t_jbox* b)
{
    return edits::setboxrect(which, reference_to(b), *jbox_rect(b, which));
}

void t_jpatchercontroller::record_rects(t_symbol* which, Boxes boxes)
{
    auto& recorded = m_recorded_rects[which == sym::presentation_rect];
    for (auto* b : boxes)
        if (recorded.insert(b->id).second)
            open_group().add(to_present_rect(which, b));
}

// An object that is no data, such as a box, can't be part of a record: it may have gone when the record is sent.
static bool is_recordable(const t_atom& a)
{
    return a.type != ATOM_OBJECT || !a.o || atomisstring(&a) || atomisdictionary(&a) || atomisatomarray(&a);
}

// The attribute may be one of the object in the box. The record gets copies of the objects in its value.
void t_jpatchercontroller::record_attribute(t_symbol* name, Objects objects)
{
    for (auto* x : objects) {
        ReceivedAtoms value;
        if (object_attr_getvalueof(x, name, &value.argc, &value.argv) != 0)
            continue;
        if (!std::all_of(value.argv, value.argv + value.argc, is_recordable))
            continue;
        std::vector<t_atom> atoms(value.argv, value.argv + value.argc);
        for (auto& atom : atoms) {
            if (atomisstring(&atom))
                atom = as_atom(name_in(atom));
            else if (atom.type == ATOM_OBJECT && atom.o)
                clone_object_in(atom, name, "undo");
        }
        t_atom reference = reference_to(x);
        open_group().add(edits::setattr(name, atoms, { &reference, 1 }));
    }
}

namespace {

// The commands of a group and of those within it, as far as each restores a rectangle of the same kind; else none.
bool collect_rects(const t_jundo_commandgroup& group, std::vector<const t_jundo_command*>& rects)
{
    for (auto* element : group.elements) {
        if (object_class(element) == kiv::class_of<t_jundo_commandgroup>) {
            if (!collect_rects(*static_cast<t_jundo_commandgroup*>(element), rects))
                return false;
            continue;
        }
        auto* command = static_cast<t_jundo_command*>(element);
        if (command->message != sym::setboxrect || (!rects.empty() && name_in(command->atoms[0]) != name_in(rects[0]->atoms[0])))
            return false;
        rects.push_back(command);
    }
    return true;
}

}

// Hundreds of boxes that were moved by one distance, and nothing else, are kept as that: a rectangle for each would fill the memory.
void t_jpatchercontroller::shorten_move(t_jundo_commandgroup& group)
{
    constexpr size_t many = 100;
    std::vector<const t_jundo_command*> rects;
    if (!collect_rects(group, rects) || rects.size() < many)
        return;
    auto* which = name_in(rects[0]->atoms[0]);
    std::vector<t_atom> moved;
    std::optional<t_pt> way;
    for (auto* command : rects) {
        auto* b = box_in(command->atoms[2]);
        if (!b)
            return;
        auto& now = *jbox_rect(b, which);
        auto number = [&](size_t i) { return double(atom_getfloat(&command->atoms[i])); };
        if (!way)
            way = { float(number(3) - now.x), float(number(4) - now.y) };
        bool is_moved_back = now.x + way->x == number(3) && now.y + way->y == number(4);
        if (!is_moved_back || now.width != number(5) || now.height != number(6))
            return;
        moved.push_back(as_atom(b->id));
    }
    for (auto* element : std::exchange(group.elements, {}))
        object_free(element);
    group.add(edits::moveboxes(which, way->x, way->y, moved));
}

std::vector<t_jbox*> from_back_to_front(t_jpatcher* p, Boxes boxes)
{
    if (boxes.size() < 2)
        return { boxes.begin(), boxes.end() };
    std::unordered_set<t_jbox*> wanted(boxes.begin(), boxes.end());
    auto all = p->boxes();
    std::erase_if(all, [&](auto* b) { return !wanted.contains(b); });
    return all;
}

std::vector<t_jbox*> from_front_to_back(t_jpatcher* p, Boxes boxes)
{
    auto all = from_back_to_front(p, boxes);
    std::reverse(all.begin(), all.end());
    return all;
}

// Each box and the one right in front of it. Those nearer to the front come first, so that one pass restores them all.
void t_jpatchercontroller::record_order(Boxes boxes)
{
    std::vector<t_atom> pairs;
    for (auto* b : from_front_to_back(patcher, boxes)) {
        auto* next = b->place->before;
        pairs.push_back(as_atom(b->id));
        pairs.push_back(as_atom(next ? next->id : sym::empty));
    }
    if (!pairs.empty())
        open_group().add(edits::setzorder(std::move(pairs)));
}

static t_dictionary* cord_record(t_jpatchline* l)
{
    auto *d = dictionary_new(), *holder = dictionary_new();
    l->write(d);
    dictionary_appenddictionary(holder, sym::patchline, d);
    return holder;
}

void t_jpatchercontroller::record_cords(t_jundo_commandgroup& group, const std::vector<t_jpatchline*>& cords)
{
    std::vector<t_atom> atoms;
    for (auto* l : cords)
        if (l->is_whole())
            atoms.push_back(as_atom(static_cast<t_object*>(cord_record(l))));
    if (!atoms.empty())
        group.add(edits::newlines(std::move(atoms)));
}

// An inlet or outlet box takes cords of the patcher around with it. Their records name that box under "box", since the number
// of its inlet or outlet may be another when it comes back.
static void record_outer_cords(t_jundo_commandgroup& group, t_jbox* holder, Boxes boxes)
{
    std::vector<t_atom> atoms;
    for (auto* b : boxes) {
        auto* kind = object_classname(b);
        auto* end = kind == sym::inlet || kind == sym::outlet ? object_attr_getobj(b, kind) : nullptr;
        for (auto* l : end ? holder->place->cords : std::vector<t_jpatchline*>())
            if (l->is_whole() && (l->inlet == end || static_cast<t_object*>(l->outlet) == end)) {
                auto* record = cord_record(l);
                dictionary_appendsym(record, sym::box, b->id);
                atoms.push_back(as_atom(static_cast<t_object*>(record)));
            }
    }
    if (!atoms.empty())
        group.add(edits::newlines(std::move(atoms)));
}

// The boxes are made again before their cords, and each after the one that stands in front of it.
void t_jpatchercontroller::record_removal(t_jundo_commandgroup& group, Boxes boxes, bool with_contents)
{
    if (patcher->box && as_box(patcher->box)->place)
        record_outer_cords(group, as_box(patcher->box), boxes);
    record_cords(group, jpatcher_getlines_touching(patcher, boxes));
    std::vector<t_atom> holders;
    WritingForEditor writing;
    for (auto* b : from_front_to_back(patcher, boxes)) {
        auto *d = dictionary_new(), *holder = dictionary_new();
        jbox_appendtodictionary(b, d);
        if (auto* next = b->place->before)
            dictionary_appendsym(d, sym::orderbefore, next->id);
        else
            dictionary_appendlong(d, sym::orderfront, 1);
        dictionary_appenddictionary(holder, sym::box, d);
        if (auto* contents = with_contents ? contents_of(b) : nullptr)
            dictionary_appendobject(holder, sym::contents, contents);
        holders.push_back(as_atom(static_cast<t_object*>(holder)));
    }
    if (!holders.empty())
        group.add(edits::newobjects(TO_FRONT | SELECT, holders));
}

// Records how to remove new boxes. Later moves of them need no record.
void t_jpatchercontroller::record_insertion(Boxes boxes)
{
    std::vector<t_atom> atoms;
    for (auto* b : boxes) {
        atoms.push_back(reference_to(b));
        for (auto& ids : m_recorded_rects)
            ids.insert(b->id);
    }
    if (!atoms.empty())
        open_group().add(edits::removeobjects(std::move(atoms)));
}

void t_jpatchercontroller::record_text(t_jundo_commandgroup& group, t_jbox* b)
{
    group.add(to_present_rect(sym::patching_rect, b));
    if (b->presentation)
        group.add(to_present_rect(sym::presentation_rect, b));
    if (!b->textfield)
        return;
    auto* shown = to_text_field::getptr(b->textfield);
    auto text = b->textatoms ? typed_text(b) : std::string(shown ? shown : "");
    group.add(edits::entertext(reference_to(b), false, text.c_str()));
}

void t_jpatchercontroller::record_dependencies()
{
    auto* d = dictionary_new();
    jpatcher_appenddependencies(patcher, d);
    open_group().add(edits::restoredependencies(d), "Restore Dependencies");
}
