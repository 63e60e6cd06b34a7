#include "numberbox.h"

int kiv_main(void*)
{
    NumberBox<int32_t>::set_up("number");
    return 0;
}
