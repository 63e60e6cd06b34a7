#include "core/plugins/classic.h"

#include <kiv/box.h>
#include <kiv/lowlevel.h>

#include <algorithm>
#include <string>
#include <utility>

#include "core/base/post.h"
#include "core/messages/dispatch.h"

static constexpr uint32_t KIND_CLASSIC = 0;

static Class* new_classic_class(const t_messlist& create, t_method free, int32_t size)
{
    auto* c = new Class {};
    c->name = c->file_name = create.selector;
    c->create = create;
    c->free = reinterpret_cast<void (*)(void*)>(free);
    c->size = std::max<size_t>(std::max(size, 0), sizeof(t_object));
    c->messages = new MessageList(c, KIND_CLASSIC);
    return c;
}

// ---- while a plug-in's main runs -----------------------------------------------------------------------------------

ClassicContext::ClassicContext(t_symbol* class_name, t_symbol* file_name, int16_t path)
    : PluginContext { class_name ? class_name : sym::empty, file_name, path }
    , m_outer(plugin_context)
{
    plugin_context = this;
}

ClassicContext::~ClassicContext()
{
    finish(nullptr);
    plugin_context = m_outer;
}

t_class* ClassicContext::finish(t_messlist** ident)
{
    auto* c = std::exchange(m_is_finished, true) ? nullptr : finished_class(ident);
    if (!c)
        return nullptr;
    if (file_name != c->name)
        class_alias(c, file_name);
    for (auto* name : aliases)
        class_alias(c, name);
    if (ident)
        *ident = real(c)->messages->place() - 1;
    return c;
}

t_messlist* ClassicContext::make_class(const t_messlist& create, t_method free, int32_t size)
{
    m_class = new_classic_class(create, free, size);
    m_class->flags = CLASS_FLAG_BOX | CLASS_FLAG_NO_ATTR_MESSAGES;
    m_class_file_name = create.selector;
    return m_class->messages->place() - 1;
}

void ClassicContext::set_names(t_symbol* class_name, t_symbol* file_name)
{
    this->class_name = class_name;
    m_class_file_name = file_name;
    if (m_class)
        m_class->name = m_class->create.selector = class_name;
}

// A main that has registered its class itself needs no other.
t_class* ClassicContext::finished_class(bool is_wanted)
{
    if (m_is_refused)
        return nullptr;
    if (!m_class && !is_wanted) {
        if (!file_name)
            return nullptr;
        auto* c = class_namespace_lookup(file_name, sym::box);
        return c ? c : class_namespace_lookup(file_name, sym::nobox);
    }
    if (!m_class)
        m_class = new_classic_class({ class_name, nullptr, {} }, nullptr, 0);
    for (const auto& entry : entries)
        m_class->messages->add(entry);
    bool is_box = path != 0 || m_class->flags & CLASS_FLAG_BOX;
    if (is_box)
        make_box_class(m_class);
    m_class->file_name = m_class_file_name ? m_class_file_name : m_class->name;
    if (m_class->name != sym::empty)
        class_namespace_register(is_box ? sym::box : sym::nobox, m_class);
    return m_class;
}

static void report_no_context() { post_bug("extern class install: no newmess defined"); }

static ClassicContext* context()
{
    if (!plugin_context)
        report_no_context();
    return static_cast<ClassicContext*>(plugin_context);
}

void setup(t_messlist** ident, t_method create, t_method free, int32_t size, t_method menu, ...) noexcept
{
    auto* c = context();
    if (!c)
        return;
    if (menu) {
        error("%s: old user interface objects not supported", c->class_name->name);
        c->refuse();
        return;
    }
    if (!c->takes_constructor)
        return report_no_context();
    va_list types;
    va_start(types, menu);
    auto constructor = read_entry(c->class_name, create, types, 6);
    va_end(types);
    if (c->constructor_entry)
        *c->constructor_entry = constructor;
    *ident = c->make_class(constructor, free, size);
}

static void add_entry(t_method function, t_symbol* selector, va_list types)
{
    if (auto* c = context())
        c->entries.push_back(read_entry(selector, function, types, 8));
}

void addmess(t_method function, const char* selector, ...) noexcept
{
    va_list types;
    va_start(types, selector);
    add_entry(function, gensym(selector), types);
    va_end(types);
}

void addmess_sym(t_method function, t_symbol* selector, ...) noexcept
{
    va_list types;
    va_start(types, selector);
    add_entry(function, selector, types);
    va_end(types);
}

