#include "core/classes/class.h"

#include <kiv/box.h>
#include <kiv/dictionary.h>
#include <kiv/lowlevel.h>
#include <kiv/memory.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/base/post.h"
#include "core/base/thread_state.h"
#include "core/classes/prototype.h"
#include "core/messages/dispatch.h"
#include "core/object/extra.h"

// ---- making --------------------------------------------------------------------------------------------------------

t_messlist read_entry(t_symbol* selector, t_method function, va_list types, int most, const char* who)
{
    t_messlist entry { selector, function, {} };
    for (int i = 0; int type = va_arg(types, int); ++i) {
        if (i == most || i == 8) {
            if (who)
                post_bug("%s: too many args!", who);
            break;
        }
        entry.types[i] = static_cast<int8_t>(type);
    }
    return entry;
}

t_class* class_new(const char* name, t_method create, t_method free, int32_t size, t_method menu, ...) noexcept
{
    auto* c = new Class {};
    va_list types;
    va_start(types, menu);
    c->create = read_entry(gensym(name), create, types, 6, "class_new");
    va_end(types);
    c->name = c->file_name = c->create.selector;
    c->free = reinterpret_cast<void (*)(void*)>(free);
    c->menu = menu;
    c->size = std::max<size_t>(std::max(size, 0), sizeof(t_object));
    c->messages = new MessageList(c, KIND_OBEX);
    return c;
}

void class_setdestructor(t_class* c, void (*closed)(void*), void (*destroy)(void*)) noexcept
{
    real(c)->closed = closed;
    real(c)->destroy = destroy;
}

int32_t class_free(t_class* c) noexcept
{
    if (!c)
        return -2;
    if (real(c)->is_registered)
        class_namespace_remove(c);
    if (!(c->flags & CLASS_FLAG_COPY)) {
        object_free(real(c)->attributes);
        object_free(real(c)->extras);
        delete real(c)->messages;
    }
    delete real(c);
    return 0;
}

// ---- methods -------------------------------------------------------------------------------------------------------

// Describes a method as an object, to which attributes can be given. One that stands for a superclass's is marked.
static void describe_method(t_class* c, const t_messlist& entry)
{
    auto* described = method_object_new_messlist(&entry);
    if (!described)
        return;
    if (auto* sticky = static_cast<t_hashtab*>(class_extra_lookup(c, sym::sticky_method)))
        object_attrhash_apply(described, sticky);
    if (auto* old = class_getmethod_object(c, entry.selector); old && real(c)->superclass) {
        object_attrhash_apply(described, extra_of(old) ? extra_of(old)->attributes.load() : nullptr);
        auto* overridden = attribute_new("overridden", sym::long_, 0, nullptr, nullptr);
        object_addattr(described, overridden);
        object_attr_setlong(described, sym::overridden, 1);
    }
    class_sticky(c, sym::methods, entry.selector, described);
}

static std::vector<t_class*>* undescribed = new std::vector<t_class*>;      // null once methods can be objects

void make_method_objects()
{
    auto* classes = std::exchange(undescribed, nullptr);
    for (auto* c : *classes)
        for (auto* entry : real(c)->messages->entries())
            if (entry->selector != sym::classname)
                describe_method(c, *entry);
    delete classes;
}

static void add_entry(t_class* c, const t_messlist& entry)
{
    if (!(c->flags & CLASS_FLAG_UNLISTED))
        real(c)->messages->add(entry);
    if (!undescribed)
        describe_method(c, entry);
    else if (std::find(undescribed->begin(), undescribed->end(), c) == undescribed->end())
        undescribed->push_back(c);
}

int32_t class_addmethod(t_class* c, t_method function, const char* selector, ...) noexcept
{
    if (!c)
        return -2;
    va_list types;
    va_start(types, selector);
    auto entry = read_entry(gensym(selector), function, types, 7, "class_addmethod");
    va_end(types);
    add_entry(c, entry);
    return 0;
}

void class_setoutletmethod(t_class* c, t_method function, const char* selector) noexcept
{
    real(c)->messages->set_outlet_method(gensym(selector), function);
}

int32_t class_addtypedwrapper(t_class* c, t_method function, const char* selector, ...) noexcept
{
    if (!c)
        return -2;
    va_list types;
    va_start(types, selector);
    auto entry = read_entry(gensym(selector), function, types, 7, "class_addtypedwrapper");
    va_end(types);
    return class_sticky(c, sym::typedwrapper, entry.selector, method_object_new_messlist(&entry));
}

t_messlist* class_typedwrapper_get(t_class* c, t_symbol* selector) noexcept
{
    auto* wrappers = static_cast<t_hashtab*>(class_extra_lookup(c, sym::typedwrapper));
    void* wrapper = nullptr;
    return wrappers && hashtab_lookup(wrappers, selector, &wrapper) == 0 ? method_object_getmesslist(wrapper) : nullptr;
}

t_messlist* class_lookupmess(t_class* c, t_symbol* selector) noexcept { return c ? real(c)->messages->find(selector) : nullptr; }

