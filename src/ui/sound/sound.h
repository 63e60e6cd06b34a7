// The start-up steps of the classes that wrap JUCE's audio devices and plug-in formats. They only register classes: nothing is
// scanned or loaded before the first object is made.
#pragma once

void jaudiowrapper_initclass();
void jpluginwrapper_initclass();
