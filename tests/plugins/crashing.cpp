// Doesn't survive its own start.
#include <kiv/api.h>

int kiv_main(void*)
{
    static int* volatile nowhere = nullptr;
    *nowhere = 1;
    return 0;
}
