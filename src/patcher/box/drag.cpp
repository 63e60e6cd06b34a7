// Drags: their items, the actions that a target offers, and the drop.
#include "patcher/box/drag.h"
#include "files/formats/file_formats.h"

#include <kiv/fileformat.h>
#include <kiv/inputstate.h>
#include <kiv/linklist.h>
#include <kiv/path.h>
#include <kiv/string.h>
#include <kiv/translation.h>
#include <kiv/util.h>

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "core/text/translation.h"
#include "patcher/box/box.h"
#include "patcher/box/edit_message.h"
#include "patcher/box/insertion.h"
#include "patcher/box/to_box.h"
#include "patcher/box/to_drag_item.h"
#include "patcher/box/to_drag_target.h"
#include "patcher/hooks.h"

static std::vector<t_jdrag*> live_drags;

t_jdrag::t_jdrag() { live_drags.push_back(this); }
void t_jdrag::closed() { std::erase(live_drags, this); }

t_jdrag* jdrag_new() { return kiv::make<t_jdrag>(); }
void jdrag_additem(t_jdrag* drag, t_object* x) { drag->items.push_back(x); }

// ---- items ----------------------------------------------------------------------------------------------------------

t_object* jdrag_getobject(t_jdrag* drag, int32_t index) noexcept
{
    auto* x = drag && index >= 0 && size_t(index) < drag->items.size() ? drag->items[index] : nullptr;
    return is_object(x) ? x : nullptr;
}

static t_symbol* name_of_item(t_jdrag* drag, int32_t index)
{
    auto* x = jdrag_getobject(drag, index);
    auto* name = zgetfn(x, sym::getname) ? reinterpret_cast<t_symbol*>(object_method(x, sym::getname, nullptr)) : nullptr;
    return name ? name : sym::empty;
}

const char* jdrag_getitemstring(t_jdrag* drag, int32_t index, int32_t quote, int32_t mode) noexcept
{
    static std::string text;
    text = name_of_item(drag, index)->name;
    if (quote) {
        std::string quoted(2 * text.size() + 7, 0);
        quotestring_tobuf(quoted.data(), text.c_str(), mode);
        text = quoted.c_str();
    }
    return text.c_str();
}

std::vector<t_symbol*> jdrag_getitemnames(t_jdrag* drag)
{
    std::vector<t_symbol*> names;
    for (int32_t i = 0; size_t(i) < drag->items.size(); ++i)
        names.push_back(name_of_item(drag, i));
    return names;
}

t_symbol* jdrag_getitemfilename(int32_t index, t_jdrag* drag)
{
    std::string name = name_of_item(drag, index)->name;
    name.erase(0, name.rfind('/') + 1);
    fileformat_stripsuffixfortypes(name.data(), document_types.data(), document_types.size(), 0);
    return gensym(name.c_str());
}

static bool has_role(t_object* x, t_symbol* role)
{
    ReceivedAtoms roles;
    if (object_attr_get(x, sym::dragrole))
        object_attr_getvalueof(x, sym::dragrole, &roles.argc, &roles.argv);
    return std::any_of(roles.argv, roles.argv + roles.argc, [=](auto& a) { return a.type == ATOM_SYMBOL && a.s == role; });
}

int32_t jdrag_matchdragrole(t_jdrag* drag, t_symbol* role, int32_t flags) noexcept
{
    if (!drag)
        return 0;
    if (drag->answers) {
        drag->answers->push_back({ role, sym::empty });
        return 1;
    }
    auto& items = drag->items;
    auto matches = [=](auto* x) { return is_object(x) && has_role(x, role); };
    if (flags & 1)
        return std::any_of(items.begin(), items.end(), matches);
    return !items.empty() && std::all_of(items.begin(), items.end(), matches);
}

// ---- for the window system ------------------------------------------------------------------------------------------

std::string jdrag_tostring(t_jdrag* drag)
{
    char text[32];
    std::snprintf(text, sizeof text, "%p", static_cast<void*>(drag));
    return text;
}

t_jdrag* jdrag_fromstring(const std::string& text)
{
    auto found = std::find_if(live_drags.begin(), live_drags.end(), [&](auto* drag) { return jdrag_tostring(drag) == text; });
    return found == live_drags.end() ? nullptr : *found;
}

namespace {

struct ColorDrag : kiv::Object {
    explicit ColorDrag(const t_jrgba& color)
        : color { color.red, color.green, color.blue, color.alpha }
    {
    }
    t_symbol* get_name() const
    {
        char text[64];
        std::snprintf(text, sizeof text, "%.3f %.3f %.3f %.3f", color[0], color[1], color[2], color[3]);
        return gensym(text);
    }
    t_symbol* dragrole = sym::color;
    double color[4];
};

}

