// A plug-in that calls a function which the program does not have.
#include <kiv/api.h>

extern "C" void nobody_wrote_this();

int kiv_main(void*)
{
    nobody_wrote_this();
    return 0;
}
