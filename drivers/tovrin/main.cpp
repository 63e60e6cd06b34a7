#include "devices/alsa.h"
#include "driver.h"

int kiv_main(void*)
{
    tovrin::Driver::set_up(devices::alsa_devices);
    return 0;
}
