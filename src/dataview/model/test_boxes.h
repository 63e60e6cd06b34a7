#pragma once

void jdatatest_initclass();      // the boxes "jdatatest" and "fcb"
