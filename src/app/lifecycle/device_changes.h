// Tells objects that devices came or went: "devicechangedetected", once for a burst of changes, half a second after the
// last of them. An object of the class "jdevicechangedetector" does it, as long as it lives, for the object it was made with.
#pragma once

#include <string_view>

void jdevicechangedetector_initclass();

// What the kernel says about one device: "add@" or another verb, where it is, then more lines, each ended by a 0.
void hear_kernel(std::string_view message);
