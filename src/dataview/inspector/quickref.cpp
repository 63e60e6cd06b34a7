#include "dataview/inspector/quickref.h"

#include <kiv/convenience.h>
#include <kiv/translation.h>

#include <algorithm>
#include <cstdio>

#include "app/services/clues.h"
#include "core/messages/to_inlet.h"
#include "core/text/atom_text.h"
#include "core/text/translation.h"
#include "dataview/inspector/attribute_facts.h"
#include "dataview/model/dataview.h"
#include "graphics/drawing/convert.h"
#include "patcher/box/box.h"
#include "patcher/model/patcher.h"
#include "patcherview/editing/editing_in.h"
#include "patcherview/view/typing_messages.h"
#include "system/events/event_context.h"
#include "ui/menus/popup_menu.h"

using Item = QuickrefItem;

// ---- the menu -----------------------------------------------------------------------------------------------------------

// A patcher in a box hands all that arrives to its own inlets, so nothing of the patcher itself can be reached there.
bool quickref_fits_inlet(t_jbox* b, int32_t inlet, const Item& item)
{
    if (is_patcher(object_of(b)))
        return false;
    auto* receiver = inlet != 0 ? jbox_getinlet(b, inlet) : nullptr;
    if (to_inlet::checkin(receiver, item.name) != 0)
        return false;
    auto mask = uint32_t(object_attr_getlong(class_getmethod_object(object_class(item.object), item.name), sym::inlet));
    return mask == 0 || (inlet < 32 && mask >> inlet & 1);
}

static void set_look(t_jpopupmenu* menu)
{
    auto color = [](double red, double green, double blue) { return t_jrgba { red / 255, green / 255, blue / 255, 1 }; };
    auto* font = jfont_create(system_fontname()->name, 0, 0, 11.5 * jgraphics_getfontscale());
    jpopupmenu_setfont(menu, font);
    jfont_destroy(font);
    jpopupmenu_setcolors(menu, color(61, 53, 53), color(244, 251, 215), color(61, 53, 53), color(216, 221, 192));
    constexpr t_jrgba headers { 0.5, 0.5, 0.5, 1 };
    jpopupmenu_setlookcolour(menu, &headers);
}

static void add_item(t_jpopupmenu* menu, int32_t id, const Item& item, bool is_enabled)
{
    auto frozen = item.kind == Item::ATTRIBUTE ? frozen_value(item.object, item.name) : std::vector<t_atom>();
    auto text = item.text;
    if (!frozen.empty())
        text += " {" + atoms_text({ frozen.data(), std::min<size_t>(frozen.size(), 4) }, ATOM_TEXT_TWO_DECIMALS) + "}";
    jpopupmenu_additem(menu, id, text.c_str(), frozen.empty() ? nullptr : &frozen_color, 0, !is_enabled, nullptr);
}

enum Action { HELP = 1, REFERENCE, SEARCH, SEND };      // their ids follow those of the items

// Every box takes "help" and "reference", but only one whose class has a method of its own opens anything.
static bool has_own_method(t_jbox* b, t_symbol* message)
{
    return zgetfn(b, message) != class_method(class_findbyname(sym::box, sym::newobj), message);
}

// A view has no dialog for sending a message: it passes the request on to its owner.
static bool can_send_message(t_object* view)
{
    auto* owner = object_attr_getobj(view, sym::owner);
    return is_object(owner) && zgetfn(owner, sym::sendboxmsg);
}

static void add_actions(t_jpopupmenu* menu, t_jbox* b, t_object* view, int32_t last_id)
{
    jpopupmenu_addheader(menu, str_tr("Actions:"));
    auto description = attribute_value(b, sym::description);
    if (description.empty() || name_in(description[0]) == sym::empty)
        return;
    const char* name = name_in(description[0])->name;
    char texts[4][512];
    std::snprintf(texts[0], sizeof *texts, translated_format("Open %s Help File"), name);
    std::snprintf(texts[1], sizeof *texts, translated_format("Open %s Reference"), name);
    std::snprintf(texts[2], sizeof *texts, translated_format("Search for %s in File Browser"), name);
    std::snprintf(texts[3], sizeof *texts, "%s", str_tr("Send Message..."));
    constexpr bool has_file_browser = false;
    bool is_enabled[4] { has_own_method(b, sym::help), has_own_method(b, sym::reference), has_file_browser,
        can_send_message(view) };
    for (size_t i = 0; i < std::size(texts); ++i)
        jpopupmenu_additem(menu, ++last_id, texts[i], nullptr, 0, !is_enabled[i], nullptr);
}

static void act(int32_t action, t_jbox* b, t_object* view)
{
    t_atom unread;
    if (action == HELP || action == REFERENCE)
        object_method_typed(b, action == HELP ? sym::help : sym::reference, 0, nullptr, &unread);
    else if (action == SEND)
        object_method_obj(view, sym::sendboxmsg, b, &unread);
}