t_messlist* class_mess(t_class* c, t_symbol* selector) noexcept
{
    static t_messlist free_entry { sym::free, reinterpret_cast<t_method>(object_free), {} };
    static t_messlist nonmethod { gensym("nonmethod"), reinterpret_cast<t_method>(method_false), {} };
    if (!c)
        return &nonmethod;
    return selector == sym::free ? &free_entry : class_lookupmess(c, selector);
}

t_method class_method(t_class* c, t_symbol* selector) noexcept
{
    auto* entry = class_mess(c, selector);
    return entry ? entry->function : reinterpret_cast<t_method>(method_false);
}

void* class_getmethod_object(t_class* c, t_symbol* selector) noexcept
{
    auto* methods = static_cast<t_hashtab*>(class_extra_lookup(c, sym::methods));
    void* described = nullptr;
    if (methods)
        hashtab_lookup(methods, selector, &described);
    return described;
}

t_word method_true() noexcept { return 1; }
t_word method_false() noexcept { return 0; }

// ---- subclasses ----------------------------------------------------------------------------------------------------

static void add_mark(void* described, const char* name, t_symbol* value)
{
    object_addattr(described, attribute_new(name, sym::symbol, 0, nullptr, nullptr));
    object_attr_setsym(described, gensym(name), value);
}

int32_t class_subclass(t_class* superclass, t_class* subclass) noexcept
{
    auto *parent = real(superclass), *child = real(subclass);
    child->superclass = parent;
    child->is_old_style = parent->is_old_style;
    child->has_no_first_inlet = parent->has_no_first_inlet;
    child->flags = parent->flags & ~CLASS_FLAG_COPY;
    child->obex_offset = parent->obex_offset;
    child->size = std::max(child->size, parent->size);
    if (!child->create.function)
        child->create.function = parent->create.function;
    for (auto* entry : std::vector(parent->messages->entries())) {
        if (entry->selector == sym::classname)
            continue;
        add_entry(child, *entry);
        auto *described = class_getmethod_object(child, entry->selector),
             *original = class_getmethod_object(parent, entry->selector);
        if (!described)
            continue;
        if (auto* extra = extra_of(original))
            object_attrhash_apply(described, extra->attributes);
        add_mark(described, "derived", parent->name);
    }
    if (parent->attributes)
        hashtab_funall(
            parent->attributes,
            [](t_hashtab_entry* e, void* c) -> t_word {
                class_addattr(static_cast<t_class*>(c), static_cast<t_attribute*>(object_clone(e->value)));
                return 0;
            },
            subclass);
    return 0;
}

void* class_super_construct_imp(
    t_class* c, t_word a, t_word b, t_word d, t_word e, t_word f, t_word g, t_word h, t_word i) noexcept
{
    auto* parent = c ? real(c)->superclass : nullptr;
    parent = parent ? real(class_findbyname(class_namespace(parent), parent->name)) : nullptr;
    if (!parent || !parent->create.function)
        return nullptr;
    auto* outer = this_thread.pending_subclass;
    bool is_for_subclass = outer && real(outer)->superclass == c;      // then that call looks after it
    if (!is_for_subclass)
        this_thread.pending_subclass = c;
    auto construct = launder<void* (*)(t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word)>(parent->create.function);
    void* made = construct(a, b, d, e, f, g, h, i);
    if (!is_for_subclass)
        this_thread.pending_subclass = outer;
    return made;
}

// ---- extra table and sticky values -----------------------------------------------------------------------------------

int32_t class_extra_storeflags(t_class* c, t_symbol* key, void* value, int32_t flags) noexcept
{
    if (!c || !key || !value)
        return -2;
    auto*& extras = real(c)->extras;
    if (!extras && !(extras = hashtab_new(0)))
        return -1;
    return hashtab_storeflags(extras, key, value, flags);
}

int32_t class_extra_store(t_class* c, t_symbol* key, void* value) noexcept { return class_extra_storeflags(c, key, value, 0); }

void* class_extra_lookup(t_class* c, t_symbol* key) noexcept
{
    void* value = nullptr;
    if (c && real(c)->extras)
        hashtab_lookup(real(c)->extras, key, &value);
    return value;
}

int32_t class_sticky(t_class* c, t_symbol* key, t_symbol* name, void* object) noexcept
{
    if (!c || !key || !name || !object)
        return -2;
    auto* table = static_cast<t_hashtab*>(class_extra_lookup(c, key));
    if (!table && (!(table = hashtab_new(0)) || class_extra_store(c, key, table) != 0))
        return -1;
    hashtab_store(table, name, object);
    return 0;
}

int32_t class_sticky_clear(t_class* c, t_symbol* key, t_symbol* name) noexcept
{
    auto* table = static_cast<t_hashtab*>(class_extra_lookup(c, key));
    if (!table)
        return -1;
    return name && name != sym::all ? hashtab_delete(table, name) : hashtab_delete(real(c)->extras, key);
}

int32_t class_addadornment(t_class* c, void* adornment) noexcept
{
    return adornment ? class_sticky(c, sym::adornments, object_classname(adornment), adornment) : -2;
}

