// bag: whole numbers in the order in which they came.
#include <kiv/contents.h>
#include <kiv/services.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

class Bag : public kiv::Object {
public:
    static Bag* create(kiv::Optional<t_symbol*> duplicates) { return kiv::make<Bag>(duplicates != sym::empty); }
    explicit Bag(bool has_duplicates)
        : m_has_duplicates(has_duplicates)
        , m_out(outlet_new(this, "int"))
    {
        intin(this, 1);
    }

    // Sends all numbers, the newest first. A receiver may change the bag meanwhile.
    void bang()
    {
        auto items = this->items();
        for (size_t i = items.size(); i-- > 0;)
            if (!outlet_int(m_out, items[i]))
                return;
    }
    void take_int(int32_t value)
    {
        Locked lock(m_region);
        auto newest = std::find(m_items.rbegin(), m_items.rend(), value);
        bool is_there = newest != m_items.rend();
        if (m_is_adding && (m_has_duplicates || !is_there))
            m_items.push_back(value);
        else if (!m_is_adding && is_there)
            m_items.erase(newest.base() - 1);
    }
    void take_float(double value) { take_int(to_int(value)); }
    void set_mode(int32_t is_adding) { m_is_adding = is_adding != 0; }
    void cut()
    {
        if (auto oldest = take_oldest())
            outlet_int(m_out, *oldest);
    }
    void send_length() { outlet_int(m_out, int32_t(items().size())); }
    struct Kept {
        std::vector<int32_t> items;
        bool is_adding;
        size_t bytes() const { return items.size() * sizeof(int32_t); }
    };
    Kept state() { return { items(), m_is_adding }; }
    void set_state(const Kept& kept)
    {
        Locked lock(m_region);
        m_items = kept.items;
        m_is_adding = kept.is_adding;
    }
    void clear()
    {
        Locked lock(m_region);
        m_items.clear();
    }
    void send(t_symbol*, kiv::Atoms arguments)
    {
        auto* receiver = receiver_named(this, arguments);
        if (!receiver)
            return;
        if (arguments.size() > 1) {
            if (is_symbol(arguments[1], sym::length))
                send_number_to(receiver, as_atom(int32_t(items().size())));
            return;
        }
        auto items = this->items();
        for (size_t i = items.size(); i-- > 0 && arguments[0].s->thing == receiver;)
            send_number_to(receiver, as_atom(items[i]));
    }

    static constexpr Assistance texts {
        .inlets = { " list Adds Items, bang Dumps Items", " Item Value in List" },
        .outlets = { " Output for Items When bang is Received" },
    };

private:
    std::vector<int32_t> items()
    {
        Locked lock(m_region);
        return m_items;
    }
    std::optional<int32_t> take_oldest()
    {
        Locked lock(m_region);
        if (m_items.empty())
            return std::nullopt;
        int32_t oldest = m_items.front();
        m_items.erase(m_items.begin());
        return oldest;
    }

    CriticalRegion m_region;           // guards the next
    std::vector<int32_t> m_items;      // the oldest first
    kiv::Whole<bool> m_is_adding;
    bool m_has_duplicates;
    t_outlet* m_out;
};

}

void bag_initclass()
{
    kiv::Class<Bag> c("bag");
    c.on<&Bag::bang>("bang")
        .on<&Bag::take_int>("int")
        .on<&Bag::take_float>("float")
        .on<&Bag::set_mode>("in1")
        .on<&Bag::cut>("cut")
        .on<&Bag::send_length>("length")
        .on<&Bag::clear>("clear")
        .on<&Bag::send>("send")
        .raw<assist<Bag::texts>>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Bag::state, &Bag::set_state>(c);
}
