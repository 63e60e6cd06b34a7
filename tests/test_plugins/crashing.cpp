// Doesn't survive its own start.
#include <kiv/api.h>

#include <csignal>

int kiv_main(void*)
{
    std::raise(SIGSEGV);
    return 0;
}
