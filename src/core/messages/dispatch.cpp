#include "core/messages/dispatch.h"

#include <kiv/memory.h>
#include <kiv/post.h>
#include <kiv/thrown.h>

#include <cstdarg>
#include <cstring>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/base/number.h"
#include "core/base/post.h"
#include "core/base/thread_rules.h"
#include "core/base/thread_state.h"
#include "core/classes/class.h"
#include "core/hooks.h"
#include "core/messages/outlet.h"
#include "core/messages/working_for.h"
#include "core/object/object_range.h"
#include "core/plugins/prastle.h"

#ifdef KIV_CHECK_THREADS
constexpr bool checks_callers = true;
#else
constexpr bool checks_callers = false;
#endif

t_object* newest_object;

static void check_caller(t_object* x)
{
    if (checks_callers && class_of(x)->flags & CLASS_FLAG_BOX)
        assert_in_event();
}

static bool is_optional(int8_t type) { return type >= ATOM_OPTLONG && type <= ATOM_OPTSYMBOL; }
static int8_t without_option(int8_t type) { return is_optional(type) ? type - (ATOM_OPTLONG - ATOM_LONG) : type; }

bool takes_directly(const t_messlist& entry, int8_t type)
{
    if (entry.types[0] == ATOM_CANT || entry.types[0] == ATOM_NONE)
        return true;
    return without_option(entry.types[0]) == type && entry.types[1] == ATOM_NONE;
}

// ---- from atoms to a call --------------------------------------------------------------------------------------------------
// Words and doubles travel in registers of their own, so it doesn't matter how they are mixed: one function type with parameters
// for all of them serves every method.

namespace {

struct Arguments {
    t_word words[8] = {};
    double doubles[8] = {};
    int word_count = 0;
    int double_count = 0;
    uint32_t signature = 0;      // a digit for each argument, the first lowest: 1 a word, 2 a double

