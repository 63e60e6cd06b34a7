// Edits of what the user types into a box, and of the files that a document needs.
#include <kiv/convenience.h>
#include <kiv/string.h>

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "patcher/box/to_text_field.h"
#include "patcher/document/contents.h"
#include "patcherview/editing/controller.h"

// ---- text -----------------------------------------------------------------------------------------------------------

void t_jpatchercontroller::forget_text()
{
    object_free(std::exchange(m_box_before, nullptr));
    object_free(std::exchange(m_text_before, nullptr));
    m_edited_box = nullptr;
}

static t_symbol* rect_elsewhere(void* view)
{
    return rect_shown_in(view) == sym::patching_rect ? sym::presentation_rect : sym::patching_rect;
}

// An object that must be made again takes its state and cords with it: then the whole box comes back.
void t_jpatchercontroller::begin_text(t_jbox* b)
{
    forget_text();
    m_edited_box = b->id;
    m_height_elsewhere = jbox_rect(b, rect_elsewhere(view))->height;
    m_box_before = kiv::make<t_jundo_commandgroup>("savebox");
    m_text_before = kiv::make<t_jundo_commandgroup>("savetext");
    record_removal(*m_box_before, { &b, 1 }, false);
    record_text(*m_text_before, b);
}

// A box goes on while its text is being edited, so what it holds is taken when that is entered. Its record ends with the message that
// makes it again, and that with the box.
static void add_contents(t_jundo_commandgroup& record, t_jbox* b)
{
    auto& last = static_cast<t_jundo_command*>(record.elements.back())->atoms.back();
    if (auto* contents = contents_of(b))
        dictionary_appendobject(static_cast<t_dictionary*>(last.o), sym::contents, contents);
}

static const char* text_in(const t_atom& atom)
{
    bool is_string = atom.type == ATOM_OBJECT && object_classname_compare(atom.o, sym::string);
    return is_string ? string_getptr(reinterpret_cast<t_string*>(atom.o)) : atom_getsym(&atom)->name;
}

t_word t_jpatchercontroller::enter_text(t_symbol*, kiv::Atoms atoms)
{
    auto* b = atoms.size() < 2 ? nullptr : box_in(atoms[0]);
    if (!b)
        return -1;
    if (!m_box_before || m_edited_box != b->id)
        begin_text(b);
    add_contents(*m_box_before, b);
    bool fixes_width = atom_getlong(&atoms[1]) != 0;
    auto* elsewhere = rect_elsewhere(view);
    Transaction transaction(this, transaction_label(sym::typing));
    NewBoxes captured(patcher);
    auto* object_before = object_of(b);
    if (atoms.size() > 2)
        to_text_box::settext(b, text_in(atoms[2]));
    to_text_box::enter(b);
    if (!is_object(patcher))
        return -1;

    auto made = captured.boxes();
    if (is_object(b) && object_of(b) != object_before)
        made.push_back(b);
    if (!made.empty()) {
        open_group().elements.push_back(std::exchange(m_box_before, nullptr));
        arrange_new(fixes_width ? FIX_WIDTH : 0, made);
    } else {
        open_group().elements.push_back(std::exchange(m_text_before, nullptr));
        t_atom which = is_object(view) ? as_atom(view) : as_atom(sym::patching_rect);
        if (fixes_width && is_object(b) && zgetfn(b, sym::bfixwidth))
            object_method_typed(b, sym::bfixwidth, 1, &which, nullptr);
        made.push_back(b);
    }
    for (auto* each : made)
        if (is_object(each) && object_classname(each) == sym::newobj && (elsewhere == sym::patching_rect || each->presentation)) {
            t_rect r = *jbox_rect(each, elsewhere);      // it has grown there with each word while it was narrower
            r.height = std::min(r.height, m_height_elsewhere);
            jbox_setrect(each, elsewhere, r);      // as high as its text needs
        }
    forget_text();
    return transaction.end();
}

// ---- dependencies ---------------------------------------------------------------------------------------------------

static uint32_t type_in(kiv::Atoms atoms, size_t index) { return index < atoms.size() ? atom_getlong(&atoms[index]) : 0; }

// The place of the first entry with this name, and with this type unless that is 0; -1 when there is none.
static int32_t find_dependency(t_jpatcher* p, t_symbol* name, uint32_t type)
{
    t_symbol* other = nullptr;
    uint32_t other_type = 0;
    for (int32_t i = 0; jpatcher_getdependency(p, i, &other_type, &other) == 0; ++i)
        if (other == name && (type == 0 || type == other_type))
            return i;
    return -1;
}

t_word t_jpatchercontroller::add_dependency(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return -1;
    auto* name = name_in(atoms[0]);
    auto type = type_in(atoms, 1);
    if (int32_t result = jpatcher_adddependency(patcher, name, type); result != 0)
        return result;
    Transaction transaction(this, transaction_label(sym::adddependency));
    open_group().add(edits::removedependency(name, type), "Add Dependency");
    return 0;
}

t_word t_jpatchercontroller::set_dependency(t_symbol* selector, kiv::Atoms atoms)
{
    if (atoms.size() < 4)
        return -1;
    auto *old_name = name_in(atoms[0]), *new_name = name_in(atoms[2]);
    int32_t index = find_dependency(patcher, old_name, type_in(atoms, 1));
    uint32_t old_type = 0;
    if (jpatcher_getdependency(patcher, index, &old_type, nullptr) != 0)
        return -1;
    auto new_type = type_in(atoms, 3);
    if (int32_t result = jpatcher_setdependency(patcher, index, new_name, new_type); result != 0)
        return result;
    Transaction transaction(this, transaction_label(selector));
    open_group().add(edits::setdependency(new_name, new_type, old_name, old_type), "Set Dependency");
    return 0;
}

t_word t_jpatchercontroller::remove_dependency(t_symbol* selector, kiv::Atoms atoms)
{
    if (atoms.size() < 2)
        return -1;
    auto* name = name_in(atoms[0]);
    uint32_t type = 0;
    if (jpatcher_getdependency(patcher, find_dependency(patcher, name, type_in(atoms, 1)), &type, nullptr) != 0)
        return -1;
    Transaction transaction(this, transaction_label(selector));
    record_dependencies();      // the entry comes back in its place
    return jpatcher_removedependency(name, type, patcher);
}

t_word t_jpatchercontroller::restore_dependencies(t_symbol* selector, kiv::Atoms atoms)
{
    if (atoms.size() != 1 || !atomisdictionary(&atoms[0]))
        return -1;
    {
        Transaction transaction(this, transaction_label(selector));
        record_dependencies();
    }
    return jpatcher_readdependencies(patcher, reinterpret_cast<t_dictionary*>(atoms[0].o));
}