std::string jdrag_newfromcolor(const t_jrgba& color)
{
    static std::unordered_map<t_symbol*, t_jdrag*> drags;
    auto* item = kiv::make<ColorDrag>(color);
    auto& drag = drags[item->get_name()];
    if (drag) {
        object_free(item);
    } else {
        drag = jdrag_new();
        jdrag_additem(drag, item);
    }
    return jdrag_tostring(drag);
}

// ---- what a target would do -----------------------------------------------------------------------------------------

void jdrag_add(t_jdrag* drag, t_jbox* box, t_symbol* action, const char* description, void* data) noexcept
{
    if (!drag)
        return;
    if (drag->answers) {
        for (; drag->answered < drag->answers->size(); ++drag->answered)
            (*drag->answers)[drag->answered].action = action;
        return;
    }
    drag->actions.push_back({ description ? description : "", action, box, data });
}

static void add_connected_message(t_jdrag* drag, t_jbox* box, t_symbol* message)
{
    if (box->patcher->locked)
        return;
    char text[2048];
    std::snprintf(text, sizeof text, translated_format("Connect a message box containing %s %s to this object"), message->name,
        jdrag_getitemstring(drag, 0, 0, 0));
    jdrag_add(drag, box, sym::drag_jbox_connect, text, message);
}

static std::string reading(t_jdrag* drag, t_symbol* message)
{
    char text[2048];
    std::snprintf(text, sizeof text, translated_format("Read %s into this object (using message %s)"),
        jdrag_getitemstring(drag, 0, 0, 0), message->name);
    return text;
}

void jdrag_box_add(t_jdrag* drag, t_jbox* box, t_symbol* message) noexcept
{
    if (!drag || !box)
        return;
    if (drag->answers)
        return jdrag_add(drag, box, message, nullptr, nullptr);
    jdrag_add(drag, box, sym::drag_jbox_message, reading(drag, message).c_str(), message);
    add_connected_message(drag, box, message);
}

void jdrag_object_add(t_jdrag* drag, void* x, t_symbol* message) noexcept
{
    if (!drag)
        return;
    if (drag->answers)
        return jdrag_add(drag, nullptr, message, nullptr, nullptr);
    jdrag_add(drag, nullptr, sym::drag_newobj_message, translated_format("Read %s into this object"), message);
    if (auto* b = box_of(static_cast<t_object*>(x)))
        add_connected_message(drag, b, message);
}

bool t_jdrag::is_accepted_by(t_object* target, t_object* view)
{
    actions.clear();
    return to_drag_target::acceptsdrag(target, this, view);
}

// The object hands out a list of blocks of sysmem_newptr, each a role and its action.
static std::vector<t_jdrag::Answer> answers_from_files_query(t_object* x)
{
    std::vector<t_jdrag::Answer> answers;
    t_linklist* records = nullptr;
    object_method(x, sym::getfilesquery, &records);
    for (int32_t i = 0; records && i < linklist_getsize(records); ++i) {
        auto* record = static_cast<t_jdrag::Answer*>(linklist_getindex(records, i));
        answers.push_back(*record);
        sysmem_freeptr(record);
    }
    if (records)
        linklist_chuck(records);
    return answers;
}

std::vector<t_jdrag::Answer> jdrag_queryacceptsdrag(t_object* x)
{
    std::vector<t_jdrag::Answer> answers;
    if (zgetfn(x, sym::getfilesquery))
        return answers_from_files_query(x);
    auto* drag = jdrag_new();
    drag->answers = &answers;
    to_box::acceptsdrag_unlocked(x, drag, nullptr);
    object_free(drag);
    return answers;
}

// ---- the drop -------------------------------------------------------------------------------------------------------

// Descriptions come from translations, too: only "%s" means something in them.
std::string t_jdrag::described(const DropAction& action) const
{
    std::string text = action.description;
    if (auto place = text.find("%s"); place != text.npos)
        text.replace(place, 2, jdrag_getitemstring(const_cast<t_jdrag*>(this), 0, 0, 0));
    return text;
}

static int32_t choose_action(t_jdrag* drag)
{
    if (drag->actions.size() <= 2)
        return drag->actions.size() == 2 && OptionKeyDown() ? 1 : 0;
    std::vector<std::string> texts;
    for (auto& action : drag->actions)
        texts.push_back(drag->described(action));
    return patcher_hooks.choose_from_menu(texts, drag->screen_x, drag->screen_y) - 1;
}

void jdrag_performdrop(t_object* view, double x, double y, t_jdrag* drag, t_object* target)
{
    drag->x = static_cast<int32_t>(std::lround(x));
    drag->y = static_cast<int32_t>(std::lround(y));
    int32_t index = choose_action(drag);
    if (index < 0 || size_t(index) >= drag->actions.size())
        return;
    DropAction action = drag->actions[index];
    for (size_t i = 0; i < drag->items.size() && is_object(target); ++i) {
        drag->selects = 1;
        to_drag_item::selectdropped(jdrag_getobject(drag, 0), &drag->selects);
        to_drag_target::action.named(action.message)(target, drag, int32_t(i), view, action.data);
    }
}