void addbang(t_method function) noexcept { addmess(function, "bang", 0); }
void addint(t_method function) noexcept { addmess(function, "int", ATOM_LONG, 0); }
void addfloat(t_method function) noexcept { addmess(function, "float", ATOM_FLOAT, 0); }

static std::string inlet_message(const char* name, int32_t index)
{
    if (index < 1 || index > 9) {
        error("inlet method out of range");
        index = 1;
    }
    return name + std::to_string(index);
}

void addinx(t_method function, int32_t index) noexcept { addmess(function, inlet_message("in", index).c_str(), ATOM_LONG, 0); }
void addftx(t_method function, int32_t index) noexcept { addmess(function, inlet_message("ft", index).c_str(), ATOM_FLOAT, 0); }

static Class* class_behind(t_messlist* ident) { return ident ? reinterpret_cast<Class*>(ident->selector) : nullptr; }

void class_noinlet(t_messlist** ident) noexcept
{
    if (auto* c = class_behind(*ident))
        c->has_no_first_inlet = true;
}

void class_setname(const char* class_name, const char* file_name) noexcept
{
    if (auto* c = context())
        c->set_names(gensym(class_name), gensym(file_name));
}

t_symbol* alias(const char* name) noexcept
{
    if (auto* c = context())
        c->aliases.push_back(gensym(name));
    return gensym(name);
}

t_symbol* name_of_plugin_file(std::string_view path)
{
    auto name = path.substr(path.rfind('/') + 1);
    if (name.ends_with(".kve"))
        name.remove_suffix(4);
    return gensym(std::string(name).c_str());
}

void class_aliasfromfilename(const char* file_name, const char* class_name) noexcept
{
    if (!file_name || !class_name)
        return;
    if (auto* name = name_of_plugin_file(file_name); name != gensym(class_name))
        alias(name->name);
}

void classic_class_begin(t_messlist* entry, t_symbol* class_name, int16_t path, t_symbol* file_name) noexcept
{
    auto* c = new ClassicContext(class_name, file_name, path);
    c->takes_constructor = entry;
    c->constructor_entry = entry;
    c->is_begun_by_call = true;
}

t_class* classic_class_finish(t_messlist** ident) noexcept
{
    auto* c = static_cast<ClassicContext*>(plugin_context);
    if (!c || !c->is_begun_by_call)      // a main's own ends with it
        return nullptr;
    auto* made = c->finish(ident);
    delete c;
    return made;
}

// ---- objects -------------------------------------------------------------------------------------------------------

void* newobject(t_messlist* messages) noexcept { return object_alloc(class_behind(messages)); }

void make_object_maker()
{
    sym::hash_N->thing = object_alloc(new_classic_class({ sym::hash_N, nullptr, {} }, nullptr, 0));
    sym::g_kiv_newest->thing = reinterpret_cast<t_object*>(&newest_object);      // plug-ins read the cell through it
}

void* newinstance(t_symbol* selector, int32_t argc, t_atom* argv) noexcept
{
    return reinterpret_cast<void*>(typedmess(sym::hash_N->thing, selector, argc, argv));
}

t_outlet* intout(void* owner) noexcept { return outlet_alloc(owner, sym::int_); }
t_outlet* floatout(void* owner) noexcept { return outlet_alloc(owner, sym::float_); }
t_outlet* listout(void* owner) noexcept { return outlet_alloc(owner, sym::list); }
t_outlet* bangout(void* owner) noexcept { return outlet_alloc(owner, sym::bang); }

namespace {

struct SymbolObject : kiv::Object {
    static SymbolObject* create(kiv::Optional<t_symbol*> s) { return kiv::make<SymbolObject>(s.value ? s.value : sym::empty); }
    explicit SymbolObject(t_symbol* s)
        : symbol(s)
    {
    }
    t_symbol* symbol;
};

}

void symobject_initclass() { kiv::Class<SymbolObject>("symobject", sym::nobox); }

void* symobject_new(t_symbol* s) noexcept { return SymbolObject::create({ s }); }

t_word symobject_linklist_match(void* x, void* s) noexcept { return static_cast<SymbolObject*>(x)->symbol == s; }

int16_t kivversion() noexcept { return is_standalone ? 0x4613 : 0x0613; }

int32_t force_install() noexcept
{
    post_bug("force_install: no longer supported");
    return 0;
}
