// The namespaces in which classes are registered and found by name.
#include <kiv/box.h>
#include <kiv/memory.h>
#include <kiv/util.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/atoms/known_symbols.h"
#include "core/base/debug.h"
#include "core/base/post.h"
#include "core/classes/class.h"
#include "core/classes/class_names.h"
#include "core/hooks.h"
#include "core/messages/dispatch.h"
#include "core/messages/working_for.h"
#include "core/plugins/plugin_context.h"

PluginContext* plugin_context;

static t_hashtab* namespaces;      // by name, each a table from class names to classes

bool make_class_namespaces()
{
    namespaces = hashtab_new(0);
    return namespaces;
}

static t_hashtab* classes_in(t_symbol* name_space, bool make)
{
    t_hashtab* classes = nullptr;
    if (!namespaces || hashtab_lookup(namespaces, name_space, &classes) == 0 || !make)
        return classes;
    classes = hashtab_new(0);
    hashtab_flags(classes, OBJPTR_DATA | OBJPTR_SILENT);
    hashtab_store(namespaces, name_space, classes);
    return classes;
}

int32_t class_namespace_register(t_symbol* name_space, t_class* c)
{
    if (is_debugging) {
        post("registering class %s in %s", c->name->name, name_space->name);
        if (real(c)->attributes)
            hashtab_print(real(c)->attributes);
    }
    auto* classes = classes_in(name_space, true);
    if (!classes)
        return -1;
    t_class* holder = nullptr;
    if (hashtab_lookup(classes, c->name, &holder) == 0 && holder)
        return -3;
    hashtab_store(classes, c->name, c);
    real(c)->is_registered = true;
    if (c->flags & CLASS_FLAG_COPY)
        return 0;
    if (auto* old = class_namespace(c); old != sym::empty)
        post("warning duplicate class registration for %s (was %s, registering %s)", c->name->name, old->name, name_space->name);
    class_extra_storeflags(c, sym::namespace_, name_space, OBJPTR_DATA);
    if (plugin_context)
        class_setpath(c, plugin_context->path);
    return 0;
}

void class_namespace_remove(t_class* c)
{
    hashtab_funall(
        namespaces,
        [](t_hashtab_entry* e, void* word) -> t_word {
            auto* c = static_cast<t_class*>(word);
            auto* classes = reinterpret_cast<t_hashtab*>(e->value);
            t_class* holder = nullptr;
            if (hashtab_lookup(classes, c->name, &holder) == 0 && holder == c)
                hashtab_chuckkey(classes, c->name);
            return 0;
        },
        c);
}

std::vector<t_class*> classes_in_namespace(t_symbol* name_space)
{
    std::vector<t_class*> found;
    if (auto* classes = classes_in(name_space, false))
        hashtab_funall(
            classes,
            [](t_hashtab_entry* e, void* found) -> t_word {
                auto* c = reinterpret_cast<t_class*>(e->value);
                if (c->name == e->key)
                    static_cast<std::vector<t_class*>*>(found)->push_back(c);
                return 0;
            },
            &found);
    return found;
}

std::vector<t_symbol*> class_names_in_namespace(t_symbol* name_space)
{
    int32_t count = 0;
    t_symbol** keys = nullptr;
    if (auto* classes = classes_in(name_space, false))
        hashtab_getkeys(classes, &count, &keys);
    std::vector<t_symbol*> names(keys, keys + count);
    sysmem_freeptr(keys);
    return names;
}

// "sendbox": forwards a message to the box around an object.
static t_word send_to_box(t_object* x, t_symbol*, int32_t argc, t_atom* argv)
{
    t_object* box = nullptr;
    object_obex_lookup(x, sym::hash_B, &box);
    if (!box || argc < 1 || argv[0].type != ATOM_SYMBOL || argv[0].s == sym::empty)
        return -1;
    return object_method_typed(box, argv[0].s, argc - 1, argv + 1, nullptr);
}

// Records which attribute of the class holds a file, for drops of files onto its boxes.
static void note_file_attribute(t_class* c)
{
    hashtab_funall(
        real(c)->attributes,
        [](t_hashtab_entry* e, void* c) -> t_word {
            auto* name = object_attr_getsym(e->value, sym::style);
            std::string_view style = name ? name->name : "";
            if (!class_extra_lookup(static_cast<t_class*>(c), sym::file) && style.ends_with("file")
                && style.find("file") == style.size() - 4)
                class_extra_storeflags(static_cast<t_class*>(c), sym::file, e->key, OBJPTR_DATA);
            return 0;
        },
        c);
}

static bool answers(t_class* c, t_symbol* selector) { return real(c)->messages->find(selector); }

static void prepare_box_class(t_class* c)
{
    if (answers(c, sym::getvalueof) && answers(c, sym::setvalueof) && !class_attr_get(c, sym::parameter_enable)) {
        hooks.set_up_parameter_class(c);
        c->flags |= CLASS_FLAG_PARAMETER;
    }
    if (auto* maker_entry = maker_entry_of(c->name))
        for (int i = 0; i < 6; ++i)
            if (!(real(c)->create.types[i] = maker_entry->types[i]))
                break;
}

void make_box_class(t_class* c)
{
    c->flags |= CLASS_FLAG_BOX;
    kiv::Members<t_object>(c).on<send_to_box>("sendbox");
    if (plugin_context) {
        real(c)->file_name = plugin_context->file_name;
        class_setpath(c, plugin_context->path);
    }
}