    void add(t_word word)
    {
        signature |= 1u << 4 * (word_count + double_count);
        words[word_count++] = word;
    }
    void add(double value)
    {
        signature |= 2u << 4 * (word_count + double_count);
        doubles[double_count++] = value;
    }
    int count() const { return word_count + double_count; }
};

enum class Conversion { DONE, BAD, EXTRA, MISSING };

// An atom may hold null in place of a symbol; methods never see that.
t_symbol* symbol_in(const t_atom& a) { return a.s ? a.s : sym::empty; }

bool stands_for_nothing(const t_atom& a) { return a.type == ATOM_SYMBOL && symbol_in(a)->name[0] == '#'; }

bool add_object(Arguments& arguments, const t_atom& a)
{
    if (a.type != ATOM_OBJECT && a.type != ATOM_SYMBOL)
        return false;
    auto* name = a.type == ATOM_SYMBOL ? symbol_in(a) : nullptr;
    auto* object = name ? name->thing : a.o;
    if (name && !object) {
        error("%s: no such object", name->name);
        return false;
    }
    if (name && !is_object(object)) {
        post_bug("%s: garbage object", name->name);
        return false;
    }
    arguments.add(reinterpret_cast<t_word>(object));
    return true;
}

bool add_argument(Arguments& arguments, int8_t type, const t_atom& a)
{
    switch (without_option(type)) {
    case ATOM_LONG:
        if (a.type == ATOM_LONG)
            arguments.add(t_word(a.l));
        else if (a.type == ATOM_FLOAT)
            arguments.add(t_word(to_int(a.f)));
        else if (stands_for_nothing(a))
            arguments.add(t_word(0));
        else
            return false;
        return true;
    case ATOM_FLOAT:
        if (a.type == ATOM_FLOAT)
            arguments.add(double(a.f));
        else if (a.type == ATOM_LONG)
            arguments.add(double(float(a.l)));
        else if (stands_for_nothing(a))
            arguments.add(0.0);
        else
            return false;
        return true;
    case ATOM_SYMBOL:
        if (a.type != ATOM_SYMBOL)
            return false;
        arguments.add(reinterpret_cast<t_word>(symbol_in(a)));
        return true;
    case ATOM_OBJECT: return add_object(arguments, a);
    default: post_bug("unknown message argument type"); return false;
    }
}

Conversion convert(Arguments& arguments, const int8_t (&types)[8], int32_t argc, const t_atom* argv)
{
    for (int32_t i = 0; i < argc; ++i) {
        if (i == 8 || types[i] == ATOM_NONE)
            return Conversion::EXTRA;
        if (!add_argument(arguments, types[i], argv[i]))
            return Conversion::BAD;
    }
    for (int i = argc; i < 8 && types[i] != ATOM_NONE; ++i) {
        if (!is_optional(types[i]))
            return Conversion::MISSING;
        if (types[i] == ATOM_OPTFLOAT)
            arguments.add(0.0);
        else
            arguments.add(types[i] == ATOM_OPTSYMBOL ? reinterpret_cast<t_word>(sym::empty) : t_word(0));
    }
    return Conversion::DONE;
}

// Beyond four arguments there are only words, but for a message of five floats.
bool can_be_called(const Arguments& arguments)
{
    return arguments.count() <= 4 || arguments.double_count == 0 || arguments.signature == 0x22222;
}

t_word call_with(t_method function, t_word x, const Arguments& a)
{
    auto& w = a.words;
    auto& d = a.doubles;
    if (a.double_count == 0) {
        switch (a.word_count) {
        case 0: return launder<t_word (*)(t_word)>(function)(x);
        case 1: return launder<t_word (*)(t_word, t_word)>(function)(x, w[0]);
        case 2: return launder<t_word (*)(t_word, t_word, t_word)>(function)(x, w[0], w[1]);
        }
    } else if (a.word_count == 0 && a.double_count == 1) {
        return launder<t_word (*)(t_word, double)>(function)(x, d[0]);
    }
    using AnyCall = t_word (*)(t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word, double, double, double,
        double, double, double, double, double);
    return launder<AnyCall>(function)(
        x, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7], d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
}

// The object maker's methods take no object in front, so the first word moves up.
t_word call_maker(t_method function, const Arguments& a)
{
    auto& w = a.words;
    auto& d = a.doubles;
    using AnyCall = t_word (*)(t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word, double, double, double, double,
        double, double, double, double);
    return launder<AnyCall>(function)(
        w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7], d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
}

}

// Users know the box that a message came from or went to, not its outlet or inlet.
static t_object* known_to_users(t_object* x)
{
    auto* owner = owner_of_receiver(x);
    return owner ? owner : x;
}

static void complain_of_arguments(Conversion result, t_symbol* selector, t_object* x)
{
    x = known_to_users(x);
    if (result == Conversion::EXTRA)
        post_warn("%s: extra arguments for message \"%s\"", object_classname(x)->name, selector->name);
    else
        object_error(x, "%s arguments for message \"%s\"", result == Conversion::BAD ? "bad" : "missing", selector->name);
}

// Converts the atoms and calls the function. Without an object in front it is a constructor, and `x` only labels errors.
static t_word convert_and_call(
    t_atom* argv, int32_t argc, const t_messlist& entry, t_symbol* selector, t_object* x, bool has_object)
{
    Arguments arguments;
    auto result = convert(arguments, entry.types, argc, argv);
    if (result != Conversion::DONE) [[unlikely]]
        complain_of_arguments(result, selector, x);
    if (result == Conversion::BAD || result == Conversion::MISSING)
        return 0;
    if (!can_be_called(arguments)) {
        error("%s: %d: unknown argument combination", selector->name, int(arguments.signature));
        return 0;
    }
    return has_object ? call_with(entry.function, reinterpret_cast<t_word>(x), arguments) : call_maker(entry.function, arguments);
}

