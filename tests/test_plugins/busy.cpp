// A box that keeps the thread that sends it a number busy, until the file "~/rest" is there.
#include <kiv/box.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

namespace {

struct Busy : kiv::Object {
    static Busy* create() { return kiv::make<Busy>(); }
    void work(int32_t)
    {
        std::fputs("busy\n", stderr);
        for (auto file = std::string(std::getenv("HOME")) + "/rest"; access(file.c_str(), F_OK) != 0;)
            usleep(1000);
    }
};

}

int kiv_main(void*)
{
    kiv::Class<Busy>("busy").on<&Busy::work>("int");
    return 0;
}
