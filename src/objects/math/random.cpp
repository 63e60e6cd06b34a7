// random: whole numbers below a limit. The same seed always gives the same numbers.
#include <kiv/contents.h>
#include <kiv/services.h>
#include <kiv/systime.h>
#include <kiv/util.h>

#include <algorithm>
#include <atomic>

#include "core/base/critical.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

// Two boxes that begin in the same millisecond differ all the same.
int32_t time_seed()
{
    static std::atomic<int32_t> latest;
    int32_t before = latest, seed;
    do
        seed = std::max(int32_t(systime_ms()), before + 1);
    while (!latest.compare_exchange_weak(before, seed));
    return seed;
}

class Random : public kiv::Object {
public:
    static Random* create(kiv::Optional<int32_t> range, kiv::Optional<int32_t> seed)
    {
        return kiv::make<Random>(range.value, seed.value);
    }
    Random(int32_t range, int32_t seed)
        : m_out(outlet_new(this, "int"))
    {
        intin(this, 1);
        set_range(range);
        this->seed(seed);
    }

    void bang()
    {
        int32_t drawn = draw(), range = m_range;
        outlet_int(m_out, range >= 32767 ? drawn % range : range * (drawn % 32767) >> 15);
    }
    void set_range(int32_t range) { m_range = std::max(range, 1); }
    void seed(int32_t seed)
    {
        Locked lock(m_region);
        m_state = { .seed = seed == 0 ? time_seed() : -seed };      // as 0 is the last number, the table begins anew
        if (seed == 0)
            m_state = { .seed = -m_state.draw() };
    }

    // The numbers go on where they were.
    struct State {
        int32_t draw()
        {
            rerand_withstate(&seed, table, &last);
            return last;
        }
        int32_t seed, table[32], last;
    };
    struct Kept {
        int32_t range;
        State state;
    };
    Kept state()
    {
        Locked lock(m_region);
        return { m_range, m_state };
    }
    void set_state(const Kept& kept)
    {
        Locked lock(m_region);
        m_range = kept.range;
        m_state = kept.state;
    }

    static constexpr Assistance texts {
        .inlets = { " Causes Random Number Output", " Set the Random Number Range" },
        .outlets = { " Random Number Output" },
    };

private:
    int32_t draw()
    {
        Locked lock(m_region);
        return m_state.draw();
    }

    kiv::Whole<int32_t> m_range;
    CriticalRegion m_region;      // guards the next
    State m_state;
    t_outlet* m_out;
};

}

void random_initclass()
{
    kiv::Class<Random> c("random");
    c.on<&Random::bang>("bang")
        .on<&Random::set_range>("in1")
        .on<&Random::seed>("seed")
        .raw<assist<Random::texts>>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Random::state, &Random::set_state>(c);
}
