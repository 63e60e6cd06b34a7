// Edits of boxes: where they are, whether they are there, their attributes and their order.
#include <kiv/convenience.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/messages/message_stack.h"
#include "core/object/object_range.h"
#include "patcher/cords/patchline.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/view.h"

// ---- rectangles -----------------------------------------------------------------------------------------------------

t_word t_jpatchercontroller::change_rects(t_symbol* how, kiv::Atoms atoms)
{
    auto* which = atoms.size() < 4 ? nullptr : name_in(atoms[0]);
    if (which != sym::patching_rect && which != sym::presentation_rect)
        return -1;
    auto boxes = boxes_in(atoms.subspan(3));
    Transaction transaction(this, transaction_label(how == sym::moveboxes ? sym::move : sym::size));
    record_rects(which, boxes);
    AtomList words;
    words.append(as_atom(which));
    words.append(2, &atoms[1]);
    words << boxes;
    if (how == sym::moveboxes)
        patcher->move_boxes(how, words);
    else
        patcher->size_boxes(how, words);
    return 0;
}

void t_jpatchercontroller::save_rects(t_symbol* which, Boxes boxes)
{
    Transaction transaction(this, transaction_label(sym::saveboxrects));
    record_rects(which, boxes);
}

t_word t_jpatchercontroller::set_rect(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 7)
        return -1;
    auto* which = name_in(atoms[0]);
    auto* b = box_in(atoms[2]);
    if (!b || !jbox_rect(b, which))
        return 0;
    std::optional<Transaction> transaction;
    if (atom_getlong(&atoms[1]) != 0) {
        transaction.emplace(this, transaction_label(sym::setboxrect));
        record_rects(which, { &b, 1 });
    }
    return object_attr_setvalueof(b, which, 4, &atoms[3]);
}

namespace {

// Some edits change more of a box on the way: text in a larger font needs more space, and a parameter needs a name. Its old
// rectangles and its name come back last, when everything that they depend on is as it was.
class BoxesBefore {
public:
    // A text may need more space only the one way: with a new font the size may stay, and change when the former one comes back. So it is
    // noted all the same.
    BoxesBefore(t_jundo_commandgroup& group, const std::vector<t_jbox*>& boxes, bool notes_sizes = false)
        : m_group(group)
        , m_notes_sizes(notes_sizes)
    {
        for (auto* b : boxes)
            m_boxes.push_back({ b, b->id, b->varname, b->patching_rect, b->presentation_rect });
    }
    ~BoxesBefore()
    {
        for (auto& [b, id, name, patching, presentation] : m_boxes) {
            if (!is_object(b))
                continue;
            if (name != b->varname)
                m_group.add_first(edits::setattr(sym::varname, atoms_of(name), atoms_of(id)));
            record(sym::patching_rect, id, patching, b->patching_rect);
            if (presentation.width > 0)
                record(sym::presentation_rect, id, presentation, b->presentation_rect);
        }
    }

private:
    void record(t_symbol* which, t_symbol* id, const t_rect& before, const t_rect& now)
    {
        if (m_notes_sizes || std::memcmp(&before, &now, sizeof now) != 0)
            m_group.add_first(edits::setboxrect(which, as_atom(id), before));
    }

    struct Before {
        t_jbox* box;
        t_symbol *id, *name;
        t_rect patching, presentation;
    };
    t_jundo_commandgroup& m_group;
    bool m_notes_sizes;
    std::vector<Before> m_boxes;
};

}

t_word t_jpatchercontroller::fix_width(t_symbol* selector, kiv::Atoms atoms)
{
    if (atoms.size() < 2)
        return 0;
    bool has_view = atoms[0].type == ATOM_OBJECT && !object_classname_compare(atoms[0].o, sym::string);
    auto boxes = boxes_in(atoms.subspan(1));
    Transaction transaction(this, command_label(selector));
    BoxesBefore before(open_group(), boxes);
    for (auto* b : boxes) {
        if (!is_object(b) || !zgetfn(b, sym::bfixwidth))
            continue;
        t_atom which = has_view ? atoms[0] : as_atom(sym::patching_rect);
        object_method_typed(b, sym::bfixwidth, 1, &which, nullptr);
        which = as_atom(sym::presentation_rect);
        if (!has_view && b->presentation)
            object_method_typed(b, sym::bfixwidth, 1, &which, nullptr);
    }
    return 0;
}

// ---- removing -------------------------------------------------------------------------------------------------------

