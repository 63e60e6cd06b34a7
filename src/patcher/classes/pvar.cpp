// pvar stands for another object of its patcher, found by scripting name: it forwards its input to that object, and
// repeats that object's output.
#include "patcher/classes/pvar.h"

#include <kiv/contents.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstdio>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/debug.h"
#include "core/messages/audience.h"
#include "core/messages/dispatch.h"
#include "core/messages/stack_guard.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "system/events/main_queue.h"

namespace {

struct Pvar : kiv::Object {
    static Pvar* create(kiv::Atoms atoms);
    explicit Pvar(t_jpatcher* patcher)
        : m_patcher(patcher)
    {
    }
    void closed();

    void pass_int(int32_t number) { send(sym::int_, atoms_of(number)); }
    void pass_float(double number) { send(sym::float_, atoms_of(number)); }
    void pass_bang(t_symbol*, kiv::Atoms) { send(sym::bang, kiv::Atoms()); }
    void pass(t_symbol* s, kiv::Atoms atoms) { send(s, atoms); }
    void loadbang();
    t_symbol* name() { return m_name; }
    void set_name(t_symbol* name);
    void assist(t_object*, int32_t kind, int32_t index, char* text);

    void box_named(t_symbol* name);
    void box_unnamed(t_symbol* name);
    void find_target(t_symbol*);

private:
    t_object* named_object() const;
    void send(t_symbol* s, kiv::Atoms atoms);
    void send(t_symbol* s, std::array<t_atom, 1> atom) { send(s, kiv::Atoms(atom)); }
    void connect(t_object* target);
    void disconnect();

    kiv::Whole<t_symbol*> m_name = sym::empty;
    t_jpatcher* m_patcher;
    t_object* m_target = nullptr;
    std::vector<t_outlet*> m_outlets;
    std::vector<t_outlet*> m_sources;      // the target's outlet for each pvar outlet
    bool m_is_pending = false;
};

Pvar* Pvar::create(kiv::Atoms atoms)
{
    auto* patcher = sym::hash_P->thing;
    auto* x = kiv::make<Pvar>(as_patcher(patcher));
    if (!x)
        return nullptr;
    if (x->m_patcher)
        x->m_patcher->add_pvar(x);
    if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL) {
        x->m_name = atoms[0].s;
        atoms = atoms.subspan(1);
    }
    int32_t count = !atoms.empty() && atoms[0].type == ATOM_LONG ? atoms[0].l : 1;
    constexpr int32_t most = 4096;
    if (count < 0 || count > most) {
        error("pvar: bad outlet count argument");
        count = 0;
    }
    for (int32_t i = 0; i < count; ++i)
        x->m_outlets.push_back(outlet_append(x, nullptr, nullptr));
    x->m_sources.resize(x->m_outlets.size());
    if (x->m_name != sym::empty) {
        auto* target = x->named_object();
        target ? x->connect(target) : void(x->m_is_pending = true);
    }
    return x;
}

void Pvar::closed()
{
    disconnect();
    if (is_object(m_patcher))
        m_patcher->delete_pvar(this);
}

// The object with pvar's name. Never the pvar itself, whose messages would loop for ever.
t_object* Pvar::named_object() const
{
    auto* b = m_patcher && m_name != sym::empty ? m_patcher->box_by_name(m_name) : nullptr;
    auto* x = b ? object_of(b) : nullptr;
    return x == this ? nullptr : x;
}

// ---- messages -------------------------------------------------------------------------------------------------------

void Pvar::send(t_symbol* s, kiv::Atoms atoms)
{
    auto* target = is_object(m_patcher) ? named_object() : nullptr;
    if (!target || !zgetfn(target, s) || !is_reached(target))
        return;
    call_guarded(this, [&] { typedmess(target, s, static_cast<int32_t>(atoms.size()), atoms.data()); });
}

void Pvar::loadbang()
{
    auto* target = m_is_pending ? named_object() : nullptr;
    if (!target)
        return;
    if (is_debugging)
        post("pvar_loadbang %s", m_name->name);
    connect(target);
}

void Pvar::set_name(t_symbol* name)
{
    if (name == m_name)
        return;
    m_name = name;
    m_is_pending = false;
    follow<&Pvar::find_target>(this);
}

void Pvar::assist(t_object*, int32_t kind, int32_t index, char* text)
{
    constexpr size_t capacity = 512;
    const char* state = m_target ? "Connected" : "Disconnected";
    if (kind == 1) {
        std::snprintf(text, capacity, "Messages for Object %s (%s)", m_name->name, state);
        return;
    }
    bool is_used = index >= 0 && index < int32_t(m_sources.size()) && m_sources[index];
    std::snprintf(
        text, capacity, "Object %s (%s) output %d (%s)", m_name->name, state, index + 1, is_used ? "In Use" : "Not In Use");
}

// ---- the target's outlets -------------------------------------------------------------------------------------------

// The outlets of a preset that tell whom it asks send nothing, and a pvar is none of those.
static bool repeats(const t_outlet* source) { return source->type != sym::preset; }

void Pvar::connect(t_object* target)
{
    disconnect();
    if (is_debugging)
        post("pvar_connect %s", m_name->name);
    m_target = target;
    m_is_pending = false;
    auto* source = target->outlets;
    for (size_t i = 0; i < m_outlets.size() && source; ++i, source = source->next)
        if (repeats(source) && outlet_add(source, m_outlets[i]) == 0)
            m_sources[i] = source;
}

void Pvar::disconnect()
{
    if (!m_target)
        return;
    if (is_debugging)
        post("disconnect %s", m_name->name);
    m_target = nullptr;
    for (size_t i = 0; i < m_sources.size(); ++i)
        if (auto* source = std::exchange(m_sources[i], nullptr); is_object(source) && is_object(m_outlets[i]))
            outlet_rm(source, m_outlets[i]);
}

void Pvar::box_named(t_symbol* name)
{
    if (name != m_name)
        return;
    if (auto* target = named_object())
        connect(target);
}

void Pvar::box_unnamed(t_symbol* name)
{
    if (name == m_name)
        disconnect();
}

void Pvar::find_target(t_symbol*)
{
    auto* target = named_object();
    if (target == m_target)
        return;
    if (target)
        connect(target);
    else
        disconnect();
}

}

void pvar_boxnamed(t_object* pvar, t_symbol* name)
{
    if (is_object(pvar))
        static_cast<Pvar*>(pvar)->box_named(name);
}

void pvar_boxunnamed(t_object* pvar, t_symbol* name)
{
    if (is_object(pvar))
        static_cast<Pvar*>(pvar)->box_unnamed(name);
}

void pvar_findtarget(t_object* pvar)
{
    if (is_object(pvar))
        static_cast<Pvar*>(pvar)->find_target(nullptr);
}

void pvar_initclass()
{
    kiv::Class<Pvar> c("pvar");
    c.on<&Pvar::pass_int>("int")
        .on<&Pvar::pass_float>("float")
        .on<&Pvar::pass_bang>("bang")
        .on<&Pvar::pass>("list")
        .on<&Pvar::pass>("preset")
        .on<&Pvar::pass>("anything")
        .on<&Pvar::loadbang>("loadbang")
        .on<&Pvar::set_name>("setname")
        .raw<&Pvar::assist>("assist");
    kiv::keep_contents<&Pvar::name, &Pvar::set_name>(c);
}
