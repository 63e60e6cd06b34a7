// A plug-in that holds something: the box "recorder" keeps the numbers that come in, and a bang sends them all. No document has them,
// so the class tells Undo to bring them back with a deleted box. It is built like counter.cpp.
#include <kiv/box.h>
#include <kiv/contents.h>

#include <mutex>
#include <vector>

class Recorder : public kiv::Object {
public:
    static Recorder* create() { return kiv::make<Recorder>(); }
    static void set_up()
    {
        kiv::Class<Recorder> c("recorder");
        c.on<&Recorder::bang>("bang").on<&Recorder::add>("int").on<&Recorder::clear>("clear");
        kiv::keep_contents<&Recorder::numbers, &Recorder::set_numbers>(c);
    }

private:
    // A clock may send a number while the main thread takes them all.
    std::vector<int32_t> numbers()
    {
        std::lock_guard guard(m_lock);
        return m_numbers;
    }
    void set_numbers(const std::vector<int32_t>& numbers)
    {
        std::lock_guard guard(m_lock);
        m_numbers = numbers;
    }

    void add(int32_t number)
    {
        std::lock_guard guard(m_lock);
        m_numbers.push_back(number);
    }
    void clear() { set_numbers({}); }
    void bang()
    {
        for (int32_t number : numbers())      // sent without the lock, since a receiver may answer
            outlet_int(m_out, number);
    }

    std::mutex m_lock;
    std::vector<int32_t> m_numbers;
    t_outlet* m_out = outlet_new(this, "int");
};

int kiv_main(void*)
{
    Recorder::set_up();
    return 0;
}
