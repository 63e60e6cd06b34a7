// random: whole numbers below a limit. The same seed always gives the same numbers.
#include <kiv/services.h>
#include <kiv/systime.h>
#include <kiv/util.h>

#include <algorithm>
#include <atomic>

#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"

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
        int32_t drawn = draw();
        outlet_int(m_out, m_range >= 32767 ? drawn % m_range : m_range * (drawn % 32767) >> 15);
    }
    void set_range(int32_t range) { m_range = std::max(range, 1); }
    void seed(int32_t seed)
    {
        m_seed = seed == 0 ? time_seed() : -seed;      // as 0 is the last number, the table begins anew
        m_last = 0;
        if (seed == 0) {
            m_seed = -draw();
            m_last = 0;
        }
    }

    static constexpr Assistance texts {
        .inlets = { " Causes Random Number Output", " Set the Random Number Range" },
        .outlets = { " Random Number Output" },
    };

private:
    int32_t draw()
    {
        rerand_withstate(&m_seed, m_table, &m_last);
        return m_last;
    }

    int32_t m_range;
    int32_t m_seed;
    int32_t m_table[32];
    int32_t m_last;
    t_outlet* m_out;
};

}

void random_initclass()
{
    kiv::Class<Random>("random")
        .on<&Random::bang>("bang")
        .on<&Random::set_range>("in1")
        .on<&Random::seed>("seed")
        .raw<assist<Random::texts>>("assist")
        .raw<stdinletinfo>("inletinfo");
}