t_word t_jpatchercontroller::remove_boxes(t_symbol*, kiv::Atoms atoms)
{
    auto name = transaction_label(atoms.size() == 1 ? sym::removeobject : sym::removeobjects);
    auto boxes = boxes_in(atoms);
    for (auto* b : boxes)
        if (msg_stack_contains(object_of(b))) {
            object_error(object_of(b), "%s: object in use by debugger", name.c_str());
            return -1;
        }
    Transaction transaction(this, name);
    record_removal(open_group(), boxes);
    AtomList words;
    patcher->remove(nullptr, words << boxes);
    return 0;
}

t_word t_jpatchercontroller::swap_contents(t_symbol*, kiv::Atoms atoms)
{
    Transaction transaction(this, "");
    if (auto* present = atoms.empty() ? nullptr : ::swap_contents(atom_getobj(&atoms[0])))
        open_group().add(edits::swap(present));
    return 0;
}

// ---- attributes -----------------------------------------------------------------------------------------------------

// An attribute may keep the objects that it is given, and those of a record end with the record. So it gets copies, which live
// until its next value is restored or its owner ends.
static void restore_attribute(t_object* x, t_symbol* name, kiv::Atoms values)
{
    std::vector<t_atom> atoms(values.begin(), values.end());
    std::vector<t_atom> copies;
    for (auto& atom : atoms)
        if (atom.type == ATOM_OBJECT && atom.o) {
            clone_object_in(atom, name, "undo");
            copies.push_back(atom);
        }
    object_attr_setvalueof(x, name, int32_t(atoms.size()), atoms.data());
    if (copies.empty())
        return;
    t_dictionary* kept = nullptr;
    if (object_obex_lookup(x, sym::restored_values, &kept) != 0) {
        kept = dictionary_new();
        object_obex_store(x, sym::restored_values, kept);
    }
    dictionary_appendatoms(kept, name, int32_t(copies.size()), copies.data());
}

// With some attributes goes what the box holds, as when a panel gets another file. Their classes mark them, and the box comes back as a
// whole.
static bool replaces_contents(t_jbox* b, t_symbol* name)
{
    auto* a = object_attr_get(b, name);
    return object_attr_getlong(a ? a : object_attr_get(object_of(b), name), sym::contents) != 0;
}

static void change_whole_boxes(t_jpatchercontroller* c, t_symbol* name, kiv::Atoms values, Boxes boxes)
{
    c->record_removal(c->open_group(), boxes);
    for (auto* b : boxes)
        object_attr_setvalueof(b, name, static_cast<int32_t>(values.size()), values.data());
    c->record_insertion(boxes);
}

void t_jpatchercontroller::change_attribute(const std::string& title, t_symbol* name, kiv::Atoms values, kiv::Atoms objects)
{
    auto named = objects_in(objects);
    Transaction transaction(this, title);
    auto whole = boxes_in(objects);
    std::erase_if(whole, [=](auto* b) { return !replaces_contents(b, name); });
    if (!whole.empty())
        change_whole_boxes(this, name, values, whole);
    std::erase_if(named, [&](auto* x) { return std::ranges::count(whole, x) > 0; });
    if (name == sym::background) {      // a box that changes its layer goes to the back, so the frontmost goes first
        auto boxes = from_front_to_back(patcher, boxes_in(objects));
        record_order(boxes);
        named.assign(boxes.begin(), boxes.end());
    }
    record_attribute(name, named);
    bool is_font = name == sym::fontname || name == sym::fontsize || name == sym::fontface;
    BoxesBefore before(open_group(), boxes_in(objects), is_font);
    for (auto* x : named) {
        if (is_object(x) && is_replaying())
            restore_attribute(x, name, values);
        else if (is_object(x))
            object_attr_setvalueof(x, name, static_cast<int32_t>(values.size()), values.data());
    }
}

t_word t_jpatchercontroller::set_attribute(t_symbol* selector, kiv::Atoms atoms)
{
    if (atoms.size() < 3 || atoms[1].type != ATOM_LONG || atoms[1].l < 0 || name_in(atoms[0]) == sym::empty)
        return -1;
    size_t count = atoms[1].l;
    if (atoms.size() - 2 <= count)
        return -1;
    change_attribute(selector->name, name_in(atoms[0]), atoms.subspan(2, count), atoms.subspan(2 + count));
    return 0;
}

t_word t_jpatchercontroller::set_flag(t_symbol* command, kiv::Atoms atoms)
{
    struct Flag {
        t_symbol *command, *attribute;
        int32_t value;
    };
    const Flag flags[] {
        { sym::hide, sym::hidden, 1 },
        { sym::show, sym::hidden, 0 },
        { sym::ignoreclick, sym::ignoreclick, 1 },
        { sym::respondtoclick, sym::ignoreclick, 0 },
        { sym::addtopresentation, sym::presentation, 1 },
        { sym::removefrompresentation, sym::presentation, 0 },
    };
    for (auto& flag : flags)
        if (flag.command == command) {
            t_atom value = as_atom(flag.value);
            change_attribute(command_label(command), flag.attribute, { &value, 1 }, atoms);
        }
    return 0;
}

