#include "patcherview/editing/controller.h"

#include <kiv/convenience.h>
#include <kiv/string.h>

#include <ranges>
#include <utility>

#include "app/menus/menu_model.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcher/box/to_controller.h"
#include "patcher/cords/patchline.h"
#include "patcher/hooks.h"
#include "patcher/settings/labels.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/prototype.h"
#include "patcherview/editing/sizes_in_points.h"
#include "patcherview/patcherview.h"

t_jpatchercontroller::t_jpatchercontroller(t_jpatcher* p)
    : patcher(p)
    , history(kiv::make<t_jundo>(static_cast<t_object*>(this)))
{
}

void t_jpatchercontroller::closed()
{
    for (auto* group : std::exchange(m_transactions, {}))
        object_free(group);
    forget_text();
    if (s_copied_from == this)
        s_copied_from = nullptr;
    object_free(history);
}

t_jpatchercontroller* as_controller(void* x)
{
    return x && object_class(x) == kiv::class_of<t_jpatchercontroller>
        ? static_cast<t_jpatchercontroller*>(static_cast<t_object*>(x))
        : nullptr;
}

t_jpatchercontroller* controller_of(t_jpatcher* p) { return p ? as_controller(object_attr_getobj(p, sym::controller)) : nullptr; }

// ---- names ----------------------------------------------------------------------------------------------------------

std::string transaction_label(t_symbol* key)
{
    const char* text = nullptr;
    localize_lookup(sym::transactions, key, &text);
    return text ? text : "";
}

std::string command_label(t_symbol* command)
{
    auto* c = jcommand_lookup(command);
    return c ? c->label->name : "";
}

std::string menu_label(t_symbol* menu, t_symbol* command)
{
    auto* m = jmenu_lookup(menu);
    std::string text = m && m->label ? m->label->name : "", rest = command_label(command);
    return text.empty() || rest.empty() ? text + rest : text + ' ' + rest;
}

// ---- transactions ---------------------------------------------------------------------------------------------------

int32_t t_jpatchercontroller::begin(const char* name)
{
    bool is_outermost = m_transactions.empty();
    m_transactions.push_back(kiv::make<t_jundo_commandgroup>(name));
    if (!is_outermost)
        return 0;
    if (is_object(view))
        object_notify(view, sym::begintransaction, nullptr);
    else
        for (int32_t i = 0; auto* each = patcher->nth_view(i); ++i)
            object_notify(each, sym::begintransaction, nullptr);
    return 0;
}

int32_t t_jpatchercontroller::end()
{
    if (m_transactions.empty())
        return -1;
    auto* group = m_transactions.back();
    m_transactions.pop_back();
    if (group->elements.empty()) {
        object_free(group);
    } else if (!m_transactions.empty()) {
        open_group().elements.push_back(group);
        return 0;
    } else {
        if (is_object(patcher))
            shorten_move(*group);
        history->push(group);
        if (is_object(patcher)) {
            jpatcher_dirty_propagate(patcher);
            jpatcher_endtransaction(is_object(view) ? view : nullptr, patcher);
        }
    }
    if (m_transactions.empty())
        for (auto& ids : m_recorded_rects)
            ids.clear();
    return 0;
}

// Cancelling replays the records, which makes new ones as always; those are thrown away.
int32_t t_jpatchercontroller::cancel()
{
    if (m_transactions.empty())
        return -1;
    auto* group = std::exchange(m_transactions.back(), kiv::make<t_jundo_commandgroup>(""));
    bool was_cancelling = std::exchange(m_is_cancelling, true);
    {
        CopyingBoxes copying(CopyingBoxes::HISTORY);
        group->execute(this);
    }
    m_is_cancelling = was_cancelling;
    object_free(group);
    object_free(m_transactions.back());
    m_transactions.pop_back();
    for (auto& ids : m_recorded_rects)
        ids.clear();
    return 0;
}

