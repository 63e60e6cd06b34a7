#include "alsa_device.h"
#include "driver.h"

int kiv_main(void*)
{
    tovrin::Driver::set_up(tovrin::alsa_devices);
    return 0;
}