void jdrag_getlocation(t_jdrag* drag, void*, double* x, double* y) noexcept
{
    if (drag && x && y) {
        *x = drag->x;
        *y = drag->y;
    }
}

t_jbox* jdrag_setboxlocation(t_jdrag* drag, t_jbox* box) noexcept { return drag ? drag->box_place = box : nullptr; }

// ---- boxes made by a drop -------------------------------------------------------------------------------------------

// The editor makes the box, so that it can be undone; without one the patcher does.
static t_jbox* insert(t_jpatcher* p, void* view, t_dictionary* d, int32_t flags)
{
    auto* controller = object_attr_getobj(p, sym::controller);
    if (!is_object(controller) || !zgetfn(controller, sym::newobjects)) {
        auto* made = p->make_box(d);
        if (made)
            jbox_bringtofront(made);
        return made;
    }
    auto* holder = dictionary_new();
    dictionary_appenddictionary(holder, sym::box, dictionary_clone(d));
    auto outer = std::exchange(p->new_boxes, std::vector<t_jbox*>());
    patcher_hooks.set_editing_view(controller, view);
    edits::newobjects(flags, atoms_of(static_cast<t_object*>(holder))).send_to(controller);
    patcher_hooks.set_editing_view(controller, nullptr);
    auto* made = p->new_boxes && !p->new_boxes->empty() ? p->new_boxes->front() : nullptr;
    p->new_boxes = std::move(outer);
    object_free(holder);
    return made;
}

t_jbox* jdrag_createobject(t_jdrag* drag, void* view, t_dictionary* d, int32_t index) noexcept
{
    auto* p = view ? object_attr_getobj(view, sym::patcher) : nullptr;
    if (!drag || !d || !is_patcher(p))
        return nullptr;
    double x = drag->x, y = drag->y;
    int32_t flags = TO_FRONT | (drag->selects ? SELECT : 0);
    if (auto* other = std::exchange(drag->box_place, nullptr); is_object(other)) {
        constexpr double above = 40;
        t_rect rect;
        jbox_get_rect_for_view(other, view, &rect);
        x = rect.x;
        y = rect.y - above;
        flags |= AVOID_OVERLAP;
    }
    auto place = atoms_of(x, y);
    dictionary_appendatoms(d, sym::patching_position, 2, place.data());
    auto* made = insert(static_cast<t_jpatcher*>(p), view, d, flags);
    // The new box ends the selection, and with it the inspector whose row may be the item.
    if (made)
        to_drag_item::dragobjectcreated(jdrag_getobject(drag, index), made);
    return made;
}

static t_jbox* create_with_text(t_jdrag* drag, void* view, t_symbol* class_name, const std::string& text)
{
    auto* d = dictionary_new();
    dictionary_appendsym(d, sym::kivclass, class_name);
    dictionary_appendstring(d, sym::text, text.c_str());
    auto* made = jdrag_createobject(drag, view, d, 0);
    object_free(d);
    return made;
}

t_jbox* jdrag_createmessage(t_jdrag* drag, void* view, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept
{
    std::string text = selector->name;
    if (argc > 0)
        text += (text.empty() ? "" : " ") + message_text({ argv, size_t(argc) }, 0);
    return create_with_text(drag, view, sym::message, text);
}

t_jbox* drop_message(t_object*, t_jdrag* drag, int32_t index, void* view)
{
    return jdrag_createmessage(drag, view, gensym(jdrag_getitemstring(drag, index, 0, 0)), 0, nullptr);
}

t_jbox* drop_attribute(t_object*, t_jdrag* drag, int32_t index, void* view)
{
    auto* d = dictionary_new();
    dictionary_appendsym(d, sym::kivclass, sym::attrui);
    dictionary_appendsym(d, sym::attr, gensym(jdrag_getitemstring(drag, index, 0, 0)));
    auto* made = jdrag_createobject(drag, view, d, index);
    object_free(d);
    return made;
}

t_jbox* jdrag_createnewobj(t_jdrag* drag, void* view, const char* class_name, const char* arguments) noexcept
{
    return create_with_text(drag, view, sym::newobj, std::string(class_name) + ' ' + arguments);
}

// ---- the classes ----------------------------------------------------------------------------------------------------

void t_jdrag::set_up()
{
    kiv::Class<t_jdrag>("jdrag", sym::nobox)
        .raw<&t_jdrag::set_screen_place>("setglobalcoords")
        .raw<jdrag_matchdragrole>("matchdragrole")
        .raw<jdrag_getobject>("getobject");
    kiv::Class<ColorDrag>("colordrag", sym::nobox)
        .attribute<&ColorDrag::dragrole>("dragrole")
        .attribute<&ColorDrag::color>("color")
        .raw<&ColorDrag::get_name>("getname");
}

void jdrag_initclass() { t_jdrag::set_up(); }
