// A plug-in that crashes while it starts.
#include <kiv/api.h>

#include <csignal>

int kiv_main(void*)
{
    std::raise(SIGSEGV);
    return 0;
}
