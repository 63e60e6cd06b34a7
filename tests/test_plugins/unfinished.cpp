#include <kiv/api.h>

extern "C" void nobody_wrote_this();

int kiv_main(void*)
{
    nobody_wrote_this();
    return 0;
}