int32_t class_register(t_symbol* name_space, t_class* c) noexcept
{
    if (!c)
        return -2;
    if (!namespaces)
        return -1;
    if (!name_space)
        name_space = sym::nobox;
    bool is_box = name_space == sym::box;
    if (is_box)
        prepare_box_class(c);
    if (real(c)->attributes) {
        class_buildprototype(c);
        if (is_box)
            note_file_attribute(c);
        hashtab_readonly(real(c)->attributes, 1);      // read without its lock from now on
    }
    if (is_box)
        make_box_class(c);
    return class_namespace_register(name_space, c);
}

// A copy of a class record under a second name, which shares everything else with the first.
static std::unique_ptr<Class> copy_under(t_symbol* name, const Class* c)
{
    auto copy = std::make_unique<Class>(*c);
    copy->flags |= CLASS_FLAG_COPY;
    copy->name = name;
    return copy;
}

int32_t class_alias(t_class* c, t_symbol* name) noexcept
{
    if (!c || !name)
        return -1;
    auto copy = copy_under(name, real(c));
    int32_t result = class_namespace_register(c->flags & CLASS_FLAG_BOX ? sym::box : sym::nobox, copy.get());
    if (result == 0)
        copy.release();      // the namespace owns it now
    return result;
}

int32_t class_copy(t_symbol* source_space, t_symbol* source, t_symbol* space, t_symbol* name) noexcept
{
    auto* c = real(class_findbyname(source_space, source));
    if (!c)
        return -1;
    auto copy = copy_under(name ? name : source, c);
    copy->flags &= ~CLASS_FLAG_BOX;
    int32_t result = class_register(space ? space : source_space, copy.get());
    copy->flags |= c->flags & CLASS_FLAG_BOX;
    if (result == 0)
        copy.release();
    return result;
}

// ---- finding -----------------------------------------------------------------------------------------------------------

static t_symbol* without_plugin_suffix(t_symbol* name)
{
    constexpr std::string_view suffix = ".kve";
    std::string_view text = name->name;
    return text.ends_with(suffix) ? gensym(std::string(text.substr(0, text.size() - suffix.size())).c_str()) : nullptr;
}

template<class Find> static t_class* look_up(t_symbol* name, t_symbol* name_space, Find find)
{
    auto* classes = classes_in(name_space ? name_space : sym::nobox, false);
    if (!classes || !name)
        return nullptr;
    t_class* c = find(classes, name);
    if (c)
        return c;
    auto* shorter = without_plugin_suffix(name);
    return shorter ? find(classes, shorter) : nullptr;
}

static t_class* find_exactly(t_hashtab* classes, t_symbol* name)
{
    t_class* c = nullptr;
    hashtab_lookup(classes, name, &c);
    return c;
}

t_class* class_namespace_lookup(t_symbol* name, t_symbol* name_space) { return look_up(name, name_space, find_exactly); }

t_class* class_namespace_lookup_nocase(t_symbol* name, t_symbol* name_space)
{
    return look_up(name, name_space, [](t_hashtab* classes, t_symbol* name) -> t_class* {
        if (auto* c = find_exactly(classes, name))
            return c;
        struct Search {
            t_symbol* name;
            t_class* found;
        } search { name, nullptr };
        hashtab_funall(
            classes,
            [](t_hashtab_entry* e, void* word) -> t_word {
                auto* search = static_cast<Search*>(word);
                if (!search->found && strcmp_nocase(e->key->name, search->name->name) == 0)
                    search->found = reinterpret_cast<t_class*>(e->value);
                return 0;
            },
            &search);
        return search.found;
    });
}

// A class's name becomes the name of a file to load code from, so it must be a single name.
static bool may_name_plugin(t_symbol* name)
{
    std::string_view text = name->name;
    return !text.empty() && text != "." && text != ".." && text.find('/') == text.npos;
}

template<class LookUp> static t_class* find_or_load(t_symbol* name_space, t_symbol* name, LookUp look_up)
{
    if (auto* c = look_up(name, name_space))
        return c;
    bool may_be_made_otherwise = !name_space || name_space == sym::box;
    if (may_be_made_otherwise && (name == sym::patcher || name == sym::p || maker_entry_of(name)))
        return nullptr;
    // Whoever looks in another namespace doesn't have the plug-in make its class anew.
    if (!name || !may_name_plugin(name) || class_isexternal(name))
        return nullptr;
    // Patchers ask for boxes. Any other class is the program's affair, so no document brings the plug-in for it.
    std::optional<WorkingFor> nobody;
    if (!name_space || name_space == sym::nobox)
        nobody.emplace(nullptr);
    return hooks.load_class(name) ? look_up(name, name_space) : nullptr;
}

t_class* class_findbyname(t_symbol* name_space, t_symbol* name) noexcept
{
    return find_or_load(name_space, name, class_namespace_lookup);
}

t_class* class_findbyname_nocase(t_symbol* name_space, t_symbol* name) noexcept
{
    return find_or_load(name_space, name, class_namespace_lookup_nocase);
}

bool class_isexternal(t_symbol* name) { return class_getpath(class_namespace_lookup(name, sym::box)) != 0; }
