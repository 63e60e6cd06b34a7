// pack: a value for each inlet, joined to a list when something enters the leftmost.
#include <kiv/binbuf.h>
#include <kiv/contents.h>
#include <kiv/post.h>
#include <kiv/services.h>

#include <algorithm>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/messages/proxy.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

class Pack : public kiv::Object {
public:
    static Pack* create(kiv::Atoms arguments) { return kiv::make<Pack>(arguments); }
    explicit Pack(kiv::Atoms arguments)
        : m_slots(arguments.begin(), arguments.end())
    {
        if (m_slots.empty())
            m_slots.assign(2, as_atom(0));
        for (auto& slot : m_slots)
            slot = is_symbol(slot, sym::i) ? as_atom(0)
                : is_symbol(slot, sym::f)  ? as_atom(0.0)
                : is_number(slot)          ? slot
                                           : as_atom(symbol_from(slot));
        m_out = outlet_new(this, nullptr);
        for (size_t i = m_slots.size(); --i > 0;)
            proxy_new(this, int32_t(i), nullptr);
    }
    void closed() { free_proxies(this); }

    void bang()
    {
        if (proxy_getinlet(this) == 0)
            send_all();
    }
    void take_int(int32_t value) { take(as_atom(value)); }
    void take_float(double value) { take(as_atom(value)); }
    void take_symbol(t_symbol* value) { take(as_atom(value)); }
    void take_list(t_symbol*, kiv::Atoms atoms)
    {
        store(proxy_getinlet(this), atoms);
        bang();
    }
    void set(t_symbol*, kiv::Atoms atoms) { store(proxy_getinlet(this), atoms); }
    void anything(t_symbol* selector, kiv::Atoms atoms)
    {
        store(proxy_getinlet(this) + 1, atoms);
        take(as_atom(selector));
    }
    std::vector<t_atom> slots()
    {
        std::vector<t_atom> copy;
        std::ranges::transform(m_slots, std::back_inserter(copy), held_value);
        return copy;
    }
    void set_slots(const std::vector<t_atom>& kept) { store(0, kept); }
    void send_one(int32_t number)
    {
        if (number < 1 || number > int32_t(m_slots.size()))
            return;
        t_atom slot = held_value(m_slots[number - 1]);
        outlet_atoms(m_out, 1, &slot);
    }
    void send(t_symbol*, kiv::Atoms arguments)
    {
        auto* receiver = receiver_named(this, arguments);
        if (!receiver || proxy_getinlet(this) != 0)
            return;
        auto slots = this->slots();
        AtomList list(int32_t(slots.size()), slots.data());
        bool is_message = list[0].type == ATOM_SYMBOL;
        typedmess(receiver, is_message ? list[0].s : sym::list, list.size() - is_message, list.data() + is_message);
    }
    // When the preset is recalled, the list comes back and goes out.
    void store_preset()
    {
        auto* preset = reinterpret_cast<t_binbuf*>(sym::_preset->thing);
        if (!preset)
            return;
        AtomList message;
        for (auto& atom : atoms_of(static_cast<t_object*>(this), object_classname(this), sym::list))
            message.append(atom);
        auto slots = this->slots();
        message.append(int32_t(slots.size()), slots.data());
        binbuf_insert(preset, nullptr, message.size(), message.data());
    }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        if (kind == ASSIST_OUTLET)
            return write_assistance(text, "Combined list from Inputs");
        auto type = index >= 0 && index < int32_t(m_slots.size()) ? m_slots[index].type : int16_t(ATOM_NONE);
        auto* name = type == ATOM_LONG ? "int" : type == ATOM_FLOAT ? "float" : type == ATOM_SYMBOL ? "symbol" : "???";
        if (index == 0)
            write_assistance(text, "%s to be Element 1 In List, Causes Output", name);
        else
            write_assistance(text, "%s to be Element %d In List", name, index + 1);
    }

private:
    [[gnu::always_inline]] void take(t_atom value)
    {
        int32_t inlet = proxy_getinlet(this);
        auto& slot = m_slots[inlet];
        hold_value(slot, value.type == slot.type && is_number(value) ? value : converted(value, slot.type));
        if (inlet == 0)
            send_all();
    }
    void store(size_t first, std::span<const t_atom> atoms)
    {
        for (size_t i = 0; i < atoms.size() && first + i < m_slots.size(); ++i)
            hold_value(m_slots[first + i], converted(atoms[i], m_slots[first + i].type));
    }

    // Sends the list from a copy, since a receiver may answer into an inlet while others still read the list.
    [[gnu::always_inline]] void send_all()
    {
        constexpr size_t few = 8;
        size_t count = m_slots.size();
        if (count > few) [[unlikely]]
            return send_many();
        t_atom copy[few];
        copy[0] = held_value(m_slots[0]);
        for (size_t i = 1; i < count; ++i)
            copy[i] = held_value(m_slots[i]);
        send_copy({ copy, count });
    }
    [[gnu::noinline]] void send_many()
    {
        auto copy = slots();
        send_copy(copy);
    }
    void send_copy(kiv::Atoms list)
    {
        if (list[0].type == ATOM_SYMBOL)
            send_message(m_out, list[0].s, list.subspan(1));
        else
            send_list(m_out, list);
    }

    std::vector<t_atom> m_slots;
    t_outlet* m_out;
};

}

void pack_initclass()
{
    kiv::Class<Pack> c("pack");
    c.on<&Pack::bang>("bang")
        .on<&Pack::take_int>("int")
        .on<&Pack::take_float>("float")
        .on<&Pack::take_symbol>("symbol")
        .on<&Pack::take_list>("list")
        .on<&Pack::set>("set")
        .on<&Pack::anything>("anything")
        .on<&Pack::send_one>("nth")
        .on<&Pack::send>("send")
        .on<&Pack::store_preset>("preset")
        .raw<&Pack::assist>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Pack::slots, &Pack::set_slots>(c);
}