Transaction::Transaction(t_jpatchercontroller* c, const std::string& name)
    : m_controller(c)
    , m_edit(c->patcher)
{
    object_retain(c);
    c->begin(name.c_str());
}

Transaction::~Transaction()
{
    end();
    object_release(m_controller);
}

// What names held before comes back last, when the boxes that share it are there.
int32_t Transaction::end()
{
    if (!std::exchange(m_is_open, false))
        return 0;
    for (auto* replaced : m_replaced.take() | std::views::reverse)
        if (m_controller->is_editing())
            m_controller->open_group().add_first(edits::swap(replaced));
        else
            object_free(replaced);
    return m_controller->end();
}

// In the middle of a gesture there is nothing to undo yet.
int32_t t_jpatchercontroller::replay(int32_t (t_jundo::*step)())
{
    if (!m_transactions.empty())
        return -1;
    object_retain(this);
    Edit edit(patcher);
    CopyingBoxes copying(CopyingBoxes::HISTORY);
    SizesInPoints as_recorded(patcher);
    int32_t result;
    {
        GatheredChanges changes(patcher);
        result = (history->*step)();
    }
    if (result == 0 && is_object(patcher))
        jpatcher_dirty_propagate(patcher);
    object_release(this);
    return result;
}

void t_jpatchercontroller::copy_history()
{
    auto* d = dictionary_new();
    history->write(d);
    clipboard_setdictionary(d, false);
    object_free(d);
}

// ---- what atoms name ------------------------------------------------------------------------------------------------

t_symbol* name_in(const t_atom& atom)
{
    if (atom.type == ATOM_SYMBOL)
        return atom.s;
    if (atom.type == ATOM_OBJECT && object_classname_compare(atom.o, sym::string))
        return gensym(string_getptr(reinterpret_cast<t_string*>(atom.o)));
    return sym::empty;
}

t_object* t_jpatchercontroller::object_in(const t_atom& atom)
{
    if (atom.type == ATOM_SYMBOL)
        return patcher->box_by_id(atom.s);
    auto* x = atom.type == ATOM_OBJECT && is_object(atom.o) ? jpatcher_resolve_objectref(atom.o, patcher) : nullptr;
    if (!x)
        return nullptr;
    auto* around = is_box(x) ? as_box(x)->patcher : static_cast<t_jpatchline*>(x)->patcher;
    return around == patcher ? x : nullptr;
}

t_jbox* t_jpatchercontroller::box_in(const t_atom& atom)
{
    auto* x = object_in(atom);
    return is_box(x) ? as_box(x) : nullptr;
}

std::vector<t_object*> t_jpatchercontroller::objects_in(kiv::Atoms atoms)
{
    std::vector<t_object*> found;
    for (auto& atom : atoms)
        if (auto* x = object_in(atom))
            found.push_back(x);
    return found;
}

std::vector<t_jbox*> t_jpatchercontroller::boxes_in(kiv::Atoms atoms)
{
    std::vector<t_jbox*> found;
    for (auto* x : objects_in(atoms))
        if (is_box(x))
            found.push_back(as_box(x));
    return found;
}

std::vector<t_jpatchline*> t_jpatchercontroller::cords_in(kiv::Atoms atoms)
{
    std::vector<t_jpatchline*> found;
    for (auto* x : objects_in(atoms))
        if (!is_box(x))
            found.push_back(static_cast<t_jpatchline*>(x));
    return found;
}

AtomList& operator<<(AtomList& list, Boxes boxes)
{
    for (auto* b : boxes)
        list.append(as_atom(static_cast<t_object*>(b)));
    return list;
}

// ---- new boxes ------------------------------------------------------------------------------------------------------

NewBoxes::NewBoxes(t_jpatcher* p)
    : m_patcher(p)
    , m_outer(std::exchange(p->new_boxes, std::vector<t_jbox*>()))
{
}