static t_word call_entry(t_atom* argv, int32_t argc, t_messlist* entry, t_symbol* selector, t_object* x)
{
    check_caller(x);
    WorkingFor receiver(x);
    if (entry->types[0] == ATOM_GIMMEBACK) {      // nobody reads the answer, as when a patcher sends the message
        t_atom answer {};
        return launder<t_word (*)(void*, t_symbol*, int32_t, t_atom*, t_atom*)>(entry->function)(
            x, selector, argc, argv, &answer);
    }
    bool is_maker = is_object_maker(x);
    bool takes_atoms = entry->types[0] == ATOM_GIMME;
    if (!is_maker)
        return takes_atoms ? launder<t_word (*)(void*, t_symbol*, int32_t, t_atom*)>(entry->function)(x, selector, argc, argv)
                           : convert_and_call(argv, argc, *entry, selector, x, true);
    t_word made = takes_atoms ? launder<t_word (*)(t_symbol*, int32_t, t_atom*)>(entry->function)(selector, argc, argv)
                              : convert_and_call(argv, argc, *entry, selector, x, false);
    newest_object = reinterpret_cast<t_object*>(made);
    return made;
}

t_word typedmess_callmethod(t_atom* argv, int32_t argc, t_messlist* entry, t_symbol* selector, t_object* x)
{
    return kiv::call_watched([=] { return object_classname(x); }, [=] { return call_entry(argv, argc, entry, selector, x); });
}

static t_word construct(Class* c, int32_t argc, t_atom* argv)
{
    auto* entry = &c->create;
    if (entry->types[0] == ATOM_CANT)
        if (auto* wrapper = class_typedwrapper_get(c, sym::new_))
            entry = wrapper;
    t_word made = entry->types[0] == ATOM_GIMME
        ? launder<t_word (*)(t_symbol*, int32_t, t_atom*)>(entry->function)(c->name, argc, argv)
        : convert_and_call(argv, argc, *entry, c->name, sym::hash_N->thing, false);
    newest_object = reinterpret_cast<t_object*>(made);
    return made;
}

t_word call_constructor(t_class* c, int32_t argc, t_atom* argv)
{
    return kiv::call_watched([=] { return c->name; }, [=] { return construct(static_cast<Class*>(c), argc, argv); });
}

t_messlist* maker_entry_of(t_symbol* name)
{
    auto* maker = sym::hash_N->thing;
    return maker ? class_of(maker)->messages->find(name) : nullptr;
}

// ---- who answers -----------------------------------------------------------------------------------------------------------

static t_messlist* attribute_entry(t_object* x, t_symbol* selector)
{
    static t_messlist get { gensym("g_mess_attr_getdump"), reinterpret_cast<t_method>(object_attr_getdump), { ATOM_GIMME } };
    static t_messlist set { gensym("g_mess_attr_setvalueof"), reinterpret_cast<t_method>(object_attr_setvalueof),
        { ATOM_GIMME } };
    t_attribute* attribute = nullptr;
    int32_t is_get = 0;
    if (class_of(x)->flags & CLASS_FLAG_NO_ATTR_MESSAGES || !object_attr_method(x, selector, &attribute, &is_get))
        return nullptr;
    if (is_get ? attribute->user_can_get() : attribute->user_can_set())
        return is_get ? &get : &set;
    return class_of(x)->messages->find(sym::anything);      // as if there were no such attribute, but also for a strict look-up
}

t_messlist* find_entry(t_object* x, t_symbol* selector, bool is_strict)
{
    auto* c = class_of(x);
    if (auto* entry = c->messages->find(selector)) {
        if (entry->types[0] == ATOM_CANT)
            if (auto* wrapper = class_typedwrapper_get(c, selector))
                return wrapper;
        return entry;
    }
    if (auto* entry = attribute_entry(x, selector))
        return entry;
    if (!is_strict)
        if (auto* entry = c->messages->find(sym::anything))
            return entry;
    return nullptr;
}

t_messlist* typedmess_lookup(void* word, t_symbol* selector, bool is_strict)
{
    if (!is_object(word)) {
        post_bug("typedmess: %s: corrupt object", selector->name);
        return nullptr;
    }
    auto* x = static_cast<t_object*>(word);
    auto* entry = find_entry(x, selector, is_strict);
    if (!entry)
        object_error(x, "doesn't understand \"%s\"", selector->name);
    return entry;
}