void* class_adornment_get(t_class* c, t_symbol* name) noexcept
{
    auto* adornments = static_cast<t_hashtab*>(class_extra_lookup(c, sym::adornments));
    void* adornment = nullptr;
    if (adornments)
        hashtab_lookup(adornments, name, &adornment);
    return adornment;
}

// ---- commands --------------------------------------------------------------------------------------------------------

static t_hashtab* command_table(t_class* c, t_symbol* key, bool make)
{
    auto* table = static_cast<t_hashtab*>(class_extra_lookup(c, key));
    if (!table && make && (table = hashtab_new(0))) {
        hashtab_flags(table, OBJPTR_DATA);
        class_extra_store(c, key, table);
    }
    return table;
}

int32_t class_addcommand(t_class* c, t_method command, t_method enabler, t_method method, const char* name) noexcept
{
    class_addmethod(c, method ? method : command, name, ATOM_GIMMEBACK, 0);
    hashtab_store(command_table(c, sym::commandtab, true), gensym(name), reinterpret_cast<void*>(command));
    auto* enablers = command_table(c, sym::enablertab, true);
    if (enabler)
        hashtab_store(enablers, gensym(name), reinterpret_cast<void*>(enabler));
    return 0;
}

static int32_t find_command(void* x, t_symbol* table_name, t_symbol* name, t_method* out)
{
    auto* table = command_table(object_class(x), table_name, false);
    if (!table)
        return -1;
    void* found = nullptr;
    int32_t result = hashtab_lookup(table, name, &found);
    *out = reinterpret_cast<t_method>(found);
    return result;
}

int32_t object_getcommand(void* x, t_symbol* name, t_method* command) noexcept
{
    return find_command(x, sym::commandtab, name, command);
}
int32_t object_getenabler(void* x, t_symbol* name, t_method* enabler) noexcept
{
    return find_command(x, sym::enablertab, name, enabler);
}

int32_t object_commandenabled(void* x, t_symbol* name) noexcept
{
    t_method enabler = nullptr;
    return object_getenabler(x, name, &enabler) == 0 ? int32_t(kiv::call(enabler, x, name)) : 0;
}

t_word object_handlecommand(void* x, t_symbol* name, t_word a, t_word b, t_word c) noexcept
{
    t_method command = nullptr;
    return object_getcommand(x, name, &command) == 0 ? kiv::call(command, x, name, a, b, c) : 0;
}

// ---- queries about a class ---------------------------------------------------------------------------------------------

t_symbol* class_nameget(const t_class* c) noexcept { return c ? c->name : nullptr; }
int32_t class_is_box(const t_class* c) noexcept { return c && (c->flags & CLASS_FLAG_BOX); }
int32_t class_is_ui(const t_class* c) noexcept { return c && (c->flags & CLASS_FLAG_UI); }
int32_t class_obexoffset_get(const t_class* c) noexcept { return c ? real(c)->obex_offset : 0; }
void class_obexoffset_set(t_class* c, int32_t offset) noexcept { real(c)->obex_offset = offset; }

int32_t class_clonable(t_class* c) noexcept
{
    return class_method(c, sym::object_clone) != reinterpret_cast<t_method>(method_false);
}

t_symbol* class_namespace(t_class* c) noexcept
{
    auto* name_space = static_cast<t_symbol*>(class_extra_lookup(c, sym::namespace_));
    return name_space ? name_space : sym::empty;
}

int16_t class_getpath(t_class* c) noexcept { return int16_t(reinterpret_cast<t_word>(class_extra_lookup(c, sym::filevolume))); }

int32_t class_setpath(t_class* c, int16_t path) noexcept
{
    if (!c)
        return -1;
    class_extra_storeflags(c, sym::filevolume, reinterpret_cast<void*>(t_word(path)), OBJPTR_DATA);
    return 0;
}

// ---- prototypes and "get…" messages ----------------------------------------------------------------------------------------

int32_t class_buildprototype(t_class* c) noexcept
{
    store_prototype(c);
    return 0;
}

static t_word answer_get(t_object* x, t_symbol* s, int32_t, t_atom*)
{
    if (std::strlen(s->name) <= 3 || std::strncmp(s->name, "get", 3) != 0)
        return -1;
    auto* name = gensym(s->name + 3);
    int32_t argc = 0;
    t_atom* argv = nullptr;
    object_attr_getvalueof(x, name, &argc, &argv);
    object_obex_dumpout(x, name, argc, argv);
    sysmem_freeptr(argv);
    return 0;
}

int32_t class_dumpout_wrap(t_class* c) noexcept
{
    auto* attributes = real(c)->attributes;
    if (!attributes)
        return -1;
    hashtab_funall(
        attributes,
        [](t_hashtab_entry* e, void* c) -> t_word {
            if (static_cast<t_attribute*>(e->value)->user_can_get())
                kiv::Members<t_object>(static_cast<t_class*>(c)).on<answer_get>((std::string("get") + e->key->name).c_str());
            return 0;
        },
        c);
    return 0;
}
