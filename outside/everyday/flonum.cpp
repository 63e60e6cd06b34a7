#include "numberbox.h"

int kiv_main(void*)
{
    NumberBox<float>::set_up("flonum");
    return 0;
}
