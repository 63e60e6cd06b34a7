// A plug-in that crashes while the system's loader opens it.
#include <kiv/api.h>

#include <csignal>

static const int status = std::raise(SIGSEGV);

int kiv_main(void*) { return status; }
