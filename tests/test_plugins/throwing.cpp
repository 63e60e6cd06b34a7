// A plug-in that throws an exception while it starts.
#include <kiv/api.h>

#include <stdexcept>

int kiv_main(void*) { throw std::runtime_error("nothing works"); }
