// A plug-in that counts bangs.
#include <kiv/box.h>
#include <kiv/plugin.h>
#include <kiv/post.h>

class Tally : public kiv::Object {
public:
    static Tally* create(kiv::Optional<int32_t> start) { return kiv::make<Tally>(start); }
    static void set_up() { kiv::Class<Tally>("tally").on<&Tally::bang>("bang"); }
    explicit Tally(int32_t start)
        : m_count(start)
    {
    }

private:
    void bang() { object_post(this, "%d", ++m_count); }

    int32_t m_count;
};

KIV_PLUGIN_PROPERTIES(R"({ "vandrelfactoryexternal" : "yes", "author" : "nobody", "version" : [ 6, 1, 2 ] })")

int kiv_main(void*)
{
    Tally::set_up();
    return 0;
}