// The subpatcher on whose tab the user is once the patcher itself is no tab any more, or null.
static t_jpatcher* tab_beside(t_jpatcher* p)
{
    auto* view = as_view(p->first_view());
    auto* shown = view ? view->current_tab()->patcher : nullptr;
    auto tabs = p->tabs();
    std::erase(tabs, p);
    return tabs.empty() ? nullptr : std::ranges::count(tabs, shown) ? shown : tabs.front();
}

// Takes the attribute's name, the number of its values, and these. One atom more means the patcher around this one: whether that is
// a tab is undone on the tab of a subpatcher, since its own history can't be reached while it is hidden.
t_word t_jpatchercontroller::set_patcher_attribute(t_symbol*, kiv::Atoms atoms)
{
    auto* name = atoms.size() < 2 ? sym::empty : name_in(atoms[0]);
    if (name == sym::empty || atoms[1].type != ATOM_LONG || atoms[1].l < 0 || size_t(atoms[1].l) > atoms.size() - 2)
        return -1;
    auto values = atoms.subspan(2, size_t(atoms[1].l));
    bool is_of_parent = atoms.size() > values.size() + 2;
    auto* owner = is_of_parent ? patcher->parent() : patcher;
    if (!owner)
        return -1;
    if (auto* tab = name == sym::showrootpatcherontab && !is_of_parent ? tab_beside(patcher) : nullptr) {
        auto message = edits::setpatcherattr(name, values, true);
        return controller_of(tab)->set_patcher_attribute(message.name, message.atoms);
    }

    Transaction transaction(this, transaction_label(sym::patcherattrchange));
    ReceivedAtoms old;
    if (object_attr_get(owner, name) && object_attr_getvalueof(owner, name, &old.argc, &old.argv) == 0)
        open_group().add(edits::setpatcherattr(name, { old.argv, size_t(old.argc) }, is_of_parent));
    object_attr_setvalueof(owner, name, int32_t(values.size()), values.data());
    return 0;
}

// ---- from back to front ---------------------------------------------------------------------------------------------

// Takes pairs of a box and the one in front of it. The passes are limited, since pairs that contradict each other never settle.
t_word t_jpatchercontroller::set_order(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() % 2 != 0)
        return -1;
    Transaction transaction(this, transaction_label(sym::changezorder));
    std::vector<t_jbox*> boxes;
    for (size_t i = 0; i < atoms.size(); i += 2)
        if (auto* b = box_in(atoms[i]))
            boxes.push_back(b);
    {
        Transaction present(this, "Set z-order");
        record_order(boxes);
    }
    bool is_changed = true;
    for (size_t passes = 0; is_changed && passes <= atoms.size() / 2; ++passes) {
        is_changed = false;
        for (size_t i = 0; i < atoms.size(); i += 2) {
            auto *b = box_in(atoms[i]), *next = box_in(atoms[i + 1]);
            if (!b || b == next || b->place->before == next)
                continue;
            jbox_orderbefore(b, next);
            is_changed = true;
        }
    }
    return 0;
}

t_word t_jpatchercontroller::change_order(t_symbol* how, kiv::Atoms atoms)
{
    const std::pair<t_symbol*, t_symbol*> commands[] { { sym::bringtofront, sym::bfront }, { sym::sendtoback, sym::back },
        { sym::bringforward, sym::forward }, { sym::sendbackward, sym::backward } };
    auto boxes = boxes_in(atoms);
    auto* command = how;
    for (auto& [message, name] : commands)
        if (message == how)
            command = name;
    Transaction transaction(this, command_label(command));
    record_order(boxes);
    // They keep their order among themselves.
    bool begins_in_front = how == sym::sendtoback || how == sym::bringforward;
    AtomList words;
    patcher->order_boxes(
        how, words << (begins_in_front ? from_front_to_back(patcher, boxes) : from_back_to_front(patcher, boxes)));
    return 0;
}

t_word t_jpatchercontroller::change_layer(t_symbol* how, kiv::Atoms atoms)
{
    auto boxes = from_front_to_back(patcher, boxes_in(atoms));      // each goes to the back of its new layer
    Transaction transaction(this, command_label(how));
    record_order(boxes);
    record_attribute(sym::background, std::vector<t_object*>(boxes.begin(), boxes.end()));
    AtomList words;
    patcher->set_layer(how, words << boxes);
    return 0;
}
