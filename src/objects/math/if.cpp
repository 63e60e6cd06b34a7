// The box "if": "if $i1 > 3 then big else small". An expression chooses which of two messages is sent; the inputs of both
// are the box's inlets.
#include <kiv/binbuf.h>
#include <kiv/box.h>
#include <kiv/contents.h>
#include <kiv/expr.h>
#include <kiv/post.h>
#include <kiv/services.h>

#include <algorithm>
#include <array>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/math/expression.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

class If : public kiv::Object {
public:
    static If* create(kiv::Atoms atoms);
    static void set_up();
    ~If();

private:
    enum class Target { LEFT, RIGHT, NAMED };      // a named receiver stands in the message
    struct Part {
        t_binbuf* message = nullptr;
        Target target = Target::NAMED;
        t_outlet* outlet = nullptr;
    };

    void build_part(Part& part, kiv::Atoms atoms);
    void take_inputs_of(kiv::Atoms message);
    void make_outlets();
    void make_inlets();

    void bang();
    void take_int(int32_t value);
    void take_float(double value);
    void take_symbol(t_symbol*, kiv::Atoms atoms);
    void set(t_symbol*, kiv::Atoms atoms) { store(0, atoms); }

    template<int32_t Slot> void store_int(int32_t value) { store(Slot, atoms_of(value)); }
    template<int32_t Slot> void store_float(double value) { store(Slot, atoms_of(value)); }
    template<int32_t Slot> void store_symbol(t_symbol*, kiv::Atoms atoms) { store(Slot, atoms); }
    void store(int32_t first, std::span<const t_atom> atoms);
    void assist(void* box, int32_t kind, int32_t index, char* text);

    using Inputs = std::array<t_atom, input_count>;
    Inputs inputs()
    {
        Locked lock(m_region);
        return m_inputs;
    }
    void set_inputs(const Inputs& inputs)
    {
        Locked lock(m_region);
        m_inputs = inputs;
    }
    void set_input(int32_t slot, const t_atom& value)
    {
        Locked lock(m_region);
        m_inputs[size_t(slot)] = value;
    }

    t_expr* m_condition;
    Part m_then, m_else;
    int32_t m_input_count;
    int16_t m_types[input_count];      // 4 for signals
    CriticalRegion m_region;           // guards the next
    Inputs m_inputs;
};

If* If::create(kiv::Atoms atoms)
{
    auto then = std::find_if(atoms.begin(), atoms.end(), [](auto& a) { return is_symbol(a, sym::then); });
    if (then == atoms.end()) {
        object_error(sym::hash_B->thing, "if: missing then");
        return nullptr;
    }
    auto otherwise = std::find_if(then + 1, atoms.end(), [](auto& a) { return is_symbol(a, sym::else_); });

    t_atom types[input_count] {};
    auto* condition = expr_new(int32_t(then - atoms.begin()), atoms.data(), types);
    if (!condition)
        return nullptr;
    auto* x = kiv::make<If>();
    x->m_condition = condition;
    x->m_input_count = 1;
    for (int32_t i = 0; i < input_count; ++i) {
        x->m_types[i] = types[i].type;
        if (types[i].type != ATOM_NONE)
            x->m_input_count = i + 1;
    }
    x->build_part(x->m_then, { then + 1, otherwise });
    if (otherwise != atoms.end())
        x->build_part(x->m_else, { otherwise + 1, atoms.end() });
    for (int32_t i = 0; i < input_count; ++i)      // a number that only messages use is whole until one comes
        x->m_inputs[i] = types[i].type == ATOM_FLOAT ? as_atom(0.0)
            : x->m_types[i] == ATOM_SYMBOL           ? as_atom(sym::empty)
                                                     : as_atom(0);
    x->make_outlets();
    x->make_inlets();
    return x;
}

If::~If()
{
    for (void* x : { static_cast<void*>(m_condition), static_cast<void*>(m_then.message), static_cast<void*>(m_else.message) })
        if (x)
            object_free(x);
}

void If::build_part(Part& part, kiv::Atoms atoms)
{
    AtomList message(int32_t(atoms.size()), atoms.data());
    auto* first = message.data();
    part.target = Target::LEFT;
    if (!atoms.empty() && is_symbol(*first, sym::send)) {
        first->type = ATOM_SEMICOLON;      // the next atom is a receiver's name
        part.target = Target::NAMED;
    } else if (!atoms.empty() && is_symbol(*first, sym::out2)) {
        ++first;
        part.target = Target::RIGHT;
    }
    kiv::Atoms rest(first, message.end());
    take_inputs_of(rest);
    part.message = binbuf_new();
    binbuf_set(part.message, nullptr, int32_t(rest.size()), rest.data());
}

