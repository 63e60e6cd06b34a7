#include "dataview/inspector/row.h"

#include <kiv/translation.h>

#include <algorithm>

#include "core/attributes/to_attribute.h"
#include "core/object/object_range.h"
#include "dataview/inspector/inspector.h"
#include "patcher/box/box.h"
#include "patcher/box/to_drag_item.h"
#include "patcher/settings/defaults.h"
#include "patcherview/editing/controller.h"

using Row = t_attreditor;

static bool all_have(const Row& row, t_symbol* mark)
{
    return !row.objects().empty() && every_attribute(row.objects(), row.name, [=](auto* a) { return has_mark(a, mark); });
}

Row::t_attreditor(t_inspector* inspector, t_symbol* name, bool fromwrapped)
    : inspector(inspector)
    , name(name)
    , fromwrapped(fromwrapped)
    , boxattr(all_have(*this, sym::jboxattr))
    , basic(name == sym::varname || all_have(*this, sym::basic))
{
    keep_value_for_revert();
}

Inspectees Row::objects() const { return fromwrapped ? inspector->wrapped : inspector->inspected; }

t_symbol* Row::category() const
{
    if (auto* own = symbol_mark(attribute(), sym::category); own != sym::empty)
        return own;
    return are_of_one_class(objects()) ? object_classname(first()) : gensym_tr("Uncategorized");
}

t_symbol* Row::recent_list() const { return boxattr ? nullptr : object_classname(first()); }

bool Row::is_frozen() const
{
    return !every_attribute(objects(), name, [](auto* a) { return !has_mark(a, sym::frozen); });
}

bool Row::is_saved() const
{
    return every_attribute(objects(), name,
        [](auto* a) { return has_mark(a, sym::save) || has_mark(a, sym::jboxattr) || has_mark(a, sym::selfsave); });
}

bool Row::is_parameter() const
{
    auto* own = symbol_mark(attribute(), sym::category);
    return (own == sym::Parameter || own == symbol_tr(sym::Parameter)) && object_attr_get(first(), sym::parameter_enable);
}

// ---- values to go back to -----------------------------------------------------------------------------------------------

// Strings become symbols, since they belong to their object. A value with any other object in it can't be kept.
static std::vector<t_atom> lasting(std::vector<t_atom> value)
{
    for (auto& atom : value) {
        if (atom.type != ATOM_OBJECT)
            continue;
        if (!object_classname_compare(atom.o, sym::string))
            return {};
        atom = as_atom(name_in(atom));
    }
    return value;
}

static bool are_equal(const std::vector<t_atom>& a, const std::vector<t_atom>& b)
{
    return std::ranges::equal(a, b, [](auto& one, auto& other) { return atom_isequal(&one, &other); });
}

void Row::keep_value_for_revert()
{
    if (revertvalues.empty() && objects().size() == 1)
        revertvalues = lasting(value());
}

std::vector<t_atom> Row::value_to_revert_to() const
{
    return are_equal(lasting(value()), revertvalues) ? std::vector<t_atom>() : revertvalues;
}

std::vector<t_atom> Row::default_value() const
{
    int32_t count = 0;
    t_atom* atoms = nullptr;
    auto* c = objects().size() == 1 ? object_class(first()) : nullptr;
    if (auto* prototype = c ? dictionary_prototypefromclass(c) : nullptr)
        dictionary_getatoms(prototype, name, &count, &atoms);
    return { atoms, atoms + count };
}

std::vector<t_atom> Row::named_default() const
{
    auto has_left_it = [&](t_object* x) {
        return object_attr_get(object_attr_get(x, name), sym::defaultname) && !defaults_isdefault(x, name);
    };
    if (std::ranges::none_of(objects(), has_left_it))
        return {};
    for (auto* x : objects()) {
        int32_t count = 0;
        t_atom* atoms = nullptr;
        char is_copied = 0;
        defaults_lookup(x, name, &count, &atoms, &is_copied);
        std::vector found(atoms, atoms + count);
        if (is_copied)
            sysmem_freeptr(atoms);
        if (!found.empty())
            return found;
    }
    return {};
}

std::vector<t_atom> Row::frozen_value_to_restore() const
{
    std::vector<t_atom> first_frozen;
    for (auto* x : objects()) {
        auto frozen = frozen_value(x, name);
        if (first_frozen.empty())
            first_frozen = frozen;
        if (!frozen.empty() && !are_equal(frozen, attribute_value(x, name)))
            return first_frozen;
    }
    return {};
}

// ---- as an item of a drag -----------------------------------------------------------------------------------------------

static t_symbol* get_name(Row* row) { return row->name; }
static t_symbol* get_message_name(Row* row) { return attribute_message(row->attribute(), row->name); }
static bool can_drag(Row* row) { return !has_mark(row->attribute(), sym::dragdisabled); }

static t_word get_format(Row* row, int32_t* argc, t_atom** argv)
{
    return to_attribute::getformat(row->attribute(), row->first(), argc, argv);
}

static t_word get_current_value(Row* row, int32_t* argc, t_atom** argv)
{
    return object_attr_getvalueof(row->first(), row->name, argc, argv);
}

static t_word get_revert_values(Row* row, int32_t* argc, t_atom** argv)
{
    *argc = int32_t(row->revertvalues.size());
    *argv = row->revertvalues.data();
    return 0;
}

static t_word needs_sendbox(Row* row, int32_t* answer)
{
    auto* x = row->first();
    bool is_of_object_box = object_classname(x) == sym::newobj && has_mark(row->attribute(), sym::jboxattr);
    *answer = is_of_object_box || (is_box(x) && !object_attr_get(object_of(as_box(x)), row->name));
    return 0;
}

static void leave_unselected(Row*, int32_t* selects_new_box) { *selects_new_box = 0; }

static void attreditor_makemessagebox(Row* row, t_jpatcher* p, t_jbox* target)
{
    auto* controller = controller_of(p);
    if (!controller)
        return;
    auto* d = dictionary_fromtext("@kivclass message @fixwidth 1");
    dictionary_appendstring(d, sym::text, (std::string(row->name->name) + " $1").c_str());
    controller->edits_after_insert = true;
    auto* made = jpatchercontroller_createobject(controller, d, TO_FRONT);
    if (made && is_object(target))
        jpatcher_connectboxes(made, p, 0, target, 0, -1, 0);
}

static t_word drop_on(Row* row, t_object* target, t_object*)
{
    auto role = attribute_value(target, sym::droprole);
    auto* name = role.empty() ? sym::empty : name_in(role[0]);
    if (name == sym::patcher && is_patcher(target))
        attreditor_makemessagebox(row, static_cast<t_jpatcher*>(target), nullptr);
    else if (name == sym::box && is_box(target))
        attreditor_makemessagebox(row, as_box(target)->patcher, as_box(target));
    return 0;
}

void Row::set_up()
{
    kiv::Class<Row>("attreditor", sym::nobox)
        .attribute<&Row::dragrole>("dragrole")
        .raw<get_name>("getname")
        .raw<get_message_name>("getmsgname")
        .raw<get_format>("getformat")
        .raw<get_current_value>("getcurrentvalue")
        .raw<&Row::first>("getfirstobject")
        .raw<get_revert_values>("getrevertvalues")
        .raw<needs_sendbox>("sendboxattr")
        .on<leave_unselected>(to_drag_item::selectdropped)
        .on<can_drag>(to_row_object::candrag)
        .raw<drop_on>("dropaction");
}
