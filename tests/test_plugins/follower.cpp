// Holds a transport on the clock source "rewire", and posts its tempo each time that passes the tick that the box is given.
#include <kiv/box.h>
#include <kiv/itm.h>
#include <kiv/post.h>
#include <kiv/queue.h>

class Follower : public kiv::Object {
public:
    static Follower* create(int32_t ticks) { return kiv::make<Follower>(ticks); }
    explicit Follower(int32_t ticks) { itmclock_set(m_clock, m_transport, nullptr, ticks); }
    void closed()
    {
        object_free(m_clock);
        itm_dereference(m_transport);
    }

private:
    void passed() { post("passed at tempo %.0f", 60000 / itm_tickstoms(m_transport, 480)); }

    t_itm* m_transport = itm_reference(itm_new(gensym("follower"), nullptr, gensym("rewire")));
    t_itmclock* m_clock = itmclock_new(this, nullptr, kiv::method<&Follower::passed>, nullptr, 1);
};

int kiv_main(void*)
{
    kiv::Class<Follower>("follower");
    return 0;
}
