#include "driver.h"

int kiv_main(void*)
{
    brellik::Driver::set_up();
    return 0;
}
