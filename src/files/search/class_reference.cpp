#include "files/search/class_reference.h"

#include <kiv/attribute.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/plugins/prastle.h"
#include "core/text/formatted_text.h"
#include "files/search/object_names.h"
#include "files/search/to_documented.h"

namespace {

t_hashtab* page_cache;      // for parsed reference pages; it stays empty, since this program parses none

bool is_among(t_symbol* selector, std::initializer_list<std::string_view> names)
{
    return std::ranges::find(names, selector->name) != names.end();
}

bool is_undocumented(t_class* c, t_object* x, t_symbol* selector)
{
    void* method = c ? class_getmethod_object(c, selector) : nullptr;
    return method && object_refpage_method_is_undocumented(x, method);
}

// Of the messages that only code sends, users learn of those that stand for what they do to a box.
bool is_documented_event(t_class* c, t_object* x, t_symbol* selector)
{
    if (is_among(selector,
            { "input1", "input", "dblclick", "mousedoubleclick", "mousedown", "mousedrag", "mouseup", "dropfiles",
                "acceptsdrag_unlocked", "acceptsdrag_locked" }))
        return !is_undocumented(c, x, selector);
    void* method = c ? class_getmethod_object(c, selector) : nullptr;
    return method && object_attr_getlong(method, sym::documentable) != 0;
}

bool is_documented(t_class* c, t_object* x, const t_messlist& entry, int32_t flags)
{
    if (entry.types[0] == ATOM_CANT)
        return (flags & REFPAGE_EVENTS) && is_documented_event(c, x, entry.selector);
    return x && !object_refpage_message_ishidden(&entry, x, flags & REFPAGE_STRICT) && !is_undocumented(c, x, entry.selector);
}

// Asks one of the video extension's tests about a message; false without the extension.
bool video_extension_says(t_method PrastleFunctions::*test, t_object* x, t_symbol* selector)
{
    return x && prastle_linkfunctions() && reinterpret_cast<char (*)(void*, t_symbol*)>(prastle.*test)(x, selector) != 0;
}

bool passes_video_rules(t_object* x, t_symbol* s, int32_t flags)
{
    if (video_extension_says(&PrastleFunctions::method_is_attr, x, s)
        || video_extension_says(&PrastleFunctions::method_is_undocumented, x, s))
        return false;
    bool is_state = is_among(s,
        { "getattributes", "getstate", "summary", "importattrs", "exportattrs", "exportsummary", "register", "prastle_matrix",
            "outputmatrix" });
    bool is_clear_or_bang = (flags & REFPAGE_SPECIAL_CLEAR_AND_BANG) && is_among(s, { "clear", "bang" });
    if ((is_state && !(flags & REFPAGE_KEEP_STATE)) || (is_clear_or_bang && !(flags & REFPAGE_KEEP_CLEAR_AND_BANG)))
        return false;
    if ((flags & REFPAGE_SPECIAL_GRAPHICS)
        && (is_among(s, { "bang", "rebuild_geometry", "prastle_gl_texture" })
            || video_extension_says(&PrastleFunctions::method_is_groupreference, x, s)))
        return flags & REFPAGE_KEEP_GRAPHICS;
    return is_state || is_clear_or_bang || !(flags & REFPAGE_ONLY_SPECIAL);
}

void append_once(t_linklist*& list, t_messlist* entry)
{
    if (!list) {
        list = linklist_new();
        linklist_flags(list, OBJPTR_DATA);
    }
    auto has_same_selector = [](void* a, void* b) -> t_word {
        return static_cast<t_messlist*>(a)->selector == static_cast<t_messlist*>(b)->selector;
    };
    t_messlist* found = nullptr;
    linklist_findfirst(list, &found, has_same_selector, entry);
    if (!found)
        linklist_append(list, entry);
}

}

// ---- names ----------------------------------------------------------------------------------------------------------------

t_symbol* object_refpage_getdocname(t_symbol* class_name)
{
    char help_name[512];
    if (nametab_helpname(class_name, help_name) != 0 && *help_name)
        return gensym(help_name);
    return class_name == sym::jpatcher ? sym::patcher : class_name;
}

t_symbol* object_refpage_getspecialname(t_object* x)
{
    void* parameter = nullptr;
    object_obex_lookup(x, sym::_parameter, &parameter);
    if (!parameter && object_attr_getlong(x, sym::parameter_enable) != 0)
        return sym::paraminspector;
    auto* video = prastle_linkfunctions() ? reinterpret_cast<t_object* (*)(void*)>(prastle.obex_prastleob_get)(x) : nullptr;
    if (!video)
        return nullptr;
    if (class_adornment_get(object_class(video), sym::prastle_mop))
        return sym::prastle_group_mop;
    return zgetfn(video, sym::this_is_the_prastle_class3d) ? sym::prastle_group_gl : nullptr;
}

