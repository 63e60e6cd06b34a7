// Boxes with methods that throw, one for each way in which the program calls them.
#include <kiv/clock.h>
#include <kiv/held_writes.h>
#include <kiv/patcherview.h>
#include <kiv/uibox.h>

#include <thread>
#include <vector>

static int beyond_the_end() { return std::vector<int>(3).at(5); }

class Thrower : public kiv::Object {
public:
    static Thrower* create(kiv::Optional<t_symbol*> when) { return kiv::make<Thrower>(when); }
    explicit Thrower(t_symbol* when) { *when->name ? beyond_the_end() : 0; }
    void closed() { m_is_ending ? beyond_the_end() : 0; }
    static void set_up()
    {
        kiv::Class<Thrower>("thrower")
            .on<&Thrower::fail>("bang")
            .on<&Thrower::take>("list")
            .on<&Thrower::wait_for_clock>("clock")
            .on<&Thrower::wait_for_queue>("queue")
            .on<&Thrower::write_from_other_thread>("write")
            .on<&Thrower::end>("end")
            .attribute<&Thrower::level, &Thrower::set_level>("level");
    }

private:
    void fail() { beyond_the_end(); }
    void take(t_symbol*, kiv::Atoms) { beyond_the_end(); }
    void wait_for_clock() { m_clock.delay(1); }
    void wait_for_queue() { m_queue.set(); }
    void write_from_other_thread()
    {
        std::thread([this] { m_writes.write(gensym("file"), 1); }).join();
    }
    int32_t write(t_symbol*, const int&) { return beyond_the_end(); }
    void set_level(kiv::Atoms) { beyond_the_end(); }
    void end()
    {
        m_is_ending = true;
        object_free(this);
    }

    int32_t level = 0;
    bool m_is_ending = false;
    kiv::Clock m_clock { this, kiv::method<&Thrower::fail> };
    kiv::QueueElement m_queue { this, kiv::method<&Thrower::fail> };
    kiv::HeldWrites<Thrower, int> m_writes { this, &Thrower::write };
};

class Picture : public kiv::Box {
public:
    static void set_up() { kiv::BoxClass<Picture>("thrower.picture").raw<&Picture::paint>("paint"); }

private:
    void paint(void*) { beyond_the_end(); }
};

int kiv_main(void*)
{
    Thrower::set_up();
    Picture::set_up();
    return 0;
}
