// The window that lists the watchpoints. The function that opens it is the thing of the symbol "tapcontroller_show".
#pragma once

void wiretap_initclass();