// "$i2" in a message becomes its second argument, and an inlet.
void If::take_inputs_of(kiv::Atoms message)
{
    for (auto& a : message) {
        const char* name = a.type == ATOM_SYMBOL ? name_of(a.s) : "";
        if (name[0] != '$' || (name[1] != 'i' && name[1] != 'f' && name[1] != 's') || name[2] < '1' || name[2] > '9')
            continue;
        int32_t number = name[2] - '0';
        auto& type = m_types[number - 1];
        if (type == ATOM_NONE)
            type = name[1] == 'i' ? ATOM_LONG : name[1] == 'f' ? ATOM_FLOAT : ATOM_SYMBOL;
        m_input_count = std::max(m_input_count, number);
        a = { ATOM_DOLLAR, { .l = number } };
    }
}

void If::make_outlets()
{
    auto uses = [&](Target target) { return m_then.target == target || m_else.target == target; };
    auto* right = uses(Target::RIGHT) ? outlet_new(this, nullptr) : nullptr;
    auto* left = uses(Target::LEFT) || right ? outlet_new(this, nullptr) : nullptr;
    for (auto* part : { &m_then, &m_else })
        part->outlet = part->target == Target::LEFT ? left : part->target == Target::RIGHT ? right : nullptr;
}

void If::make_inlets()
{
    for (int32_t slot = m_input_count - 1; slot > 0; --slot) {
        const char selector[] { 's', 'm', char('0' + slot), 0 };
        switch (m_types[slot]) {
        case ATOM_NONE:
        case ATOM_LONG: intin(this, slot); break;
        case ATOM_FLOAT: floatin(this, slot); break;
        case ATOM_SYMBOL: inlet_alloc(gensym(selector), this, this, sym::symbol); break;
        default: break;
        }
    }
}

void If::bang()
{
    t_atom result;
    auto inputs = this->inputs();
    if (!expr_eval(m_condition, m_input_count, inputs.data(), &result))
        return;
    bool is_true = result.type == ATOM_SYMBOL || result.l != 0;      // of a float, any bit
    auto& part = is_true ? m_then : m_else;
    if (part.message)
        binbuf_eval(part.message, input_count, inputs.data(), part.outlet);
}

void If::take_int(int32_t value)
{
    if (m_types[0] == ATOM_FLOAT)
        set_input(0, as_atom(double(value)));
    else if (m_types[0] == ATOM_LONG || m_types[0] == ATOM_NONE)
        set_input(0, as_atom(value));
    bang();
}

void If::take_float(double value)
{
    if (m_types[0] == ATOM_LONG)
        set_input(0, as_atom(to_int(value)));
    else if (m_types[0] == ATOM_FLOAT || m_types[0] == ATOM_NONE)
        set_input(0, as_atom(value));
    bang();
}

void If::take_symbol(t_symbol*, kiv::Atoms atoms)
{
    store(0, atoms);
    bang();
}

void If::store(int32_t first, std::span<const t_atom> atoms)
{
    int32_t slot = first;
    for (auto& a : atoms) {
        if (slot >= input_count)
            return;
        auto type = m_types[slot];
        if (type == ATOM_NONE || type == a.type)
            set_input(slot, a);
        else if (type == ATOM_LONG && a.type == ATOM_FLOAT)
            set_input(slot, as_atom(to_int(a.f)));
        else if (type == ATOM_FLOAT && a.type == ATOM_LONG)
            set_input(slot, as_atom(double(a.l)));
        else
            object_error(this, "type conflict, %d, if %d, in %d", slot, type, a.type);
        ++slot;
    }
}

void If::assist(void*, int32_t kind, int32_t index, char* text)
{
    if (kind == ASSIST_INLET)
        write_assistance(text, "int = $i%d, float = $f%d", index + 1, index + 1);
    else
        write_assistance(
            text, "%s", index == 0 ? " Message Following \"then\" or \"else\"" : " Message if \"out2\" Follows then or else");
}

void If::set_up()
{
    kiv::Class<If> c("if");
    c.on<&If::bang>("bang")
        .on<&If::take_int>("int")
        .on<&If::take_float>("float")
        .on<&If::take_symbol>("symbol")
        .on<&If::set>("set")
        .raw<&If::assist>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    [&]<int32_t... Slot>(std::integer_sequence<int32_t, Slot...>) {
        auto numbered = [](const char* prefix, int32_t slot) { return prefix + std::to_string(slot); };
        (..., c.on<&If::store_int<Slot + 1>>(numbered("in", Slot + 1).c_str()));
        (..., c.on<&If::store_float<Slot + 1>>(numbered("ft", Slot + 1).c_str()));
        (..., c.on<&If::store_symbol<Slot + 1>>(numbered("sm", Slot + 1).c_str()));
    }(std::make_integer_sequence<int32_t, 9>());
    kiv::keep_contents<&If::inputs, &If::set_inputs>(c);
}

}

void if_initclass() { If::set_up(); }