// ---- messages -------------------------------------------------------------------------------------------------------------

char object_refpage_method_is_undocumented(void* x, void* method) noexcept
{
    if (object_attr_getlong(method, sym::undocumented) != 0 || object_attr_getlong(method, sym::obsolete) != 0)
        return true;
    t_symbol* names[32] = {};
    int32_t count = object_attr_getsym_array(method, sym::undocumentedfor, std::size(names), names);
    if (count < 1)
        return false;
    char help_name[2048] = "";
    to_documented::helpname(x, help_name);
    return *help_name && std::ranges::count(names, gensym(help_name)) != 0;
}

char object_refpage_method_is_groupreference(void*, void* method) noexcept
{
    return object_attr_getlong(method, sym::groupreference) != 0;
}

bool object_refpage_message_ishidden(const t_messlist* entry, t_object* x, bool is_strict)
{
    auto* s = entry->selector;
    if (entry->types[0] == ATOM_CANT)
        return true;
    if (s == sym::signal)
        return !zgetfn(x, sym::nsiginlets) || int32_t(object_method(x, sym::nsiginlets)) == 0;
    return is_among(s, { "assist", "preset", "userconnect", "enable", "sendbox", "stdargs" })
        || (is_strict && is_among(s, { "message", "help", "reference", "openquery", "subpatcher", "understands", "bfixwidth" }));
}

int32_t object_refpage_collectmethods(
    t_class* c, t_object* x, t_messlist* const* entries, int32_t count, int32_t flags, t_linklist** list)
{
    if (!entries || count < 1 || !list)
        return -1;
    for (int32_t i = 0; i < count - 1 && entries[i]->selector; ++i) {
        auto* entry = entries[i];
        if (is_documented(c, x, *entry, flags)
            && (!(flags & REFPAGE_VIDEO_RULES) || passes_video_rules(x, entry->selector, flags)))
            append_once(*list, entry);
    }
    return 0;
}

t_word object_refpage_compareselectors(void* entry_a, void* entry_b)
{
    auto key = [](void* entry) {
        static constexpr std::string_view leading[] = { "bang", "int", "float", "list", "anything" };
        std::string_view name = static_cast<t_messlist*>(entry)->selector->name;
        return std::pair(std::ranges::find(leading, name), name);
    };
    return key(entry_a) < key(entry_b);
}

std::vector<t_messlist*> documented_messages(t_object* x, int32_t flags)
{
    t_messlist end {};      // the entry that the walk leaves out
    auto entries = class_of(x)->messages->entries();
    entries.push_back(&end);
    t_linklist* list = nullptr;
    object_refpage_collectmethods(class_of(x), x, entries.data(), int32_t(entries.size()), flags, &list);
    if (!list)
        return {};
    entries.resize(size_t(linklist_getsize(list)));
    linklist_makearray(list, reinterpret_cast<void**>(entries.data()), int32_t(entries.size()));
    object_free(list);
    std::ranges::sort(entries, [](auto* a, auto* b) { return object_refpage_compareselectors(a, b) != 0; });
    return entries;
}

// ---- entry points ---------------------------------------------------------------------------------------------------------

t_dictionary* object_refpage_get_class_info(void*) noexcept { return nullptr; }
t_dictionary* object_refpage_get_class_info_fromclassname(t_symbol*) noexcept { return nullptr; }

// The query is made as an atom and not parsed from text, so a quote in the name can't add other attributes.
void classname_openquery(const char* name) noexcept
{
    constexpr size_t longest_query = 1000;
    auto query = "ezquery text contains " + std::string(name ? name : "");
    query.resize(whole_characters(query.data(), std::min(query.size(), longest_query)));
    auto atoms = atoms_of(sym::_default_query, gensym(query.c_str()));
    object_method_typed(sym::kiv->thing, sym::newfilebrowser, 2, atoms.data(), nullptr);
}

void classname_openhelp(const char*) noexcept { }
void classname_openrefpage(const char*) noexcept { }

void object_refpage_init() { page_cache = hashtab_new(0); }

void object_refpage_shutdown()
{
    object_free(std::exchange(page_cache, nullptr));
    object_method(sym::kiv->thing, sym::killjargon);
}
