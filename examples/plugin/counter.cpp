// A whole plug-in: the box "counter" sends its count at each bang and counts on; an integer sets the count.
// Build it in this folder, then open counting.kivpat:
//
//     g++ -std=c++20 -O2 -shared -fPIC -fvisibility=hidden -fwrapv -fno-lifetime-dse -I ../../include counter.cpp -o counter.kve
//
// The headers need -fwrapv and -fno-lifetime-dse. Nothing is linked: the program supplies the functions when it loads the file.
// When a patcher asks for a box "counter", the program looks for counter.kve beside that patcher and then in the search path,
// which holds the application's folder plugins/.
#include <kiv/box.h>

class Counter : public kiv::Object {
public:
    // The parameters are the arguments that are typed into the box, as in "counter 10".
    static Counter* create(kiv::Optional<int32_t> start) { return kiv::make<Counter>(start); }
    static void set_up() { kiv::Class<Counter>("counter").on<&Counter::bang>("bang").on<&Counter::set>("int"); }

    explicit Counter(int32_t start)
        : m_count(start)
        , m_out(outlet_new(this, "int"))
    {
    }

private:
    void bang() { outlet_int(m_out, m_count++); }
    void set(int32_t count) { m_count = count; }

    int32_t m_count;
    t_outlet* m_out;
};

// The program calls this once, when it has loaded the file.
int kiv_main(void*)
{
    Counter::set_up();
    return 0;
}