NewBoxes::~NewBoxes()
{
    if (!is_object(m_patcher))
        return;
    if (m_outer && m_patcher->new_boxes)
        m_outer->insert(m_outer->end(), m_patcher->new_boxes->begin(), m_patcher->new_boxes->end());
    m_patcher->new_boxes = std::move(m_outer);
}

std::vector<t_jbox*> NewBoxes::boxes() const
{
    return is_object(m_patcher) && m_patcher->new_boxes ? *m_patcher->new_boxes : std::vector<t_jbox*>();
}

// ---- the interface --------------------------------------------------------------------------------------------------

void* jpatchercontroller_setpatcherview(void* controller, void* view) noexcept
{
    if (auto* c = as_controller(controller))
        c->view = static_cast<t_object*>(view);
    return view;
}

int32_t jpatchercontroller_connectobjects(
    void* controller, t_jbox* source, int32_t outlet, t_jbox* destination, int32_t inlet) noexcept
{
    if (auto* c = as_controller(controller))
        jpatcher_connectboxes(source, c->patcher, outlet, destination, inlet, -1, 0);
    return 0;
}

void t_jpatchercontroller::set_up()
{
    using C = t_jpatchercontroller;
    kiv::Class<C> c("jpatchercontroller", sym::nobox);
    c.on<&C::begin>(to_controller::begintransaction)
        .on<&C::end>(to_controller::endtransaction)
        .raw<&C::cancel>("canceltransaction")
        .raw<&C::can_undo>("canundo")
        .raw<&C::can_redo>("canredo")
        .raw<&C::undo_name>("topundoname")
        .raw<&C::redo_name>("topredoname")
        .raw<&C::serial_number>("topserialnumber")
        .raw<&C::undo>("undo")
        .raw<&C::redo>("redo")
        .raw<&C::copy_history>("copyjundo")
        .on<jpatchercontroller_applyprototype>(to_controller::applyprototype)
        .on<&C::change_rects>("moveboxes")
        .on<&C::change_rects>("sizeboxes")
        .on<&C::set_rect>("setboxrect")
        .on<&C::remove_boxes>("removeobjects")
        .on<&C::swap_contents>("swap")
        .on<&C::make_cords>("newlines")
        .on<&C::remove_cords>("removelines")
        .on<&C::complete_connection>("completeconnection")
        .on<&C::set_attribute>("setattr")
        .on<&C::set_patcher_attribute>("setpatcherattr")
        .on<&C::fix_width>("fixwidth")
        .on<&C::straighten>("route")
        .on<&C::straighten>("alignlines")
        .on<&C::enter_text>("entertext")
        .on<&C::set_order>("setzorder")
        .on<&C::change_layer>("includebg")
        .on<&C::change_layer>("excludebg")
        .on<&C::add_dependency>("adddependency")
        .on<&C::set_dependency>("setdependency")
        .on<&C::remove_dependency>("removedependency")
        .on<&C::restore_dependencies>("restoredependencies");
    c.on<&C::insert>("newobjects")
        .on<&C::replace>("replace")
        .on<&C::duplicate>("duplicate")
        .on<&C::copy>("copy")
        .on<&C::copy>("copycompressed")
        .on<&C::cut>("cut")
        .on<&C::paste>("paste")
        .on<&C::paste_replace>("pastereplace")
        .on<&C::disable_offset>("disableoffset")
        .on<&C::align>("alignboxes_specific")
        .on<&C::distribute>("distribute")
        .on<&C::line_up>("alignboxes");
    for (auto* flag : { "hide", "show", "ignoreclick", "respondtoclick", "addtopresentation", "removefrompresentation" })
        c.on<&C::set_flag>(flag);
    for (auto* order : { "bringtofront", "sendtoback", "bringforward", "sendbackward" })
        c.on<&C::change_order>(order);
}

void jpatchercontroller_initclass()
{
    t_jpatchercontroller::set_up();
    patcher_hooks.set_editing_view = [](t_object* c, void* view) { jpatchercontroller_setpatcherview(c, view); };
}