t_word typedmess(void* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept
{
    auto* entry = typedmess_lookup(x, selector, false);
    return entry ? typedmess_callmethod(argv, argc, entry, selector, static_cast<t_object*>(x)) : 0;
}

int32_t object_method_typed(void* x, t_symbol* selector, int32_t argc, t_atom* argv, t_atom* result) noexcept
{
    if (!selector) {
        if (argc <= 0)
            return -1;
        if (argv[0].type == ATOM_SYMBOL) {
            selector = symbol_in(argv[0]);
            --argc;
            ++argv;
        } else {
            selector = sym::list;
        }
    }
    if (!is_object(x)) {
        object_warn(nullptr, "method %s called on invalid object", selector->name);
        return -1;
    }
    return object_method_typedfun(x, typedmess_lookup(x, selector, false), selector, argc, argv, result);
}

static int32_t answer_typed(void* x, t_messlist* entry, t_symbol* selector, int32_t argc, t_atom* argv, t_atom* result)
{
    WorkingFor receiver(static_cast<t_object*>(x));
    switch (entry->types[0]) {
    case ATOM_GIMME:
    case 65:
    case 66:
    case 67:
    case 68:      // the types that attribute accessors carry
        launder<t_word (*)(void*, t_symbol*, int32_t, t_atom*)>(entry->function)(x, selector, argc, argv);
        return 0;
    case ATOM_GIMMEBACK:
        return result ? int32_t(launder<t_word (*)(void*, t_symbol*, int32_t, t_atom*, t_atom*)>(entry->function)(
                   x, selector, argc, argv, result))
                      : -1;
    case ATOM_CANT: return -1;
    default: typedmess_callmethod(argv, argc, entry, selector, static_cast<t_object*>(x)); return 0;
    }
}

int32_t object_method_typedfun(
    void* x, t_messlist* entry, t_symbol* selector, int32_t argc, t_atom* argv, t_atom* result) noexcept
{
    if (result)
        *result = {};
    if (!entry)
        return -1;
    return kiv::call_watched(
        [=] { return object_classname(x); }, [=] { return answer_typed(x, entry, selector, argc, argv, result); });
}

// ---- functions for classic callers -------------------------------------------------------------------------------------------

static t_messlist* entry_or_complaint(void* x, t_symbol* selector, const char* who)
{
    if (is_object(x))
        return class_of(static_cast<t_object*>(x))->messages->find(selector);
    post_bug("%s (%s): corrupt object", who, selector->name);
    return nullptr;
}

void* nullfn() noexcept { return nullptr; }
static const t_method null_function = reinterpret_cast<t_method>(nullfn);

t_method getfn(void* x, t_symbol* selector) noexcept
{
    if (auto* entry = entry_or_complaint(x, selector, "getfn"))
        return entry->function;
    if (is_object(x))
        object_error(x, "doesn't understand \"%s\"", selector->name);
    return null_function;
}

t_method egetfn(void* x, t_symbol* selector) noexcept
{
    auto* entry = entry_or_complaint(x, selector, "egetfn");
    return entry ? entry->function : null_function;
}

t_method zgetfn(void* x, t_symbol* selector) noexcept
{
    if (auto* entry = entry_or_complaint(x, selector, "zgetfn"))
        return entry->function;
    return is_object(x) ? nullptr : null_function;
}

// ---- messages with bare words ------------------------------------------------------------------------------------------------

// The object that answers a message that x lacks: the one that its class names, or the object in an object box.
static t_object* stand_in(t_object* x, t_symbol* selector)
{
    auto* decorator = class_of(x)->messages->find(sym::decorator);
    auto* other = decorator ? reinterpret_cast<t_object*>(kiv::call(decorator->function, x, selector)) : hooks.object_in_box(x);
    return is_object(other) && other != x ? other : nullptr;
}

static t_method attribute_accessor(t_object* x, t_symbol* selector, t_attribute** attribute = nullptr, int32_t* is_get = nullptr)
{
    t_attribute* found = nullptr;
    int32_t getting = 0;
    return object_attr_method(x, selector, attribute ? attribute : &found, is_get ? is_get : &getting);
}

// Whoever looks for a raw method passes over what users' messages call: it may only have the same name.
template<bool IsRaw> static t_target find_target(void* word, t_symbol* selector)
{
    auto* x = static_cast<t_object*>(word);
    if (!selector || !is_object(x))
        return { x, nullptr };
    for (int most = 16;; --most) {      // stand-ins might name each other
        if (is_prastle_object(x))
            return { x, nullptr };
        if (selector == sym::free)
            return { x, reinterpret_cast<t_method>(object_free) };
        if (auto* entry = class_of(x)->messages->find(selector); entry && (!IsRaw || entry->types[0] == ATOM_CANT)) {
            check_caller(x);
            return { x, entry->function };
        }
        auto* other = most > 0 && (IsRaw || !attribute_accessor(x, selector)) ? stand_in(x, selector) : nullptr;
        if (!other)
            return { x, nullptr };
        x = other;
    }
}

t_target object_method_target(void* x, t_symbol* selector) noexcept { return find_target<false>(x, selector); }
t_target object_method_target_raw(void* x, t_symbol* selector) noexcept { return find_target<true>(x, selector); }

static t_word get_class_name_atom(t_object* x, t_word argc, t_word argv)
{
    auto* count = reinterpret_cast<int32_t*>(argc);
    auto** atoms = reinterpret_cast<t_atom**>(argv);
    if (!count || !atoms)
        return 0;
    if (!*atoms || *count == 0)
        *atoms = static_cast<t_atom*>(sysmem_newptr(sizeof(t_atom)));
    *count = *atoms ? 1 : 0;
    if (*atoms)
        atom_setsym(*atoms, gensym((std::string("object (") + object_classname(x)->name + ")").c_str()));
    return 0;
}

t_word object_method_imp(
    void* word, t_symbol* selector, t_word a, t_word b, t_word c, t_word d, t_word e, t_word f, t_word g, t_word h) noexcept
{
    if (!selector) {
        object_warn(nullptr, "trying to call NULL method");
        return 0;
    }
    if (!is_object(word)) {
        object_warn(nullptr, "method %s called on invalid object", selector->name);
        return 0;
    }
    auto target = object_method_target(word, selector);
    if (target.function)
        return kiv::call(target.function, target.object, a, b, c, d, e, f, g, h);

    auto* x = target.object;
    if (is_prastle_object(x))
        return kiv::call(prastle.object_method, x, selector, a, b, c, d, e, f, g, h);
    t_attribute* attribute = nullptr;
    int32_t is_get = 0;
    if (auto accessor = attribute_accessor(x, selector, &attribute, &is_get)) {
        t_word result = kiv::call(accessor, x, attribute, a, b, c, d, e, f, g, h);
        if (!is_get)
            object_notify(x, sym::attr_modified, attribute);
        return result;
    }
    return selector == sym::getvalueof ? get_class_name_atom(x, a, b) : 0;
}

t_method object_getmethod(void* word, t_symbol* selector) noexcept
{
    auto never = reinterpret_cast<t_method>(method_false);
    if (!is_object(word))
        return never;
    auto* x = static_cast<t_object*>(word);
    if (is_prastle_object(x))
        return reinterpret_cast<t_method>(kiv::call(prastle.object_getmethod, x, selector));
    if (auto function = class_method(class_of(x), selector); function != never)
        return function;
    auto accessor = attribute_accessor(x, selector);
    return accessor ? accessor : never;
}

t_method object_method_direct_getmethod(void* x, t_symbol* selector) noexcept
{
    if (!selector) {
        object_warn(nullptr, "trying to call NULL method");
        return null_function;
    }
    if (!is_object(x)) {
        object_warn(nullptr, "method %s called on invalid object", selector->name);
        return null_function;
    }
    auto target = object_method_target(x, selector);
    if (target.function)
        return target.function;
    if (attribute_accessor(target.object, selector))
        object_warn(x, "not allowed to get attr method %s with object_method_get", selector->name);
    else if (selector == sym::getvalueof)
        object_warn(x, "not allowed to get getvalueof method %s with object_method_get", selector->name);
    return null_function;
}

void* object_method_direct_getobject(void* x, t_symbol* selector) noexcept { return object_method_target(x, selector).object; }

// ---- along the chain of superclasses ------------------------------------------------------------------------------------

static Class* running_class(t_object* x)
{
    for (auto* running = this_thread.running_method; running; running = running->outer)
        if (running->object == x)
            return static_cast<Class*>(running->c);
    return class_of(x);
}

// The attribute "class_stack" shows code the class whose method runs along the chain on the asking thread, or null.
static int32_t get_class_stack(t_object* x, t_attribute*, int32_t* argc, t_atom** argv)
{
    auto* running = this_thread.running_method;
    while (running && running->object != x)
        running = running->outer;
    t_atom value = as_atom(running ? reinterpret_cast<t_object*>(running->c) : nullptr);
    return atoms_copyout(argc, argv, 1, &value);
}

static void add_class_stack(t_object* x)
{
    constexpr int32_t for_code = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET | ATTR_FLAG_NODICT;
    if (!object_attr_get(x, sym::class_stack))
        object_addattr(
            x, attribute_new("class_stack", sym::object, for_code, reinterpret_cast<t_method>(get_class_stack), nullptr));
}

static t_word call_as(Class* c, t_object* x, t_method function, const t_word (&w)[8])
{
    add_class_stack(x);
    RunningMethod running { x, c, this_thread.running_method };
    this_thread.running_method = &running;
    t_word result = kiv::call(function, x, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
    this_thread.running_method = running.outer;
    return result;
}

t_word object_this_method_imp(
    void* x, t_symbol* selector, t_word a, t_word b, t_word c, t_word d, t_word e, t_word f, t_word g, t_word h) noexcept
{
    auto* running = is_object(x) ? running_class(static_cast<t_object*>(x)) : nullptr;
    auto* entry = running ? running->messages->find(selector) : nullptr;
    if (entry)
        return call_as(running, static_cast<t_object*>(x), entry->function, { a, b, c, d, e, f, g, h });
    object_error(x, "object_this_method: no method for %s", selector->name);
    return 0;
}

t_word object_super_method_imp(
    void* x, t_symbol* selector, t_word a, t_word b, t_word c, t_word d, t_word e, t_word f, t_word g, t_word h) noexcept
{
    auto* parent = is_object(x) ? running_class(static_cast<t_object*>(x))->superclass : nullptr;
    auto* entry = parent ? parent->messages->find(selector) : nullptr;
    if (entry)
        return call_as(parent, static_cast<t_object*>(x), entry->function, { a, b, c, d, e, f, g, h });
    object_error(x, "object_super_method: no super class or method for %s", selector->name);
    return 0;
}

// ---- values -------------------------------------------------------------------------------------------------------------

int32_t object_getvalueof(void* x, int32_t* argc, t_atom** argv) noexcept
{
    return argc && argv ? int32_t(object_method(x, sym::getvalueof, argc, argv)) : -2;
}

int32_t object_getvalueof_ext(void* x, int32_t* argc, t_atom** argv, t_word ext) noexcept
{
    if (!argc || !argv)
        return -2;
    auto function = zgetfn(x, sym::getvalueof_ext);      // not a stand-in's, which would go before the object's "getvalueof"
    return function ? int32_t(kiv::call(function, x, argc, argv, ext)) : object_getvalueof(x, argc, argv);
}

int32_t object_setvalueof(void* x, int32_t argc, t_atom* argv) noexcept
{
    if (argc == 0 || !argv)
        return -2;
    auto result = int32_t(object_method(x, sym::setvalueof, argc, argv));
    object_notify(x, sym::setvalueof, nullptr);
    return result;
}

int32_t object_setvalueof_ext(void* x, int32_t argc, t_atom* argv, t_word ext) noexcept
{
    if (argc == 0 || !argv)
        return -2;
    auto function = zgetfn(x, sym::setvalueof_ext);
    if (!function)
        return object_setvalueof(x, argc, argv);
    auto result = int32_t(kiv::call(function, x, t_word(argc), argv, ext));
    object_notify(x, sym::setvalueof, nullptr);
    return result;
}