static void show_clue(void* data, const char*, int32_t id, char, char, char, juce::Component*)
{
    auto& items = *static_cast<std::vector<Item>*>(data);
    auto* item = id > 0 && size_t(id) <= items.size() ? &items[size_t(id) - 1] : nullptr;
    auto* label =
        item && item->kind == Item::ATTRIBUTE ? symbol_mark(object_attr_get(item->object, item->name), sym::label) : sym::empty;
    jclue_settext(label == sym::empty ? "" : item->name->name, 0, label->name);
}

// The box, its patcher or the window may go while the menu is open; the event context keeps their memory readable.
void jbox_quickref_popup(int32_t flags, t_jbox* b, t_object* view, int32_t inlet)
{
    EventContext context(EVENTCONTEXT_UI, view, EVENTVARIANT_MOUSE);
    auto items = quickref_items_for_box(b, flags);
    auto* menu = jpopupmenu_create();
    set_look(menu);
    int32_t count = 0;
    for (auto& item : items) {
        ++count;
        if (item.kind == Item::HEADER)
            jpopupmenu_addheader(menu, item.text.c_str());
        else
            add_item(menu, count, item, quickref_fits_inlet(b, inlet, item));
    }
    add_actions(menu, b, view, count);
    jpopupmenu_sethighlightcallback(show_clue, &items);
    int32_t chosen = jpopupmenu_popup_forbox(view, menu, b);
    jpopupmenu_sethighlightcallback(nullptr, nullptr);
    jclue_settext("", 0, "");
    jpopupmenu_destroy(menu);
    if (chosen <= 0 || !is_object(b) || !is_object(view))
        return;
    if (chosen > count)
        act(chosen - count, b, view);
    else
        jbox_quickref_makebox(b, view, inlet, items[size_t(chosen) - 1].name);
}

// ---- the box that a choice makes ----------------------------------------------------------------------------------------

static t_pt place_above(t_jbox* b, t_object* view, int32_t inlet)
{
    t_rect rect {}, first {}, chosen {};
    jbox_get_rect_for_view(b, view, &rect);
    jbox_getioletrect(b, view, 0, &first, nullptr, 0);
    jbox_getioletrect(b, view, inlet, &chosen, nullptr, 0);
    return { rect.x + std::max(chosen.x - first.x, 0.0), rect.y - 30 };
}

// A message that the object doesn't name gets one placeholder.
static std::string placeholders_for(t_object* x, t_symbol* selector)
{
    auto* entry = class_mess(object_class(x), selector);
    auto count = entry && entry->selector == selector ? std::find(entry->types, entry->types + 5, 0) - entry->types : 1;
    std::string text;
    for (int i = 1; i <= count; ++i)
        text += " $" + std::to_string(i);
    return text;
}

// Describes the box in the dictionary. Answers the placeholders that the user is to type over; empty when there are none.
static std::string describe_sender(t_dictionary* d, t_jbox* b, t_symbol* name)
{
    auto* a = object_attr_get(object_of(b), name);
    a = a ? a : object_attr_get(b, name);
    if (name == sym::bang || name == sym::int_ || name == sym::float_) {
        dictionary_appendsym(d, sym::kivclass, name == sym::bang ? sym::button : name == sym::int_ ? sym::number : sym::flonum);
        return {};
    }
    if (a) {
        dictionary_appendsym(d, sym::kivclass, sym::attrui);
        dictionary_appendsym(d, sym::attr, attribute_message(a, name));
        return {};
    }
    auto placeholders = placeholders_for(object_of(b), name);
    t_atom selector = as_atom(name);
    dictionary_appendsym(d, sym::kivclass, sym::message);
    dictionary_appendstring(d, sym::text, (atoms_text({ &selector, 1 }) + placeholders).c_str());
    return placeholders;
}

static void edit_placeholders(t_patcherview* view, t_jbox* made, int32_t length)
{
    int32_t end = text_of(box_text(made)).length();
    begin_editing(view, made);
    move_caret(view, end);
    highlight(view, end - length, length);
}

t_jbox* jbox_quickref_makebox(t_jbox* b, t_object* view, int32_t inlet, t_symbol* name)
{
    if (!as_view(view) || !is_object(b))
        return nullptr;
    EventContext context(EVENTCONTEXT_UI, view, EVENTVARIANT_COMMAND);
    auto* d = dictionary_new();
    auto corner = place_above(b, view, inlet);
    auto position = atoms_of(corner.x, corner.y);
    dictionary_appendatoms(d, sym::patching_position, 2, position.data());
    auto placeholders = describe_sender(d, b, name);
    t_jbox* made = nullptr;
    {
        EditingIn editing(as_view(view));
        made = jpatchercontroller_createobject(editing.controller, d, AVOID_OVERLAP | (placeholders.empty() ? SELECT : 0));
    }
    if (!is_object(made) || !is_object(b))
        return nullptr;
    jpatcher_connectboxes(made, b->patcher, 0, b, inlet, -1, 0);
    if (auto* v = placeholders.empty() ? nullptr : as_view(view))
        edit_placeholders(v, made, int32_t(placeholders.size()) - 1);
    return made;
}
