// Two boxes for trying data views by hand.
#pragma once

void jdatatest_initclass();      // the boxes "jdatatest" and "fcb"
